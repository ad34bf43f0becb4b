// The assets pane with what a short session leaves in it, and its dialogs.

#include <QApplication>
#include <QDialog>
#include <QPushButton>
#include <functional>

#include "tools/scene-pictures/sitting.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/document/items/data_item.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/file_manager.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/tracking/tracker.h"

namespace {

using namespace std::chrono_literals;

// Records three takes of a second each, has their trajectories made in edit mode and gives one of
// them a title and a note, so that the tree has something to show.
void FillProjectWithTakes(Sitting& sitting) {
  for (int take = 0; take < 3; ++take) {
    SetRecordingState(true);
    sitting.RunFor(1s);
    SetRecordingState(false);
  }
  StartStopAllCameras(false);
  SetAppMode(AppMode::kEdit);
  // Has to stand before TrajectorizeAll(): it only starts a timer, which accepts the options while
  // that call waits for them.
  InComingDialog([](QDialog& options) { options.accept(); });
  GetMainFrame()->TrajectorizeAll();
  while (GetTracker().IsTrajectorizing()) sitting.RunFor(200ms);
  RetitleItem({DataKind::k3DTake, 1}, "Walk", "The best of the three");
  GetMainFrame()->ShowChanges();
}

}  // namespace

void PictureAssets(Sitting& sitting) {
  FillProjectWithTakes(sitting);
  CMainFrame& frame = *GetMainFrame();
  auto& pane = *static_cast<CFileManagerDlg*>(frame.findChild<QWidget*>("301"));
  AssetTree& tree = pane.GetTree();
  // Opens the context menu of a node as a right click would. The signal returns with the menu
  // still open, so the whole screen can be saved with it before it is closed.
  const auto save_popup = [&](const char* name, AssetItemData node) {
    tree.Expand(node, true);
    tree.setCurrentItem(tree.Find(node));
    Q_EMIT tree.customContextMenuRequested(tree.visualItemRect(tree.currentItem()).topRight());
    sitting.Save(name);
    if (QWidget* const popup = QApplication::activePopupWidget()) popup->close();
  };
  // Runs an entry of the pane's menu by its id and pictures the dialog that it opens. Rejecting
  // the dialog lets entry.run() return without carrying the command out.
  const auto save_dialog = [&](const char* name, int command) {
    InComingDialog([&sitting, name](QDialog& dialog) {
      sitting.SaveAtOnce(name, &dialog);
      dialog.reject();
    });
    for (const AssetMenuEntry& entry : pane.GetMenu()) {
      if (entry.id == command) entry.run();
    }
  };

  save_popup("assets-take", {AssetKind::k3DTake, 1});
  // These three commands come after the popup of the take, which has made the take the current
  // item.
  save_dialog("properties", 33069);
  save_dialog("save-data", 33071);
  save_dialog("open-data", 33053);
  save_popup("assets-model", {AssetKind::kSkeleton, CurrentDataItem(DataKind::kSkeleton)});
  // Returns with its dialog still open, so the dialog can be looked up and pictured from here,
  // without InComingDialog().
  pane.RenameMarkerset(CurrentDataItem(DataKind::kSkeleton));
  auto* const rename = frame.findChild<QDialog*>("424");
  auto* const markers = rename->findChild<QTreeWidget*>();
  markers->setCurrentItem(markers->topLevelItem(2));
  markers->editItem(markers->currentItem());
  sitting.Save("rename-markerset", rename);
  for (QPushButton* const button : rename->findChildren<QPushButton*>()) {
    // Qt marks a button's shortcut with an ampersand in its text, so "&Cancel" has to be compared
    // without it.
    if (button->text().remove('&') == "Cancel") button->click();
  }
}
