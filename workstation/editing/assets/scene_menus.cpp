/*
 * Builds the context menus for the scene nodes of the asset tree. MakeSceneMenu picks a builder by
 * the node's kind, and the entries carry lambdas that act on the document, the recorder or the
 * frame when chosen. Ticks, enabled states and names are read while the menu is built and show
 * that moment only. The lambdas keep the pane as a pointer and indexes by value, so the pane must
 * outlive the menu and an index means what it meant when the menu was made.
 */
#include "workstation/editing/assets/scene_menus.h"

#include "workstation/base/text.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/file_manager.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/reference-video/windows/select_scene_camera_dialog.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/prompt.h"

namespace {

using SceneCameraMode = CSelectSceneAVCamera::Mode;

void NoteSceneCameras() {
  if (CMoCapDoc* const document = GetDocument()) document->NoteSceneCameras();
}

void AddSceneCameras(CFileManagerDlg& pane, SceneCameraMode mode) {
  if (!CSelectSceneAVCamera(mode).DoModal(&pane.GetFrame())) return;
  NoteSceneCameras();
  // The views are refreshed before the group is expanded, so that the rows of the new cameras can
  // be there when it opens.
  pane.GetFrame().RefreshViews(CurrentAppMode);
  pane.GetTree().Expand({AssetKind::kSceneCameras}, true);
}

AssetMenu MakeSceneCameraGroupMenu(CFileManagerDlg* pane) {
  return {
      {33200, "Add Lumora Camera",
       [=] { AddSceneCameras(*pane, SceneCameraMode::kMarkerCameras); }},
      {33135, "Add Generic Camera",
       [=] { AddSceneCameras(*pane, SceneCameraMode::kVideoDevices); }},
  };
}

// Whether webcams record with the takes is one choice, and each marker camera has its own.
AssetMenuEntry RecordingCheck(bool checked, const std::function<void()>& toggle) {
  // The true enables the entry; checked sets only its tick.
  return {33161, "Enable Recording", toggle, true, checked};
}

AssetMenuEntry PropertiesOfSource(int id, const char* text, CFileManagerDlg* pane) {
  return {id, text, [=] { pane->OpenSourceProperties(); }};
}

// "Active" of a video camera and "Set Current" of a file; the selected one is given up.
void ToggleSceneSource(CFileManagerDlg& pane, AssetItemData item) {
  // Cameras and files are counted separately, so index 0 can find one of each. The kind has to
  // match too, or choosing a file would also switch a camera.
  if (const auto camera = DocGetSceneAVCamera(item.index);
      item.kind == AssetKind::kSceneVideoDevice && camera != nullptr) {
    const bool is_in_use = camera == DocGetCurrentSceneAVCamera();
    // Both arms need one type, so the cast drops whatever the first call returns.
    is_in_use ? void(DocSelectSceneAVCamera(-1)) : SelectVideoDevice(item.index);
  }
  if (const auto file = DocGetSceneAVFile(item.index);
      item.kind == AssetKind::kSceneVideoFile && file != nullptr) {
    // An index of -1 selects nothing. With file 1 current, choosing 1 passes -1 and choosing 0
    // passes 0.
    DocSelectSceneAVFile(file == DocGetCurrentSceneAVFile() ? -1 : item.index);
  }
  pane.ShowSelectedSourceProperties();
}

AssetMenu MakeVideoDeviceMenu(CFileManagerDlg* pane, AssetItemData device) {
  const auto remove = [=] {
    DocRemoveSceneAVCamera(device.index);
    CurrentDocument().SetModifiedFlag(true);
    NoteSceneCameras();
  };
  const auto toggle_recording = [] {
    SceneVideoRecordingEnabled = !SceneVideoRecordingEnabled;
    CurrentDocument().SetModifiedFlag(true);  // a project keeps it
  };
  const auto toggle_preview = [] {
    ScenePreviewEnabled = !ScenePreviewEnabled;
    CurrentDocument().SetModifiedFlag(true);  // a project keeps it
    // Told last, when the flag already has its new value.
    Recording::Get().FollowScenePreview();
  };
  return {{33133, "Active", [=] { ToggleSceneSource(*pane, device); }},
          {33134, "Remove", remove},
          {},
          RecordingCheck(SceneVideoRecordingEnabled, toggle_recording),
          {33162, "Enable Preview", toggle_preview, true, ScenePreviewEnabled.load()},
          {},
          PropertiesOfSource(33138, "Properties...", pane)};
}

AssetMenu MakeSceneMarkerCameraMenu(CFileManagerDlg* pane, int slot) {
  const std::shared_ptr<CCameraBase> camera = DocGetCamera(slot);
  if (camera == nullptr) return {};
  // Recording is toggled by the camera's id and not by its slot, so the entry still means this
  // camera if the slots shift while the menu is open.
  const int32_t id = camera->GetId();
  const auto toggle_recording = [=] {
    DocToggleGrayscaleRecording(id);
    CurrentDocument().SetModifiedFlag(true);  // a project keeps it
  };
  return {{33150, "Revert to Marker Capture", [=] { RevertSceneCamera(slot); }},
          {},
          RecordingCheck(DocIsGrayscaleRecordingEnabled(id), toggle_recording),
          {},
          PropertiesOfSource(33138, "Properties...", pane)};
}

AssetMenu MakeMarkerCameraMenu(CFileManagerDlg* pane, int slot) {
  const std::shared_ptr<CCameraBase> camera = DocGetCamera(slot);
  // Only this type can film for the scene; other cameras and empty slots get no menu.
  if (camera == nullptr || camera->GetTypeCode() != SceneItemType::kLumoraCam) return {};
  return {{33182, "&Switch to Scene Camera", [=] { pane->FilmWithCamera(slot); }}};
}

// --- Files ---

AssetMenuEntry OpenVideos(CFileManagerDlg* pane) {
  return {33124, "&Open...",
          [=] { pane->GetFrame().GetDataCommands().OpenData(DataKind::kSceneVideo); }};
}

AssetMenu MakeSceneFileGroupMenu(CFileManagerDlg* pane) {
  // Either grayscale takes or videos are enough to enable Close All, since both are listed under
  // this group.
  const bool any = DocGetGrayscaleTakeCount() > 0 || DocHasSceneAVFiles();
  const auto close_all = [=] {
    if (!GetPrompt().Confirm("Close All Scene AV Files?")) return;
    DataCommands& data = pane->GetFrame().GetDataCommands();
    // Goes from the last take down, because closing one moves those after it forward. Of three
    // takes it closes 2, 1, 0; counting up, the second step would already skip one.
    for (int take = DocGetGrayscaleTakeCount() - 1; take >= 0; --take) {
      // A take that isn't closed stops everything, so the videos stay open as well.
      if (!data.CloseData(DataKind::kGrayscaleTake, take, false)) return;
    }
    // Here -1 stands for all the videos.
    DocRemoveSceneAVFile(-1);
    CurrentDocument().SetModifiedFlag(true);
  };
  return {OpenVideos(pane), {}, {33172, "Close &All", close_all, any}};
}

AssetMenu MakeGreyscaleTakeMenu(CFileManagerDlg* pane, int take) {
  constexpr DataKind kKind = DataKind::kGrayscaleTake;
  // Held as pointers so that the lambdas copy them; references to these locals would be dead by
  // the time an entry is chosen.
  CMainFrame* const frame = &pane->GetFrame();
  DataCommands* const data = &frame->GetDataCommands();
  return {
      {33173, "Set C&urrent", [=] { SetCurrentGrayscaleTake(take); }},
      {},
      OpenVideos(pane),
      {33185, "&Save", [=] { data->SaveData(kKind, take, false); }},
      {33186, "Save &As", [=] { data->SaveData(kKind, take, true); }},
      {33136, "&Close", [=] { data->CloseData(kKind, take); }},
      {},
      {33248, "&Export AVI...", [=] { frame->ExportGreyscaleAvi(DataKind::kSceneVideo, take); }},
      {},
      {33137, "&Properties...", [=] {
         EditItemProperties(frame, {kKind, take});
       }}};
}

AssetMenu MakeVideoFileMenu(CFileManagerDlg* pane, AssetItemData file) {
  // The node must be in the tree, as its row is used at once. The name is copied now, so the
  // question names the file that was clicked even if the tree changes meanwhile.
  const std::string name = pane->GetTree().Find(file)->text(0).toStdString();
  const auto close = [=] {
    if (!GetPrompt().Confirm(Format("Close Scene AV File \"%s\"?", name.c_str()))) return;
    DocRemoveSceneAVFile(file.index);
    CurrentDocument().SetModifiedFlag(true);
  };
  // Choosing this for the file that is already current gives it up, through the same toggle as a
  // webcam's Active.
  return {{33173, "Set C&urrent", [=] { ToggleSceneSource(*pane, file); }},
          {},
          OpenVideos(pane),
          {33136, "&Close", close},
          {},
          PropertiesOfSource(33137, "&Properties...", pane)};
}

}  // namespace

AssetMenu MakeSceneMenu(CFileManagerDlg& pane, AssetItemData item) {
  // A marker camera and the same camera in the scene share a slot number, so the kind alone
  // decides between switching and reverting.
  switch (item.kind) {
    case AssetKind::kCamera:
      return MakeMarkerCameraMenu(&pane, item.index);
    case AssetKind::kSceneCameras:
      return MakeSceneCameraGroupMenu(&pane);
    case AssetKind::kSceneVideoDevice:
      return MakeVideoDeviceMenu(&pane, item);
    case AssetKind::kSceneMarkerCamera:
      return MakeSceneMarkerCameraMenu(&pane, item.index);
    case AssetKind::kSceneFiles:
      return MakeSceneFileGroupMenu(&pane);
    case AssetKind::kGrayscaleTake:
      return MakeGreyscaleTakeMenu(&pane, item.index);
    case AssetKind::kSceneVideoFile:
      return MakeVideoFileMenu(&pane, item);
    // Other kinds get an empty menu, the same result as a slot without a camera.
    default:
      return {};
  }
}
