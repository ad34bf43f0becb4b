/*
 * Feeds synthetic performers to the T-pose search and checks the outcome by marker names. A test
 * starts from the tidy markers of a layout, nudges, moves or adds some, turns them into a frame
 * and passes that with a skeleton to IdentifyTPoseMarkers. The earlier tests pin down the exact
 * order within the groups, the limit behind a refusal and the choice among surplus markers. The
 * last two run seeded random trials, one to count how often the pose is still found, the other to
 * check that an accepted pose uses each marker of the frame once.
 */
#include "workstation/tracking/setup/t_pose_identification.h"

#include <gtest/gtest.h>

#include <limits>
#include <map>
#include <numeric>

#include "workstation/tracking/setup/model_setup.h"
#include "workstation/tracking/setup/testing/worn_markers.h"

namespace {

// Joins the names of the non-empty groups in a fixed order, with commas between groups and spaces
// within one. The expected strings below rely on that order, so an unexpected group shows up as
// extra text.
std::string DescribeTPoseSide(const WornMarkers& worn, const TPoseSide& side) {
  std::string text;
  for (const C3DMarkerSet* group : {&side.arm, &side.shoulder, &side.upper_arm, &side.hand,
                                    &side.thigh, &side.shin, &side.foot, &side.toe, &side.side}) {
    if (group->GetCount() > 0) text += (text.empty() ? "" : ", ") + worn.NamesOf(*group);
  }
  return text;
}

// Takes away the ties that a mirror-image body has, and says which hand is the farthest out.
WornMarkers LopsidedPerformer(int layout, bool right_reaches_out) {
  WornMarkers worn = WornMarkers::OfLayout(layout);
  const std::string hand = layout == 28 ? "Wrist" : "HandOut";
  // The hand marker farthest from the line through hip and head decides which side becomes D.
  // Stretching one side by 4% settles that, where equal arms would leave it to the sort.
  worn[(right_reaches_out ? "R" : "L") + hand].x *= 1.04f;
  // Layout 28 has one marker per hand and orders its head by the distance to the hands, so it
  // needs none of the nudges below.
  if (layout == 28) return worn;
  // Moves both front wrist markers outwards, since a hand is ordered by distance from the body's
  // axis and front and back would otherwise tie.
  worn["LWristFront"].x -= 0.01f;
  worn["RWristFront"].x += 0.01f;
  // The left and right head markers stay in order of height, so the left one must be slightly
  // higher to come first. Layout 36 picks its head markers by direction instead.
  if (layout != 36) worn["LHead"].y += 0.005f;
  if (layout == 45) {
    // Layout 45 also leaves the chest markers and the rear hip markers in order of height.
    worn["LChest"].y += 0.005f;
    worn["LWaistBack"].y += 0.005f;
  }
  return worn;
}

// The temporary skeleton lives until the end of the full expression, so its raw pointer stays
// valid during the call.
TPoseResult IdentifyAtScale1(int layout, const C3DMarkerSet* frame, TPoseGroups* out = nullptr,
                             std::span<const int32_t> selected = {}) {
  return IdentifyTPoseMarkers(layout, CreateWizardSkeleton(layout).get(), frame, out, selected);
}

TEST(IdentifyTPoseMarkers, SortsEveryLayoutWhereverAndHoweverLargeThePerformerIs) {
  // Sides are listed as right and left, because Right() and Left() undo the choice of D. The hip
  // needs two versions, as it starts with side D in all layouts but 36.
  struct Expected {
    std::string head, back, hip_with_d_right, hip_with_d_left, right, left;
  };
  const std::string right_arm = "RElbow RUArmLow RUArmHigh, RHandOut RWristFront RWristBack, ";
  const std::string left_arm = "LElbow LUArmLow LUArmHigh, LHandOut LWristFront LWristBack, ";
  const std::string right_leg = "RThighFront RKnee, RShinFront RAnkle, RBigToe RLittleToe";
  const std::string left_leg = "LThighFront LKnee, LShinFront LAnkle, LBigToe LLittleToe";
  const std::string hip_right = "RWaist LWaist WaistFront ";
  const std::string hip_left = "LWaist RWaist WaistFront ";
  // The back of layout 40 is blank because it depends on D and is checked separately below. The
  // shins of layout 45 are not mirror images: their first two markers come by height alone.
  const std::map<int, Expected> layouts = {
      {28,
       {"LHead RHead HeadBack", "BackTop LBack RBack",
        "RWaistFront LWaistFront RWaistBack LWaistBack",
        "LWaistFront RWaistFront LWaistBack RWaistBack",
        "RShoulderFront RShoulderTop RShoulderBack, RElbowTop RElbowUnder, RWrist, "
        "RKnee RThighTop, RAnkle RShinFront, RBigToe RLittleToe RHeel",
        "LShoulderFront LShoulderTop LShoulderBack, LElbowTop LElbowUnder, LWrist, "
        "LKnee LThighTop, LAnkle LShinFront, LBigToe LLittleToe LHeel"}},
      {34,
       {"LHead RHead HeadFront", "BackTop LBack RBack", hip_right + "WaistBack",
        hip_left + "WaistBack", right_arm + right_leg, left_arm + left_leg}},
      {36,
       {"HeadTop HeadFront HeadSide", "BackTop LBack RBack", hip_left + "WaistBack",
        hip_left + "WaistBack",
        "RShoulderTop RShoulderBack, RElbow RUArmTop, RHandOut RWristFront RWristBack, " +
            right_leg,
        "LShoulderTop LShoulderBack, LElbow LUArmTop, LHandOut LWristFront LWristBack, " +
            left_leg}},
      {38,
       {"LHead RHead HeadFront", "BackTop LBack RBack", hip_right + "WaistBack",
        hip_left + "WaistBack", right_arm + right_leg + " RHeel, RToeTip",
        left_arm + left_leg + " LHeel, LToeTip"}},
      {40,
       {"LHead RHead HeadFront", "", hip_right + "WaistBack", hip_left + "WaistBack",
        right_arm + right_leg + ", RBreastOut RBreastTop RBreastLow",
        left_arm + left_leg + ", LBreastOut LBreastTop LBreastLow"}},
      {45,
       {"LHead RHead HeadFront HeadTop", "BackTop LChest RChest LBack RBack ChestLow",
        hip_right + "LWaistBack RWaistBack", hip_left + "LWaistBack RWaistBack",
        right_arm +
            "RThighFront RThighBack RKnee, RShinFront RCalf RAnkle, RBigToe RLittleToe RHeel",
        left_arm +
            "LThighFront LThighBack LKnee, LCalf LShinFront LAnkle, LBigToe LLittleToe LHeel"}},
  };
  TPoseGroups groups;  // one for all, so that leftovers would show
  for (const auto& [layout, expected] : layouts) {
    for (const TPoseStance& stance : kTPoseStances) {
      for (const bool d_is_right : {true, false}) {
        SCOPED_TRACE(testing::Message() << layout << " at " << stance.scale << " " << d_is_right);
        const WornMarkers worn = LopsidedPerformer(layout, d_is_right);
        const auto skeleton = CreateWizardSkeleton(layout);
        // Every size limit is multiplied by this scale, so it has to match the size of the
        // performer in the frame.
        skeleton->SetScale(stance.scale);
        const auto frame = worn.Frame(stance.Matrix());
        ASSERT_EQ(IdentifyTPoseMarkers(layout, skeleton.get(), frame.get(), &groups),
                  TPoseResult::kFound);

        EXPECT_EQ(groups.side_flag, d_is_right ? 1 : 2);
        EXPECT_EQ(worn.NamesOf(groups.head), expected.head);
        // Layout 40 adds the shoulder blade of D before that of E, so the order flips with D.
        // Layouts 28, 34, 36 and 38 put the left one first, whichever side is D.
        EXPECT_EQ(worn.NamesOf(groups.back), layout == 40 && d_is_right ? "BackTop RBack LBack"
                                             : layout == 40             ? "BackTop LBack RBack"
                                                                        : expected.back);
        EXPECT_EQ(worn.NamesOf(groups.hip),
                  d_is_right ? expected.hip_with_d_right : expected.hip_with_d_left);
        EXPECT_EQ(DescribeTPoseSide(worn, groups.Right()), expected.right);
        EXPECT_EQ(DescribeTPoseSide(worn, groups.Left()), expected.left);
        // At heading 0 the performer faces +z with the right side towards +x.
        const CMatrix4 turn = CMatrix4::RotationY(stance.heading);
        EXPECT_LT(Distance(groups.forward, TransformNormal({0, 0, 1}, turn)), 1e-4);
        EXPECT_LT(Distance(groups.lateral, TransformNormal({1, 0, 0}, turn)), 1e-4);
      }
    }
  }
}

TEST(IdentifyTPoseMarkers, NamesTheBodyPartThatIsWrongAndWritesNothing) {
  struct Case {
    int layout;
    std::vector<std::string> markers;
    CVector3 moved_by;
    std::string_view text;
  };
  const std::vector<std::string> right_hand = {"RHandOut", "RWristFront", "RWristBack"};
  // Several cases sit close to a limit. A right hand lowered by 0.18 m still passes the 0.45 m
  // allowed below the head, one lowered by 0.2 m doesn't. A shoulder blade lowered by 0.11 m
  // exceeds the allowed step of 0.08 m in layouts 34 and 28, but layout 36 has no such test. The
  // big toe of layout 36 crosses the middle plane, which leaves the legs uneven. A NaN fails the
  // distance check on the candidates, as any comparison with it is false, hence the wrong count.
  const Case cases[] = {
      {34, {"HeadFront"}, {0, 0, 0.5f}, "Can Not Find Head Markers"},
      {34, {"WaistBack"}, {0, 0, -0.6f}, "Can Not Find Hip Markers"},
      {34, {"WaistFront"}, {0, 0.1f, -0.12f}, "T-Pose Found"},
      {34, {"RWristBack"}, {-1.4f, 0, 0}, "Can Not Find Hand Markers"},
      {34, right_hand, {0, -0.2f, 0}, "Can Not Find Hand Markers"},
      {34, right_hand, {0, -0.18f, 0}, "T-Pose Found"},
      {34, {"RWristBack"}, {0, 0, -0.5f}, "Can Not Find Hand Markers"},
      {34, {"LBack"}, {0, -0.11f, 0}, "Can Not Find Back Markers"},
      {34, {"LBack"}, {-0.12f, 0, 0}, "Can Not Find Back Markers"},
      {36, {"LBack"}, {0, -0.11f, 0}, "T-Pose Found"},
      {28, {"LBack"}, {0, -0.11f, 0}, "Can Not Find Back Markers"},
      {40, {"LBreastLow"}, {0.1f, 0, 0}, "Can Not Find Back Markers"},
      {45, {"RBack"}, {0, -0.1f, 0}, "Can Not Find Back Markers"},
      {45, {"WaistFront"}, {0, 0, -0.2f}, "Can Not Find Hip Markers"},
      {36, {"LBigToe"}, {0.1f, 0, 0}, "Can Not Find Leg Markers"},
      {34, {"LAnkle"}, {0, 0, -1.1f}, "Can Not Find Shin Markers"},
      {34, {"RBigToe"}, {0, 0, 0.6f}, "Can Not Find Foot Markers"},
      {36, {"RKnee"}, {0, std::numeric_limits<float>::quiet_NaN(), 0}, "Wrong Marker Count"},
  };
  for (const Case& c : cases) {
    // The index tells apart cases that share layout and first marker, such as the two that lower
    // the right hand.
    SCOPED_TRACE(testing::Message() << c.layout << " " << c.markers[0] << " " << &c - cases);
    // The right side must be D here, because only the height of D's hand is tested.
    WornMarkers worn = LopsidedPerformer(c.layout, true);
    for (const std::string& name : c.markers) worn[name] += c.moved_by;
    const auto frame = worn.Frame();
    TPoseGroups groups;
    const TPoseResult result = IdentifyAtScale1(c.layout, frame.get(), &groups);
    EXPECT_EQ(TPoseResultText(result), c.text);
    // A null output must not change the result.
    EXPECT_EQ(IdentifyAtScale1(c.layout, frame.get()), result);
    // A found pose fills the head in every layout, so an empty head shows that nothing was
    // written.
    EXPECT_EQ(groups.head.GetCount() > 0, result == TPoseResult::kFound);
  }
}

TEST(IdentifyTPoseMarkers, RefusesAnUpperArmWhoseMarkersAreTooFarApart) {
  WornMarkers worn = WornMarkers::OfLayout(34);
  // The two markers end up 0.84 m apart along z alone, over the limit of 0.8 m.
  worn["RElbow"].z = 0.42f;
  worn["RUArmLow"].z = -0.42f;
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame().get()), TPoseResult::kNoUpperArm);
}

TEST(IdentifyTPoseMarkers, RefusesAHipMarkerThatIsNearestToBothHands) {
  for (const int layout : {34, 36}) {
    WornMarkers worn = WornMarkers::OfLayout(layout);
    // With the side markers only 1 cm off the middle, the raised front marker is the nearest to
    // both hands, so no direction from side to side can be derived.
    worn["LWaist"].x = -0.01f;
    worn["RWaist"].x = 0.01f;
    worn["WaistBack"].x = 0;
    worn["WaistFront"] = {0, 1.15f, 0};
    EXPECT_EQ(IdentifyAtScale1(layout, worn.Frame().get()), TPoseResult::kNoHip);
  }
}

TEST(IdentifyTPoseMarkers, ChoosesAmongTooManyMarkersBySelectionOrByPlace) {
  WornMarkers worn = WornMarkers::OfLayout(34);
  std::vector<int32_t> suit(34);
  std::iota(suit.begin(), suit.end(), 1);
  const CMatrix4 in_a_corner = CMatrix4::Translation({3, 0, 3});
  // At 3 m this is outside even the widest box, but a frame with exactly 34 markers isn't cropped.
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame(in_a_corner).get()), TPoseResult::kFound);
  EXPECT_EQ(IdentifyAtScale1(36, worn.Frame().get()), TPoseResult::kWrongMarkerCount);
  EXPECT_EQ(IdentifyAtScale1(34, nullptr), TPoseResult::kWrongMarkerCount);
  EXPECT_EQ(IdentifyAtScale1(0, worn.Frame().get()), TPoseResult::kNoTPose);

  // The first box reaches up to 2.5 m and keeps the lamp; the second ends at 2.2 m and drops it,
  // which leaves 34.
  worn.Add("Lamp", {0, 2.3f, 0});
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame().get()), TPoseResult::kFound);
  // The third box would cut a hand off here, but the second has left the right number.
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame(CMatrix4::Translation({1, 0, 0})).get()),
            TPoseResult::kFound);
  // With 33 ids the selection is too short to count, so the boxes decide.
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame().get(), nullptr, std::span(suit).first(33)),
            TPoseResult::kFound);

  // This lies within the smallest box too, so cropping can't remove it.
  worn.Add("Glint", {0.5f, 0.5f, 0.5f});
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame().get()), TPoseResult::kWrongMarkerCount);
  suit.push_back(999);  // of a marker that is gone
  // The unknown id is skipped, and the other 34 ids give exactly the number needed.
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame().get(), nullptr, suit), TPoseResult::kFound);
  suit.push_back(worn.IdOf("Glint"));
  // Now 35 of the selected ids exist, one too many.
  EXPECT_EQ(IdentifyAtScale1(34, worn.Frame().get(), nullptr, suit),
            TPoseResult::kWrongMarkerCount);
}

// Nobody wears markers to the millimetre.
TEST(IdentifyTPoseMarkers, FindsAlmostEveryoneWhoseMarkersAreOffByCentimetres) {
  struct Case {
    int layout;
    float off;  // metres from its place, as a root mean square
    int least;  // of 1000
  };
  for (const auto& [layout, off, least] : {Case{36, 0.016f, 998},
                                           {36, 0.024f, 995},
                                           {36, 0.032f, 975},
                                           {34, 0.016f, 985},
                                           {34, 0.024f, 915},
                                           {38, 0.016f, 985},
                                           {38, 0.024f, 915}}) {
    // Reseeded for each case, so a case doesn't depend on those before it. The output of
    // normal_distribution is up to the standard library, so another one may shift the counts.
    std::mt19937 random(7);
    // The three axes add up in squares, so each gets the total over the root of 3: 0.024 m gives
    // about 0.014 m per axis.
    std::normal_distribution<float> axis(0, off / std::sqrt(3.0f));
    const auto skeleton = CreateWizardSkeleton(layout);
    const WornMarkers tidy = WornMarkers::OfLayout(layout);
    int found = 0;
    for (int trial = 0; trial < 1000; ++trial) {
      // Starts from the tidy markers each time, or the errors would pile up over the trials.
      WornMarkers worn = tidy;
      for (CVector3& position : worn.Positions()) {
        position += CVector3{axis(random), axis(random), axis(random)};
      }
      found += IdentifyTPoseMarkers(layout, skeleton.get(), worn.Frame().get(), nullptr) ==
               TPoseResult::kFound;
    }
    EXPECT_GE(found, least) << layout << " with " << off;
  }
}

// The wizard watches every frame, whatever is going on in the room.
TEST(IdentifyTPoseMarkers, SurvivesJumbledMarkersAndNeverUsesOneTwice) {
  std::mt19937 random(3);
  std::normal_distribution<float> jitter;
  int found = 0;
  for (const int layout : kTPoseLayouts) {
    const auto skeleton = CreateWizardSkeleton(layout);
    const WornMarkers tidy = WornMarkers::OfLayout(layout);
    for (int trial = 0; trial < 150; ++trial) {
      WornMarkers worn = tidy;
      for (CVector3& position : worn.Positions()) {
        // The spread grows by 1 mm per trial, up to 0.149 m per axis.
        position += CVector3{jitter(random), jitter(random), jitter(random)} * (0.001f * trial);
        // Trial 0 puts all markers in one point, where every distance and height is a tie.
        if (trial == 0) position = {};
      }
      const auto frame = worn.Frame();
      TPoseGroups groups;
      if (IdentifyTPoseMarkers(layout, skeleton.get(), frame.get(), &groups) !=
          TPoseResult::kFound) {
        // A refusal is fine here; the call only has to return.
        continue;
      }
      ++found;
      C3DMarkerSet all;
      for (const C3DMarkerSet* group : {&groups.head, &groups.back, &groups.hip}) {
        all.AddMarkers(*group);
      }
      for (const TPoseSide* side : {&groups.d, &groups.e}) {
        for (const C3DMarkerSet* group :
             {&side->arm, &side->shoulder, &side->upper_arm, &side->hand, &side->thigh, &side->shin,
              &side->foot, &side->toe, &side->side}) {
          all.AddMarkers(*group);
        }
      }
      // Neither a repeated nor a left-out marker passes this. Both arms choose from the same
      // markers, so they may want the same one; in layout 34 that leaves 4 markers for the back
      // instead of 3, and the search must refuse.
      EXPECT_TRUE(std::ranges::is_permutation(all.GetAll(), frame->GetAll())) << layout;
    }
  }
  // Without this the test would also pass if every trial were refused.
  EXPECT_GT(found, 100);
}

}  // namespace
