#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "workstation/data/trajectories/track_stream.h"

namespace {

constexpr std::array kDampings = {0.765367, 1.847759};

// A Butterworth low-pass of the fourth order.
class LowPassFilter {
 public:
  // The cut-off as a share of the frame rate.
  explicit LowPassFilter(double cutoff) {
    // The bilinear transform bends the frequency scale; this frequency ends up at the cut-off.
    const double warped = 2 * std::tan(std::numbers::pi * cutoff);
    double gain = 1;
    for (size_t i = 0; i < sections_.size(); ++i) {
      // The analogue section 1 / (1 + damping s + s^2) becomes a digital one.
      const double first = 2 * kDampings[i] / warped;
      const double second = 4 / (warped * warped);
      const double divisor = second + first + 1;
      gain /= divisor;
      sections_[i].feedback1 = (2 - 2 * second) / divisor;
      sections_[i].feedback2 = (second - first + 1) / divisor;
    }
    gain_ = gain;
  }

  float Filter(float input) {
    double value = input * gain_;
    for (Section& section : sections_) {
      value -= section.previous1 * section.feedback1;
      const double newest = value - section.previous2 * section.feedback2;
      value = newest + section.previous1 * 2;
      value += section.previous2;
      section.previous2 = section.previous1;
      section.previous1 = newest;
    }
    return static_cast<float>(value);
  }

 private:
  struct Section {
    double feedback1 = 0;
    double feedback2 = 0;
    double previous1 = 0;
    double previous2 = 0;
  };

  std::array<Section, kDampings.size()> sections_;
  double gain_ = 0;
};

// A value for each place of a series that the filter has run over, or none.
class Series {
 public:
  explicit Series(int count) : values_(static_cast<size_t>(count), std::nanf("")) {}

  int GetCount() const { return static_cast<int>(values_.size()); }
  bool Has(int i) const { return !std::isnan(operator[](i)); }
  float operator[](int i) const { return values_[i]; }
  float& operator[](int i) { return values_[i]; }

 private:
  std::vector<float> values_;
};

Series Filtered(const Series& input, double cutoff) {
  constexpr double kPeriodsToSettle = 5;  // or the first frames would be pulled towards the origin
  const int warm_up = static_cast<int>(kPeriodsToSettle / cutoff);
  LowPassFilter filter(cutoff);
  Series output(input.GetCount());
  int first = 0;
  while (first < input.GetCount() && !input.Has(first)) ++first;
  for (int i = first, last = first; i < input.GetCount(); ++i) {
    if (!input.Has(i)) continue;
    for (int n = 0; n < warm_up && i == first; ++n) filter.Filter(input[i]);
    // The filter crosses a gap on a straight line. It would take the way that the marker went
    // unseen for a jump, and drag the samples after the gap back by up to half of it.
    for (int hidden = last + 1; hidden < i; ++hidden) {
      const float share = static_cast<float>(hidden - last) / static_cast<float>(i - last);
      filter.Filter(std::lerp(input[last], input[i], share));
    }
    output[i] = filter.Filter(input[i]);
    last = i;
  }
  return output;
}

// By how many places the filter is late for whatever moves more slowly than the cut-off.
int DelayOf(double cutoff) {
  double dampings = 0;
  for (const double damping : kDampings) dampings += damping;
  return static_cast<int>(std::lround(dampings / (2 * std::numbers::pi * cutoff)));
}

}  // namespace

bool C3DTrackStream::SmoothAxis(Axis axis, int first_frame, int end_frame, int cutoff,
                                int frame_rate) {
  if (cutoff <= 0 || cutoff >= (frame_rate + 1) / 2) return false;
  first_frame = std::max(first_frame, 0);
  const int frames = std::min(end_frame, GetCount()) - first_frame;
  if (frames <= 0) return false;

  // A short range is stretched, or it would be over before the filter has found its way.
  constexpr int kFewestPlaces = 100;
  const int stretch = frames < kFewestPlaces ? std::max(kFewestPlaces / frames, 2) : 1;
  Series input(frames * stretch);
  for (int i = 0; i < input.GetCount(); ++i) {
    const C3DTrack* sample = GetTrack(first_frame + i / stretch);
    if (sample) input[i] = Coordinate(sample->position, axis);
  }
  const double share = static_cast<double>(cutoff) / frame_rate;
  const Series output = Filtered(input, share);
  const int delay = DelayOf(share);
  if (delay >= output.GetCount()) return false;

  // The first values, which still show how the filter settles, aren't taken.
  constexpr int kSettling = 2;
  int values = 0;
  for (int i = 0; i + delay < output.GetCount(); i += stretch) {
    const int frame = first_frame + i / stretch;
    if (!HasTrack(frame) || !output.Has(i + delay)) continue;
    if (++values > kSettling) Coordinate(samples_[frame].position, axis) = output[i + delay];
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
