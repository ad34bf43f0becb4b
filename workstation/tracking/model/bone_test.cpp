/*
 * Checks how the bones of a sample skeleton turn, stretch, mirror, take edits, follow measured
 * markers and tell their views, mostly by comparing places in the world with numbers worked out
 * beforehand. Each test of the fixture starts with a fresh skeleton, and the steps within a test
 * build on each other until the skeleton is reset or replaced. A reset to the reference pose
 * separates the edits that last from those that touch only the present pose.
 */
#include "workstation/tracking/model/bone.h"

#include <gtest/gtest.h>

#include <functional>
#include <numbers>

#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

using testing::ElementsAre;

class BoneOfSkeleton : public testing::Test {
 protected:
  using enum SegmentCode;
  static constexpr float kQuarterTurn = std::numbers::pi_v<float> / 2;

  CBone2& Bone(SegmentCode code) { return BoneOf(*model_, code); }
  CVector3 Joint(SegmentCode code) { return Bone(code).GetWorldPosition(); }
  // So that no frame of a bone is that of the world.
  void Twist() {
    Bone(kHip).SetRotation(QuaternionFromYawPitchRoll(0.7F, 0.1F, -0.2F));
    Bone(kChest).SetRotation(QuaternionFromYawPitchRoll(-0.3F, 0.4F, 0.1F));
    Bone(kRightUpperArm).SetRotation(QuaternionFromYawPitchRoll(0.5F, 0.2F, 0.9F));
  }

  std::shared_ptr<CSkeleton2> model_ = SampleSkeleton();
};

TEST_F(BoneOfSkeleton, TurnsInItsParentsFrameWithAllThatHangsOnIt) {
  Bone(kRightForearm).SetRotation(QuaternionFromAxis({0, 0, 1}, kQuarterTurn));  // up
  Bone(kHip).SetRotation(QuaternionFromAxis({0, 1, 0}, kQuarterTurn));           // to face +x
  Bone(kHip).SetPosePosition({1, 0.972F, 2});
  EXPECT_THAT(Joint(kRightForearm), StandsAt(CVector3{0.978F, 1.44F, 1.551F}));
  EXPECT_THAT(Joint(kRightHand), StandsAt(CVector3{0.982F, 1.705F, 1.551F}));
  // The marker rests {0.051, 0.04, 0.022} from the elbow. The forearm's turn makes that {-0.04,
  // 0.051, 0.022} and the hip's turn {0.022, 0.051, 0.04}, which is added to the elbow's new
  // place.
  EXPECT_THAT(model_->GetMarker(3)->GetWorldPosition(), StandsAt(CVector3{1, 1.491F, 1.591F}));

  model_->ResetToReference();
  EXPECT_THAT(model_->GetMarker(3)->GetWorldPosition(), StandsAt(CVector3{0.5F, 1.48F, 0}));
}

TEST_F(BoneOfSkeleton, PointsAtAPlaceInTheWorld) {
  Twist();
  const CVector3 target{-0.3F, 0.2F, 1};
  const CVector3 elbow = Joint(kRightForearm);
  ASSERT_TRUE(Bone(kRightForearm).PointAt(target));
  // Only directions are compared, since the forearm keeps its length and the hand need not reach
  // the target.
  EXPECT_THAT(Normalized(Joint(kRightHand) - elbow), StandsAt(Normalized(target - elbow)));

  // The elbow is the forearm's own joint, so there is no direction to point in.
  EXPECT_FALSE(Bone(kRightForearm).PointAt(elbow));
  EXPECT_FALSE(Bone(kHead).GetFirstChild()->PointAt(target));
}

TEST_F(BoneOfSkeleton, KeepsToItsLimits) {
  struct Case {
    CVector3 axis;  // the head points along y
    float angle;
    bool accepted;
  };
  CBone2& head = Bone(kHead);
  head.limits.max_twist = 0.5F;
  head.limits.min_twist = -0.2F;
  // The limit is kept squared: a turn of 1.4 gives 1.96, which is below 2.25, and one of 1.6 gives
  // 2.56, which is above it. The last case is 0.45 less a full turn, the same orientation as 0.45,
  // so it has to pass the twist limits too.
  head.limits.max_squared_turn = 1.5F * 1.5F;
  for (const Case& turn : {Case{{0, 1, 0}, 0.45F, true}, Case{{0, 1, 0}, 0.55F, false},
                           Case{{0, 1, 0}, -0.25F, false}, Case{{1, 0, 0}, 1.4F, true},
                           Case{{1, 0, 0}, 1.6F, false}, Case{{0, 1, 0}, 0.45F - 6.2832F, true}}) {
    head.ResetToReference();
    EXPECT_EQ(head.SetRotation(QuaternionFromAxis(turn.axis, turn.angle)), turn.accepted)
        << turn.angle;
    // A refused rotation must leave the bone at the identity that the reset gave it.
    EXPECT_EQ(head.GetRotation() == CQuaternion{}, !turn.accepted) << turn.angle;
  }

  // The largest turn counts from where the bone is.
  head.ResetToReference();
  // The head's joint is at {0, 1.568, 0}, so this target asks for a turn of about 2.57 from
  // straight up, more than 1.5.
  EXPECT_FALSE(head.PointAt({0, 0, 1}));
  EXPECT_TRUE(head.PointAt({0, 2, 1}));
  // This direction is about 2.09 from straight up, but only 0.92 from where the previous call left
  // the head.
  EXPECT_TRUE(head.PointAt({0, 1, 1}));
  // About 2.7 from the present direction, so it is accepted only because the last argument is
  // false.
  EXPECT_TRUE(head.PointAt({0, 3, -1}, false));
}

TEST_F(BoneOfSkeleton, IsStretchedWithAllItsChildren) {
  const CVector3 longer = Bone(kNeck).GetOffset() * 1.5F;
  Bone(kChest).SetLength(longer.Length());
  model_->ResetToReference();
  // The three bones hang on the chest's tip, so a new chest length has to give them all the same
  // offset.
  for (const SegmentCode child : {kNeck, kLeftShoulder, kRightShoulder}) {
    EXPECT_THAT(Bone(child).GetOffset(), StandsAt(longer));
  }

  // With these arguments the new length holds for the present pose only: the reset below brings
  // the longer offset back.
  Bone(kChest).SetLength(0.1F, true, false);
  EXPECT_FLOAT_EQ(Bone(kChest).GetLength(), 0.1F);
  model_->ResetToReference();
  Bone(kChest).SetLength(0);  // would lose the direction
  EXPECT_THAT(Bone(kNeck).GetOffset(), StandsAt(longer));
}

TEST_F(BoneOfSkeleton, IsMirroredAsTheSymmetrySays) {
  Bone(kLeftThigh).SetLength(0.5F);
  // Without a symmetry flag the other thigh keeps its own length.
  EXPECT_NEAR(Bone(kRightThigh).GetLength(), 0.427F, 1e-3);

  model_->symmetry = CSkeleton2::kSymmetricLengths;
  Bone(kLeftThigh).SetLength(0.4F);
  EXPECT_FLOAT_EQ(Bone(kRightThigh).GetLength(), 0.4F);
  Bone(kLeftThigh).SetScaledOffset({-0.12F, -0.04F, 0.01F}, true);
  EXPECT_THAT(Bone(kRightThigh).GetOffset(), StandsAt(CVector3{0.12F, -0.04F, 0.01F}));

  // The flag is added to the one for lengths. From here on a moved hand takes the other one to the
  // mirrored place, with the sign of x changed.
  model_->symmetry |= CSkeleton2::kSymmetricOrientation;
  Bone(kRightHand).MoveTo({0.6F, 1.6F, 0.2F});
  EXPECT_THAT(Joint(kRightHand), StandsAt(CVector3{0.6F, 1.6F, 0.2F}));
  EXPECT_THAT(Joint(kLeftHand), StandsAt(CVector3{-0.6F, 1.6F, 0.2F}));
}

TEST_F(BoneOfSkeleton, TakesAnOffsetInRealMetresAtAnyScale) {
  model_->symmetry = CSkeleton2::kSymmetricLengths;
  model_->SetScale(0.5F);
  // At a scale of 0.5 the given 0.06 m are kept as 0.06 / 0.5 = 0.12. The working offset of the
  // mirrored thigh shows this unscaled number, and GetOffset gives it back once the scale is 1.
  Bone(kLeftThigh).SetScaledOffset({-0.06F, -0.02F, 0}, true);
  model_->ResetToReference();
  EXPECT_THAT(Bone(kLeftThigh).GetOffset(), StandsAt(CVector3{-0.06F, -0.02F, 0}));
  EXPECT_THAT(Bone(kRightThigh).working.offset, StandsAt(CVector3{0.12F, -0.04F, 0}));
  model_->SetScale(1);
  EXPECT_THAT(Bone(kRightThigh).GetOffset(), StandsAt(CVector3{0.12F, -0.04F, 0}));
}

TEST_F(BoneOfSkeleton, GetsANewOriginAndAxesWithoutMovingAnything) {
  const std::function<void(CBone2&)> edits[] = {
      [](CBone2& bone) {
        bone.SetOffset({0.1F, 0.2F, -0.3F});
      },
      [](CBone2& bone) { bone.SetBaseRotation(QuaternionFromYawPitchRoll(1, 2, 0.3F)); }};
  for (const auto& edit : edits) {
    // The hip is the root and the forearm hangs inside the chain, so both kinds of bone are
    // edited.
    for (const SegmentCode edited : {kHip, kRightForearm}) {
      model_ = SampleSkeleton();
      const auto before = model_->Clone();
      edit(Bone(edited));
      // Makes sure that the edit did something, or the comparisons below would pass for nothing.
      EXPECT_NE(Bone(edited).GetWorldMatrix(), BoneOf(*before, edited).GetWorldMatrix());
      // Leaving the pose and coming back by a reset shows that the reference was rewritten along
      // with the present pose.
      Twist();
      model_->ResetToReference();
      EXPECT_THAT(Joint(kRightHand), StandsAt(BoneOf(*before, kRightHand).GetWorldPosition()));
      for (int i = 0; i < model_->GetMarkerCount(); ++i) {
        // The initial offset must have been converted to the new frame as well, or going back to
        // it would move the marker.
        model_->GetMarker(i)->ResetLocalPosition();
        EXPECT_THAT(model_->GetMarker(i)->position, StandsAt(before->GetMarker(i)->position));
      }
    }
  }
}

TEST_F(BoneOfSkeleton, KeepsItsMarkerDistancesThroughEveryEdit) {
  CBone2& hip = Bone(kHip);
  const std::function<void()> edits[] = {
      [&] {
        hip.AddBoneMarkers(*SampleMarkers({{0, 1, -0.4F}, {0.02F, 1, 0}}));
      },
      [&] { hip.SortMarkers(); },
      [&] {
        hip.GetMarkers()[1]->SetWorldPosition({0.3F, 0.9F, 0});
      },
      [&] { model_->SetScale(0.8F); }, [&] { hip.RemoveMarker(2); }};
  // The edits run in this order on one skeleton, so each is checked on top of those before it.
  // Marker indices used after the sort count in the sorted order.
  for (const auto& edit : edits) {
    edit();
    for (int a = 0; a < hip.GetMarkerCount(); ++a) {
      for (int b = 0; b < hip.GetMarkerCount(); ++b) {
        EXPECT_NEAR(hip.GetMarkerDistance(a, b),
                    Distance(hip.GetMarkers()[a]->position, hip.GetMarkers()[b]->position), 1e-6);
      }
    }
  }
  EXPECT_EQ(hip.GetMarkers().front()->GetName(), "Hip4");  // the farthest
  EXPECT_EQ(model_->GetMarker(0)->GetName(), "Hip1");      // trajectories go by this order
}

TEST_F(BoneOfSkeleton, IsNotSolvedFromMarkersThatCannotBeItsOwn) {
  const CVector3 shift{1, 0, 2};
  CBone2& hip = Bone(kHip);
  // The fourth marker is 0.05 times the shift's length, about 0.11 m, away from the place that
  // fits, while two default tolerances add up to only 0.02 m.
  const auto seen = SampleMarkers(
      {hip.GetMarkers()[0]->position + shift, hip.GetMarkers()[1]->position + shift,
       hip.GetMarkers()[2]->position + shift, hip.GetMarkers()[2]->position + shift * 1.05F});
  // Without the solve argument these two are only noted, and the hip stays where it is.
  hip.GetMarkers()[0]->AssignMarker(seen->GetAt(0).get());
  hip.GetMarkers()[1]->AssignMarker(seen->GetAt(1).get());

  EXPECT_FALSE(hip.GetMarkers()[2]->AssignMarker(seen->GetAt(3).get(), true, true));
  EXPECT_THAT(Joint(kHip), StandsAt(CVector3{0, 0.972F, 0}));
  // The refused marker counts as assigned all the same, until the next call replaces it.
  EXPECT_EQ(hip.GetAssignedCount(), 3);
  EXPECT_TRUE(hip.GetMarkers()[2]->AssignMarker(seen->GetAt(2).get(), true, true));
  EXPECT_THAT(Joint(kHip), StandsAt(CVector3{1, 0.972F, 2}));
}

TEST_F(BoneOfSkeleton, TellsItsViewsWhenItsTipHasArrived) {
  struct View : BoneFollower {
    void UpdateFollow(const CBone2& bone) override {
      // Reading the child's place during the call gives the new tip only if the child has been
      // placed before the views are told.
      tips.push_back(bone.GetFirstChild()->GetWorldPosition());
    }
    std::vector<CVector3> tips;
  } view;
  Bone(kNeck).views.Add(&view);
  Bone(kHip).Translate({1, 0.972F, 0});
  // Writing to the pose directly tells nobody; the view hears of it at the refresh.
  Bone(kHip).pose.SetPosition({2, 0.972F, 0});
  model_->Refresh();
  // The head's joint is the neck's tip, so moving the head alone has to reach the neck's view.
  // Moving the left hand changes neither and must add no entry.
  Bone(kHead).Translate({2, 1.6F, 0});
  Bone(kLeftHand).Translate({});
  Bone(kNeck).views.Remove(&view);
  model_->Refresh();
  EXPECT_THAT(view.tips,
              ElementsAre(StandsAt(CVector3{1, 1.568F, 0}), StandsAt(CVector3{2, 1.568F, 0}),
                          StandsAt(CVector3{2, 1.6F, 0})));
}

TEST_F(BoneOfSkeleton, RepeatsOneOtherBoneAtATime) {
  const auto first = SampleSkeleton();
  const auto second = SampleSkeleton();
  BoneOf(*first, kHip).AttachBone(Bone(kHip));
  EXPECT_TRUE(first->IsLinkedTo(*model_));
  // The link runs one way, from the bone that repeats to the one it was attached to.
  EXPECT_FALSE(model_->IsLinkedTo(*first));
  Bone(kHip).Translate({0.5F, 0.972F, 0});
  // The drag is the way from the hip's place at rest, {0, 0.972, 0}, to the new one.
  EXPECT_THAT(Bone(kHip).drag.offset, StandsAt(CVector3{0.5F, 0, 0}));

  // A second follower takes the place of the first, and the drag starts again from nothing.
  BoneOf(*second, kHip).AttachBone(Bone(kHip));
  EXPECT_FALSE(first->IsLinkedTo(*model_));
  EXPECT_TRUE(second->IsLinkedTo(*model_));
  EXPECT_EQ(Bone(kHip).drag, StoredPose{});
}

TEST(FaceSegment, EndsAtTheCentroidOfItsMarkers) {
  const auto face = SampleFace();
  std::vector<std::pair<int32_t, std::string>> bones;
  for (const auto& bone : face->GetBones()) bones.emplace_back(bone->GetId(), bone->GetName());
  using testing::Pair;
  EXPECT_THAT(bones, ElementsAre(Pair(1, "root"), Pair(2, "section1"), Pair(-3, "end3"),
                                 Pair(3, "section2"), Pair(-5, "end5")));

  const CVector3 centroid{0.03F, 0.3F, 0.1F};
  const auto& segment = dynamic_cast<const CFaceSegment&>(*face->GetBone(3));
  EXPECT_THAT(face->GetBone(4)->GetWorldPosition(), StandsAt(centroid));
  // Moving the head's origin must change the rest tip by the opposite amount, so that the tip
  // taken through the root's matrix still meets the centroid.
  face->GetRootBone()->SetOffset({0, 0.2F, 0});
  EXPECT_THAT(TransformPoint(segment.GetRestTip(), face->GetRootMatrix()), StandsAt(centroid));
}

}  // namespace
