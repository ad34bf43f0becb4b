/*
 * Checks how a skeleton keeps its bones, markers and structure consistent while it is scaled,
 * posed, edited, cloned and laid out anew. Each test builds its own sample, changes it through the
 * model or its bones, and then reads world positions, ids, counts and back pointers. Expected
 * positions are worked out from the sample's measures times the scale. Where a test needs the
 * state from before a change, it takes a clone, a version number or a shared pointer first, since
 * the change would destroy it.
 */
#include "workstation/tracking/model/skeleton.h"

#include <gtest/gtest.h>

#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

// The head marker is added at scale 0.5 and the others came with the sample, yet all must end at
// the same scale. From 0.5 to 1.5 is a factor of 3, so a height of 0.9 becomes 2.7 and a depth of
// 0.05 becomes 0.15.
TEST(Skeleton, ScalesBonesAndMarkersAlikeWheneverTheyCame) {
  const auto model = SampleSkeleton();
  model->SetScale(0.5F);
  BoneOf(*model, SegmentCode::kHead).AddBoneMarkers(*SampleMarkers({{0, 0.9F, 0.05F}}));
  // A scale of 0 in between must not wipe out any offsets, or the next scale would have nothing
  // left to enlarge.
  model->SetScale(0);
  model->SetScale(1.5F);
  model->ResetToReference();
  model->GetMarker(0)->ResetLocalPosition();

  EXPECT_FLOAT_EQ(model->GetScale(), 1.5F);
  EXPECT_THAT(model->GetBone(5)->GetWorldPosition(), StandsAt(CVector3{0, 2.7F, 0}));
  EXPECT_THAT(model->GetMarker(0)->position, StandsAt(CVector3{0.225F, 1.5F, 0}));
  EXPECT_THAT(model->GetMarker(5)->position, StandsAt(CVector3{0, 2.7F, 0.15F}));
}

TEST(Skeleton, TakesTheSizeOfAnotherWhateverItsPoseAndStance) {
  const auto tall = SampleSkeleton();
  tall->SetScale(1.2F);
  BoneOf(*tall, SegmentCode::kLeftThigh).PointAt({-1, 0, 0});
  const auto model = SampleSkeleton();
  model->SetScale(0.9F);
  BoneOf(*model, SegmentCode::kLeftThigh).PointAt({-1, 0, 0});
  BoneOf(*model, SegmentCode::kRightThigh).PointAt({1, 0, 0});
  model->CaptureReferencePose();
  // The two models differ in scale, in pose and in the stance captured as reference, so the result
  // is 1.2 only if none but the scale counts.
  model->ScaleToReferenceSize(tall->GetReferenceSize());
  EXPECT_NEAR(model->GetScale(), 1.2F, 1e-5);

  // A rigid body's size gives a skeleton nothing to go by, so its scale stays at 1.2.
  model->ScaleToReferenceSize(SampleRigidBody()->GetReferenceSize());
  EXPECT_NEAR(model->GetScale(), 1.2F, 1e-5);
}

TEST(Skeleton, CapturesAPoseAsOneWithoutRotations) {
  const auto model = SampleSkeleton();
  model->GetRootBone()->SetRotation(QuaternionFromAxis({0, 1, 0}, 1));
  BoneOf(*model, SegmentCode::kRightUpperArm).PointAt({0, 0, 1});
  // The clone keeps the posed positions to compare with, because capturing rewrites the reference
  // of the model itself.
  const auto posed = model->Clone();
  model->CaptureReferencePose();
  model->ResetToReference();

  for (int i = 0; i < model->GetBoneCount(); ++i) {
    EXPECT_EQ(model->GetBone(i)->GetRotation(), CQuaternion{});
    EXPECT_THAT(model->GetBone(i)->GetWorldPosition(),
                StandsAt(posed->GetBone(i)->GetWorldPosition()));
  }
  EXPECT_THAT(model->GetMarker(4)->position, StandsAt(posed->GetMarker(4)->position));
}

TEST(Skeleton, GivesMarkersTheSmallestFreeId) {
  const auto model = SampleSkeleton();
  CBone2* hip = model->GetRootBone();
  hip->RemoveMarker(2);
  std::vector<int32_t> ids;
  // Wanting 0 yields 2, the gap left by the removal. 4 is in use, and with 2 filled again the next
  // free id is 6. 9 is free and is kept.
  for (const int32_t wanted : {0, 4, 9}) {
    const auto marker = std::make_shared<CBoneMarker>("new", hip, CVector3{});
    marker->SetId(wanted);
    ids.push_back(model->AddMarker(marker, hip)->GetId());
  }
  EXPECT_THAT(ids, testing::ElementsAre(2, 6, 9));
}

TEST(Skeleton, RemovesALimbWithItsMarkersAndLeavesNothingPointingBack) {
  auto model = SampleSkeleton();
  // These shared pointers keep the parts alive after the model drops them, so that their back
  // pointers can still be read.
  const auto forearm = BoneOf(*model, SegmentCode::kRightForearm).shared_from_this();
  const auto marker = model->GetMarkers().back();
  const auto hip = model->GetRootBone()->shared_from_this();
  const uint64_t version = model->GetStructureVersion();

  model->RemoveBoneById(BoneOf(*model, SegmentCode::kRightUpperArm).GetId());
  EXPECT_EQ(model->GetBoneCount(), 20);
  EXPECT_EQ(model->GetMarkerCount(), 3);
  EXPECT_NE(model->GetStructureVersion(), version);
  EXPECT_EQ(BoneOf(*model, SegmentCode::kRightShoulder).GetFirstChild(), nullptr);
  EXPECT_EQ(BoneOf(*model, SegmentCode::kLeftUpperArm).GetMirrorBone(), nullptr);
  EXPECT_EQ(forearm->GetOwner(), nullptr);
  EXPECT_EQ(marker->GetBone(), nullptr);

  hip->RemoveChildren();
  // The label bone was chosen among bones that are now gone, so its index has to lead to one that
  // is left, here the hip.
  EXPECT_EQ(model->GetBone(model->label_bone), hip.get());
  EXPECT_TRUE(model->marker_driven);
  hip->RemoveAllMarkers();
  EXPECT_FALSE(model->marker_driven);
  model.reset();
  EXPECT_EQ(hip->GetOwner(), nullptr);
}

TEST(Skeleton, ItsCloneOutlivesItWithEverythingInOrder) {
  auto model = SampleFace();
  model->GetRootBone()->SortMarkers();
  const std::string farthest = model->GetRootBone()->GetMarkers().front()->GetName();
  const auto clone = model->Clone();
  model->GetRootBone()->Translate({5, 5, 5});
  // The original is moved and destroyed before the clone is looked at, so anything they still
  // shared would show below.
  model.reset();

  EXPECT_EQ(clone->GetRootBone()->GetMarkers().front()->GetName(), farthest);
  EXPECT_EQ(clone->GetMarkerBone(6), clone->GetBone(3));
  EXPECT_NE(dynamic_cast<CFaceSegment*>(clone->GetBone(3)), nullptr);
  clone->GetRootBone()->Translate({1, 0.35F, 0});
  EXPECT_THAT(clone->GetMarker(6)->position, StandsAt(CVector3{1.04F, 0.3F, 0.1F}));
}

TEST(Skeleton, EveryLayoutPutsItsMarkersOnJointedBones) {
  for (const int layout : {28, 34, 36, 38, 40, 45, 0}) {
    const auto model = LoadSkeletonTemplate(layout == 38   ? SkeletonTemplate::kSkeletonWithToes
                                            : layout == 40 ? SkeletonTemplate::kSkeletonWithBreasts
                                                           : SkeletonTemplate::kSkeleton);
    // Going through 45 first means that the smaller layouts have to take marker counts away again,
    // not just add them to a fresh template.
    model->SetBoneLevels(45);
    model->SetBoneLevels(layout);
    int markers = 0;
    for (const auto& bone : model->GetBones()) {
      // End sites are left out, so a layout that put a marker on one would come out short in the
      // sum.
      if (!bone->IsEndSite()) markers += bone->expected_marker_count;
      if (const CBone2* other = bone->GetMirrorBone()) {
        EXPECT_EQ(bone->expected_marker_count, other->expected_marker_count) << bone->GetName();
      }
    }
    // That of 28 wears two markers only to be recognised by.
    EXPECT_EQ(markers, layout == 28 ? 26 : layout);
  }
}

}  // namespace
