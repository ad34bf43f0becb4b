/*
 * Repeats the wizard's steps while tracking and recording start and stop, to show that nothing
 * outlives its use. One test makes the body anew fifty times between visits to the review page,
 * the other cancels on each page in turn.
 */
#include "workstation/cameras/recording.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/wizards/testing/rigid_body_wizard_fixture.h"

namespace {

using RigidBodyWizardThreadsTest = RigidBodyWizardTest;

TEST_F(RigidBodyWizardThreadsTest, TheBodyIsMadeAnewBetweenReviews) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage());
  std::weak_ptr<CSkeleton2> former;
  for (int round = 0; round < 50; ++round) {
    ASSERT_NO_FATAL_FAILURE(ShowFrame(0));
    CreateBody();
    // The new body has replaced the former; anything that still held that one would show here.
    ASSERT_TRUE(former.expired());
    former = Body().weak_from_this();
    for (int page = 0; page < 3; ++page) Press(kNext);
    // Asks for frames 1 to 20 in turn, never for frame 0, where the body was made.
    ASSERT_TRUE(KeepsLabels(Body(), picked_, 1 + round % 20));
    for (int page = 0; page < 3; ++page) Press(kBack);
    ASSERT_FALSE(GetTracker().IsRunning());
  }
  EXPECT_EQ(GetModelObjects().size(), 1U);
}

TEST_F(RigidBodyWizardThreadsTest, CancelOnAnyPageLeavesNothingBehind) {
  using enum RigidBodyPage::Id;
  ConnectCameras();
  for (const int last :
       {kWelcome, kDataSource, kCapture, kCreate, kOrigin, kPolygon, kReview, kSave}) {
    SCOPED_TRACE(last);
    ASSERT_TRUE(Run(Command::kRigidBodyWizard));
    while (PageId() != last) {
      ASSERT_NO_FATAL_FAILURE(Press(kNext));
      // Next is refused on this page until something is recorded.
      if (PageId() == kCapture) Record();
      if (PageId() != kCreate) continue;
      ASSERT_NO_FATAL_FAILURE(ShowFrame(5));
      CreateBody();
    }
    ExitWizard();
    EXPECT_TRUE(GetModelObjects().empty());
    EXPECT_FALSE(CamerasRunning || Recording::Get().IsRunning());
    EXPECT_EQ(DocGet2DTakeCount() + DocGetSkeletonCount(), 0);
  }
}

}  // namespace
