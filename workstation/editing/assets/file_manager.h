#pragma once

#include <vector>

#include "workstation/editing/assets/asset_menus.h"
#include "workstation/editing/assets/asset_nodes.h"
#include "workstation/shell/frame/assets_pane.h"

class AssetTree;
class CAVPropertiesDlg;
class CMainFrame;
class CRenameMarkersetDlg;

// The "Assets" pane: the whole project as a tree, and the place where the commands for a single
// take or model begin. What it shows is in asset_nodes.h, what it offers in asset_menus.h.
class CFileManagerDlg : public AssetsPane {
 public:
  explicit CFileManagerDlg(CMainFrame& frame);

  void UpdateTree(AssetGroup group) override;
  void EnableTree(bool enabled) override;
  void RenameMarkerset(int model) override;
  void ClearAVProperties() override;
  void UpdateAVPropertiesFrameRate() override;
  QSize sizeHint() const override;

  CMainFrame& GetFrame() const { return frame_; }
  AssetTree& GetTree() const { return *tree_; }
  // Of the nodes that are selected; empty when they have none, and while the tree is disabled.
  AssetMenu GetMenu();

  bool ShowsFullNames() const { return cameras_.full_names; }
  void ShowFullNames(bool on);

  // The window with a video source's settings follows the current node, if that is one.
  void ShowSelectedSourceProperties();
  void OpenSourceProperties();
  // Lets the active marker camera in this slot film the scene, and shows it among those that do.
  void FilmWithCamera(int slot);

 private:
  void ShowMenu(const QPoint& place_in_tree);
  bool OnDoubleClick(AssetItemData item);
  void OnDrop(AssetItemData dragged);

  CMainFrame& frame_;
  AssetTree* const tree_;
  CRenameMarkersetDlg* const rename_dialog_;
  CAVPropertiesDlg* const av_properties_;
  CameraListing cameras_{EnumerateUsbControllers()};
};
