#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "workstation/data/trajectories/track_stream.h"

namespace {

// A Butterworth low-pass of the second order that runs over a series forwards and then backwards.
// Together these are one of the fourth order, which comes neither late nor early.
class LowPassFilter {
 public:
  // The cut-off as a share of the frame rate.
  explicit LowPassFilter(double cutoff) {
    // The bilinear transform bends the frequency scale. At the cut-off both runs together are to
    // take away what a single one would, so that of each lies higher.
    const double corner =
        std::tan(std::numbers::pi * cutoff) / std::pow(std::numbers::sqrt2 - 1, 0.25);
    const double damping = std::numbers::sqrt2 * corner;
    const double square = corner * corner;
    const double divisor = 1 + damping + square;
    gain_ = square / divisor;
    feedback1_ = 2 * (square - 1) / divisor;
    feedback2_ = (1 - damping + square) / divisor;
  }

  // After so many places a value has no influence any more.
  int GetReach() const {
    constexpr double kNothing = 1e-5;
    return static_cast<int>(2 * std::log(kNothing) / std::log(feedback2_)) + 1;
  }

  void Filter(std::vector<double>& series) const {
    Run(series.begin(), series.end());
    Run(series.rbegin(), series.rend());
  }

 private:
  template <typename Iterator>
  void Run(Iterator place, Iterator end) const {
    double input1 = 0;  // the one before, and the one before that
    double input2 = 0;
    double output1 = 0;
    double output2 = 0;
    for (; place != end; ++place) {
      const double input = *place;
      *place = gain_ * (input + 2 * input1 + input2) - feedback1_ * output1 - feedback2_ * output2;
      input2 = std::exchange(input1, input);
      output2 = std::exchange(output1, *place);
    }
  }

  double gain_ = 0;
  double feedback1_ = 0;
  double feedback2_ = 0;
};

// A coordinate from a frame with a sample on, up to the first gap that is longer than this. Shorter
// ones are crossed on a straight line.
std::vector<double> ReadRun(const C3DTrackStream& track, Axis axis, int first, int end,
                            int longest_gap) {
  std::vector<double> run;
  int gap = 0;
  for (int frame = first; frame < end && gap <= longest_gap; ++frame, ++gap) {
    const C3DTrack* const sample = track.GetTrack(frame);
    if (sample == nullptr) continue;
    const double value = Coordinate(sample->position, axis);
    const double before = run.empty() ? value : run.back();
    for (int i = 1; i <= gap; ++i) run.push_back(std::lerp(before, value, i / (gap + 1.0)));
    run.push_back(value);
    gap = -1;
  }
  return run;
}

// Beyond both ends the run goes on as its own image, turned by half a turn. So they stay where they
// are, and the marker neither slows down nor turns back there.
void SmoothRun(std::vector<double>& run, const LowPassFilter& filter) {
  const int last = static_cast<int>(run.size()) - 1;
  if (last < 2) return;
  const auto line = [&, from = run.front(), to = run.back()](int place) {
    return std::lerp(from, to, static_cast<double>(place) / last);
  };
  const int reach = filter.GetReach();
  std::vector<double> series;
  series.reserve(run.size() + 2 * reach);
  for (int i = -reach; i <= last + reach; ++i) {
    const int turn = (i % (2 * last) + 2 * last) % (2 * last);
    const int place = std::min(turn, 2 * last - turn);
    const double beside_line = run[place] - line(place);
    series.push_back(place == turn ? beside_line : -beside_line);
  }
  filter.Filter(series);
  for (int i = 0; i <= last; ++i) run[i] = line(i) + series[i + reach];
}

}  // namespace

bool C3DTrackStream::SmoothAxis(Axis axis, int first_frame, int end_frame, int cutoff,
                                int frame_rate) {
  if (cutoff <= 0 || cutoff >= (frame_rate + 1) / 2) return false;
  first_frame = std::max(first_frame, 0);
  end_frame = std::min(end_frame, GetCount());
  if (first_frame >= end_frame) return false;

  const LowPassFilter filter(static_cast<double>(cutoff) / frame_rate);
  // On the way through a longer gap a marker may have done anything. Without the shorter ones, a
  // marker that flickers would have no run that is long enough to be smoothed.
  const int longest_gap = frame_rate / (4 * cutoff);
  // What lies beside the range tells how the marker comes and goes.
  const int end = std::min(end_frame + filter.GetReach(), GetCount());
  for (int frame = std::max(first_frame - filter.GetReach(), 0); frame < end; ++frame) {
    if (!HasTrack(frame)) continue;
    std::vector<double> run = ReadRun(*this, axis, frame, end, longest_gap);
    SmoothRun(run, filter);
    for (const double value : run) {
      if (frame >= first_frame && frame < end_frame && HasTrack(frame)) {
        Coordinate(ChangeSamples()[frame].position, axis) = static_cast<float>(value);
      }
      ++frame;
    }
  }
  return true;
}

void C3DTrackStream::Smooth(int first_frame, int end_frame, int cutoff, int frame_rate) {
  if (end_frame < 0) end_frame = GetCount();
  for (const Axis axis : {Axis::kX, Axis::kY, Axis::kZ}) {
    SmoothAxis(axis, first_frame, end_frame, cutoff, frame_rate);
  }
  SetModified(true);
}
