#include "workstation/document/fbx/fbx_take.h"

#include "workstation/base/mocap_archive.h"
#include "workstation/data/trajectories/track_stream_array.h"

namespace {

// A timecode's frames count as hundredths of a second, whatever its rate.
int64_t FbxTimeOf(const Vistrel::sTimeCode& timecode) {
  const int64_t seconds = (timecode.Hours() * 60 + timecode.Minutes()) * 60 + timecode.Seconds();
  return (seconds * 100 + timecode.Frame()) * kFbxTick;
}

int CountFbxSamples(double seconds, int rate) {
  constexpr double kRounding = 0.01;      // frame times are floats
  constexpr double kMost = 86'400 * 250;  // a day at the highest rate
  const double count = seconds * rate + kRounding;
  if (count > kMost) throw ArchiveDataError("The take can't be exported: its times are damaged.");
  return count > 0 ? static_cast<int>(count) : 0;
}

}  // namespace

FbxTake::FbxTake(C3DTrackStreamArray& takes, int take, const CMoCapArchive& archive)
    : takes_(takes), name_(FbxName(takes.GetTakeName(take))) {
  if (!takes.SelectWholeTake(take)) throw ExportStopped();
  for (int i = 0; const C3DTrackStream* const track = takes.GetTrackStream(i); ++i) {
    marker_names_.push_back(FbxMarkerName(track->GetModelName(), track->GetMarkerName()));
  }

  const bool is_alone = archive.fbx_take >= 0;
  const int first = is_alone ? archive.export_first_frame : 0;
  const bool has_end = is_alone && archive.export_end_frame > 0;
  const int end = has_end ? archive.export_end_frame : takes.GetTakeLength(take);
  const auto time_or = [&](int frame, int fallback) {
    const double time = takes.GetFrameTime(frame);
    return time >= 0 ? time : static_cast<double>(fallback) / takes.GetFrameRate();
  };
  const int rate = archive.export_frame_rate;
  first_time_ = time_or(first, first);
  interval_ = rate >= 1 ? 1.0 / rate : 0.01;
  instants_.resize(CountFbxSamples(time_or(end - 1, end) - first_time_, rate));
  for (int sample = 0; auto& [before, after, fraction] : instants_) {
    takes.FindFrameAtTime(GetTime(sample++), before, after, fraction);
  }

  const Vistrel::sTimeCode timecode = takes.GetFrameTimecode(first);
  has_timecode_ = timecode.valid;
  if (has_timecode_) start_ = FbxTimeOf(timecode);
}

float FbxTake::GetTime(int sample) const {
  return static_cast<float>(first_time_ + sample * interval_);
}

CVector3 FbxTake::GetPlace(int marker, int sample) const {
  const auto& [before, after, fraction] = instants_[sample];
  C3DTrack between;
  const bool is_seen = takes_.GetTrackStream(marker)->Interpolate(between, before, after, fraction);
  return is_seen ? FbxPlace(between.position) : CVector3{};
}

CVector3 FbxTake::GetPlaceInFirstFrame(int marker) const {
  const C3DTrack* const sample = takes_.GetTrackStream(marker)->GetTrack(0);
  return sample != nullptr ? FbxPlace(sample->position) : CVector3{};
}
