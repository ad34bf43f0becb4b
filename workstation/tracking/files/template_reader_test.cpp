/*
 * Checks the template reader on small XML texts and then the built-in templates that are loaded
 * through it. The reader's tests cover each attribute's effect, input that must be ignored, texts
 * that must give null, and external entities. The later tests load templates by id and compare
 * their counts, subsets and label bones with a table, then check the three marker-free bodies for
 * unique names and left-right symmetry.
 */
#include "workstation/tracking/files/template_reader.h"

#include <gtest/gtest.h>

#include <set>

#include "workstation/base/testing/test_folder.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

TEST(TemplateReader, ReadsEveryAttribute) {
  // The root has a namespace prefix and a character reference in its name, so both must be
  // resolved before the attributes are compared.
  const auto model = ReadSkeletonTemplate(R"(
    <k:Skeleton xmlns:k="urn:any" Name="K&#246;rper" File="a.skl" MeshID="365" Height="90">
      <Bone ID="1" Name="base" Pos="[0 1 0]" Rot="[90 90 0]" MaxRDist="0.2" TRange="[80 -40]"
            MaxFRot="1.5" MIndex="[3 4]" Symm="7" MScale="[ 1  2 3 ]">
        <Bone ID="-2" Name="tip" Pos="[0 0.5 0]" TRange="[-10 20]"/>
        <Mkr Pos="[0.25 0 0]" Name="side"/>
        <Bone ID="7" Name="twin"/>
      </Bone>
    </k:Skeleton>)");
  ASSERT_NE(model, nullptr);
  EXPECT_EQ(model->GetName(), "Körper");
  EXPECT_EQ(model->file_name, "a.skl");
  EXPECT_EQ(model->mesh_id, 365);
  // A height of 90 against the 180 of scale 1.
  EXPECT_EQ(model->GetScale(), 0.5F);
  EXPECT_FALSE(model->IsFaceTemplate());

  ASSERT_EQ(model->GetBoneCount(), 3);
  const CBone2& base = *model->GetBone(0);
  // "Symm" names bone 7, which is only opened later in the text, and the mirror bone must be found
  // all the same. Children keep the order of their elements.
  EXPECT_THAT(base.GetChildren(), testing::ElementsAre(model->GetBone(1), base.GetMirrorBone()));
  EXPECT_EQ(base.limits.max_rest_distance, 0.2F);
  EXPECT_NEAR(base.limits.max_twist, 1.396F, 1e-3);
  EXPECT_NEAR(base.limits.min_twist, -0.698F, 1e-3);
  EXPECT_EQ(base.limits.max_squared_turn, 2.25F);
  EXPECT_THAT(base.limits.marker_indices, testing::ElementsAre(3, 4));
  EXPECT_EQ(base.shape.matrix, CMatrix4::Scaling({1, 2, 3}));
  // The range "[-10 20]" has its signs the wrong way round, so the tip keeps the default limits.
  EXPECT_EQ(model->GetBone(1)->limits, BoneLimits{});

  // Pitch comes before yaw.
  model->ResetToReference();
  model->GetMarker(0)->ResetLocalPosition();
  // The tip lies 0.5 along y. Pitch by 90 degrees turns that to z and yaw by 90 turns z to x, so
  // it ends at 0.5 on x beside the base's height of 1. In the other order yaw would leave y alone
  // and the tip would end on z.
  EXPECT_THAT(model->GetBones().FindById(-2)->GetWorldPosition(), StandsAt(CVector3{0.5F, 1, 0}));
  // The marker lies on x, which pitch doesn't move; yaw then takes it to -z.
  EXPECT_THAT(base.GetMarkers().at(0)->position, StandsAt(CVector3{0, 1, -0.25F}));
}

TEST(TemplateReader, PassesOverWhatItCannotUse) {
  const auto model = ReadSkeletonTemplate(R"(
    <MoCapProject>
      <Bone ID="9"/><Mkr Name="outside"/>
      <Skeleton Type="3" Height="tall">
        <Mkr Name="without a bone"/>
        <Bone ID="1" Name="root" Pos="[1 2]" MScale="[1 1 inf]">
          <bone ID="5"/><Bone Name="without an id"/><Mkr Pos="[1 1 1]"/>
          <Bone ID="2" Pos="[1 2 3 4]"/>
        </Bone>
      </Skeleton>
    </MoCapProject>)");
  ASSERT_NE(model, nullptr);
  // Only ids 1 and 2 count. Bone 9 stands outside the skeleton, "bone" has a small letter and one
  // "Bone" has no id.
  ASSERT_EQ(model->GetBoneCount(), 2);
  // One marker is outside the skeleton, one has no bone around it and one has no name.
  EXPECT_EQ(model->GetMarkerCount(), 0);
  EXPECT_EQ(model->GetScale(), 1);
  EXPECT_EQ(model->GetBone(0)->GetName(), "root");
  // The infinite number makes the whole of "MScale" unusable, so the shape stays at its defaults.
  EXPECT_EQ(model->GetBone(0)->shape, BoneShape{});
  // The element without an id closed before this bone began, so its end tag mustn't have closed
  // the root.
  EXPECT_EQ(model->GetBone(1)->GetParent(), model->GetBone(0));
  // The root's position has two numbers and this one's has four; neither is taken, so both bones
  // stay at the origin.
  EXPECT_EQ(model->GetBone(1)->GetWorldPosition(), CVector3{});
  EXPECT_NE(dynamic_cast<CFaceSegment*>(model->GetBone(1)), nullptr);
}

TEST(TemplateReader, GivesNothingForABrokenText) {
  // In turn: no text, no skeleton, elements left open, and a second root element, which XML
  // doesn't allow.
  for (const char* text : {"", "<Other/>", "<Skeleton><Bone ID='1'>", "<Skeleton/><Skeleton/>"}) {
    EXPECT_EQ(ReadSkeletonTemplate(text), nullptr) << text;
  }
}

TEST(TemplateReader, OpensNoOtherFile) {
  const TestFolder folder;
  WriteContent(folder / "bone.xml", "<Bone ID='1'/>");
  const auto model = ReadSkeletonTemplate("<!DOCTYPE Skeleton [<!ENTITY b SYSTEM '" +
                                          folder / "bone.xml" + "'>]><Skeleton>&b;</Skeleton>");
  // Refusing the text and skipping the entity are both accepted. A bone in the model would mean
  // that the other file had been read.
  EXPECT_TRUE(model == nullptr || model->GetBoneCount() == 0);
}

TEST(BuiltInTemplates, HaveTheirBonesAndMarkers) {
  struct Case {
    int id, bones, markers, label_bone, first_subset;
  };
  // The label bone is 5 for bodies, one behind the head, and 0 for the rest. The rigid body's
  // subset is -1 because nothing assigns one. The face templates hold four more markers than their
  // names say, such as 27 for 23.
  for (const Case& wanted :
       {Case{211, 24, 0, 5, 0}, Case{383, 26, 0, 5, 0}, Case{417, 28, 0, 5, 0},
        Case{276, 24, 34, 5, 0}, Case{432, 24, 36, 5, 0}, Case{388, 26, 38, 5, 0},
        Case{339, 24, 45, 5, 0}, Case{297, 1, 0, 0, -1}, Case{364, 1, 0, 0, 0},
        Case{407, 1, 27, 0, 0}, Case{406, 1, 41, 0, 0}, Case{408, 1, 37, 0, 0}}) {
    SCOPED_TRACE(wanted.id);
    const auto model = LoadSkeletonTemplate(static_cast<SkeletonTemplate>(wanted.id));
    ASSERT_NE(model, nullptr);
    EXPECT_EQ(model->GetBoneCount(), wanted.bones);
    EXPECT_EQ(model->GetMarkerCount(), wanted.markers);
    EXPECT_EQ(model->label_bone, wanted.label_bone);
    EXPECT_EQ(model->GetRootBone()->shape.mesh_subset, wanted.first_subset);
  }
  EXPECT_TRUE(LoadSkeletonTemplate(SkeletonTemplate::kFace)->IsFaceTemplate());
  EXPECT_EQ(LoadSkeletonTemplate(static_cast<SkeletonTemplate>(210)), nullptr);
}

TEST(BuiltInTemplates, BodiesAreSymmetricAndTellTheirBonesApart) {
  for (const auto id : {SkeletonTemplate::kSkeleton, SkeletonTemplate::kSkeletonWithToes,
                        SkeletonTemplate::kSkeletonWithBreasts}) {
    const auto model = LoadSkeletonTemplate(id);
    std::set<std::string> names;
    for (const auto& bone : model->GetBones()) {
      SCOPED_TRACE(bone->GetName());
      EXPECT_TRUE(names.insert(bone->GetName()).second);
      EXPECT_EQ(bone->IsEndSite(), bone->GetChildren().empty());
      EXPECT_EQ(bone->IsEndSite(), bone->code == SegmentCode::kNone);
      // Bones past the head's code come in left and right pairs, and the checks below need a
      // mirror bone and a child.
      if (bone->code <= SegmentCode::kHead) continue;
      const CBone2* other = bone->GetMirrorBone();
      ASSERT_NE(other, nullptr);
      const CVector3 tip = bone->GetFirstChild()->GetWorldPosition();
      // A bone's tip is where its first child stands. The partner's tip must be the same point
      // with x negated, and right is where x is positive.
      EXPECT_THAT(other->GetFirstChild()->GetWorldPosition(),
                  StandsAt(CVector3{-tip.x, tip.y, tip.z}));
      EXPECT_EQ(tip.x > 0, bone->GetName().front() == 'R');
    }
    const CBone2& foot = BoneOf(*model, SegmentCode::kRightFoot);
    EXPECT_THAT(foot.GetFirstChild()->GetWorldPosition(),
                StandsAt(CVector3{0.096F, 0.013F, 0.083F}));
    EXPECT_EQ(foot.shape.mesh_subset, 19);
    EXPECT_EQ(foot.shape.joint_subset, 40);
    EXPECT_EQ(BoneOf(*model, SegmentCode::kLeftThigh).GetId(), 17);
    // This must hold for all three templates, so the additional bones of the larger ones can't
    // shift this index.
    EXPECT_EQ(model->GetBone(12)->code, SegmentCode::kRightUpperArm);
  }
}

}  // namespace
