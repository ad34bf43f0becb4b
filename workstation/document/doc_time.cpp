/*
 * Keeps the kinds of data in step during playback. Whether 2D or 3D data is active is a single
 * flag in the 3D takes, and it decides which timecode is reported and how a playback time is
 * understood. DocSetPlaybackTime then moves 2D takes, tracks or loose 3D frames, images and the
 * reference video together.
 */
#include "workstation/base/app_mode.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/delegate.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_file.h"

void DocPlay(PlayedData data) {
  Delegate(CurrentDocument().Get3DTakes(), &C3DTrackStreamArray::SetActive,
           data == PlayedData::k3D);
}
// Without 3D takes neither kind is active, so this isn't simply the opposite of DocIs3DDataActive.
bool DocIs2DDataActive() {
  return CurrentDocument().Get3DTakes() != nullptr && !DocIs3DDataActive();
}
bool DocIs3DDataActive() {
  return Delegate(CurrentDocument().Get3DTakes(), &C3DTrackStreamArray::IsActive);
}

bool DocGetCurrentTimeCode(Vistrel::sTimeCode* timecode) {
  DocumentAccess& document = CurrentDocument();
  // A local value receives the answer, so that the caller's timecode stays untouched when none is
  // found.
  Vistrel::sTimeCode found;
  bool has_one = false;
  if (DocIs2DDataActive()) {
    has_one = document.Get2DTakes()->GetTimecode(found);
  } else if (DocIs3DDataActive()) {
    has_one = document.Get3DTakes()->GetTimecode(found);
  }
  if (has_one) *timecode = found;
  return has_one;
}

void DocSetTimecodeTracking(bool on) {
  DocumentAccess& document = CurrentDocument();
  Delegate(document.Get2DTakes(), &C2DStreamManager::SetTimecodeTracking, on);
  Delegate(document.Get3DTakes(), &C3DTrackStreamArray::SetTimecodeTracking, on);
  Delegate(document.GetGrayscaleTakes(), &CGrayscaleStreamManager::SetTimecodeTracking, on);
}

// Has no effect outside edit mode. With 3D data active the time counts from the start of the 3D
// take: if that starts at 2 s, a time of 1.02 moves the tracks to 1.02 and the rest to 3.02.
void DocSetPlaybackTime(float time) {
  if (CurrentAppMode != AppMode::kEdit) return;
  DocumentAccess& document = CurrentDocument();
  C3DTrackStreamArray* const tracks = document.Get3DTakes();
  // A 3D take may be made from a part of the take that the other data belongs to.
  const float take_time =
      DocIs3DDataActive() ? time + Delegate(tracks, &C3DTrackStreamArray::GetTakeStartTime) : time;

  Delegate(document.Get2DTakes(), &C2DStreamManager::SeekTime, take_time);
  const bool has_tracks = Delegate(tracks, &C3DTrackStreamArray::GetTrackStream, 0) != nullptr ||
                          Delegate(tracks, &C3DTrackStreamArray::GetUnlabeledCount) > 0;
  if (has_tracks) {
    tracks->SeekTime(time);
  } else {
    Delegate(document.Get3DFrames(), &C3DMarkerSetStream::SeekTime, take_time);
  }
  Delegate(document.GetGrayscaleTakes(), &CGrayscaleStreamManager::SeekTime, take_time);
  if (const std::shared_ptr<CAVFile> video = DocGetCurrentSceneAVFile()) video->Seek(take_time);
}
