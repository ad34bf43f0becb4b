#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <numbers>
#include <vector>

#include "workstation/data/trajectories/track_stream.h"

namespace {

// The filter is made for this rate, whatever the take's is.
constexpr double kSamplingRate = 100;

// A Butterworth low-pass of the fourth order. Coefficients and memory are single-precision, so that
// a trajectory comes out the same wherever it is smoothed.
class LowPassFilter {
 public:
  explicit LowPassFilter(double cutoff) {
    // The bilinear transform bends the frequency scale; this frequency ends up at the cut-off.
    const double warped = 2 * kSamplingRate * std::tan(std::numbers::pi * cutoff / kSamplingRate);
    constexpr std::array kDampings = {0.765367, 1.847759};
    double gain = 1;
    for (size_t i = 0; i < sections_.size(); ++i) {
      // The analogue section 1 / (1 + damping s + s^2) becomes a digital one.
      const double first = 2 * kSamplingRate * kDampings[i] / warped;
      const double second = 4 * kSamplingRate * kSamplingRate / (warped * warped);
      const double divisor = second + first + 1;
      gain /= divisor;
      sections_[i].feedback1 = static_cast<float>((2 - 2 * second) / divisor);
      sections_[i].feedback2 = static_cast<float>((second - first + 1) / divisor);
    }
    gain_ = static_cast<float>(gain);
  }

  float Filter(float value) {
    value *= gain_;
    for (Section& section : sections_) {
      value -= section.previous1 * section.feedback1;
      const float newest = value - section.previous2 * section.feedback2;
      value = newest + section.previous1 * 2;
      value += section.previous2;
      section.previous2 = section.previous1;
      section.previous1 = newest;
    }
    return value;
  }

 private:
  struct Section {
    float feedback1 = 0;
    float feedback2 = 0;
    float previous1 = 0;
    float previous2 = 0;
  };

  std::array<Section, 2> sections_;
  float gain_ = 0;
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

Series Filtered(const Series& input, int cutoff) {
  constexpr int kWarmUp = 50;
  LowPassFilter filter(cutoff);
  Series output(input.GetCount());
  int first = 0;
  while (first < input.GetCount() && !input.Has(first)) ++first;
  for (int i = first, last = first; i < input.GetCount(); ++i) {
    if (!input.Has(i)) continue;
    for (int n = 0; n < kWarmUp && i == first; ++n) filter.Filter(input[i]);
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

// By how many places the filter is late: the mean of the offsets at which its output comes nearest
// to each input. -1 when the series is too short to tell.
int EstimateDelay(const Series& input, const Series& output) {
  constexpr int kLongestDelay = 20;
  int64_t sum = 0;
  int64_t count = 0;
  for (int i = 0; i < input.GetCount() - kLongestDelay; ++i) {
    if (!input.Has(i)) continue;
    int best = 0;
    float least = INFINITY;
    for (int offset = 0; offset < kLongestDelay; ++offset) {
      const float difference = std::abs(input[i] - output[i + offset]);
      if (difference < least) {  // false where there is no output
        least = difference;
        best = offset;
      }
    }
    sum += best;
    ++count;
  }
  if (count == 0) return -1;
  return static_cast<int>(sum / count + (sum % count * 2 > count ? 1 : 0));
}

}  // namespace

bool C3DTrackStream::SmoothAxis(Axis axis, int first_frame, int end_frame, int cutoff) {
  if (cutoff <= 0 || cutoff * 2 >= kSamplingRate) return false;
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
  const Series output = Filtered(input, cutoff);
  const int delay = EstimateDelay(input, output);
  if (delay < 0) return false;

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

void C3DTrackStream::Smooth(int first_frame, int end_frame, int cutoff) {
  if (end_frame < 0) end_frame = GetCount();
  for (const Axis axis : {Axis::kX, Axis::kY, Axis::kZ}) {
    SmoothAxis(axis, first_frame, end_frame, cutoff);
  }
  SetModified(true);
}
