/*
 * Presents a take as evenly counted samples with FBX times and places. The constructor selects the
 * take first, because the samples, the names and the timecode are read from the current one.
 * Places are interpolated on demand, and the runs are built from the same lookup, so both agree on
 * where a marker is missing.
 */
#include "workstation/document/fbx/fbx_take.h"

#include <algorithm>
#include <iterator>

#include "workstation/base/export_report.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/fbx/fbx_text.h"

namespace {

// How many frames of the timecode make a second. Nobody says so, but the take shows how far they
// count.
int FindTimecodeRate(const C3DTrackStreamArray& takes) {
  // Picks the lowest listed rate above the highest frame number: 24 gives 25, and 29 gives 30.
  // Beyond the list it is one more than that number, so 119 gives 120.
  constexpr int kRates[] = {24, 25, 30, 50, 60, 100};
  int last = 0;
  for (int frame = 0; frame < takes.GetTakeFrameCount(-1); ++frame) {
    last = std::max(last, takes.GetFrameTimecode(frame).Frame());
  }
  const auto* const rate = std::ranges::upper_bound(kRates, last);
  return rate != std::end(kRates) ? *rate : last + 1;
}

int64_t FbxTimeOf(const Vistrel::sTimeCode& timecode, int timecode_rate) {
  const int64_t seconds = (timecode.Hours() * 60 + timecode.Minutes()) * 60 + timecode.Seconds();
  // Multiplying before dividing keeps the fraction: frame 12 of 24 is half a second, where 12 / 24
  // would be 0.
  return seconds * kFbxSecond + timecode.Frame() * kFbxSecond / timecode_rate;
}

TakeSamples OpenFbxTake(C3DTrackStreamArray& takes, int take, const TakeSpan& span) {
  if (!takes.SelectWholeTake(take)) throw ExportStopped();
  return {takes, span};
}

std::string FbxTrajectoryName(std::string_view name) { return FbxName(name, std::string::npos); }

}  // namespace

FbxTake::FbxTake(C3DTrackStreamArray& takes, int take, const TakeSpan& span)
    : takes_(takes), samples_(OpenFbxTake(takes, take, span)) {
  ExportNames markers(kLongestFbxName);
  marker_names_ = NameTrajectories(takes, &FbxTrajectoryName, model_names_, markers);
  remark_ = model_names_.GetRemark().empty() ? markers.GetRemark() : model_names_.GetRemark();
  const Vistrel::sTimeCode timecode = takes.GetFrameTimecode(samples_.GetAt(0).before);
  has_timecode_ = timecode.valid;
  // Without a valid timecode the take starts at time 0.
  if (has_timecode_) start_ = FbxTimeOf(timecode, FindTimecodeRate(takes));
}

std::optional<CVector3> FbxTake::FindPlace(int marker, int sample) const {
  const auto [before, after, fraction] = samples_.GetAt(sample);
  const C3DTrackStream& track = *takes_.GetTrackStream(marker);
  const C3DTrack* const from = track.GetTrack(before);
  const C3DTrack* const to = track.GetTrack(after);
  // Both neighbouring frames have to show the marker, so a sample between a seen and an unseen one
  // belongs to the gap.
  if (from == nullptr || to == nullptr) return {};
  return FbxPlace(Lerp(from->position, to->position, fraction));
}

std::vector<FbxTake::Run> FbxTake::FindRuns(int marker) const {
  std::vector<Run> runs;
  for (int sample = 0; sample < GetSampleCount(); ++sample) {
    if (!FindPlace(marker, sample)) continue;
    // Seen samples 0, 1 and 4 give the runs 0 to 2 and 4 to 5: at sample 4 the last end is 2, so a
    // new run begins.
    if (runs.empty() || runs.back().end < sample) runs.push_back({sample, sample});
    runs.back().end = sample + 1;
  }
  return runs;
}

int64_t FbxTake::GetPeriod() const { return kFbxSecond / samples_.GetRate(); }

int64_t FbxTake::GetTime(int sample) const {
  // Worked out from the start each time; adding up periods would add up their rounding too.
  return start_ + sample * kFbxSecond / samples_.GetRate();
}
