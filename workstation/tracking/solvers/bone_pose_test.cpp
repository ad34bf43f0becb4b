/*
 * Checks the pose solver of a bone and the rigid fit beneath it, the former with three, two and
 * one assigned markers, the latter with points that match only in a mirror.
 */
#include <gtest/gtest.h>

#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

TEST(SolvePose, MovesABoneWithThreeMarkersAndTurnsOneWithFewer) {
  for (const int count : {3, 2, 1}) {
    Stage stage;
    StageActor& actor = stage.Add(MakeStagePerson());
    stage.StrikeAnyPose(actor, {1, 1, 0});
    actor.model = actor.truth->Clone();
    CBone2& hand = *actor.model->GetBones().FindByName("RHand");
    CBone2& true_hand = *actor.truth->GetBones().FindByName("RHand");
    // Nothing is assigned yet, so there are no pairs to solve.
    EXPECT_FALSE(hand.SolvePose());

    const CVector3 wrist = hand.GetWorldPosition();
    true_hand.SetRotation(QuaternionFromAxis({0.3f, 1, 1}, 2));
    // Fewer than three markers can't move a bone, so the true wrist then has to stay where it is.
    if (count == 3) true_hand.Translate(wrist + CVector3{0.1f, 0, 0});
    for (int i = 0; i < count; ++i)
      hand.GetMarkers()[i]->AssignMarker(true_hand.GetMarkers()[i].get());

    const CQuaternion before = hand.GetRotation();
    // Far tighter than the turn above: the refusal must leave the pose untouched.
    hand.limits.max_squared_turn = 0.01f;
    EXPECT_FALSE(hand.SolvePose());
    EXPECT_EQ(hand.GetRotation(), before);
    EXPECT_EQ(hand.GetWorldPosition(), wrist);

    hand.limits = {};
    ASSERT_TRUE(hand.SolvePose());
    EXPECT_LT(Distance(hand.GetWorldPosition(), true_hand.GetWorldPosition()), 1e-5f) << count;
    for (int i = 0; i < count; ++i) {
      EXPECT_LT(Distance(hand.GetMarkers()[i]->position, true_hand.GetMarkers()[i]->position),
                1e-5f);
    }
  }
}

TEST(FitRigid, NeverMirrors) {
  PointPairs pairs;
  for (const CVector3& point : {CVector3{}, {0.1f, 0, 0}, {0, 0.2f, 0}, {0, 0, 0.05f}}) {
    pairs.push_back({point, {point.x, point.y, -point.z}});
  }
  // A fit that mirrored would match all four points with no error at all, hence the lower bound
  // below.
  const RigidPose fit = FitRigid(pairs);
  // The best proper pose only tilts a little, and misses by about the flattest extent.
  EXPECT_GT(GetRmsError(pairs, fit), 0.01f);
  EXPECT_LT(GetRmsError(pairs, fit), GetRmsError(pairs, FitPosition(pairs, {})));
}

}  // namespace
