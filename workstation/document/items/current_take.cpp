/*
 * Switches what is played and brings along what was recorded with it. The two setters pass their
 * refusals first, which are running cameras, frames that would be lost and, for a 3D take, unsaved
 * edits, and change the selection afterwards. Change::kTakes is noted last, when the new take and
 * its images are in place.
 */
#include "workstation/document/items/current_take.h"

#include "workstation/base/timeline_values.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/images_of_take.h"
#include "workstation/document/items/data_commands.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/document/scene_video_of_take.h"
#include "workstation/document/take_command.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

void ResetTrackedModels() {
  for (const auto& model : DocHoldSkeletons()) {
    if (!model->IsEnabled()) continue;
    model->ResetToReference();
    model->BumpReaders();
  }
}

}  // namespace

bool IsPlayedTake(DataKind kind, int take) {
  // Both halves must hold: while trajectories are played, the current 2D take 0 is not the played
  // one.
  return DocIs3DDataActive() == (kind == DataKind::k3DTake) && take == CurrentDataItem(kind);
}

bool SetCurrentTake(DataKind kind, int take) {
  const bool is_3d = kind == DataKind::k3DTake;
  const bool is_there = take >= 0 && take < std::ssize(ListDataItems(kind));
  // An index of -1 or behind the end stops here, before the user is asked anything.
  if (!is_there || IsPlayedTake(kind, take)) return false;
  TakeCommand command;
  if (!command.Begin() || !DataCommands::MayDropFrames()) return false;
  if (is_3d && !command.MaySelect3DTake(take)) return false;

  const WaitCursor wait;
  DocPlay(is_3d ? PlayedData::k3D : PlayedData::k2D);
  // A 2D take that is chosen while capturing isn't shown yet.
  const bool is_shown = is_3d || CurrentAppMode == AppMode::kEdit;
  // Before the tracker puts them into the take's first frame, on which it rests.
  if (is_shown) ResetTrackedModels();
  if (!is_3d) {
    DocSelect2DTake(take, CurrentAppMode == AppMode::kEdit);
  } else if (C3DTrackStreamArray& takes = *CurrentDocument().Get3DTakes();
             !takes.SelectTake(take)) {
    takes.ShowFrameAnew();  // for the models to stand in the former take again
    return false;
  } else if (CurrentAppMode == AppMode::kCapture) {
    takes.SeekTime(0);  // no timeline does it there, and its markers are in sight
  }
  // The file of the played take is read below for the video and the images, so this has to come
  // first.
  DocFollowPlayedTake();
  const bool has_video = DocFindSceneAVFile(GetFileOfPlayedTake()) != nullptr;
  if (is_shown && !has_video) DocSelectSceneAVFile(-1);  // nor any other one
  NoteChange(Change::kTakes);
  return FindImagesOfCurrentTake() >= 0;
}

void ChooseAppMode(AppMode mode) {
  // Only the step from editing to capturing drops frames. Choosing capture again, or going back to
  // edit, asks nothing.
  const bool drops_frames = mode == AppMode::kCapture && CurrentAppMode == AppMode::kEdit;
  if (drops_frames && !DataCommands::MayDropFrames()) return;
  if (mode == AppMode::kEdit && DocIs3DDataActive()) {
    DocPlayInEditMode(PlayedData::k3D);
  } else {
    SetAppMode(mode);
  }
}

void SetCurrentGrayscaleTake(int take) {
  TakeCommand command;
  if (!command.Begin() || !DataCommands::MayDropFrames()) return;
  const WaitCursor wait;
  DocSelectGrayscaleTake(take, CurrentAppMode == AppMode::kEdit);
  // The time stays the same; setting it again brings the newly selected images to it.
  DocSetPlaybackTime(CurrentTime);
  RefreshTimelineOfImages();
  NoteChange(Change::kTakes);
}
