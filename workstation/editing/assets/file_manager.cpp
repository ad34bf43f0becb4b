/*
 * Connects the asset tree to the document: it has the project or a single group described for the
 * tree to show, and turns double clicks, menu choices and drops into commands on takes, models and
 * cameras. UpdateTree is the way a change in the document reaches the tree, and it also brings the
 * rename dialog and the video source window up to date. What the user starts from the tree runs
 * inside RunGuarded, and menu commands and drops are queued until the menu or the drag is over.
 */
#include "workstation/editing/assets/file_manager.h"

#include <QBoxLayout>
#include <QMenu>
#include <algorithm>

#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/document/items/current_take.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/rename_markerset_dialog.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/windows/av_properties_dialog.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/prompt.h"

namespace {

// A node in the cameras group can be dragged only if the document has a camera in that slot and it
// is of type kLumoraCam.
bool MayDragAsset(AssetItemData node) {
  const auto camera = node.kind == AssetKind::kCamera ? DocGetCamera(node.index) : nullptr;
  return node.kind == AssetKind::kSceneVideoDevice || node.kind == AssetKind::kSceneMarkerCamera ||
         (camera != nullptr && camera->GetTypeCode() == SceneItemType::kLumoraCam);
}

// Marker cameras change between the two groups of cameras.
bool AcceptsAsset(AssetItemData dragged, AssetItemData target) {
  // The way back has a single target, the cameras group's own node, while a camera on its way into
  // the scene may be dropped on the scene group or on a device or marker camera in it.
  if (dragged.kind == AssetKind::kSceneMarkerCamera) return target.kind == AssetKind::kCameras;
  const bool is_for_scene = target.kind == AssetKind::kSceneCameras ||
                            target.kind == AssetKind::kSceneVideoDevice ||
                            target.kind == AssetKind::kSceneMarkerCamera;
  return dragged.kind == AssetKind::kCamera && is_for_scene;
}

}  // namespace

CFileManagerDlg::CFileManagerDlg(CMainFrame& frame)
    : frame_(frame),
      tree_(new AssetTree),
      rename_dialog_(new CRenameMarkersetDlg(frame.GetDataCommands(), &frame)),
      av_properties_(new CAVPropertiesDlg(&frame)) {
  constexpr int kLeastWidth = 166;
  setObjectName("301");
  setMinimumWidth(kLeastWidth);
  auto* const layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->addWidget(tree_);

  tree_->setObjectName("AssetTree");
  tree_->setAccessibleName("Assets");
  tree_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(tree_, &QWidget::customContextMenuRequested, this, &CFileManagerDlg::ShowMenu);
  tree_->on_double_click = [this](AssetItemData item) { return OnDoubleClick(item); };
  connect(tree_, &QTreeWidget::currentItemChanged, this,
          &CFileManagerDlg::ShowSelectedSourceProperties);
  tree_->may_drag = MayDragAsset;
  tree_->accepts_drop = AcceptsAsset;
  tree_->on_drop = [this](AssetItemData dragged) { RunGuarded([&] { OnDrop(dragged); }); };
  // Has to come last, since it uses the tree and both dialogs. It also has to be the whole project
  // first: the later updates of single groups replace nodes that are made here.
  UpdateTree(AssetGroup::kProject);
}

QSize CFileManagerDlg::sizeHint() const { return {220, 540}; }

void CFileManagerDlg::UpdateTree(AssetGroup group) {
  // A group without a node of its own is ignored, as ShowNode would find nothing to replace and
  // would insert it at the top level.
  if (group != AssetGroup::kProject && std::ranges::count(kAssetGroups, group) == 0) return;
  tree_->ShowNode(DescribeAssets(group, cameras_));
  rename_dialog_->FollowModel();
  av_properties_->ClearTargetIfGone();
}

void CFileManagerDlg::EnableTree(bool enabled) {
  tree_->setEnabled(enabled);
  // AssetTree::viewportEvent holds back the nodes' tips while the tree is disabled, so that this
  // one can appear.
  tree_->setToolTip(enabled ? "" : "Takes and models can be used once the cameras are stopped");
}

void CFileManagerDlg::RenameMarkerset(int model) { rename_dialog_->SetModel(model); }

void CFileManagerDlg::ShowFullNames(bool on) {
  cameras_.full_names = on;
  // Both groups show cameras by name, so both are described anew; the takes and models are left
  // alone.
  UpdateTree(AssetGroup::kCameras);
  UpdateTree(AssetGroup::kSceneCameras);
}

AssetMenu CFileManagerDlg::GetMenu() {
  return tree_->isEnabled() ? MakeAssetMenu(*this, tree_->GetSelection()) : AssetMenu();
}

void CFileManagerDlg::ShowMenu(const QPoint& place_in_tree) {
  const AssetMenu entries = GetMenu();
  if (entries.empty()) return;
  auto* const menu = new QMenu(this);
  // popup returns at once, so the menu outlives this function and deletes itself when closed. The
  // entries do not, which is why each action keeps its own copy of run.
  menu->setAttribute(Qt::WA_DeleteOnClose);
  for (const AssetMenuEntry& entry : entries) {
    if (entry.id == 0) {
      menu->addSeparator();
      continue;
    }
    QAction* const action = menu->addAction(entry.text);
    action->setObjectName(QString::number(entry.id));
    action->setEnabled(entry.enabled);
    // An entry without a value in checked gets no check mark at all, which differs from one that
    // is unchecked.
    action->setCheckable(entry.checked.has_value());
    action->setChecked(entry.checked.value_or(false));
    // The menu is gone before the command's dialogs come.
    connect(
        action, &QAction::triggered, this, [run = entry.run] { RunGuarded(run); },
        Qt::QueuedConnection);
  }
  // For a scroll area such as the tree, Qt gives the place in the viewport's coordinates, not in
  // the widget's.
  menu->popup(tree_->viewport()->mapToGlobal(place_in_tree));
}

// True keeps the tree from opening or closing the node, and is returned whatever becomes of the
// command. Nodes other than the three kinds of takes give false and so open or close as usual.
bool CFileManagerDlg::OnDoubleClick(AssetItemData item) {
  if (item.kind == AssetKind::kGrayscaleTake) {
    RunGuarded([&] { SetCurrentGrayscaleTake(item.index); });
    return true;
  }
  if (item.kind != AssetKind::k2DTake && item.kind != AssetKind::k3DTake) return false;
  const DataKind kind = item.kind == AssetKind::k2DTake ? DataKind::k2DTake : DataKind::k3DTake;
  RunGuarded([&] { PlayTakeInScene(kind, item.index); });
  return true;
}

// --- Video sources ---

void CFileManagerDlg::ClearAVProperties() { av_properties_->ClearTarget(); }
void CFileManagerDlg::UpdateAVPropertiesFrameRate() { av_properties_->FollowFrameRate(); }

// Also runs in the middle of ShowNode, which clears the current node and sets it again. Without a
// current node, or with one that is no video source, the window keeps what it shows.
void CFileManagerDlg::ShowSelectedSourceProperties() {
  const QTreeWidgetItem* const current = tree_->currentItem();
  const AssetItemData item = current != nullptr ? AssetTree::DataOf(*current) : AssetItemData();
  if (item.kind == AssetKind::kSceneVideoDevice) {
    av_properties_->ShowSource(DocGetSceneAVCamera(item.index));
  } else if (item.kind == AssetKind::kSceneVideoFile) {
    av_properties_->ShowSource(DocGetSceneAVFile(item.index));
  } else if (item.kind == AssetKind::kSceneMarkerCamera) {
    // The cast gives null when the slot is empty or its camera is of another class.
    av_properties_->ShowCamera(std::dynamic_pointer_cast<CLumoraCam>(DocGetCamera(item.index)));
  }
}

void CFileManagerDlg::OpenSourceProperties() {
  ShowSelectedSourceProperties();
  av_properties_->show();
  av_properties_->raise();
  av_properties_->activateWindow();
}

void CFileManagerDlg::FilmWithCamera(int slot) {
  if (MakeSceneCamera(slot)) tree_->Expand({AssetKind::kSceneCameras}, true);
}

// AcceptsAsset lets just two kinds through, so what is not a scene marker camera is a kCamera
// here, and its index is the camera's slot. The question is asked only if the move would crowd the
// USB controller; refusing it leaves the camera where it was.
void CFileManagerDlg::OnDrop(AssetItemData dragged) {
  if (dragged.kind == AssetKind::kSceneMarkerCamera) {
    RevertSceneCamera(dragged.index);
  } else if (!WouldCrowdUsbController(dragged.index) ||
             GetPrompt().Confirm("This camera is sharing a USB controller with other cameras.  "
                                 "Greyscale may not display correctly.  Continue?")) {
    FilmWithCamera(dragged.index);
  }
}
