/*
 * Writes the skeleton of a staged person to memory, reads the text back with BvhText and compares
 * the places it gives with those of the bones. Frame 0 of GetPlaces is the one pose that Write
 * puts out, and -1 the pose at rest. A mistake in an offset, an axis or the order of channels
 * shows as a joint in the wrong place.
 */
#include "workstation/tracking/files/bvh_writer.h"

#include <gmock/gmock.h>

#include "workstation/base/archive.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"
#include "workstation/tracking/testing/bvh_for_tests.h"

namespace {

class BvhWriting : public testing::Test {
 protected:
  // The skeleton as it stands, with toes and the whole torso unless the options say otherwise.
  std::string Write(const BvhOptions& options = {.single_joint_torso = false, .toes = true}) {
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    BvhWriter(archive, *actor_.truth, options, 1, 100).WriteFrame();
    archive.Close();
    return {bytes.begin(), bytes.end()};
  }
  // Places are in centimetres times scale, and the tolerance grows with it: a tenth of a
  // millimetre on the person.
  void ExpectEveryBone(const BvhText& text, float scale) {
    ASSERT_TRUE(text.HasAllValues());
    const auto places = text.GetPlaces(0);
    EXPECT_EQ(places.size(), 26);
    for (const auto& bone : actor_.truth->GetBones()) {
      const CVector3 wanted = PlaceInBvh(bone->GetWorldPosition(), scale);
      EXPECT_LT(Distance(places.at(bone->GetName()), wanted), 0.01F * scale) << bone->GetName();
    }
  }
  CBone2& Bone(SegmentCode code) { return *actor_.truth->GetBones().FindByCode(code); }

  Stage stage_;
  StageActor& actor_ = stage_.Add(MakeStagePerson(0.9F, SkeletonTemplate::kSkeletonWithToes));
};

// Every second pose is written with hanging arms: the rest pose in the file changes, but the
// joints have to end up where they were.
TEST_F(BvhWriting, GivesEveryJointItsPlaceInAnyPoseScaleAndRestPose) {
  for (int pose = 0; pose < 20; ++pose) {
    stage_.StrikeAnyPose(actor_, stage_.AnyPlace());
    const float scale = stage_.Uniform(0.01F, 10);
    const BvhText text(Write({.scale = scale,
                              .single_joint_torso = false,
                              .hands_downward = pose % 2 == 1,
                              .toes = true}));
    ExpectEveryBone(text, scale);
  }
}

// MirroredEulerAngles changes its method at 1.5 radians, about 85.9 degrees; the bends here lie
// past that, on both sides of the quarter turn.
TEST_F(BvhWriting, StaysExactWhereAJointIsBentByAQuarterTurn) {
  for (const float degrees : {-90.7F, -90.0F, -89.3F, 86.5F, 89.3F, 90.0F, 90.7F}) {
    SCOPED_TRACE(degrees);
    Bone(SegmentCode::kLeftThigh)
        .SetRotation(QuaternionFromYawPitchRoll(0.4F, degrees * kStageDegree, -0.3F));
    ExpectEveryBone(BvhText(Write()), 1);
  }
}

TEST_F(BvhWriting, LetsTheArmsHangAtRestWithHandsDownward) {
  const auto rest = BvhText(Write({.hands_downward = true})).GetPlaces(-1);
  for (const std::string side : {"L", "R"}) {
    // A unit vector with y below -0.99 is within about 8 degrees of straight down.
    EXPECT_LT(Normalized(rest.at(side + "Hand") - rest.at(side + "UArm")).y, -0.99F);
  }
}

TEST_F(BvhWriting, JoinsTheTorsoAndEndsTheFeetAtTheToes) {
  stage_.StrikeAnyPose(actor_, {1, 1, 1});
  // Empty braces are options with their own defaults, one joint for the torso and no toes, and not
  // the default argument of Write.
  const BvhText text(Write({}));
  ASSERT_TRUE(text.HasAllValues());
  const auto places = text.GetPlaces(0);
  const auto place = [&](SegmentCode code) { return PlaceInBvh(Bone(code).GetWorldPosition()); };
  EXPECT_FALSE(places.contains("Ab") || places.contains("LToes"));
  EXPECT_LT(Distance(places.at("LFootEnd"), place(SegmentCode::kLeftToes)), 0.01F);
  // The chest is turned as it was, about a joint that no longer moves with the abdomen.
  EXPECT_LT(Distance(places.at("RHand") - places.at("Chest"),
                     place(SegmentCode::kRightHand) - place(SegmentCode::kChest)),
            0.01F);
  // The merged offset is the sum of two, so at rest the head is where a separate abdomen would put
  // it.
  EXPECT_LT(Distance(text.GetPlaces(-1).at("Head"), BvhText(Write()).GetPlaces(-1).at("Head")),
            0.001F);
}

TEST_F(BvhWriting, WritesNamesAsOneWordAndEndsLinesWithCrLf) {
  actor_.truth->GetRootBone()->SetName("Lower back");
  const std::string text = Write();
  EXPECT_THAT(text,
              testing::StartsWith(
                  "HIERARCHY\r\nROOT Lower_back\r\n{\r\n"
                  "\tOFFSET 0.000000 0.000000 0.000000\r\n"
                  "\tCHANNELS 6 Xposition Yposition Zposition Yrotation Xrotation Zrotation"));
  EXPECT_EQ(std::ranges::count(text, '\r'), std::ranges::count(text, '\n'));
}

}  // namespace
