/*
 * Makes skeletons and rigid bodies from frames of known markers and compares bones, scale, names
 * and messages with what was put in. WornMarkers supplies the places and names, and its Frame
 * turns them into a marker set, moved by a matrix where one is given. The tests of the single
 * steps fit a skeleton first and assign markers after that, and MarkersWornBy translates the
 * outcome back into names, so that a wrong pairing can be read off. MakeSkeleton and MakeRigidBody
 * run in one go, both where they succeed and where they must give a reason.
 */
#include "workstation/tracking/setup/model_setup.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "workstation/tracking/setup/marker_placement.h"
#include "workstation/tracking/setup/testing/worn_markers.h"

namespace {

// The names of the measured markers that the bone's markers stand on.
std::set<std::string> MarkersWornBy(const CBone2& bone, const WornMarkers& worn,
                                    const C3DMarkerSet& frame) {
  // A set, so two bone markers that stand on the same measured one count once. A marker with no
  // measured one within 0.1 mm adds the word "nothing", which the caller can look for.
  std::set<std::string> names;
  for (const auto& marker : bone.GetMarkers()) {
    const auto seen = frame.FindNearest(marker->position, 1e-4f);
    names.insert(seen ? worn.NameOf(*seen) : "nothing");
  }
  return names;
}

TEST(BodyTemplates, HaveTheBonesOfTheWizardAndMarkThoseMarkersThatTheFitMeasuresFrom) {
  struct Case {
    int layout;
    SkeletonTemplate id;
    // Ids of the markers whose landmarks must be exact. Moving any other marker must leave the fit
    // as it is.
    std::set<int> red;
  };
  const Case cases[] = {
      {34, SkeletonTemplate::kBody34Markers, {2,  3,  4,  6,  8,  10, 12, 14, 16, 17,
                                              21, 22, 24, 26, 27, 28, 29, 31, 33, 34}},
      {36, SkeletonTemplate::kBody36Markers, {2,  3,  4,  6,  8,  11, 13, 15, 17, 18, 20,
                                              23, 24, 26, 28, 29, 30, 31, 33, 35, 36}},
      {38, SkeletonTemplate::kBody38Markers, {2,  3,  4,  6,  8,  10, 12, 14, 16, 17, 21,
                                              22, 24, 26, 27, 28, 30, 31, 33, 35, 36, 38}},
      {45, SkeletonTemplate::kBody45Markers, {2,  3,  4,  7,  12, 14, 17, 19, 21, 22,
                                              26, 27, 29, 32, 34, 35, 37, 40, 43, 44}},
  };
  for (const auto& [layout, id, red] : cases) {
    SCOPED_TRACE(layout);
    const auto preview = LoadSkeletonTemplate(id);
    const auto plain = CreateWizardSkeleton(layout);
    ASSERT_EQ(preview->GetBoneCount(), plain->GetBoneCount());
    for (int i = 0; i < plain->GetBoneCount(); ++i) {
      const CBone2& bone = *preview->GetBone(i);
      EXPECT_EQ(bone.GetName(), plain->GetBone(i)->GetName());
      EXPECT_EQ(bone.GetId(), plain->GetBone(i)->GetId());
      EXPECT_LT(Distance(bone.GetOffset(), plain->GetBone(i)->GetOffset()), 1e-6) << bone.GetName();
      // The preview wears its markers already, while a plain bone only states how many it is to
      // get.
      EXPECT_EQ(bone.GetMarkerCount(), plain->GetBone(i)->expected_marker_count) << bone.GetName();
    }

    WornMarkers worn(id);
    for (const MarkerPlacement& placement : GetMarkerPlacements(id)) {
      for (const MarkerLandmark& landmark : placement.landmarks) {
        for (const std::string& name : landmark.markers) {
          // The comparison works both ways: a listed marker needs an exact landmark, and an
          // unlisted one must not have any.
          EXPECT_EQ(landmark.exact, red.contains(worn.IdOf(name))) << name;
        }
      }
    }

    // Someone who moves all the blue markers gets the same skeleton.
    ASSERT_EQ(FitTPose(layout, *plain, worn.Frame().get()), TPoseResult::kFound);
    for (const auto& marker : preview->GetMarkers()) {
      // One centimetre along x and one upwards, a thousand times the 1e-5 m by which a joint may
      // differ below.
      if (!red.contains(marker->GetId())) worn[marker->GetName()] += {0.01f, 0.01f, 0};
    }
    // Both fits start from the same untouched template, so a difference can only come from the
    // moved markers.
    const auto other = CreateWizardSkeleton(layout);
    ASSERT_EQ(FitTPose(layout, *other, worn.Frame().get()), TPoseResult::kFound);
    for (int i = 0; i < plain->GetBoneCount(); ++i) {
      EXPECT_LT(
          Distance(other->GetBone(i)->GetWorldPosition(), plain->GetBone(i)->GetWorldPosition()),
          1e-5)
          << i;
    }
  }
}

TEST(AutoAssignMarkers, GivesEveryBoneItsMarkersHoweverOftenItIsDone) {
  using Names = std::set<std::string>;
  // For a few bones of each layout, the measured markers that they must take. The counts and the
  // union of names below cover the other bones.
  const std::map<int, std::map<std::string, Names>> samples = {
      {28,
       {{"LShoulder", {"LShoulderTop", "LShoulderBack"}},
        {"RUArm", {"RElbowTop"}},
        {"LFArm", {"LWrist"}},
        {"RThigh", {"RKnee"}}}},
      {34, {{"LUArm", {"LElbow", "LUArmLow", "LUArmHigh"}}, {"RShin", {"RAnkle", "RShinFront"}}}},
      {36, {{"RShoulder", {"RShoulderTop", "RShoulderBack"}}, {"LUArm", {"LElbow", "LUArmTop"}}}},
      {38, {{"LToes", {"LToeTip"}}, {"RFoot", {"RBigToe", "RLittleToe", "RHeel"}}}},
      {40, {{"LBreast", {"LBreastLow", "LBreastOut", "LBreastTop"}}}},
      {45, {{"LShin", {"LAnkle", "LShinFront", "LCalf"}}}},
  };
  for (const auto& [layout, bones] : samples) {
    SCOPED_TRACE(layout);
    const WornMarkers worn = WornMarkers::OfLayout(layout);
    const auto skeleton = CreateWizardSkeleton(layout);
    // In the second round the skeleton already wears the markers of the first. If new ones were
    // added to them instead of replacing them, the counts would double.
    for (const float heading : {0.5f, 3.0f}) {
      const auto frame = worn.Frame(CMatrix4::RotationY(heading));
      // The fit has to come first, since assigning only poses the skeleton and reports
      // kWrongHeight when its size doesn't match the frame.
      ASSERT_EQ(FitTPose(layout, *skeleton, frame.get()), TPoseResult::kFound);
      ASSERT_EQ(AutoAssignMarkers(layout, *skeleton, frame.get()), TPoseResult::kFound);

      Names all;
      for (const auto& bone : skeleton->GetBones()) {
        EXPECT_EQ(bone->GetMarkerCount(), bone->expected_marker_count) << bone->GetName();
        // The marker farthest from the joint comes first; equal distances are in order, too.
        EXPECT_TRUE(std::ranges::is_sorted(bone->GetMarkers(), std::greater(), [](const auto& m) {
          return m->GetLocalPosition().SquaredLength();
        }));
        all.merge(MarkersWornBy(*bone, worn, *frame));
      }
      // As many different names as skeleton markers means that no measured marker was given away
      // twice, within one bone or between two.
      EXPECT_EQ(std::ssize(all), skeleton->GetMarkerCount());
      EXPECT_FALSE(all.contains("nothing"));
      for (const auto& [name, markers] : bones) {
        EXPECT_EQ(MarkersWornBy(*skeleton->GetBones().FindByName(name), worn, *frame), markers);
      }
      // The numbers in the names start again at 1 in each round.
      EXPECT_EQ(skeleton->GetMarker(0)->GetName(), "Hip1");
    }
    // Without a frame the call is refused and the markers of the last round stay. The bones of
    // layout 28 wear 26 markers in all, those of the other layouts as many as the layout's number.
    EXPECT_EQ(AutoAssignMarkers(layout, *skeleton, nullptr), TPoseResult::kWrongMarkerCount);
    EXPECT_EQ(skeleton->GetMarkerCount(), layout == 28 ? 26 : layout);
  }
}

TEST(MakeSkeleton, TakesTheHeightFromTheMarkers) {
  const auto plain = CreateWizardSkeleton(36);
  // Scale 1 is a height of 1.8 m, so 0.9 makes a performer of 1.62 m and 0.5 one of 0.9 m. With
  // the lamp the frame has 37 markers, and the model must still end up with 36.
  for (const bool with_reflection : {false, true}) {
    WornMarkers worn = WornMarkers::OfLayout(36);
    if (with_reflection) worn.Add("Lamp", {0, 3.5f, 0});
    // Without a ground plane the floor may be anywhere.
    const TPoseStance stance =
        with_reflection ? TPoseStance{0.9f, 1, {}} : TPoseStance{0.5f, -2, {1, -0.7f, 0}};
    const MadeModel made = MakeSkeleton("Kim", *worn.Frame(stance.Matrix()));
    ASSERT_NE(made.model, nullptr) << made.problem;
    EXPECT_EQ(made.model->GetName(), "Kim");
    EXPECT_EQ(made.model->GetMarkerCount(), 36);
    EXPECT_NEAR(made.model->GetScale(), stance.scale, 1e-3);
    for (const char* name : {"Hip", "LFArm", "RShin"}) {
      // The expected joint is that of the 1.8 m skeleton, carried along by the same matrix that
      // moved the markers.
      const CVector3 joint = plain->GetBones().FindByName(name)->GetWorldPosition();
      EXPECT_LT(Distance(made.model->GetBones().FindByName(name)->GetWorldPosition(),
                         TransformPoint(joint, stance.Matrix())),
                0.003)
          << name;
    }
  }
}

TEST(MakeSkeleton, SaysWhyItCannot) {
  EXPECT_EQ(MakeSkeleton("Kim", *WornMarkers::OfLayout(34).Frame()).problem,
            "A skeleton is made from 36 markers, but 34 are seen.");
  WornMarkers worn = WornMarkers::OfLayout(36);
  // Left is the side of negative x, so this puts the left big toe beyond the midline. The number
  // of markers is still right, and the refusal comes from the search for the T-pose.
  worn["LBigToe"].x = 0.05f;
  const MadeModel made = MakeSkeleton("Kim", *worn.Frame());
  EXPECT_EQ(made.model, nullptr);
  EXPECT_EQ(made.problem, "The markers show no T-pose (Can Not Find Leg Markers).");
}

TEST(MakeRigidBody, PutsTheOriginAtTheMeanOfThreeOrMoreMarkers) {
  const CVector3 places[] = {{1, 2, 3}, {1.2f, 2, 3}, {1, 2.4f, 3}, {1, 2, 3.8f}};
  C3DMarkerSet frame;
  for (const CVector3& place : places) {
    // Two markers are one too few, so the refusal is tried while the frame is being filled.
    if (frame.GetCount() == 2) {
      EXPECT_EQ(MakeRigidBody("Bat", frame).problem,
                "A rigid body is made from at least 3 markers, but 2 are seen.");
    }
    // The ids fall from 90 to 87 while the places go forwards, which tells the order of adding
    // from the order of ids.
    frame.Add(std::make_shared<C3DMarker>(90 - frame.GetCount(), place));
  }
  const auto body = MakeRigidBody("Bat", frame).model;
  ASSERT_NE(body, nullptr);
  EXPECT_TRUE(body->IsRigidBody());
  EXPECT_EQ(body->GetName(), "Bat");
  EXPECT_EQ(body->mesh_id, 0);
  // For x, (1 + 1.2 + 1 + 1) / 4 = 1.05; y and z follow in the same way from 8.4 / 4 and 12.8 / 4.
  const CVector3 mean{1.05f, 2.1f, 3.2f};
  EXPECT_LT(Distance(body->GetRootPosition(), mean), 1e-5);
  ASSERT_EQ(body->GetMarkerCount(), 4);
  for (int i = 0; i < 4; ++i) {
    // The names count the markers in the order in which they were added.
    EXPECT_EQ(body->GetMarker(i)->GetName(), "root" + std::to_string(i + 1));
    // The body keeps the world's axes, so a local place is a plain difference: (-0.05, -0.1, -0.2)
    // for the first marker.
    EXPECT_LT(Distance(body->GetMarker(i)->GetLocalPosition(), places[i] - mean), 1e-5);
  }
}

}  // namespace
