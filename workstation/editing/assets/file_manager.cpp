#include "workstation/editing/assets/file_manager.h"

#include <QBoxLayout>
#include <QMenu>
#include <algorithm>

#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/rename_markerset_dialog.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/prompt.h"

CFileManagerDlg::CFileManagerDlg(CMainFrame& frame)
    : frame_(frame),
      tree_(new AssetTree),
      rename_dialog_(new CRenameMarkersetDlg(frame.GetDataCommands(), &frame)) {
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
  UpdateTree(AssetGroup::kProject);
}

QSize CFileManagerDlg::sizeHint() const { return {220, 540}; }

void CFileManagerDlg::UpdateTree(AssetGroup group) {
  if (group != AssetGroup::kProject && std::ranges::count(kAssetGroups, group) == 0) return;
  tree_->ShowNode(DescribeAssets(group, cameras_));
  rename_dialog_->CloseIfModelIsGone();
}

void CFileManagerDlg::EnableTree(bool enabled) { tree_->setEnabled(enabled); }
void CFileManagerDlg::RenameMarkerset(int model) { rename_dialog_->SetModel(model); }

void CFileManagerDlg::ShowFullNames(bool on) {
  cameras_.full_names = on;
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
  menu->setAttribute(Qt::WA_DeleteOnClose);
  for (const AssetMenuEntry& entry : entries) {
    if (entry.id == 0) {
      menu->addSeparator();
      continue;
    }
    QAction* const action = menu->addAction(entry.text);
    action->setObjectName(QString::number(entry.id));
    action->setEnabled(entry.enabled);
    action->setCheckable(entry.checked.has_value());
    action->setChecked(entry.checked.value_or(false));
    // The menu is gone before the command's dialogs come.
    connect(
        action, &QAction::triggered, this, [run = entry.run] { RunGuarded(run); },
        Qt::QueuedConnection);
  }
  menu->popup(tree_->viewport()->mapToGlobal(place_in_tree));
}

bool CFileManagerDlg::OnDoubleClick(AssetItemData item) {
  if (item.kind != AssetKind::k2DTake && item.kind != AssetKind::k3DTake) return false;
  const DataKind kind = item.kind == AssetKind::k2DTake ? DataKind::k2DTake : DataKind::k3DTake;
  RunGuarded([&] { PlayTakeInScene(kind, item.index); });
  return true;
}
