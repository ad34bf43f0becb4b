/*
 * Drives the skeleton wizard as a user would, with buttons, typed values and clicks, and compares
 * the skeleton it makes with a simulated performer. Many tests write a take, go to the height
 * page, fit and assign, and then ask whether the skeleton follows the performer in some frames.
 * File dialogs and questions are answered by prompt_, whose answers must be set before the press
 * that asks for them; its messages pile up in told until a test takes them out. The editing tests
 * start from a stored skeleton instead and also watch over the original. Tracking goes on in the
 * background, so results are polled with WorkUntil or WaitForStatus.
 */
#include "workstation/wizards/skeleton/skeleton_wizard.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QTest>
#include <filesystem>
#include <fstream>

#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/tracking/awaited_progress.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/setup/model_setup.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/custom_view.h"
#include "workstation/view3d/views/grayscale_view.h"
#include "workstation/wizards/shared/save_page.h"
#include "workstation/wizards/skeleton/edit_pages.h"
#include "workstation/wizards/testing/skeleton_wizard_fixture.h"
#include "workstation/wizards/testing/stored_model_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr int kSkeletonNameField = 1485;
// A skeleton file is asked for unless this has been pressed. Tests that press it therefore prepare
// no path for the skeleton, at most one for the recorded take.
constexpr int kSaveSkeleton = 1322;

TEST_F(SkeletonWizardTest, EachLayoutLeadsThroughItsOwnPlacementPages) {
  // The id of a layout's radio button, and the pages that Next has to show one after another once
  // it is checked.
  const std::pair<int, std::vector<int>> routes[] = {
      {1027, {340, 190, 341, 342, 192, 193, 343, 344, 345, 212}},  // 45, which isn't offered
      {1026, {189, 190, 191, 192, 193, 194, 216, 195, 212}},
      {1032, {189, 190, 191, 214, 433, 193, 194, 216, 195, 212}},
      {1029, {189, 190, 191, 192, 193, 194, 216, 387, 212}},
  };
  ASSERT_TRUE(Run(Command::kSkeletonWizardButton));
  Press(kNext);
  EXPECT_FALSE(CanPress(1027));
  for (const auto& [radio, route] : routes) {
    // setChecked also reaches a button that the user can't press, so the route of the first layout
    // is covered although the wizard doesn't offer it.
    Find<QAbstractButton>(radio)->setChecked(true);
    std::vector<int> visited;
    while (visited.size() < route.size()) {
      Press(kNext);
      visited.push_back(PageId());
      if (PageId() != SkeletonPage::kHead3) continue;
      // The text of this page depends on the layout: it has to mention the brim for 1032 and must
      // not for the others that pass here.
      EXPECT_EQ(Find<QLabel>(1248)->text().contains("brim"), radio == 1032);
    }
    EXPECT_EQ(visited, route);
    // As many steps back as were made forward have to end at the layout page, where the next route
    // begins. A page that Back skips or repeats shows up in the check below.
    for (size_t i = 0; i < route.size(); ++i) Press(kBack);
    ASSERT_EQ(PageId(), SkeletonPage::kLayout);
  }
  EXPECT_EQ(GetModelObjects().size(), 1U) << "each skeleton replaces the one before";
}

TEST_F(SkeletonWizardTest, MakesATrackedSkeletonOfATakeInEverySuit) {
  for (const int layout : {34, 38, 36}) {
    SCOPED_TRACE(layout);
    // The rounds share one document, so its skeletons add up from suit to suit and a later round
    // also meets what the earlier ones left.
    Dress(layout);
    ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
    ASSERT_NO_FATAL_FAILURE(FitAndAssign());
    MarkersAt(0);
    // A marker is judged by where it lies on the performer and not by its name, so an assignment
    // that swaps two bones is noticed.
    for (const auto& marker : Skeleton().GetMarkers()) {
      EXPECT_EQ(WornOn(marker->position), marker->GetBone()->code) << marker->GetName();
    }
    using enum SegmentCode;
    // Bones from both sides and from arms and legs. Lengths are in metres, so each may be 2 cm off
    // after the fit.
    for (const SegmentCode code : {kLeftThigh, kRightShin, kRightUpperArm, kLeftForearm}) {
      EXPECT_NEAR(Bone(code).GetLength(), performer_->GetBones().FindByCode(code)->GetLength(),
                  0.02);
    }

    Press(kNext);
    for (const int frame : {10, 40, 50, 59}) ASSERT_TRUE(Follows(Skeleton(), frame));
    Press(kNext);
    EXPECT_FALSE(CanPress(1323)) << "nothing was recorded";
    const std::string path = folder_ / (std::to_string(layout) + ".skl");
    prompt_.files = {path};
    Press(kFinish);

    // The new skeleton is the last in the list. Over the three rounds the index is 0, 1 and 2, and
    // the names are Skeleton, Skeleton1 and Skeleton2, since a name that is taken gets a number.
    const int index = DocGetSkeletonCount() - 1;
    const auto saved = ReadModelFile(path).model;
    EXPECT_EQ(saved->GetName(), index == 0 ? "Skeleton" : "Skeleton" + std::to_string(index));
    // The file and the document have to agree on the id, and the document has to know the path and
    // count the skeleton as saved.
    EXPECT_EQ(saved->GetId(), DocHoldSkeleton(index)->GetId());
    EXPECT_EQ(DocGetSkeletonFilePath(index), path);
    EXPECT_FALSE(document_->GetSkeletons()->IsModified(index));
    // The wizard is over, so from here it is the document's skeleton that has to be tracked.
    SetAppMode(AppMode::kEdit);
    EXPECT_TRUE(Follows(*DocHoldSkeleton(index), 40));
    DocHoldSkeleton(index)->SetEnabled(false);  // or it would vie for the next suit's markers
  }
  EXPECT_THAT(prompt_.told, IsEmpty());
  EXPECT_THAT(prompt_.asked, IsEmpty());
}

TEST_F(SkeletonWizardTest, OneBlueButtonLeadsFromATakeThatBeginsInMotionToTheResult) {
  // With the pose at the end of the take its first frames are no use for a fit. The steps below
  // never choose a frame, so the wizard has to find a suitable one by itself.
  ends_in_t_pose_ = true;
  // Waits for the whole text of the label, as the fit and the assignment may finish some time
  // after the press.
  const auto says = [this](const QString& text) {
    return WorkUntil([&] { return Find<QLabel>(ModelPage::kDone)->text() == text; });
  };
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  EnterInto(Find(CSkelWizHeightDlg::kHeight.centimetres), "165");
  // The blue button marks the next step. It has to change from Next to the page's own action as
  // soon as the pose is found, and back to Next when that action is done.
  EXPECT_EQ(BlueButton(), "Next >");
  Press(kNext);
  ASSERT_TRUE(WaitForStatus("T-Pose Found"));
  EXPECT_EQ(BlueButton(), "Fit T-Pose");
  Press(CSkelWizFitDlg::kFit);
  EXPECT_TRUE(says("Skeleton fitted"));
  EXPECT_EQ(BlueButton(), "Next >");
  Press(kNext);
  ASSERT_TRUE(WaitForStatus("T-Pose Found"));
  EXPECT_EQ(BlueButton(), "Auto Assign");
  Press(CSkelWizAssignDlg::kAutoAssign);
  EXPECT_TRUE(says("36 of 36 markers assigned"));
  EXPECT_EQ(BlueButton(), "Next >");
  Press(kNext);
  Press(kNext);
  EXPECT_EQ(BlueButton(), "Finish");
  Press(kFinish);
  EXPECT_EQ(PageId(), 0);
  EXPECT_EQ(CurrentAppMode, AppMode::kCapture) << "the wizard came from there";
}

TEST_F(SkeletonWizardTest, MarkersAreAssignedWhereThePerformerStandsAlsoAfterALookAtTheWalk) {
  // The performer leaves the spot where the pose was taken, so a skeleton that stays at the
  // reviewed place is clearly apart from the markers of the T-pose.
  walk_ = {0.8F, 0, 0.3F};
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  const CVector3 hip = Skeleton().GetRootPosition();
  Press(kNext);
  // Asks for the last frame in each round until tracking has taken the hip more than half a metre
  // from where it was fitted.
  ASSERT_TRUE(WorkUntil([&] {
    Wizard().GoToFrame(59);
    return Distance(Skeleton().GetRootPosition(), hip) > 0.5F;
  }));
  Press(kBack);
  // Back at the pose the skeleton has to return to within 2 cm of the fitted place. If it stayed
  // where the walk ended, the next assignment would measure the markers from bones that stand
  // elsewhere.
  ASSERT_NO_FATAL_FAILURE(ShowFrame(5));
  ASSERT_TRUE(WaitForStatus("T-Pose Found"));
  // Also for markers that are assigned by hand.
  EXPECT_TRUE(WorkUntil([&] { return Distance(Skeleton().GetRootPosition(), hip) < 0.02F; }));
  Press(CSkelWizAssignDlg::kAutoAssign);
  Press(kNext);
  ASSERT_TRUE(Follows(Skeleton(), 40));
  // Compares the place in the room as well: the hip may be at most 3 cm from the performer's.
  EXPECT_LT(Distance(Skeleton().GetRootPosition(), performer_->GetRootPosition()), 0.03F);
  EXPECT_THAT(prompt_.told, IsEmpty());
}

TEST_F(SkeletonWizardTest, WhoGoesBackKeepsWhatStillFits) {
  constexpr int kHeight = CSkelWizHeightDlg::kHeight.centimetres;
  // Presses Back until the page is reached. The assertion stands inside a lambda and ends that
  // alone, not the test.
  const auto go_back_to = [this](int page) {
    while (PageId() != page) ASSERT_NO_FATAL_FAILURE(Press(kBack));
  };
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  // Taken before a height is entered, so it belongs to the 180 cm that the page starts with. At
  // 185 cm the same offset has to be 185 / 180 times as long, about 2.8 % more.
  const float neck = Bone(SegmentCode::kHead).GetOffset().Length();
  ASSERT_NO_FATAL_FAILURE(FitAndAssign("185"));
  go_back_to(SkeletonPage::kFit);
  CBone2& head = Bone(SegmentCode::kHead);
  // Puts the head 60 cm out of place by hand. The trip to the layout page has to discard this
  // along with the markers, while the height that was entered stays.
  head.MoveTo(head.GetWorldPosition() + CVector3{0.6F, 0, 0});
  Press(kNext);
  go_back_to(SkeletonPage::kLayout);
  while (PageId() != SkeletonPage::kHeight) ASSERT_NO_FATAL_FAILURE(Press(kNext));
  EXPECT_EQ(Shown(kHeight), 185);
  EXPECT_NEAR(Bone(SegmentCode::kHead).GetOffset().Length(), neck * 185 / 180, 0.001F)
      << "a fresh one";
  EXPECT_EQ(Skeleton().GetMarkerCount(), 0);

  // The markers have been measured from bones of another length.
  ASSERT_NO_FATAL_FAILURE(FitAndAssign("185"));
  go_back_to(SkeletonPage::kHeight);
  EnterInto(Find(kHeight), "165");
  Press(kNext);
  ASSERT_TRUE(WaitForStatus("T-Pose Found"));
  Press(CSkelWizFitDlg::kFit);
  Press(kNext);
  ASSERT_TRUE(WaitForStatus("T-Pose Found"));
  // After the change of height the page has to ask for an assignment again. If it still counted
  // the old markers as assigned, the blue button would be Next.
  EXPECT_EQ(BlueButton(), "Auto Assign");
  Press(CSkelWizAssignDlg::kAutoAssign);
  Press(kNext);
  EXPECT_TRUE(Follows(Skeleton(), 10));

  go_back_to(SkeletonPage::kTPoseSource);
  // A different take drops the markers but not the height, which belongs to the performer and not
  // to the recording.
  TypeInto(Find(CSkelWizTPoseSourceDlg::kFileField), QString::fromStdString(WriteTake()));
  Press(kNext);
  EXPECT_EQ(Skeleton().GetMarkerCount(), 0) << "they were another take's";
  EXPECT_EQ(Shown(kHeight), 165);

  go_back_to(SkeletonPage::kLayout);
  // A change of layout has the same effect: the markers go and 165 cm stays.
  Press(1026);
  while (PageId() != SkeletonPage::kHeight) ASSERT_NO_FATAL_FAILURE(Press(kNext));
  EXPECT_EQ(Skeleton().GetMarkerCount(), 0);
  EXPECT_EQ(Shown(kHeight), 165) << "another suit makes nobody taller";
}

TEST_F(SkeletonWizardTest, APerformerWhoHasLeftTheRoomIsNoTPoseAnyMore) {
  auto markers = std::make_shared<C3DMarkerSet>();
  markers->AddMarker(std::make_shared<C3DMarker>(1, CVector3{0, 1, 0}));
  DocAdd3DFrame(markers);
  EXPECT_EQ(GetCurrentMarkers()->GetCount(), 1);
  // An empty frame is still a frame. It has to replace the one before, or the marker of somebody
  // who has left would stay in the room.
  DocAdd3DFrame(std::make_shared<C3DMarkerSet>());
  EXPECT_EQ(GetCurrentMarkers()->GetCount(), 0);
}

TEST_F(SkeletonWizardTest, AStrayMarkerIsLeftOutBySelectingTheOthers) {
  // One marker besides the 36 of the suit, so the take shows 37 and the fit page refuses to fit.
  strays_ = {{0.4F, 0.6F, 0.3F}};
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  ASSERT_TRUE(WorkUntil([] { return GetCurrentMarkers()->GetCount() == 37; }));
  Press(kNext);
  ASSERT_TRUE(WaitForStatus("Wrong Marker Count"));
  EXPECT_FALSE(CanPress(CSkelWizFitDlg::kFit));
  Press(kBack);
  // Selects what lies more than 1 cm from the stray, which leaves the 36 of the suit. The
  // selection is made on the height page and has to hold through both the fit and the assignment.
  for (const auto& marker : GetCurrentMarkers()->GetAll()) {
    if (Distance(marker->position, strays_[0]) > 0.01F) GetSelectList().AddNew(*marker);
  }
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  EXPECT_EQ(Skeleton().GetMarkerCount(), 36);

  // Leaves the hand one marker. The question before the review then has to count two as missing.
  CBone2& hand = Bone(SegmentCode::kLeftHand);
  while (hand.GetMarkerCount() > 1) hand.RemoveMarker(hand.GetMarkers().back()->GetId());
  Press(kNext);
  // No answer has been prepared for this question, and without a yes the wizard stays on the
  // assign page.
  EXPECT_THAT(prompt_.asked, ElementsAre(testing::EndsWith("?\n\nLHand : 2 missing marker(s)\n")));
  EXPECT_EQ(PageId(), SkeletonPage::kAssign);
  Press(CSkelWizAssignDlg::kUnassign);
  EXPECT_EQ(Skeleton().GetMarkerCount(), 0);
}

TEST_F(SkeletonWizardTest, AMarkerIsAssignedByClicksOnItsBoneAndOnItself) {
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  CBone2& shin = Bone(SegmentCode::kLeftShin);
  // Copied before the marker is removed, because the second click has to go to the place where it
  // was.
  const CVector3 ankle_marker = shin.GetMarkers()[0]->position;
  shin.RemoveMarker(shin.GetMarkers()[0]->GetId());
  Skeleton().BumpReaders();

  // The clicks go through the window itself, so the picking in the view is tested too and not just
  // the assignment behind it.
  C3DWnd& window = *Wizard().GetViewWindow(0);
  const auto click = [&](const CVector3& point, Qt::KeyboardModifiers keys) {
    Wizard().RenderFrame(0);
    QTest::mouseClick(&window, Qt::LeftButton, keys,
                      window.GetCurrentView()->Project(point).value().toPoint());
  };
  // The first click meets the shin a quarter of the way along to its child. The second, with Ctrl,
  // adds the freed marker to the selection, and the pair is what assigns it: the count goes from
  // one back to two.
  click(Lerp(shin.GetWorldPosition(), shin.GetFirstChild()->GetWorldPosition(), 0.25F), {});
  click(ankle_marker, Qt::ControlModifier);
  ASSERT_EQ(shin.GetMarkerCount(), 2);
  Press(kNext);
  EXPECT_TRUE(Follows(Skeleton(), 10));
}

TEST_F(SkeletonWizardTest, MakesASkeletonOfA3DTake) {
  // The 3D take is made from a 2D one: a skeleton is tracked through it, the result is saved, and
  // the document is emptied so that the wizard has nothing but the file to go by.
  document_->LoadFile(WriteTake());
  DocAddSkeleton(MakeSkeleton("First", *FrameAt(0)).model);
  AwaitedProgress progress;
  GetTracker().StartTrajectorize(progress, 0, {});
  // The take may be saved only after the tracker has finished, or the file would lack part of the
  // trajectories.
  ASSERT_TRUE(progress.Await());
  const std::string path = folder_ / "t-pose.pt3";
  ASSERT_TRUE(document_->SaveFile(path));
  document_->OnNewDocument();

  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(path));
  // Going back and on again with the same file must not load it a second time, so there is still
  // one 3D take.
  Press(kBack);
  Press(kNext);
  EXPECT_EQ(DocGet3DTakeCount(true), 1);
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  Press(kNext);
  EXPECT_TRUE(Follows(Skeleton(), 10));
}

TEST_F(SkeletonWizardTest, TheHeightPageChangesOnlyWhatIsTyped) {
  constexpr auto kHeight = CSkelWizHeightDlg::kHeight;
  constexpr auto kShoulders = CSkelWizHeightDlg::kShoulders;
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  const auto thigh = [this] { return Bone(SegmentCode::kLeftThigh).GetLength(); };
  const auto shoulder = [this] { return Bone(SegmentCode::kRightShoulder).GetLength(); };
  const float first_thigh = thigh();
  const float first_shoulder = shoulder();

  // Half of the 180 cm at the start, so each bone has to be half as long. The entries that follow,
  // 20, 650 and an empty field, are no valid heights and must leave the bones as they are.
  EnterInto(Find(kHeight.centimetres), "90");
  for (const char* beyond : {"20", "650"}) EnterInto(Find(kHeight.centimetres), beyond);
  Find<QSpinBox>(kHeight.centimetres)->clear();
  PressKey(Find(kHeight.centimetres), Qt::Key_Return);
  EXPECT_FLOAT_EQ(thigh(), first_thigh / 2);
  EXPECT_FLOAT_EQ(shoulder(), first_shoulder / 2) << "it shows as 18 cm, but isn't";
  // The field shows 18 already, but as a rounded value. Typing the same number has to count as an
  // entry and make the width exactly 18 cm, which is 0.09 m for each shoulder.
  EnterInto(Find(kShoulders.centimetres), "18");
  EXPECT_FLOAT_EQ(shoulder(), 0.09F);
  // Returns to the width that goes with the present height of 90 cm, not to the one at 180 cm. A
  // second press must change nothing more.
  for (int i = 0; i < 2; ++i) Press(kShoulders.reset);
  EXPECT_FLOAT_EQ(shoulder(), first_shoulder / 2);

  Find<QComboBox>(CSkelWizHeightDlg::kUnits)->setCurrentIndex(1);
  auto* const feet = Find<QSpinBox>(kHeight.feet_and_inches);
  EXPECT_TRUE(feet->isVisible() && !Find(kHeight.centimetres)->isVisible());
  // Six feet are 72 inches or 182.88 cm, read back as 182. One step down is an inch: 71 inches are
  // 180.34 cm, read back as 180.
  EnterInto(feet, "6'");
  EXPECT_EQ(feet->text(), "6' 0''");
  EXPECT_EQ(GetHeightInCentimetres(Skeleton()), 182);
  PressKey(feet, Qt::Key_Down);
  EXPECT_EQ(feet->text(), "5' 11''");
  EXPECT_EQ(GetHeightInCentimetres(Skeleton()), 180);
  // Inches alone are an entry too: 50 of them are 127 cm. The reset then has to restore the first
  // thigh length in spite of all the scaling in between.
  EnterInto(feet, "50''");
  Press(kHeight.reset);
  EXPECT_FLOAT_EQ(thigh(), first_thigh);
  EXPECT_EQ(Shown(kHeight.centimetres), 180);
}

TEST_F(SkeletonWizardTest, TheToolBarFitsBesideThePageInTheSmallWindow) {
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  Press(kNext);
  // A narrow page, where a tool bar that claims too much width would push its last tools out of
  // sight.
  Wizard().GetWindow()->resize(800, 640);
  QApplication::processEvents();
  EXPECT_TRUE(Find(static_cast<int>(Command::kCoordinateSpace))->isVisible());
}

TEST_F(SkeletonWizardTest, TheFitPageSwitchesWindowsAndKeepsWhatWasMovedByHand) {
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  Press(kNext);
  const CROSkeleton& object = *FindModelObject(Skeleton());
  // The mesh button acts on one window: the mask loses the bit of window 1 and keeps all the
  // others.
  Find<QComboBox>(CSkelWizFitDlg::kWindows)->setCurrentIndex(2);
  Press(CSkelWizFitDlg::kMesh);
  EXPECT_EQ(object.masks.mesh, ~MaskOf(1));

  CBone2& thigh = Bone(SegmentCode::kLeftThigh);
  // Moves the left thigh 3 cm by hand, past the page's own fields. Such a change has to be taken
  // over when the page is left.
  thigh.MoveTo(thigh.GetWorldPosition() + CVector3{-0.03F, 0, 0});
  const float moved = thigh.GetOffset().x;
  Press(kNext);
  // All bits are set again, so what was hidden on this page is visible in each window of the next.
  EXPECT_EQ(object.masks.mesh, -1);
  Skeleton().ResetToReference();
  // The reference pose holds the change on the other side as well, with x reversed. If Next had
  // not stored it, the reset would have brought back the old offset.
  EXPECT_FLOAT_EQ(Bone(SegmentCode::kRightThigh).GetOffset().x, -moved);
}

TEST_F(SkeletonWizardTest, ATakeOfTheMainWindowIsRecordedOnWhateverBecomesOfTheWizard) {
  ConnectCameras();
  const std::string t_pose = WriteTake();
  // Starts a take outside the wizard while a page is open. Film has to be called in each round,
  // since the take grows only as frames are delivered; 20 of them prove that it is really being
  // recorded.
  const auto record = [this] {
    SetAppMode(AppMode::kCapture);
    StartStopAllCameras(true);
    SetRecordingState(true);
    ASSERT_TRUE(WorkUntil([this] {
      Film();
      return DocGet2DTakeFrameCount(-1) >= 20;
    }));
  };
  GoToSourcePage();
  ASSERT_NO_FATAL_FAILURE(record());
  Press(CSkelWizTPoseSourceDlg::kOtherFile);
  TypeInto(Find(CSkelWizTPoseSourceDlg::kFileField), QString::fromStdString(t_pose));
  // Next asks before it disturbs the recording. After a no the page stays, and leaving the wizard
  // must not stop the take either.
  prompt_.answers = {Answer::kNo};
  Press(kNext);
  EXPECT_EQ(PageId(), SkeletonPage::kTPoseSource);
  ExitWizard();
  EXPECT_TRUE(Recording::Get().IsRunning());
  SetRecordingState(false);
  StartStopAllCameras(false);

  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(t_pose));
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  Press(kNext);
  Press(kNext);
  // The same on the save page: finishing the wizard has to leave a take that was started meanwhile
  // running.
  ASSERT_NO_FATAL_FAILURE(record());
  Press(kSaveSkeleton);
  Press(kFinish);
  EXPECT_EQ(PageId(), 0);
  EXPECT_TRUE(Recording::Get().IsRunning());
  SetRecordingState(false);
  EXPECT_EQ(DocGet2DTakeTitle(-1), "Take_t02");
}

TEST_F(SkeletonWizardTest, TheTPoseIsSavedAlsoAfterALookAtAnotherTake) {
  ConnectCameras();
  document_->LoadFile(WriteTake());
  // A title and path that can be told apart, to show afterwards that saving the pose didn't touch
  // this take.
  DocSet2DTakeTitle(0, "Dance", false);
  const std::string dance = DocGet2DTakeFilePath(0);
  GoToSourcePage();
  Press(kNext);
  ASSERT_NO_FATAL_FAILURE(Record());
  Press(kNext);
  // The recorded pose is the second take, at index 1. Its length is noted because it is gone from
  // the document once the wizard has finished.
  const int t_pose_frames = DocGet2DTakeFrameCount(1);
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  Press(kNext);
  // Now the dance is the current take. The save page has to save the take that was recorded for
  // the pose and not whichever is current.
  SetCurrentTake(DataKind::k2DTake, 0);
  ASSERT_TRUE(Follows(Skeleton(), 10));
  Press(kNext);
  Press(kSaveSkeleton);
  prompt_.files = {folder_ / "t-pose.pt2"};
  Press(kFinish);
  ASSERT_EQ(PageId(), 0);
  EXPECT_EQ(DocGet2DTakeCount(), 1);
  EXPECT_EQ(DocGet2DTakeTitle(0), "Dance");
  EXPECT_EQ(DocGet2DTakeFilePath(0), dance);
  // The lengths must differ, or the last check couldn't tell the pose from the dance.
  ASSERT_NE(t_pose_frames, kFrames);
  document_->LoadFile(folder_ / "t-pose.pt2");
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), t_pose_frames);
}

TEST_F(SkeletonWizardTest, ARecordedTPoseOutlastsARefusedNameAndAFullDisk) {
  // Occupies both the name Anna and the path full.skl, which the refused names and the full disks
  // below run into.
  DocAddSkeleton(CreateRigidBody("Anna", *FrameAt(0)));
  ASSERT_TRUE(document_->SaveFile(folder_ / "full.skl", 0));
  DocHoldSkeleton(0)->SetEnabled(false);
  ConnectCameras();
  GoToSourcePage();
  Press(kNext);
  ASSERT_NO_FATAL_FAILURE(Record());
  // Recording isn't repeated after a step back: the take is kept, and the cameras have to be off
  // when the next page is reached.
  for (const int button : {kNext, kBack, kNext}) Press(button);
  EXPECT_FALSE(CamerasRunning);
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  Press(kNext);
  Press(kNext);

  // Differs from Anna in case alone, which isn't enough. The same holds for the title that is
  // entered with the file options further down.
  TypeInto(Find(kSkeletonNameField), "ANNA");
  Press(kFinish);
  TypeInto(Find(kSkeletonNameField), "Bob");
  prompt_.edit_file_options = [](FileOptions& options) { options.title = "anna"; };
  prompt_.files = {folder_ / "refused.skl"};
  Press(kFinish);
  // The proposed file name follows the name field, so the second attempt got as far as the file
  // dialog before its title was refused.
  EXPECT_THAT(prompt_.file_requests.back().path, testing::EndsWith("_Bob.skl"));
  EXPECT_THAT(std::exchange(prompt_.told, {}),
              ElementsAre("Please enter a different name.", "Please enter a different name."));
  EXPECT_FALSE(std::filesystem::exists(folder_ / "refused.skl"));

  TypeInto(Find(kSkeletonNameField), "Bob");
  prompt_.edit_file_options = [](FileOptions& options) { options = {"Carl", "tall"}; };
  // The first disk is too small for either file, the second only for the take.
  for (const auto& [bytes, name] : {std::pair(100, "full.skl"), {12000, "full.pt2"}}) {
    // The skeleton is written first and the take second. With 100 bytes the first file fails, with
    // 12000 the second, and the one message has to name the file concerned.
    const SmallDisk disk(bytes);
    prompt_.files = {folder_ / "full.skl", folder_ / "full.pt2"};
    Press(kFinish);
    EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre(HasSubstr(name)));
    // A failed save must not leave a new skeleton in the document, or each further attempt would
    // add one more.
    EXPECT_EQ(DocGetSkeletonCount(), 1);
    EXPECT_EQ(DocGetSkeletonFilePath(0).empty(), bytes > 100) << "it holds another one now";
  }
  prompt_.files = {folder_ / "carl.skl", folder_ / "carl.pt2"};
  Press(kFinish);

  ASSERT_EQ(DocGetSkeletonCount(), 2);
  const ModelFile file = ReadModelFile(folder_ / "carl.skl");
  // The title from the file options wins over the Bob of the name field: the file, the model in it
  // and the document all have to say Carl.
  EXPECT_THAT((std::array{file.title, file.model->GetName(), DocGetSkeletonTitle(1)}),
              testing::Each("Carl"));
  EXPECT_THAT((std::array{file.comments, DocGetSkeletonComments(1)}), testing::Each("tall"));
  EXPECT_EQ(DocGet2DTakeCount(), 0) << "the recording was a scratch take";
  document_->LoadFile(folder_ / "carl.pt2");
  EXPECT_GE(DocGet2DTakeFrameCount(-1), 20);
}

TEST_F(SkeletonWizardTest, FilesWhoseDialogIsCancelledAreLeftOut) {
  ConnectCameras();
  GoToSourcePage();
  Press(kNext);
  ASSERT_NO_FATAL_FAILURE(Record());
  Press(kNext);
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  Press(kNext);
  Press(kNext);
  // No paths are prepared, so both dialogs, for the skeleton and for the take, end as cancelled.
  // The wizard finishes all the same and the skeleton goes into the document unsaved.
  Press(kFinish);
  EXPECT_EQ(PageId(), 0);
  EXPECT_EQ(prompt_.file_requests.size(), 2U);
  ASSERT_EQ(DocGetSkeletonCount(), 1);
  EXPECT_EQ(DocGetSkeletonFilePath(0), "");
  EXPECT_TRUE(document_->GetSkeletons()->IsModified(0)) << "no file has it";
}

TEST_F(SkeletonWizardTest, ATakeOfTheMainWindowLosesNoCameraToThoseThatFilm) {
  ConnectCameras();
  GoToSourcePage();
  Press(kNext);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  auto* const item = Find<QListWidget>(CSkelWizTPoseDlg::kSceneCameras)->item(2);
  // A scene camera no longer delivers markers, so while a take is recorded the tick has to be
  // refused: with one message, the box cleared again and the camera unchanged.
  item->setCheckState(Qt::Checked);
  EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre(HasSubstr("recording a take")));
  EXPECT_EQ(item->checkState(), Qt::Unchecked);
  EXPECT_FALSE(DocGetCamera(2)->IsVirtual());
}

TEST_F(SkeletonWizardTest, SceneCamerasGetWindowsOfTheirOwnAndTheirSettingsBack) {
  ConnectCameras();
  GoToSourcePage();
  Press(kNext);
  auto* const list = Find<QListWidget>(CSkelWizTPoseDlg::kSceneCameras);
  ASSERT_EQ(list->count(), 4);
  // DocGetCamera counts from 0, while the views and the grayscale recording go by the id. Row 2 of
  // the list is therefore camera 3.
  const auto& camera = dynamic_cast<CLumoraCam&>(*DocGetCamera(2));
  const int exposure = camera.GetSettings().exposure;
  // Gives the id of the camera that a window shows, or 0 if it has no grayscale view or isn't
  // drawable.
  const auto camera_in = [this](int window) {
    const auto* view =
        dynamic_cast<CGrayscaleView*>(Wizard().GetViewWindow(window)->GetCurrentView());
    return view != nullptr && Wizard().GetViewWindow(window)->IsDrawable() ? view->GetCameraId()
                                                                           : 0;
  };

  // Windows are handed out in the order of the ticks and not of the rows: row 2 comes first and
  // gets window 1, row 0 gets window 2.
  for (const int row : {2, 0}) list->item(row)->setCheckState(Qt::Checked);
  EnterInto(Find(CSkelWizTPoseDlg::kExposureField), "200");
  EXPECT_TRUE(WorkUntil([&] { return camera_in(1) == 3 && camera_in(2) == 1; }));
  EXPECT_TRUE(camera.IsVirtual() && camera.GetGrayscaleMode() != 0);
  EXPECT_TRUE(DocIsGrayscaleRecordingEnabled(3));
  EXPECT_TRUE(GetSceneCameras().empty()) << "in a project that is saved now they'd film for good";
  EXPECT_EQ(camera.GetSettings().exposure, 200);
  // The exposure is meant for the scene cameras. Camera 2, which isn't ticked, has to keep its
  // own.
  EXPECT_EQ(dynamic_cast<CLumoraCam&>(*DocGetCamera(1)).GetSettings().exposure, exposure);

  // Clearing the ticks has to undo all of it: the window, the mode, the exposure and the filter.
  for (const int row : {2, 0}) list->item(row)->setCheckState(Qt::Unchecked);
  EXPECT_FALSE(Wizard().GetViewWindow(1)->IsDrawable());
  EXPECT_FALSE(camera.IsVirtual() || camera.GetGrayscaleMode() != 0);
  EXPECT_EQ(camera.GetSettings().exposure, exposure);
  EXPECT_TRUE(camera.GetSettings().ir_filter);

  list->item(2)->setCheckState(Qt::Checked);
  // Going back a page keeps the choice and the camera as they are. The settings are restored when
  // the wizard is left.
  Press(kBack);
  EXPECT_TRUE(camera.IsVirtual()) << "who returns films again";
  ExitWizard();
  EXPECT_FALSE(camera.IsVirtual() || camera.GetGrayscaleMode() != 0);
  EXPECT_FALSE(DocIsGrayscaleRecordingEnabled(3));
  EXPECT_EQ(camera.GetSettings().exposure, exposure);
}

TEST_F(SkeletonWizardTest, AFileThatCannotBeUsedIsReportedAndThePageStays) {
  WriteModelFile(folder_ / "prop.skl", {"", "", CreateRigidBody("Prop", *FrameAt(0))});
  WriteModelFile(folder_ / "cut.skl", {"", "", CreateWizardSkeleton(36)});
  // The file starts out well and breaks off after 900 bytes, so it is the reading that has to
  // notice, not the check of the name.
  std::filesystem::resize_file(folder_ / "cut.skl", 900);
  std::ofstream(folder_ / "damaged.pt3") << "KPT3 and no more";
  // Expects exactly one message that contains the reason, and the same page afterwards. Taking the
  // messages out keeps one case from showing up in the next.
  const auto refuses = [this](int field, const std::string& name, const std::string& reason) {
    const int page = PageId();
    TypeInto(Find(field), QString::fromStdString(folder_ / name));
    Press(kNext);
    EXPECT_EQ(PageId(), page) << name;
    EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre(HasSubstr(reason))) << name;
  };

  GoToSourcePage();
  Press(CSkelWizTPoseSourceDlg::kOtherFile);
  for (const char* name : {"missing.pt2", "take.PT2", "missing.pt3", "damaged.pt3"}) {
    refuses(CSkelWizTPoseSourceDlg::kFileField, name, name);
  }
  Press(kBack);
  Press(CSkelWizSelTypeDlg::kEditExisting);
  refuses(CSkelWizSelTypeDlg::kFileField, "a.SKL", "Invalid file name");
  refuses(CSkelWizSelTypeDlg::kFileField, "missing.skl", "missing.skl");
  refuses(CSkelWizSelTypeDlg::kFileField, "cut.skl", "cut.skl");
  // A sound model file, but it holds a rigid body, so the kind of model has to be checked after
  // reading.
  refuses(CSkelWizSelTypeDlg::kFileField, "prop.skl", "holds no skeleton");
}

// --- Editing ---

class SkeletonEditTest : public SkeletonWizardTest {
 protected:
  // Stores the skeleton that the editing tests begin with, with 36 markers taken from the first
  // frame.
  SkeletonEditTest() {
    WriteModelFile(first_, {"Anna", "", MakeSkeleton("Anna", *FrameAt(0)).model});
  }

  // Clears the selection first and waits until the field is disabled. Otherwise the field might
  // still be enabled for the former item, and a value typed then would go to that one.
  void Select(CData& item, int field) {
    GetSelectList().RemoveAll();
    ASSERT_TRUE(WorkUntil([&] { return !Find(field)->isEnabled(); }));
    EXPECT_EQ(Shown(field), 0);
    GetSelectList().AddNew(item);
    ASSERT_TRUE(WorkUntil([&] { return Find(field)->isEnabled(); }));
  }
  // Takes millimetres. A thigh ends where the shin begins, so its length is stored as the offset
  // of the shin, which is where the tests read it.
  void SetThigh(int millimetres) {
    Select(Bone(SegmentCode::kRightThigh), CSkelWizBoneEditDlg::kLength);
    EnterInto(Find(CSkelWizBoneEditDlg::kLength), QString::number(millimetres));
    EXPECT_EQ(Shown(CSkelWizBoneEditDlg::kLength), millimetres);
  }

  // Built from folder_ of the base class, and ready by the time the constructor's body writes to
  // it.
  const std::string first_ = folder_ / "anna.skl";
};

TEST_F(SkeletonEditTest, TheSavedFileDiffersOnlyInWhatWasEdited) {
  const StoredModel first(first_);
  for (const bool from_file : {true, false}) {
    SCOPED_TRACE(from_file);
    // Two ways to the height page: through the wizard with a file, or straight from a skeleton in
    // the document. The rest has to come out the same.
    if (from_file) {
      Run(Command::kSkeletonWizard);
      Press(kNext);
      Press(CSkelWizSelTypeDlg::kEditExisting);
      prompt_.files = {first_};
      Press(CSkelWizSelTypeDlg::kBrowse);
      Press(kNext);
    } else {
      document_->LoadFile(first_);
      main_->EditSkeleton(DocGetSkeletonCount() - 1);
    }
    Press(kNext);
    SetThigh(450);
    EXPECT_TRUE(Find(kOffsetFields[0])->isEnabled());
    Select(Bone(SegmentCode::kRightShin), CSkelWizBoneEditDlg::kLength);
    // The place of a shin is given by the length of the thigh, so its offset can't be entered
    // here.
    EXPECT_FALSE(Find(kOffsetFields[0])->isEnabled());
    Press(kNext);
    CBoneMarker& marker = *Bone(SegmentCode::kHead).GetMarkers()[0];
    const std::string marker_name = marker.GetName();
    Select(marker, kOffsetFields[1]);
    // Raises one head marker by 20 mm. The expected value comes from the number in the field,
    // since that is rounded to whole millimetres.
    const int height = Shown(kOffsetFields[1]) + 20;
    EnterInto(Find(kOffsetFields[1]), QString::number(height));
    Press(kNext);
    Press(kNext);
    TypeInto(Find(kSkeletonNameField), from_file ? "Second" : "Third");
    prompt_.files = {folder_ / "edited.skl"};
    Press(kFinish);

    auto expected = first.parts;
    // The length was entered for the right thigh but has to reach both knees: each offset keeps
    // its direction and becomes 0.45 m long.
    for (const char* knee : {"LShin", "RShin"})
      expected.at(knee).offset = 0.45F * Normalized(expected.at(knee).offset);
    expected.at(marker_name).offset.y = static_cast<float>(height) / 1000;
    EXPECT_EQ(ReadModelFile(folder_ / "edited.skl").model->marker_layout, 36);
    const StoredModel saved(folder_ / "edited.skl");
    // The 24 bones and 36 markers, with none lost or added. Apart from the two knees and the head
    // marker, each has to be where it was in the first file.
    ASSERT_EQ(saved.parts.size(), 24U + 36U);
    for (const auto& [name, part] : saved.parts)
      EXPECT_LT(Distance(part.offset, expected.at(name).offset), 1e-5) << name;
  }
}

TEST_F(SkeletonEditTest, NobodyStandsBesideTheSkeletonWhenThereIsNoTake) {
  document_->LoadFile(first_);
  ConnectCameras();
  StartStopAllCameras(true);
  // Films until camera 0 has seen markers, so there is a live picture that could wrongly appear
  // beside the skeleton.
  ASSERT_TRUE(WorkUntil([this] {
    Film();
    const auto seen = DocGet2DCurrentFrame();
    return seen != nullptr && seen->GetAt(0) != nullptr && seen->GetAt(0)->GetCount() > 0;
  }));
  StartStopAllCameras(false);
  main_->EditSkeleton(0);
  // Looks for about 0.3 s, because a late frame might still bring markers in after a single check
  // had passed.
  for (int i = 0; i < 30; ++i) {
    QApplication::processEvents();
    QThread::msleep(10);
    ASSERT_EQ(GetCurrentMarkers()->GetCount(), 0);
  }
}

TEST_F(SkeletonEditTest, NoCopyIsLeftWhenTheTakeThatIsBeingRecordedIsToGoOn) {
  document_->LoadFile(first_);
  ConnectCameras();
  StartStopAllCameras(true);
  SetRecordingState(true);
  ASSERT_TRUE(WorkUntil([this] {
    Film();
    return DocGet2DTakeFrameCount(-1) >= 20;
  }));
  // The recording leads to a question, and no yes has been prepared. The wizard must not start,
  // the take goes on, and the copy made for editing has to be dropped.
  main_->EditSkeleton(0);
  EXPECT_EQ(PageId(), 0);
  EXPECT_TRUE(Recording::Get().IsRunning());
  EXPECT_EQ(Wizard().GetWizardModel(CWizardMainDlg::Slot::kSkeleton), nullptr)
      << "the next wizard would put it into the scene";
}

TEST_F(SkeletonEditTest, TheEditedCopyIsTrackedInPlaceOfItsOriginal) {
  document_->LoadFile(WriteTake());
  document_->LoadFile(first_);
  CSkeleton2& original = *DocHoldSkeleton(0);
  const CBone2& knee = *original.GetBones().FindByCode(SegmentCode::kRightShin);
  const float length = knee.GetPosition().Length();
  // The first round cancels and the second finishes. Both work on a copy, so the length of the
  // original must be exactly the same after each.
  for (const bool finishes : {false, true}) {
    main_->EditSkeleton(0);
    Press(kNext);
    // Cut to whole millimetres and made 5 longer: 0.4503 m would become 455 mm.
    SetThigh(static_cast<int>(1000 * length) + 5);
    Press(kNext);
    Press(kNext);
    ASSERT_TRUE(Follows(Skeleton(), 10));
    if (finishes) {
      Press(kNext);
      TypeInto(Find(kSkeletonNameField), "Longer");
      Press(kSaveSkeleton);
      Press(kFinish);
    } else {
      ExitWizard();
    }
    ASSERT_EQ(DocGetSkeletonCount(), finishes ? 2 : 1);
    EXPECT_EQ(knee.GetPosition().Length(), length);
    // After cancelling, the original has to get its markers back. After finishing, it is the new
    // skeleton at index 1 that follows the performer.
    EXPECT_TRUE(Follows(*DocHoldSkeleton(finishes ? 1 : 0), 20));
  }
}

TEST_F(SkeletonEditTest, TheFormerOneLeavesTheMarkersToItsCopyThoughItFitsBetter) {
  document_->LoadFile(WriteTake());
  document_->LoadFile(first_);
  main_->EditSkeleton(0);
  Press(kNext);
  const float thigh = Bone(SegmentCode::kRightShin).GetPosition().Length();
  // 40 mm too long, so the original fits the markers better than the copy does. The copy has to
  // get them nevertheless.
  SetThigh(static_cast<int>(1000 * thigh) + 40);
  Press(kNext);
  Press(kNext);
  EXPECT_TRUE(WorkUntil([this] { return Bone(SegmentCode::kHip).IsTracked(); }));
  Press(kNext);
  TypeInto(Find(kSkeletonNameField), "Longer");
  Press(kBack);
  // Clears what the first review left, so that the wait below is met by new tracking and not by
  // the old state.
  Skeleton().SetTrackCount(0);
  EXPECT_TRUE(WorkUntil([this] {
    Wizard().GoToFrame(30);
    return Bone(SegmentCode::kHip).IsTracked();
  }));
  Press(kNext);
  // The name that was typed has to survive the way back to the review.
  EXPECT_EQ(Find<QLineEdit>(kSkeletonNameField)->text(), "Longer");
}

TEST_F(SkeletonEditTest, TheCopyIsStillReviewedWhenItsTakeHasBeenTrajectorized) {
  document_->LoadFile(WriteTake());
  document_->LoadFile(first_);
  main_->EditSkeleton(0);
  // Past the height, the bones and the markers to the review.
  for (int page = 0; page < 3; ++page) Press(kNext);
  ASSERT_TRUE(Follows(Skeleton(), 10));
  AwaitedProgress progress;
  GetTracker().StartTrajectorize(progress, 0, {});
  ASSERT_TRUE(progress.Await());
  // The trajectories make the 3D data the active ones. The review has to carry on with them and
  // still move the copy.
  EXPECT_TRUE(DocIs3DDataActive());
  EXPECT_TRUE(Follows(Skeleton(), 40));
}

// Whoever forgets to enter a height gets 180 cm.
TEST_F(SkeletonWizardTest, APerformerWhoseHeightIsCorrectedLaterIsStillFollowed) {
  for (const int layout : {34, 36, 38}) {
    SCOPED_TRACE(layout);
    Dress(layout);
    ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
    ASSERT_NO_FATAL_FAILURE(FitAndAssign("180"));
    Press(kNext);
    Press(kNext);
    Press(kSaveSkeleton);
    Press(kFinish);

    document_->LoadFile(WriteTake());
    main_->EditSkeleton(0);
    // 65 shrinks the skeleton to nearly a third before 175 enlarges it again. The detour must
    // leave no trace in the bones or markers.
    for (const char* const height : {"65", "175"}) {  // after a slip
      EnterInto(Find(CSkelWizHeightDlg::kHeight.centimetres), height);
    }
    for (int page = 0; page < 3; ++page) Press(kNext);
    ASSERT_TRUE(Follows(Skeleton(), kFrames - 1));
    for (int page = 0; page < 3; ++page) Press(kBack);
    // Corrects the height a second time, after a review. Bones and markers then have to match well
    // enough that knee and elbow lie within 1.5 cm of the performer's.
    EnterInto(Find(CSkelWizHeightDlg::kHeight.centimetres), "165");
    for (int page = 0; page < 3; ++page) Press(kNext);
    ASSERT_EQ(PageId(), SkeletonPage::kReview);
    ASSERT_TRUE(Follows(Skeleton(), 10));
    for (const SegmentCode joint : {SegmentCode::kLeftShin, SegmentCode::kRightForearm}) {
      EXPECT_LT(Distance(Bone(joint).GetWorldPosition(),
                         performer_->GetBones().FindByCode(joint)->GetWorldPosition()),
                0.015F);
    }
    ExitWizard();
    // The wizard's copy is gone, but the skeleton saved in this round isn't. Without its removal
    // the next round would edit this one, as it uses index 0 again.
    RemoveModels({0});
  }
}

TEST_F(SkeletonEditTest, HeightAndBonesAreCorrectedInTurnsAndAfterAReview) {
  document_->LoadFile(WriteTake());
  document_->LoadFile(first_);
  main_->EditSkeleton(0);
  const auto thigh = [this] { return Bone(SegmentCode::kRightShin).GetPosition().Length(); };
  const auto enter_height = [this](const char* height) {
    EnterInto(Find(CSkelWizHeightDlg::kHeight.centimetres), height);
  };
  const float first_thigh = thigh();
  enter_height("172");
  Press(kNext);
  // 10 mm longer than the length that goes with 172 cm, so the correction is made on top of a
  // change of height.
  SetThigh(static_cast<int>(1000 * thigh()) + 10);
  Press(kNext);
  Press(kNext);
  ASSERT_TRUE(WorkUntil([this] {
    Wizard().GoToFrame(kFrames - 1);  // with the arm lowered
    return Bone(SegmentCode::kHip).IsTracked();
  }));
  for (int page = 0; page < 3; ++page) Press(kBack);
  for (const char* const height : {"65", "60", "165"}) enter_height(height);  // after two slips
  // The correction has to outlast the heights entered later. Scaled from 172 to 165 cm, the 10 mm
  // would be about 9.6; the tolerance also covers the cut to whole millimetres.
  EXPECT_NEAR(thigh(), first_thigh + 0.01F, 0.003F);
  for (int page = 0; page < 3; ++page) Press(kNext);
  ASSERT_EQ(PageId(), SkeletonPage::kReview);
  for (const int frame : {10, kFrames - 1}) EXPECT_TRUE(Follows(Skeleton(), frame));
}

TEST_F(SkeletonEditTest, ACorrectedSkeletonNeedsAnotherNameThanTheFormerOneWhichStays) {
  const StoredModel first(first_);
  document_->LoadFile(first_);
  // Held for the whole test, so the comparison at the end can't be fooled by another skeleton at
  // the same address.
  const std::shared_ptr<CSkeleton2> former = DocHoldSkeleton(0);
  for (const bool from_file : {true, false}) {
    SCOPED_TRACE(from_file);
    if (from_file) {
      Run(Command::kSkeletonWizard);
      Press(kNext);
      Press(CSkelWizSelTypeDlg::kEditExisting);
      prompt_.files = {first_};
      Press(CSkelWizSelTypeDlg::kBrowse);
      Press(kNext);
    } else {
      main_->EditSkeleton(0);
    }
    Press(kNext);
    SetThigh(450);
    for (int page = 0; page < 3; ++page) Press(kNext);
    EXPECT_THAT(Find<QLabel>(SavePage::kOriginalNote)->text().toStdString(), HasSubstr("\"Anna\""));
    // The name field still says Anna, which the document's skeleton has, so the first attempt is
    // refused and the page stays open for another name.
    Press(kFinish);
    EXPECT_THAT(TakeMessages(), ElementsAre("Please enter a different name."));
    TypeInto(Find(kSkeletonNameField), from_file ? "Ben" : "Carl");
    Press(kFinish);
  }
  // Anna, Ben and Carl. Neither way of editing may replace the original, mark it as modified or
  // write to its file.
  ASSERT_EQ(DocGetSkeletonCount(), 3);
  EXPECT_EQ(DocHoldSkeleton(0), former);
  EXPECT_EQ(DocGetSkeletonFilePath(0), first_);
  EXPECT_FALSE(document_->GetSkeletons()->IsModified(0));
  EXPECT_EQ(StoredModel(first_).parts.at("RShin").offset, first.parts.at("RShin").offset);
}

}  // namespace
