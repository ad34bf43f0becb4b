#include "workstation/base/app_mode.h"

#include "workstation/cameras/capture_state.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/document/images_of_take.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/document/scene_video_of_take.h"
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
  if (data == PlayedData::k3D) ShowRecordingOfTrajectories();
  DocPlay(data);
  DocReload2DTake();
  if (!SelectImagesOfCurrentTake()) DocReloadGrayscaleTake();
  DocRebuildActiveCameras();
  UseSceneVideoFiles(true);
  SelectSceneVideoOfCurrentTake();
}

}  // namespace

void DocResumeLiveData() {
  if (CurrentAppMode != AppMode::kCapture || CamerasRunning) return;
  DocumentAccess& document = CurrentDocument();
  if (document.Get2DTakes() == nullptr) return;
  const bool is_live = DocIs2DDataActive() && !ShowsTake(document.Get2DTakes()) &&
                       !ShowsTake(document.GetGrayscaleTakes());
  if (is_live) return;
  BeginCapturing();
  GetHost().RefreshViews(CurrentAppMode);
  NoteChange(Change::kTakes);
}

namespace {

bool ChangeMode(AppMode mode, PlayedData data) {
  if (mode == CurrentAppMode || CamerasRunning) return false;
  mode == AppMode::kCapture ? BeginCapturing() : BeginPlaying(data);
  CurrentAppMode = mode;

  Host& host = GetHost();
  host.RefreshViews(mode);
  host.RefreshTimeline();
  host.ShowAppMode(mode);
  NoteChange(Change::kTakes);
  return true;
}

}  // namespace

bool SetAppMode(AppMode mode) {
  const bool has_only_3d = DocGet2DTakeCount() == 0 && DocGet3DTakeCount(true) > 0;
  return ChangeMode(mode, has_only_3d ? PlayedData::k3D : PlayedData::k2D);
}

void DocPlayInEditMode(PlayedData data) {
  if (!ChangeMode(AppMode::kEdit, data)) DocPlay(data);
}
