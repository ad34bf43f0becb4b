/*
 * Keeps changing the skeleton while tracking may be under way: one test goes back and forth
 * between assigning and reviewing fifty times, the other cancels the wizard on one page after
 * another and looks for leftovers in the scene, the document and the cameras.
 */
#include "workstation/cameras/recording.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/wizards/testing/skeleton_wizard_fixture.h"

namespace {

using SkeletonWizardThreadsTest = SkeletonWizardTest;

TEST_F(SkeletonWizardThreadsTest, MarkersAreAssignedAnewBetweenReviews) {
  ASSERT_NO_FATAL_FAILURE(GoToHeightPage(WriteTake()));
  ASSERT_NO_FATAL_FAILURE(FitAndAssign());
  for (int round = 0; round < 50; ++round) {
    Press(kNext);
    Wizard().GoToFrame(round % 20);
    Press(kBack);
    // The tracker has to be at rest here, because the next two presses change the markers of the
    // skeleton.
    ASSERT_FALSE(GetTracker().IsRunning());
    Press(CSkelWizAssignDlg::kUnassign);
    Press(CSkelWizAssignDlg::kAutoAssign);
  }
  Press(kNext);
  EXPECT_TRUE(Follows(Skeleton(), 25));
}

TEST_F(SkeletonWizardThreadsTest, CancelOnAnyPageLeavesNothingBehind) {
  using enum SkeletonPage::Id;
  ConnectCameras();
  for (const int last : {kTPoseSource, kTPoseCapture, kHeight, kFit, kAssign, kReview, kSave}) {
    SCOPED_TRACE(last);
    GoToSourcePage();
    while (PageId() != last) {
      prompt_.answers = {Answer::kYes};  // to the missing markers
      ASSERT_NO_FATAL_FAILURE(Press(kNext));
      if (PageId() == kTPoseCapture) Record();
    }
    // A weak pointer, since a shared one would itself keep the skeleton alive.
    const std::weak_ptr<CSkeleton2> skeleton = Skeleton().weak_from_this();
    GetSelectList().AddNew(Bone(SegmentCode::kHead));
    ExitWizard();
    EXPECT_TRUE(skeleton.expired());
    EXPECT_TRUE(GetModelObjects().empty());
    EXPECT_FALSE(CamerasRunning || Recording::Get().IsRunning());
    EXPECT_EQ(DocGet2DTakeCount() + DocGetSkeletonCount(), 0);
  }
}

}  // namespace
