/*
 * Drives a ModelTracker over a simulated stage and compares the labels, poses and frame counters
 * with the truth that the stage's actors keep. Bodies go onto the stage first, then Begin builds
 * the tracker from the stage's models, and each step of Track advances the shared clock and hands
 * over one new frame. Between those calls the tests hide or move bodies, change the strays or edit
 * a model, and then look at what the next frames make of it.
 */
#include <gtest/gtest.h>

#include <array>
#include <limits>

#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

class RigidBodyTracking : public testing::Test {
 protected:
  void Begin() { tracker_ = std::make_unique<ModelTracker>(stage_.GetModels()); }
  void Track(int frames = 1) {
    for (int i = 0; i < frames; ++i) tracker_->Track(*stage_.MakeFrame(time_ += 0.01f));
  }

  Stage stage_;
  std::unique_ptr<ModelTracker> tracker_;
  float time_ = 0;
};

TEST_F(RigidBodyTracking, FollowsATurningBodyThroughACrowdAndFindsItAgain) {
  StageActor& body = stage_.Add(MakeStageProp());
  stage_.ScatterStrays(196);
  Begin();
  int accurate = 0;
  for (int frame = 0; frame < 2000; ++frame) {
    const bool is_hidden = frame >= 1000 && frame < 1050;
    body.Hide("", is_hidden);
    body.Place({1.5f * std::sin(time_), 1 + 0.7f * std::sin(time_ * 1.7f), std::cos(time_ * 1.3f)},
               QuaternionFromAxis({1, 2, 0.5f}, time_ * 360 * kStageDegree));
    for (CVector3& stray : stage_.strays) stray += stage_.Scatter(0.002f);
    Track();

    const int32_t counter = body.model->GetRootBone()->tracked_frames;
    // The counter rises with each frame that shows the body and falls with each that doesn't,
    // starting anew at 1 or -1: frame 999 gives 1000, frame 1000 gives -1, frame 1049 gives -50
    // and frame 1050 gives 1. So the body must be back in the very first frame that shows it.
    ASSERT_EQ(counter, is_hidden ? 999 - frame : frame < 1000 ? frame + 1 : frame - 1049);
    accurate += !is_hidden && body.GetJointError(0) < 0.001f && body.GetRootDegreesOff() < 1;
  }
  EXPECT_GE(accurate, 1950 * 99 / 100);
  EXPECT_EQ(tracker_->GetUnlabeledMarkers()->GetCount(), 196);
  EXPECT_EQ(tracker_->GetTrackedSegmentCount(), 1);
}

TEST_F(RigidBodyTracking, FindsABodyAmongTwoHundredMarkersInAnyPose) {
  // Three markers may be matched better by accident.
  for (const auto& [marker_count, least_found] : {std::pair(4, 300), std::pair(3, 290)}) {
    Stage stage;
    StageActor& body = stage.Add(MakeStageProp(1, marker_count));
    int found = 0;
    for (int trial = 0; trial < 300; ++trial) {
      stage.ScatterStrays(200 - marker_count);
      body.Place(stage.AnyPlace(), stage.AnyRotation());
      // Each trial has a new tracker and a single frame, so only a candidate that is believed at
      // once counts as found.
      ModelTracker(stage.GetModels()).Track(*stage.MakeFrame(0));
      found += body.CountRightLabels() == marker_count;
    }
    EXPECT_GE(found, least_found) << marker_count;
  }
}

TEST_F(RigidBodyTracking, FindsABodyOfManyMarkersInACrowdWithinTenFrames) {
  std::vector<CVector3> offsets(30);
  for (CVector3& offset : offsets) offset = stage_.Scatter(0.15f);
  StageActor& body = stage_.Add(MakeStageBody(offsets));
  stage_.ScatterStrays(300);
  Begin();
  for (int round = 0; round < 3; ++round) {
    body.Hide("");
    Track(3);
    body.Hide("", false);
    body.hidden[0] = body.hidden[7] = round > 0;
    body.Place(stage_.AnyPlace(), stage_.AnyRotation());
    Track(10);
    EXPECT_EQ(body.CountRightLabels(), body.shown_count) << round;
  }
}

TEST_F(RigidBodyTracking, KeepsUpWithASwordAlsoWhenFramesAreLeftOut) {
  StageActor& sword = stage_.Add(MakeStageProp());
  stage_.ScatterStrays(50);
  Begin();
  for (int frame = 0; frame < 200; ++frame) {
    // Every seventh frame comes 0.04 s after the one before instead of 0.01 s, in which the sword
    // covers nearly half a metre instead of 0.12 m.
    if (frame % 7 == 6) time_ += 0.03f;
    const CQuaternion swing = QuaternionFromAxis({0, 1, 0.2f}, time_ * 12);
    sword.Place(CVector3{0, 1, 0} + Rotated({1, 0, 0}, swing), swing);  // 12 m/s
    Track();
    ASSERT_EQ(sword.CountRightLabels(), 4) << frame;
  }
}

TEST_F(RigidBodyTracking, PlacesAHiddenMarkerAndLeavesAStrayBesideItAlone) {
  StageActor& body = stage_.Add(MakeStageProp());
  body.Place({0.3f, 1, 0}, stage_.AnyRotation());
  Begin();
  Track(3);
  body.Hide("root2");
  const CVector3 hidden_place = body.truth->GetMarker(1)->position;
  for (const CVector3& offset : {CVector3{0.02f, 0, 0}, {0, -0.03f, 0}, {0, 0.01f, 0.015f}}) {
    // The first stray is about 2 to 3 cm from the hidden marker, near enough to be mistaken for
    // it. The second has NaN for x, so its distance to anything is NaN, and a test such as
    // distance <= limit refuses it.
    stage_.strays = {hidden_place + offset, {std::numeric_limits<float>::quiet_NaN(), 0, 0}};
    Track(2);
    EXPECT_EQ(body.CountRightLabels(), 3);
    EXPECT_EQ(body.CountWrongLabels(), 0);
    CVector3 solved;
    ASSERT_TRUE(body.model->GetMarker(1)->GetSolvedPosition(solved));
    EXPECT_LT(Distance(solved, hidden_place), 0.003f);
  }
  const auto& points = body.model->GetRootBone()->solver_body.control_points;
  ASSERT_EQ(points.size(), 4u);
  EXPECT_TRUE(points[0].active && !points[1].active);
  EXPECT_EQ(points[0].measured, body.model->GetMarker(0)->GetAssignedMarker()->position);

  // Two markers are left, fewer than the three a pose needs. The labels and solved positions go,
  // but the model stays where it last was.
  body.Hide("root3");
  stage_.strays.clear();
  const CVector3 last_place = body.model->GetRootPosition();
  Track();
  CVector3 solved;
  EXPECT_FALSE(body.IsTracked());
  EXPECT_FALSE(body.model->GetMarker(1)->GetSolvedPosition(solved));
  EXPECT_EQ(body.CountRightLabels(), 0);
  EXPECT_EQ(body.model->GetRootPosition(), last_place);
}

TEST_F(RigidBodyTracking, BelievesThreeOfFourMarkersOnlyWhenTheyStayAndPrefersTheWholeBody) {
  StageActor& body = stage_.Add(MakeStageProp());
  stage_.noise = 0.0001f;
  body.Hide("");
  body.Place({1, 1, 1}, {});
  // These strays look just like three of the hidden body's four markers, so only their staying
  // speaks for them: three frames are too few, six are enough.
  for (int i = 0; i < 3; ++i) stage_.strays.push_back(body.truth->GetMarker(i)->position);
  Begin();
  Track(3);
  EXPECT_FALSE(body.IsTracked());
  Track(3);
  EXPECT_TRUE(body.IsTracked());

  // The strays remain, so the tracker must let go of a fit that still holds. The body is more than
  // 2 m away, and Repair looks that far only while is_sure_ is unset.
  body.Hide("", false);
  body.Place({-1, 1, 0}, stage_.AnyRotation());
  Track();
  EXPECT_EQ(body.CountRightLabels(), 4);
}

TEST_F(RigidBodyTracking, FixFlipKeepsASymmetricBodyTheRightWayUp) {
  // A half turn maps this rectangle onto itself, so a flipped pose fits as well as the right one.
  StageActor& plate = stage_.Add(MakeStageBody(
      {{0.08f, 0, 0.05f}, {-0.08f, 0, 0.05f}, {-0.08f, 0, -0.05f}, {0.08f, 0, -0.05f}}));
  for (const bool fix_flip : {true, false}) {
    SetTrackingSettings({.fix_flip = fix_flip});
    Begin();
    int flips = 0;
    for (int jump = 0; jump < 20; ++jump) {
      plate.Place({static_cast<float>(jump % 2), 1, 0}, QuaternionFromAxis({0, 1, 0}, 0.3f));
      time_ += 1;
      Track();
      ASSERT_TRUE(plate.IsTracked());
      flips += plate.GetRootDegreesOff() > 90;
    }
    // Without the setting at least one of the 20 jumps has to flip, or the test wouldn't show that
    // the setting makes the difference.
    EXPECT_EQ(flips == 0, fix_flip) << flips;
  }
}

TEST_F(RigidBodyTracking, AMeasurementServesTheNewestModelThatIsEnabled) {
  StageActor& original = stage_.Add(MakeStageProp());
  const auto copy = original.model->Clone();
  tracker_ = std::make_unique<ModelTracker>(std::vector{original.model, copy});
  // The count stands at -6 before the first frame, and each frame without markers takes one off,
  // hence -9 for the original after three.
  EXPECT_EQ(copy->GetRootBone()->tracked_frames, -6);
  Track(3);
  EXPECT_EQ(copy->GetRootBone()->tracked_frames, 3);
  EXPECT_EQ(original.model->GetRootBone()->tracked_frames, -9);

  copy->SetEnabled(false);
  Track();
  EXPECT_EQ(original.CountRightLabels(), 4);
  EXPECT_EQ(copy->GetRootBone()->GetAssignedCount(), 0);
  EXPECT_EQ(tracker_->GetBones().size(), 1u);

  copy->SetEnabled(true);
  Track(3);
  EXPECT_TRUE(original.IsTracked());
  EXPECT_FALSE(copy->GetRootBone()->IsTracked());
}

// Nothing but their places tells them apart.
TEST_F(RigidBodyTracking, BodiesOfOneBuildComeBackAsThemselves) {
  std::array<StageActor*, 2> bodies = {&stage_.Add(MakeStageProp()), &stage_.Add(MakeStageProp())};
  const auto place = [&](float distance) {
    bodies[0]->Place({-distance, 1, 0}, stage_.AnyRotation());
    bodies[1]->Place({distance, 1, 0}, stage_.AnyRotation());
  };
  place(0.7F);
  Begin();
  // The first frame has one set of markers and one enabled model, which ties bodies[0] to its own
  // markers although both patterns match them.
  bodies[1]->Hide("");
  bodies[1]->model->SetEnabled(false);
  Track();
  bodies[1]->Hide("", false);
  bodies[1]->model->SetEnabled(true);
  for (const int first_back : {0, 1}) {
    Track(3);
    for (StageActor* const body : bodies) body->Hide("");
    Track(30);
    // In the first round each body returns 0.2 m from its own last place and 1.2 m from the
    // other's. At kCostOfWay that takes 6e-5 or 3.6e-4 off the merit, which decides between
    // candidates that are otherwise alike.
    place(0.5F);
    bodies[first_back]->Hide("", false);
    Track(3);
    EXPECT_EQ(bodies[first_back]->CountRightLabels(), 4);
    EXPECT_FALSE(bodies[1 - first_back]->IsTracked());
    bodies[1 - first_back]->Hide("", false);
    Track(3);
    for (const StageActor* const body : bodies) EXPECT_EQ(body->CountRightLabels(), 4);
  }
}

TEST_F(RigidBodyTracking, TakesOverEditsBetweenFrames) {
  StageActor& body = stage_.Add(MakeStageProp());
  Begin();
  Track();
  CBone2& bone = *body.model->GetRootBone();
  bone.SetOffset(bone.GetOffset() + CVector3{0.2f, 0, 0});
  Track();
  // The truth isn't edited, so an error as large as the shift shows that the new offset was in use
  // by the next frame.
  EXPECT_NEAR(body.GetJointError(0), 0.2f, 0.003f);

  bone.RemoveMarker(bone.GetMarkers().back()->GetId());
  Track();
  EXPECT_EQ(body.CountRightLabels(), 3);
  bone.RemoveMarker(bone.GetMarkers().back()->GetId());
  Track();
  EXPECT_FALSE(body.IsTracked());
}

}  // namespace
