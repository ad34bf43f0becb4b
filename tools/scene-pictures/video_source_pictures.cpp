// Where video cameras are added to the scene, and the settings of the three kinds of them.

#include <QApplication>
#include <QDialog>
#include <QListWidget>

#include "tools/scene-pictures/sitting.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/file_manager.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/reference-video/windows/select_scene_camera_dialog.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/controls/property_grid.h"

namespace {

void PictureCameraSelection(Sitting& sitting) {
  using Dialog = CSelectSceneAVCamera;
  for (const auto& [mode, name] : {std::pair(Dialog::Mode::kMarkerCameras, "add-scene-camera"),
                                   {Dialog::Mode::kVideoDevices, "add-webcam"}}) {
    // Has to be arranged before DoModal, which does not return until the dialog is closed. The
    // name is copied into the function, which runs later, from within the dialog.
    InComingDialog([&sitting, name = name](QDialog& dialog) {
      dialog.findChild<QListWidget*>()->setCurrentRow(0);
      sitting.SaveAtOnce(name, &dialog);
      // Ends DoModal without accepting the choice, so that the loop can go on to the other mode.
      dialog.reject();
    });
    Dialog(mode).DoModal(GetMainFrame());
  }
}

}  // namespace

void PictureVideoSources(Sitting& sitting) {
  PictureCameraSelection(sitting);
  MakeSceneCamera(0);
  AddVideoDevices({"HD Webcam", "Lumora Camera2001"});

  auto& pane = *static_cast<CFileManagerDlg*>(GetMainFrame()->findChild<QWidget*>("301"));
  AssetTree& tree = pane.GetTree();
  // Rows under a closed branch have no place on the screen, and the menu is put at the row's
  // corner.
  tree.Expand({AssetKind::kSceneCameras}, true);
  auto* const dialog = GetMainFrame()->findChild<QDialog*>("397");
  auto* const grid = dialog->findChild<PropertyGrid*>();
  // Saves two pictures for a source, such as source-webcam-menu and source-webcam. The source is
  // made the current item first, as both the menu and the properties are opened for it.
  const auto save = [&](const char* name, AssetItemData node, const char* row) {
    tree.setCurrentItem(tree.Find(node));
    Q_EMIT tree.customContextMenuRequested(tree.visualItemRect(tree.currentItem()).topRight());
    sitting.Save(QString(name) + "-menu");
    // The menu must be gone before the properties are opened and pictured.
    if (QWidget* const popup = QApplication::activePopupWidget()) popup->close();
    pane.OpenSourceProperties();
    grid->Select(grid->Find(row));
    sitting.Save(name, dialog);
  };
  save("source-webcam", {AssetKind::kSceneVideoDevice, 0}, "ViewPlaneDistance");
  save("source-lumora-video", {AssetKind::kSceneVideoDevice, 1}, "Exposure");
  save("source-marker-camera", {AssetKind::kSceneMarkerCamera, 0}, "Framerate");
  // Takes away the source whose settings the dialog showed last, while the dialog is still open.
  RevertSceneCamera(0);
  sitting.Save("source-gone", dialog);
  dialog->close();
  // Removes the sources added above, so that later topics do not find them.
  DocRemoveAllSceneAVCameras();
}
