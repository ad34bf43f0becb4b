/*
 * Tests the assets pane at three levels: the node descriptions without a window, the tree with its
 * menus, tips and mouse handling, and the dialog that renames a model's markers. Descriptions are
 * compared as a single line of text made by OutlineOf. Commands are chosen by their menu ids, and
 * the answers and files the user would give are queued in user_ beforehand, in the order they will
 * be asked for. The rename tests share a fixture that edits the second of two models, so that
 * deleting the first one shifts its index.
 */
#include "workstation/editing/assets/file_manager.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QDialog>
#include <QMenu>
#include <QPushButton>
#include <QTest>
#include <QToolTip>
#include <filesystem>

#include "workstation/base/app_mode.h"
#include "workstation/base/timeline_values.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/document/undo_action.h"
#include "workstation/editing/testing/assets_for_tests.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/tracking/files/model_file.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// As if it were bound to a device.
struct PluggedCamera : CCameraBase {
  using CCameraBase::CCameraBase;
  // The type is what sets it apart in the outline: the plain CCameraBase added further down is
  // listed under "Not Connected".
  SceneItemType GetTypeCode() const override { return SceneItemType::kLumoraCam; }
};

// Children follow their parent in brackets: A with the children B and C, where C has a child D,
// gives "A [B, C [D]]".
std::string OutlineOf(const AssetNode& node) {
  std::string text = node.text;
  for (const AssetNode& child : node.children) {
    text += (&child == &node.children.front() ? " [" : ", ") + OutlineOf(child);
  }
  return node.children.empty() ? text : text + "]";
}

TEST(AssetNodes, CamerasHangUnderTheirControllersAndHubs) {
  struct Cameras : DocumentAccess {
    std::shared_ptr<CCameraBase> GetCamera(int n, SceneItemType, bool) override {
      return n < std::ssize(all) ? all[n] : nullptr;
    }
    std::vector<std::shared_ptr<CCameraBase>> all;
  } document;
  // Each part of a path that ends in a backslash becomes a level. The first two cameras therefore
  // share Hub 2, and the "x" after the second one's hub adds no level. The last two have no path
  // and hang directly under "Cameras" unless something else moves them.
  for (const char* path : {"USB EHCI 1\\Hub 2\\", "USB EHCI 1\\Hub 2\\x", "USB EHCI 7\\", "", ""}) {
    document.all.push_back(std::make_shared<PluggedCamera>());
    document.all.back()->usb_path = path;
  }
  document.all.push_back(std::make_shared<CCameraBase>(4711));
  for (int number = 1; const auto& camera : document.all) camera->number = number++;
  // Index 4 is camera number 5. Being virtual, it is missing from the cameras' outline and appears
  // among the scene cameras instead.
  document.all[4]->SetVirtual(true);
  document.all[4]->name = "Side";

  const TestFolder sysfs;
  // Only buses with speed 480 count, so usb2 with 5000 drops out, and 1-1 is a device and not a
  // bus. Bus 10 is named by its hexadecimal digit, "USB EHCI A", and comes after bus 1. "USB EHCI
  // 7" has no folder here and is listed because a camera's path names it.
  for (const auto& [name, speed] :
       {std::pair("usb10", "480"), {"usb1", "480"}, {"usb2", "5000"}, {"1-1", "480"}}) {
    std::filesystem::create_directory(sysfs / name);
    WriteContent(sysfs / name + "/speed", speed + std::string("\n"));
  }
  SetCurrentDocument(&document);
  EXPECT_EQ(
      OutlineOf(DescribeAssets(AssetGroup::kCameras, {EnumerateUsbControllers(sysfs.path())})),
      "Cameras [USB EHCI 1 [Hub 2 [Camera #1, Camera #2]], USB EHCI A, "
      "USB EHCI 7 [Camera #3], Camera #4, Not Connected [Camera #6 (4711)]]");
  EXPECT_EQ(OutlineOf(DescribeAssets(AssetGroup::kSceneCameras, {{}, true})),
            "Scene AV Cameras [Camera #5 - Side]");
  // The document is a local variable and must not stay the current one once the test ends.
  SetCurrentDocument(nullptr);
  // A folder that does not exist gives an empty list and no exception.
  EXPECT_THAT(EnumerateUsbControllers(sysfs / "none"), IsEmpty());
}

TEST_F(AssetsTest, ListsTakesAndModelsWithTheirFilesAndComments) {
  OpenTakes(DataKind::k3DTake, 2);
  std::string comments;
  // Sixty letters of two bytes each in UTF-8 make 120 bytes. The outline is expected to hold the
  // first 100 of them, which are 50 whole letters.
  for (int i = 0; i < 60; ++i) comments += "ä";
  RetitleItem({DataKind::k3DTake, 1}, "", comments);
  for (const auto& model : {SampleFace(), SampleRigidBody(), SampleSkeleton()}) {
    // C++ leaves open which argument is evaluated first, so the number may be taken before or
    // after the model is added. The pattern below accepts any character there.
    DocSetSkeletonTitle(DocAddSkeleton(model), "m" + std::to_string(DocGetSkeletonCount()));
  }
  // Position 1 is the rigid body. Its path has no extension, and the outline expects no file node
  // below it.
  DocSetSkeletonFilePath(1, "/props/no-extension");
  const AssetNode project = DescribeAssets(AssetGroup::kProject, {});
  // The dots stand for the brackets, which a regular expression would read as its own syntax, and
  // for the models' numbers.
  EXPECT_THAT(OutlineOf(project),
              testing::MatchesRegex("Project Untitled .Cameras .Not Connected., Takes - 2D Data, "
                                    "Takes - Trajectories .a .a.pt3., untitled .b.pt3, " +
                                    comments.substr(0, 100) +
                                    ".., Skeletons .m.., Rigid Bodies .m.., Face Templates .m.., "
                                    "Scene AV Cameras, Scene AV Files."));
  EXPECT_EQ(project.children[2].children[0].image, AssetImage::kCurrent3DTake);
  EXPECT_EQ(project.children[2].children[1].image, AssetImage::k3DTake);
  // The index counts through the document's one list of models, in which the skeleton came third,
  // and not within its group.
  EXPECT_EQ(project.children[3].children[0].data, (AssetItemData{AssetKind::kSkeleton, 2}));
}

TEST_F(AssetsTest, KeepsWhatIsOpenAndChosenByPosition) {
  OpenTakes(DataKind::k2DTake, 3);
  OpenTakes(DataKind::k3DTake, 2);
  tree_.Expand({AssetKind::k2DTake, 1}, true);
  tree_.Expand({AssetKind::k3DTakes}, false);
  Select({{AssetKind::k2DTake, 1}});
  pane_->UpdateTree(AssetGroup{35});
  // The message is only queued here and handled in processEvents, so the tree shows the title that
  // is set after it.
  frame_.PostMessage(HostMessage::kUpdateAssets, 30);
  DocSet2DTakeTitle(0, "posted", false);
  QApplication::processEvents();
  EXPECT_EQ(tree_.Find({AssetKind::k2DTake, 0})->text(0), "posted");
  EXPECT_FALSE(tree_.Find({AssetKind::k3DTakes})->isExpanded());

  user_.answers = {Answer::kYes};
  // Takes a, b and c lie at 0, 1 and 2. Once b is gone, c moves to 1 and is expected to be chosen
  // and open there, as b was.
  Choose({{AssetKind::k2DTake, 1}}, 33032);
  ASSERT_THAT(tree_.GetSelection(), ElementsAre(AssetItemData{AssetKind::k2DTake, 1}));
  EXPECT_EQ(tree_.currentItem()->text(0), "c");
  EXPECT_TRUE(tree_.currentItem()->isExpanded());
  EXPECT_FALSE(tree_.Find({AssetKind::k2DTake, 0})->isExpanded());
}

TEST_F(AssetsTest, OffersWhatCanBeDoneWithTheSelection) {
  // Chooses the nodes and gives the ids of the entries that are enabled, or of those that are not,
  // in menu order. Separators have the id 0 and are left out.
  const auto ids_of = [&](std::vector<AssetItemData> selection, bool enabled) {
    Select(selection);
    std::vector<int> ids;
    for (const AssetMenuEntry& entry : pane_->GetMenu()) {
      if (entry.id != 0 && entry.enabled == enabled) ids.push_back(entry.id);
    }
    return ids;
  };
  const auto can_save = [&] { return frame_.GetCommands().GetState(Command::kSaveData).enabled; };
  EXPECT_FALSE(can_save());
  EXPECT_THAT(ids_of({{AssetKind::k3DTakes}}, true), ElementsAre(33053, 33077, 33079));
  OpenTakes(DataKind::k2DTake, 3);
  OpenTakes(DataKind::k3DTake, 1);
  EXPECT_TRUE(can_save());
  EXPECT_THAT(ids_of({{AssetKind::k2DTakes}}, false), ElementsAre(33052));
  EXPECT_THAT(ids_of({{AssetKind::k2DTake, 2}}, false), ElementsAre(33051));
  EXPECT_THAT(ids_of({{AssetKind::k2DTake, 2}, {AssetKind::k2DTake, 0}}, true),
              ElementsAre(33228, 33229, 33230));
  EXPECT_THAT(ids_of({{AssetKind::k2DTakeFile, 0}}, true), IsEmpty());

  AddModel(SampleFace());
  // The same node had 33051 disabled above; with a model in the document nothing is disabled any
  // more.
  EXPECT_THAT(ids_of({{AssetKind::k2DTake, 2}}, false), IsEmpty());
  EXPECT_THAT(ids_of({{AssetKind::k3DTake, 0}}, false), ElementsAre(33062, 33060));
  AddModel(SampleRigidBody());
  EXPECT_THAT(ids_of({{AssetKind::k3DTakes}}, false), IsEmpty());
  EXPECT_THAT(ids_of({{AssetKind::kSkeletons}}, false), ElementsAre(33039, 33040));
  EXPECT_THAT(ids_of({{AssetKind::kRigidBodies}}, false), IsEmpty());

  frame_.EnableFileButtons(false);
  EXPECT_THAT(pane_->GetMenu(), IsEmpty());
  const QPoint node = tree_.visualItemRect(tree_.Find({AssetKind::k2DTakes})).center();
  // Stands for the mouse resting on a node. The node has a tip of its own, but the disabled tree
  // has to show the reason instead.
  QHelpEvent rest(QEvent::ToolTip, node, tree_.viewport()->mapToGlobal(node));
  QApplication::sendEvent(tree_.viewport(), &rest);
  EXPECT_EQ(QToolTip::text(), "Takes and models can be used once the cameras are stopped");
  EXPECT_FALSE(frame_.GetCommands().GetState(Command::kOpenData).enabled);
}

TEST_F(AssetsTest, TheMouseMakesATakeCurrentAndOpensItsProperties) {
  OpenTakes(DataKind::k3DTake, 2);
  frame_.show();
  ASSERT_TRUE(QTest::qWaitForWindowExposed(&frame_));
  const AssetItemData take{AssetKind::k3DTake, 1};
  const QPoint label = tree_.visualItemRect(tree_.Find(take)).center();
  QTest::mouseDClick(tree_.viewport(), Qt::LeftButton, {}, label);
  EXPECT_EQ(DocGet3DCurrentTakeIndex(), 1);
  // The double click was used up by making the take current, so it must not open the node as well.
  EXPECT_FALSE(tree_.Find(take)->isExpanded());

  // The first round cancels the dialog and must leave the title "b"; the second confirms it and
  // gives "Leap".
  for (const bool confirms : {false, true}) {
    Q_EMIT tree_.customContextMenuRequested(label);
    auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_NE(menu, nullptr);
    bool was_shown = false;
    InNextDialog([&](QWidget* dialog) {
      EXPECT_EQ(dialog->findChild<QLineEdit*>("1481")->text().toStdString(), folder_ / "b.pt3");
      TypeInto(dialog->findChild<QWidget*>("1478"), "Leap");
      static_cast<QDialog*>(dialog)->done(confirms);
      was_shown = true;
    });
    menu->findChild<QAction*>("33069")->trigger();
    menu->close();
    // The trigger above only queues the command, so the dialog comes while events are handled
    // here. was_shown is captured by reference and has to outlive that, hence the wait within the
    // loop.
    ASSERT_TRUE(WorkUntil([&] { return was_shown; }));
    frame_.ShowChanges();
    EXPECT_EQ(tree_.Find(take)->text(0), confirms ? "Leap" : "b");
  }
}

TEST_F(AssetsTest, SwitchesAModelsTrackingOffAndOn) {
  const auto model = AddModel(SampleRigidBody());
  Choose({{AssetKind::kRigidBody, 0}}, 33065);
  EXPECT_FALSE(model->IsEnabled());
  Choose({{AssetKind::kRigidBody, 0}}, 33194);
  EXPECT_TRUE(model->IsEnabled());
}

TEST_F(AssetsTest, ClosingAModelLeavesTheTimelineWhereItIs) {
  SetAppMode(AppMode::kEdit);
  OpenTakes(DataKind::k2DTake, 1);
  AddModel(SampleRigidBody());
  const auto* const trajectorize = frame_.GetTimeline().findChild<QWidget*>("1033");
  EXPECT_TRUE(trajectorize->isEnabled());
  Timeline::Get().SetCurrentFrame(7);
  user_.answers = {Answer::kYes, Answer::kNo};  // it lies in no file
  Choose({{AssetKind::kRigidBody, 0}}, 33047);
  EXPECT_EQ(DocGetSkeletonCount(), 0);
  EXPECT_EQ(CurrentFrame, 7);
  // The button was enabled with one model and has to follow when the last one goes, while the
  // current frame stays at 7.
  EXPECT_FALSE(trajectorize->isEnabled());
}

// Opens the rename dialog on a rigid body at position 1, behind a skeleton at 0, and keeps the
// names it had before. The buttons are pressed by their object names.
class RenameMarkersetTest : public AssetsTest {
 protected:
  RenameMarkersetTest() {
    AddModel(SampleSkeleton());
    model_ = AddModel(SampleRigidBody());
    first_names_ = Names();
    Choose({{AssetKind::kRigidBody, 1}}, 33206);
  }
  void Press(int button) { dialog_->findChild<QPushButton*>(QString::number(button))->click(); }
  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const auto& marker : model_->GetMarkers()) names.push_back(marker->GetName());
    return names;
  }

  std::shared_ptr<CSkeleton2> model_;
  std::vector<std::string> first_names_;
  // These initializers run before the constructor's body. The dialog can be found that early
  // because the pane creates it along with itself and Choose merely shows it. list_ is looked up
  // in dialog_ and has to be declared after it.
  QDialog* const dialog_ = frame_.findChild<QDialog*>("424");
  QTreeWidget* const list_ = dialog_->findChild<QTreeWidget*>("1658");
};

TEST_F(RenameMarkersetTest, RenamesAtOnceAndTakesItBackOnlyWhenAskedTo) {
  ASSERT_EQ(list_->topLevelItemCount(), 4);
  document_.SetModifiedFlag(false);
  // Setting the text stands for an edit by the user. The model has the new name at once, with no
  // button pressed.
  list_->topLevelItem(1)->setText(0, "Tip");
  EXPECT_EQ(Names()[1], "Tip");
  EXPECT_TRUE(document_.IsModified());
  frame_.SendMessage(HostMessage::kResetCameraWindow, 0, 0);
  // Neither Escape nor closing the window may hide the dialog or drop the name; the checks after
  // the next two presses find both in place.
  PressKey(dialog_, Qt::Key_Escape);
  dialog_->close();
  // No goes to the first press of 1230, which keeps the dialog open, and Yes to the second, which
  // restores the names.
  user_.answers = {Answer::kNo, Answer::kYes};
  Press(1230);
  Press(1659);  // whose file dialog is cancelled
  EXPECT_TRUE(dialog_->isVisible());
  EXPECT_EQ(list_->topLevelItem(1)->text(0), "Tip");

  Press(1230);
  EXPECT_FALSE(dialog_->isVisible());
  EXPECT_EQ(Names(), first_names_);
  EXPECT_THAT(user_.asked, testing::Each("Discard naming changes?"));
}

TEST_F(RenameMarkersetTest, LoadsNamesAndSavesItsOwnModelWhereverThatHasMoved) {
  const auto other = SampleSkeleton();
  WriteModelFile(folder_ / "names.rgb", {"", "", other});
  WriteContent(folder_ / "broken.rgb", "KRGB");
  // Taken in this order: the first press of 3 gets the broken file, the second the good one, and
  // 1659 saves to the last.
  user_.files = {folder_ / "broken.rgb", folder_ / "names.rgb", folder_ / "saved.rgb"};
  Press(3);
  EXPECT_EQ(user_.told.size(), 1u);
  EXPECT_EQ(Names(), first_names_);
  Press(3);
  EXPECT_EQ(Names()[3], other->GetMarker(3)->GetName());
  // Names are taken over from the file by marker position, but the model in it is not added to the
  // document.
  EXPECT_EQ(DocGetSkeletonCount(), 2);

  // The renamed model moves from position 1 to 0, and saving must still write that one.
  DocDeleteSkeleton(0);
  Press(1659);
  EXPECT_FALSE(dialog_->isVisible());
  EXPECT_EQ(ReadModelFile(folder_ / "saved.rgb").model->GetMarker(3)->GetName(), Names()[3]);
}

TEST_F(RenameMarkersetTest, LeavesNamesWithTheirMarkersWhateverComesAndGoesMeanwhile) {
  const auto delete_marker = [&](int place) {
    CBone2& bone = *model_->GetMarkerBone(place);
    // The bone's state is put on the undo stack before the marker goes, so that DocUndo can bring
    // it back.
    DocPushUndo(std::make_unique<CUndoAction>(bone));
    bone.RemoveMarker(model_->GetMarker(place)->GetId());
  };
  const auto rename = [&](int row, const char* name) {
    QEvent activated(QEvent::WindowActivate);
    QApplication::sendEvent(dialog_, &activated);  // as the user comes back from the scene
    list_->topLevelItem(row)->setText(0, name);
  };
  const std::vector<std::string> without_first(first_names_.begin() + 1, first_names_.end());
  delete_marker(0);
  Press(1230);
  EXPECT_EQ(Names(), without_first);
  // Nothing was renamed, so closing asks nothing, and it must not bring the deleted marker back
  // either.
  EXPECT_THAT(user_.asked, IsEmpty());

  Choose({{AssetKind::kRigidBody, 1}}, 33206);
  // With the first marker gone, row 0 is the former second one, which becomes "Tip". Undo brings
  // the first back, so row 3 is the last marker and becomes "End". After the third is deleted,
  // discarding must restore the second and fourth names by marker and not by row, and leave the
  // third deleted.
  rename(0, "Tip");
  DocUndo();
  rename(3, "End");
  EXPECT_THAT(Names(), ElementsAre(first_names_[0], "Tip", first_names_[2], "End"));
  delete_marker(2);
  user_.answers = {Answer::kYes};
  Press(1230);
  EXPECT_THAT(Names(), ElementsAre(first_names_[0], first_names_[1], first_names_[3]));
}

TEST_F(RenameMarkersetTest, ClosesWhenItsModelGoes) {
  ASSERT_TRUE(dialog_->isVisible());
  DocDeleteSkeleton(1);
  EXPECT_FALSE(dialog_->isVisible());
}

}  // namespace
