#include "workstation/data/trajectories/take_samples.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "workstation/base/archive.h"
#include "workstation/data/trajectories/track_stream_array.h"

TakeSamples::TakeSamples(const C3DTrackStreamArray& takes, const TakeSpan& span)
    : rate_(span.frame_rate != 0 ? span.frame_rate : takes.GetFrameRate()),
      take_rate_(takes.GetFrameRate()),
      first_frame_(std::max(span.first_frame, 0)) {
  if (rate_ <= 0) throw ArchiveDataError("The take can't be exported: its frame rate is 0.");
  int end = takes.GetTakeFrameCount(-1);
  if (span.end_frame != TakeSpan::kToTheEnd) end = std::min(end, span.end_frame);
  if (end <= first_frame_)
    throw ArchiveDataError("The take can't be exported: there are no frames.");
  // From the first frame up to and including the last.
  const int64_t steps = int64_t{end - 1 - first_frame_} * rate_ / take_rate_;
  count_ = static_cast<int>(std::min<int64_t>(steps, std::numeric_limits<int>::max() - 1)) + 1;
}

// Takes number their frames by time, so that counting is exact where the times of single frames are
// measured ones.
TakeSamples::Instant TakeSamples::GetAt(int sample) const {
  const int64_t position = int64_t{sample} * take_rate_;  // in frames of the take, times the rate
  const int before = first_frame_ + static_cast<int>(position / rate_);
  const auto rest = static_cast<float>(position % rate_);
  return {before, rest > 0 ? before + 1 : before, rest / static_cast<float>(rate_)};
}
