/*
 * Lets a test use the assets pane as a user would, without showing a popup. OpenTakes writes small
 * take files and loads them, Select marks nodes in the tree, and Choose runs the entry that the
 * pane's menu offers for them. The window is brought up to date with ShowChanges before nodes are
 * looked up and after an entry has run.
 */
#pragma once

#include <gtest/gtest.h>

#include "workstation/base/testing/test_folder.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/file_manager.h"
#include "workstation/reference-video/windows/av_pane.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

// A main window with the assets pane and a new project, before a user whose answers are laid out.
class AssetsTest : public testing::Test {
 protected:
  AssetsTest() { document_.OnNewDocument(); }
  // The mode outlives the fixture, so the next test gets it back as capture.
  ~AssetsTest() override { SetAppMode(AppMode::kCapture); }

  // Takes called "a", "b" and so on, of 10 frames; the first is current.
  void OpenTakes(DataKind kind, int count) {
    for (int i = 0; i < count; ++i) {
      // A count of 3 gives "a", "b" and "c".
      const std::string title(1, static_cast<char>('a' + i));
      document_.LoadFile(kind == DataKind::k2DTake
                             ? Write2DTakeFile(folder_ / title + ".pt2", title, 10)
                             : Write3DTakeFile(folder_ / title + ".pt3", title, 10));
    }
    // Loading may have made another take current.
    PlayTakeInScene(kind, 0);
    frame_.ShowChanges();
  }
  std::shared_ptr<CSkeleton2> AddModel(std::shared_ptr<CSkeleton2> model) {
    DocAddSkeleton(model);
    frame_.ShowChanges();
    return model;
  }

  void Select(const std::vector<AssetItemData>& nodes) {
    frame_.ShowChanges();
    // Drops the former selection; the loop then adds the other nodes. The list must not be empty.
    tree_.setCurrentItem(tree_.Find(nodes.front()), 0, QItemSelectionModel::ClearAndSelect);
    for (const AssetItemData node : nodes) tree_.Find(node)->setSelected(true);
  }
  // An entry of the nodes' popup.
  void Choose(const std::vector<AssetItemData>& nodes, int id) {
    Select(nodes);
    for (const AssetMenuEntry& entry : pane_->GetMenu()) {
      // A disabled entry counts as not offered, and the test fails below.
      if (entry.id != id || !entry.enabled) continue;
      entry.run();
      return frame_.ShowChanges();
    }
    ADD_FAILURE() << id << " isn't offered";
  }

  WindowParts MakeParts() {
    WindowParts parts = MakeQuietParts();
    parts.make_assets_pane = [this](CMainFrame& frame) {
      return pane_ = new CFileManagerDlg(frame);
    };
    parts.video_source_pane = std::make_unique<CAVPane>();
    return parts;
  }

  const TestFolder folder_;
  ScriptedPrompt user_;
  // The order of these members matters: MakeParts stores a function that sets pane_ while frame_
  // is built, and tree_ is taken from pane_ after that.
  CFileManagerDlg* pane_ = nullptr;
  WindowParts parts_ = MakeParts();
  CMainFrame frame_{parts_, nullptr};
  AssetTree& tree_ = pane_->GetTree();
  CMoCapDoc document_;
};
