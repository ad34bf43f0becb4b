/*
 * Switches between capturing and editing. Each mode sets where the scene's video comes from and
 * which data is played; then the mode is stored, shown by the host and the document follows the
 * played take. No switch happens while the cameras run. Parts of the document may be absent, so
 * their pointers are tested before use.
 */
#include "workstation/base/app_mode.h"

#include "workstation/cameras/capture_state.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/document/take_command.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/scene_av_sources.h"

namespace {

template <typename Takes>
void UnloadCurrentTake(Takes* takes) {
  if (takes != nullptr) takes->RemoveTake(-1, false);
}

void UseSceneVideoFiles(bool files) {
  SceneAVSources* const sources = CurrentDocument().GetSceneAVSources();
  if (sources != nullptr) sources->files_are_source = files;
}

void BeginCapturing() {
  UseSceneVideoFiles(false);
  DocPlay(PlayedData::k2D);
  DocStop2DRecording();
  DocStopGrayscaleRecording();
  DocRebuildActiveCameras();
  UnloadCurrentTake(CurrentDocument().Get2DTakes());
  UnloadCurrentTake(CurrentDocument().GetGrayscaleTakes());
}

template <typename Takes>
bool ShowsTake(Takes* takes) {
  return takes != nullptr && takes->IsPlaying();
}

void BeginPlaying(PlayedData data) {
  UseSceneVideoFiles(true);
  DocPlay(data);
}

}  // namespace

void DocResumeLiveData() {
  if (CurrentAppMode != AppMode::kCapture || CamerasRunning) return;
  DocumentAccess& document = CurrentDocument();
  if (document.Get2DTakes() == nullptr) return;
  // Live means that 2D data is active and neither the 2D nor the greyscale takes are playing; then
  // nothing has to change.
  const bool is_live = DocIs2DDataActive() && !ShowsTake(document.Get2DTakes()) &&
                       !ShowsTake(document.GetGrayscaleTakes());
  if (is_live) return;
  BeginCapturing();
  DocFollowPlayedTake();
}

namespace {

PlayedData GetDataToPlay() {
  // Without any takes the answer is 2D.
  const bool has_only_3d = DocGet2DTakeCount() == 0 && DocGet3DTakeCount(true) > 0;
  return has_only_3d ? PlayedData::k3D : PlayedData::k2D;
}

bool ChangeMode(AppMode mode, PlayedData data) {
  if (mode == CurrentAppMode || CamerasRunning) return false;
  mode == AppMode::kCapture ? BeginCapturing() : BeginPlaying(data);
  // Set before the host and the document are told, so that both find the new mode.
  CurrentAppMode = mode;
  GetHost().ShowAppMode(mode);
  DocFollowPlayedTake();  // at once, as the cameras may be started next
  return true;
}

}  // namespace

bool SetAppMode(AppMode mode) { return ChangeMode(mode, GetDataToPlay()); }

void DocPlayInEditMode(std::optional<PlayedData> data) {
  const TakeCommand command;
  const PlayedData played = data ? *data : GetDataToPlay();
  // ChangeMode also refuses when edit mode is already on, and then only the played data changes.
  if (!ChangeMode(AppMode::kEdit, played)) DocPlay(played);
}
