#pragma once

#include "workstation/editing/assets/asset_menus.h"

// The popups of the scene's cameras and videos, and of a marker camera that could film the scene;
// empty for any other node.
AssetMenu MakeSceneMenu(CFileManagerDlg& pane, AssetItemData item);
