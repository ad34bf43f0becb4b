/*
 * Fits skeletons to frames made from known markers and measures how far the joints are from where
 * they should be. FittedTo makes a wizard skeleton, scales it and fits it, and FittedBone looks up
 * the bones to compare. The tests go from performers of the expected build to uneven limbs and
 * long, turned feet, and then to what must stay unchanged: the hip's own markers and a skeleton
 * that is refused. YawBoneToward is tested alone at the end, on a foot below a tilted shin.
 */
#include "workstation/tracking/setup/skeleton_fit.h"

#include <gtest/gtest.h>

#include "workstation/tracking/setup/model_setup.h"
#include "workstation/tracking/setup/testing/worn_markers.h"

namespace {

// The name must exist in the skeleton, as the result is dereferenced at once.
CBone2& FittedBone(const CSkeleton2& skeleton, std::string_view name) {
  return *skeleton.GetBones().FindByName(name);
}

std::shared_ptr<CSkeleton2> FittedTo(const WornMarkers& worn, int layout,
                                     const TPoseStance& stance = {}) {
  auto skeleton = CreateWizardSkeleton(layout);
  // The scale must be set before the fit, which multiplies its distances between markers and
  // joints by it.
  skeleton->SetScale(stance.scale);
  EXPECT_EQ(FitTPose(layout, *skeleton, worn.Frame(stance.Matrix()).get()), TPoseResult::kFound);
  return skeleton;
}

TEST(FitSkeletonToTPose, FindsTheJointsOfEveryLayoutWhereverAndHoweverLargeThePerformerIs) {
  for (const int layout : kTPoseLayouts) {
    const auto truth = CreateWizardSkeleton(layout);
    for (const TPoseStance& stance : kTPoseStances) {
      SCOPED_TRACE(testing::Message() << layout << " at " << stance.scale);
      // The skeleton begins with a wrong build, so that the fit has to find every length.
      const auto skeleton = CreateWizardSkeleton(layout);
      skeleton->SetScale(stance.scale);
      // One bone of each pair is enough, because the fit gives both sides the same length.
      for (const char* name : {"Ab", "Chest", "LUArm", "RFArm", "RThigh", "LShin"}) {
        FittedBone(*skeleton, name).SetLength(0.1f);
      }
      // Only these two layouts measure the width of the shoulders. In the others a wrong width
      // would rightly stay and spoil the comparison.
      if (layout == 28 || layout == 36) FittedBone(*skeleton, "LShoulder").SetLength(0.3f);
      const auto frame = WornMarkers::OfLayout(layout).Frame(stance.Matrix());
      ASSERT_EQ(FitTPose(layout, *skeleton, frame.get()), TPoseResult::kFound);

      for (const auto& bone : truth->GetBones()) {
        const std::string name = bone->GetName();
        // The fit halves the spine, wherever the template had it divided.
        if (name == "Chest" || name.find("Breast") != std::string::npos) continue;
        // It also turns the shoulders towards the elbows, and has one offset that doesn't scale.
        const bool moved = name.ends_with("UArm") || (layout == 45 && name.ends_with("FootEnd"));
        const CBone2& fitted = FittedBone(*skeleton, name);
        EXPECT_LT(Distance(fitted.GetWorldPosition(),
                           TransformPoint(bone->GetWorldPosition(), stance.Matrix())),
                  moved ? 0.009f : 0.002f)
            << name;
        // The fit counts as the first tracked frame.
        EXPECT_EQ(fitted.tracked_frames, 1);
      }
    }
  }
}

TEST(FitSkeletonToTPose, UnevenLimbsPointAtTheirOwnJointsAndShareOneLength) {
  WornMarkers worn = WornMarkers::OfLayout(36);
  // The right knee and the left hand move, each on one side only, so the two limbs of a pair need
  // different lengths and directions.
  worn["RKnee"] += {0.04f, 0.05f, 0.03f};
  for (const char* name : {"LHandOut", "LWristFront", "LWristBack"}) {
    worn[name] += {0.02f, -0.1f, 0.08f};
  }
  const auto skeleton = FittedTo(worn, 36);

  // Each bone must point at its own target and be as long as the mean of both distances. So the
  // tip is expected on the line to the target, not at the target itself.
  const auto expect_reach = [&](const std::string& bone, const CVector3& left,
                                const CVector3& right) {
    const CBone2& left_bone = FittedBone(*skeleton, "L" + bone);
    const CBone2& right_bone = FittedBone(*skeleton, "R" + bone);
    const float mean = (Distance(left_bone.GetWorldPosition(), left) +
                        Distance(right_bone.GetWorldPosition(), right)) /
                       2;
    for (const auto& [side, target] : {std::pair{&left_bone, left}, {&right_bone, right}}) {
      const CVector3 joint = side->GetWorldPosition();
      EXPECT_LT(Distance(side->GetFirstChild()->GetWorldPosition(),
                         joint + Normalized(target - joint) * mean),
                1e-4)
          << side->GetName();
      // The new length must be in the reference pose as well, or the next reset would undo the
      // fit.
      EXPECT_NEAR(side->GetFirstChild()->reference.offset.Length(), mean, 1e-4);
    }
  };
  // The right knee is the mirrored left one plus the shift: 0.096 + 0.04 = 0.136, 0.509 + 0.05 =
  // 0.559 and -0.004 + 0.03 = 0.026.
  expect_reach("Thigh", {-0.096f, 0.509f, -0.004f}, {0.136f, 0.559f, 0.026f});
  // The ankle targets are even, yet the distances differ, because the shins start where the thighs
  // ended.
  expect_reach("Shin", {-0.096f, 0.076f, -0.026f}, {0.096f, 0.076f, -0.026f});
  // Here the left wrist carries the shift: -0.714 + 0.02 = -0.694, and 1.44 - 0.1 = 1.34.
  expect_reach("FArm", {-0.694f, 1.34f, 0.062f}, {0.714f, 1.44f, -0.018f});
}

TEST(FitSkeletonToTPose, FeetTurnTowardsTheirMarkersAndWithToesStretchToThem) {
  for (const int layout : {34, 36, 38, 45}) {
    // Long feet, the right one turned outwards.
    WornMarkers worn = WornMarkers::OfLayout(layout);
    // The right ankle's place on the floor, about which the markers of the right foot are turned.
    const CVector3 ankle{0.096f, 0, -0.026f};
    const CMatrix4 outwards = CMatrix4::RotationY(0.3f);
    for (const std::string name : {"BigToe", "LittleToe", "ToeTip"}) {
      if (name == "ToeTip" && layout != 38) continue;
      // Both feet become 2 cm longer before the right one is turned, so the turn keeps their
      // lengths equal.
      worn["L" + name].z += 0.02f;
      worn["R" + name].z += 0.02f;
      worn["R" + name] = ankle + TransformPoint(worn["R" + name] - ankle, outwards);
    }
    const auto skeleton = FittedTo(worn, layout);
    for (const auto& [name, heading] : {std::pair{"LFoot", 0.0f}, {"RFoot", 0.3f}}) {
      const CBone2& foot = FittedBone(*skeleton, name);
      const CVector3 along = foot.GetFirstChild()->GetWorldPosition() - foot.GetWorldPosition();
      // Heading 0 is along z and grows towards x, which is outwards for the right foot.
      EXPECT_NEAR(std::atan2(along.x, along.z), heading, 0.01) << layout;
      // The foot drops 6.3 cm and reaches 10.9 cm forwards. Only layout 38 stretches it by the
      // added 2 cm, to 12.9 cm, which makes about 0.144 m instead of 0.126 m.
      EXPECT_NEAR(foot.GetLength(), std::hypot(0.063, layout == 38 ? 0.129 : 0.109), 1e-3)
          << layout;
    }
  }
}

TEST(FitSkeletonToTPose, TheHipKeepsItsOwnMarkersAndNoOthers) {
  const auto skeleton = LoadSkeletonTemplate(SkeletonTemplate::kBody36Markers);
  WornMarkers worn = WornMarkers::OfLayout(36);
  const CMatrix4 world_from_body = CMatrix4::RotationY(2);
  // A copy of the list, so that a temporary marker left behind by the fit would show up as a
  // difference.
  const BoneMarkers before = skeleton->GetMarkers();
  ASSERT_EQ(FitTPose(36, *skeleton, worn.Frame(world_from_body).get()), TPoseResult::kFound);

  EXPECT_EQ(skeleton->GetMarkers(), before);
  const CBone2& hip = *skeleton->GetRootBone();
  ASSERT_EQ(hip.GetMarkerCount(), 4);
  for (const auto& marker : hip.GetMarkers()) {
    // The pose is solved from three temporary markers, but the hip's own four must land on the
    // measured ones, too.
    EXPECT_LT(Distance(marker->position, TransformPoint(worn[marker->GetName()], world_from_body)),
              1e-4);
    EXPECT_EQ(skeleton->FindMarkerById(marker->GetId()), marker.get());
    // The hip's markers must not stay tied to the frame after the fit.
    EXPECT_EQ(marker->GetAssignedMarker(), nullptr);
  }
}

TEST(FitSkeletonToTPose, RefusesGroupsOrBonesOfAnotherLayout) {
  const auto without_toes = CreateWizardSkeleton(34);
  // The frame stands 1 m to the side, so that a skeleton that was moved in spite of the refusal
  // would show it in its root's x.
  const auto frame = WornMarkers::OfLayout(38).Frame(CMatrix4::Translation({1, 0, 0}));
  TPoseGroups groups;
  // These groups have not been through any identification yet.
  EXPECT_EQ(FitSkeletonToTPose(0, without_toes.get(), groups), TPoseResult::kNoTPose);
  ASSERT_EQ(IdentifyTPoseMarkers(38, without_toes.get(), frame.get(), &groups),
            TPoseResult::kFound);
  // Layout and groups agree here, so it is the missing toes that lead to the refusal. In the next
  // call it is the layout.
  EXPECT_EQ(FitSkeletonToTPose(38, without_toes.get(), groups), TPoseResult::kNoTPose);
  EXPECT_EQ(FitSkeletonToTPose(36, without_toes.get(), groups), TPoseResult::kNoTPose);
  EXPECT_EQ(without_toes->GetRootPosition().x, 0);
}

TEST(YawBoneToward, LeavesAPureTurnAboutTheVertical) {
  const auto skeleton = CreateWizardSkeleton(36);
  // The tilted shin would pass its tilt on to the foot if the parent's rotation weren't cancelled.
  FittedBone(*skeleton, "RShin").SetRotation(QuaternionFromYawPitchRoll(0.4f, 0.7f, -0.2f));
  CBone2& foot = FittedBone(*skeleton, "RFoot");
  const CVector3 ankle = foot.GetWorldPosition();
  for (const CVector3& direction : {CVector3{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {-0.6f, 0, -0.8f}}) {
    // The target lies 3 m lower, which must not pitch the foot. The calls follow each other
    // without a reset, so each has to set the heading anew and not add to the last.
    YawBoneToward(&foot, ankle + direction + CVector3{0, -3, 0});
    EXPECT_LT(Distance(TransformNormal({0, 0, 1}, foot.GetWorldMatrix()), direction), 1e-4);
    EXPECT_LT(Distance(TransformNormal({0, 1, 0}, foot.GetWorldMatrix()), {0, 1, 0}), 1e-4);
  }
  const CMatrix4 before = foot.GetWorldMatrix();
  // Straight below the ankle there is no heading to turn to, and the foot must stay exactly as the
  // loop left it.
  YawBoneToward(&foot, ankle + CVector3{0, -1, 0});
  EXPECT_EQ(foot.GetWorldMatrix(), before);
}

}  // namespace
