/*
 * Builds small models whose markers stand at known places, for tests to work on. The three model
 * builders each load a template and hang markers from SampleMarkers on its bones, and StandsAt
 * compares the points that come out, with a tolerance for rounding.
 */
#pragma once

#include <gmock/gmock.h>

#include <initializer_list>
#include <memory>
#include <string>

#include "workstation/base/text.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/face_segment.h"
#include "workstation/tracking/model/skeleton.h"

// One model of each kind, made as the wizards make them.

// A point within a hundredth of a millimetre.
MATCHER_P(StandsAt, wanted, Format("stands at %g %g %g", wanted.x, wanted.y, wanted.z)) {
  *result_listener << Format("at %g %g %g", arg.x, arg.y, arg.z);
  return Distance(arg, wanted) < 1e-5F;
}

inline std::shared_ptr<C3DMarkerSet> SampleMarkers(std::initializer_list<CVector3> positions) {
  auto markers = std::make_shared<C3DMarkerSet>();
  for (const CVector3& position : positions) {
    // The count before adding, plus one, numbers the markers 1, 2, 3 in the order of the list.
    markers->Add(std::make_shared<C3DMarker>(markers->GetCount() + 1, position));
  }
  return markers;
}

// The model must have a bone with this code, as the result of the search is dereferenced as it is.
inline CBone2& BoneOf(const CSkeleton2& model, SegmentCode code) {
  return *model.GetBones().FindByCode(code);
}

// Three markers on the hip, then two on the right forearm.
inline std::shared_ptr<CSkeleton2> SampleSkeleton() {
  auto model = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  BoneOf(*model, SegmentCode::kHip)
      .AddBoneMarkers(*SampleMarkers({{0.15F, 1, 0}, {-0.15F, 1, 0}, {0, 1.05F, 0.2F}}));
  BoneOf(*model, SegmentCode::kRightForearm)
      .AddBoneMarkers(*SampleMarkers({{0.5F, 1.48F, 0}, {0.7F, 1.47F, 0.02F}}));
  return model;
}

inline std::shared_ptr<CSkeleton2> SampleRigidBody(const std::string& name = "Wand") {
  // The other markers lie 0.2, 0.1 and 0.3 from the first, along x, y and z, so these distances
  // all differ.
  const auto markers = SampleMarkers({{1, 1, 1}, {1.2F, 1, 1}, {1, 1.1F, 1}, {1, 1, 1.3F}});
  auto model = LoadSkeletonTemplate(SkeletonTemplate::kRigidBody);
  model->SetName(name);
  // The root goes to the middle of the markers, (1.05, 1.025, 1.075).
  model->GetRootBone()->SetOffset(markers->GetCentroid());
  model->GetRootBone()->AddBoneMarkers(*markers);
  return model;
}

// A head that is turned aside, with two segments of two markers each.
inline std::shared_ptr<CSkeleton2> SampleFace() {
  auto model = LoadSkeletonTemplate(SkeletonTemplate::kFace);
  model->face_kind = FaceKind::kCustom;
  CBone2& head = *model->GetRootBone();
  head.AddBoneMarkers(*SampleMarkers({{0.1F, 0.5F, 0}, {-0.1F, 0.5F, 0}, {0, 0.55F, 0.05F}}));
  head.SetOffset({0, 0.35F, 0});
  head.SetBaseRotation(QuaternionFromAxis({0, 1, 0}, 0.4F));
  // The head is placed and turned before this loop, because each segment is made from its world
  // matrix. The pairs stand at heights 0.4 and 0.3, with 0.02 between the markers of a pair.
  for (const float y : {0.4F, 0.3F}) {
    const auto markers = SampleMarkers({{0.02F, y, 0.1F}, {0.04F, y, 0.1F}});
    CBone2& segment =
        *model->AddBone(std::make_shared<CFaceSegment>(*model, head.GetWorldMatrix()), &head);
    segment.AddBoneMarkers(*markers);
    segment.CreateFaceSegment(*markers, head.GetWorldMatrix());
  }
  return model;
}
