/*
 * Puts the wizard through page changes while tracking or recording may still be at work. One test
 * makes, reviews and deletes a segment fifty times; the other cancels on one page after another
 * and expects no model, running camera, recording, take or skeleton to remain.
 */
#include "workstation/cameras/recording.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/wizards/testing/face_wizard_fixture.h"

namespace {

using FaceWizardThreadsTest = FaceWizardTest;

TEST_F(FaceWizardThreadsTest, SegmentsComeAndGoBetweenReviews) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::kCustom, WriteTake()));
  CreateOf(cap_);
  for (int round = 0; round < 50; ++round) {
    ASSERT_NO_FATAL_FAILURE(ShowFrame(0));
    // The pair moves with the round: 4 and 5 at first, 23 and 24 in round 19, then from the start
    // again.
    CreateOf({4 + round % 20, 5 + round % 20});
    ASSERT_EQ(Face()->GetRootBone()->GetChildren().size(), 1U);
    ASSERT_NO_FATAL_FAILURE(GoOnTo(FacePage::kReview));
    Wizard().GoToFrame(1 + round % 20);
    // The way back from Review is Polygon, Origin, Freedom, Labels, Create.
    for (int page = 0; page < 5; ++page) Press(kBack);
    ASSERT_FALSE(GetTracker().IsRunning());
    DeleteBone(*Face()->GetRootBone()->GetChildren()[0]);
  }
}

TEST_F(FaceWizardThreadsTest, CancelOnAnyPageLeavesNothingBehind) {
  using enum FacePage::Id;
  ConnectCameras();
  for (const int last : {kTemplateType, kPlace37Markers, kCapture, kCreate, kLabels, kFreedom,
                         kOrigin, kPolygon, kReview, kSave}) {
    SCOPED_TRACE(last);
    ASSERT_TRUE(Run(Command::kFaceWizard));
    while (PageId() != last) {
      ASSERT_NO_FATAL_FAILURE(Press(kNext));
      // Page 402 is not on the custom route, so that case keeps the preset layout.
      if (PageId() == kTemplateType && last != kPlace37Markers) ChooseType(FaceKind::kCustom);
      if (PageId() == kCapture) Record();
      if (PageId() != kCreate) continue;
      ASSERT_NO_FATAL_FAILURE(ShowFrame(5));
      CreateOf(cap_);
    }
    ExitWizard();
    EXPECT_TRUE(GetModelObjects().empty());
    EXPECT_FALSE(CamerasRunning || Recording::Get().IsRunning());
    EXPECT_EQ(DocGet2DTakeCount() + DocGetSkeletonCount(), 0);
  }
}

}  // namespace
