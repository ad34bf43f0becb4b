#include <new>

#include "workstation/base/app_mode.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/images_of_take.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/document/scene_video_of_take.h"
#include "workstation/document/take_command.h"
#include "workstation/document/take_export.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/tracker.h"

namespace {

// What decides which take is shown.
struct CurrentTakes {
  AppMode mode = AppMode::kCapture;
  bool is_3d = false;
  bool has_recorded_cameras = false;  // in place of the live ones
  int recording = 0;                  // ids, 0 for none
  int trajectories = 0;

  static CurrentTakes Now() {
    const C2DStreamManager& takes_2d = *CurrentDocument().Get2DTakes();
    const C3DTrackStreamArray& takes_3d = *CurrentDocument().Get3DTakes();
    return {CurrentAppMode, takes_3d.IsActive(), takes_2d.IsPlaying(), takes_2d.GetCurrentTakeId(),
            takes_3d.GetCurrentTakeId()};
  }
  bool operator==(const CurrentTakes&) const = default;
  // Whatever stands beside it.
  bool PlaySameAs(const CurrentTakes& others) const {
    return mode == others.mode && is_3d == others.is_3d &&
           (is_3d ? trajectories == others.trajectories
                  : recording == others.recording &&
                        has_recorded_cameras == others.has_recorded_cameras);
  }
};

// Not while somebody else works with them.
bool MayTakesChange() {
  DocumentAccess& document = CurrentDocument();
  return document.Get2DTakes() != nullptr && document.Get3DTakes() != nullptr && !CamerasRunning &&
         Recording::Get().IsKept() && !GetTracker().IsTrajectorizing() && !GetHost().IsHeldUp();
}

// For the track editor, unless edits of the present ones or their Undo would be lost.
void SelectTrajectoriesOfRecording() {
  const int take = FindPlayedTrajectories();
  if (take >= 0 && !HasUnsavedTrajectories() && DocGetUndoCount(UndoType::kTrackSample) == 0) {
    CurrentDocument().Get3DTakes()->SelectTake(take);
  }
}

void FollowSynchronisation() {
  if (!CurrentDocument().Get2DTakes()->IsPlaying()) return;
  SetSynchronisationState(DocGet2DManagerFlag());
  // What the cameras told when they stopped may still be on its way.
  GetHost().PostMessage(HostMessage::kSynchronised, DocGet2DManagerFlag());
}

// Behind trajectories their recording, and the other way round.
void SelectCompanion() {
  if (DocIs3DDataActive()) {
    SelectRecordingOfTrajectories();
  } else if (CurrentAppMode == AppMode::kEdit) {
    CurrentDocument().Get2DTakes()->ReloadCurrentTake();
    SelectTrajectoriesOfRecording();
  }
  if (CurrentAppMode == AppMode::kEdit) DocRebuildActiveCameras();  // with their reconstruction
  FollowSynchronisation();
}

void SelectVideoAndImages() {
  // While capturing, a 2D take is only chosen to be played later.
  if (DocIs2DDataActive() && CurrentAppMode == AppMode::kCapture) return;
  SelectSceneVideoOfCurrentTake();
  if (!SelectImagesOfCurrentTake() && CurrentAppMode == AppMode::kEdit) DocReloadGrayscaleTake();
}

}  // namespace

void DocFollowPlayedTake() {
  static CurrentTakes followed;
  if (!MayTakesChange() || CurrentTakes::Now() == followed) return;
  const bool is_another = !CurrentTakes::Now().PlaySameAs(followed);
  try {
    SelectCompanion();
    if (is_another) SelectVideoAndImages();
  } catch (const std::bad_alloc&) {
    GetHost().ShowMessage("There isn't enough memory to show the take.");
  }
  followed = CurrentTakes::Now();
  GetHost().RefreshViews(CurrentAppMode);
  DocSetPlaybackTime(is_another ? 0 : +CurrentTime);
  if (is_another) {
    GetHost().RefreshTimeline();
  } else if (!followed.is_3d) {  // Its trajectories were others meanwhile, or were read anew.
    GetHost().PostMessage(HostMessage::kRefreshTakes);
  }
  NoteChange(Change::kTakes);
  NoteChange(Change::kCalibrations);
}
