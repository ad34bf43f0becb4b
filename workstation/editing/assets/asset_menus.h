#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "workstation/document/items/data_item.h"
#include "workstation/editing/assets/asset_nodes.h"

class CFileManagerDlg;
class QWidget;

// A line of a node's popup; a separator has the id 0.
struct AssetMenuEntry {
  int id = 0;
  const char* text = "";
  std::function<void()> run = {};
  bool enabled = true;
  std::optional<bool> checked = {};
};
using AssetMenu = std::vector<AssetMenuEntry>;

// The popup of the selected nodes, by the first of them; empty when it has none. What the main
// window can't do isn't in it.
AssetMenu MakeAssetMenu(CFileManagerDlg& pane, const std::vector<AssetItemData>& selection);

// "Set Current" of a 2D or 3D take, with its images in the 3D windows.
void PlayTakeInScene(DataKind kind, int take);

// Shows an item's file and lets the user change its title and comments.
void EditItemProperties(QWidget* parent, DataItem item);
