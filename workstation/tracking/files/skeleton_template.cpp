/*
 * Turns a template id into a new model. The id is looked up in a constant table, the XML resource
 * of its row is parsed by ReadSkeletonTemplate, and the result is completed according to the row's
 * shape. A body gets its segment codes, mesh subsets, mirror bones, levels and label bone; a face
 * only gets a mesh subset for its root, and a rigid body stays as it was read.
 */
#include "workstation/tracking/files/skeleton_template.h"

#include <algorithm>
#include <string_view>

#include "workstation/base/resources.h"
#include "workstation/tracking/files/template_reader.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

enum class TemplateShape { kBody, kRigidBody, kFace };

struct TemplateFile {
  SkeletonTemplate id;
  std::string_view resource;
  TemplateShape shape;
  // Only used for bodies, where it goes to SetBoneLevels. The face rows leave it at 0 though their
  // templates have markers.
  int marker_layout = 0;
};

constexpr TemplateFile kTemplateFiles[] = {
    {SkeletonTemplate::kSkeleton, "skeletons/skeleton.xml", TemplateShape::kBody},
    {SkeletonTemplate::kSkeletonWithToes, "skeletons/skeleton_with_toes.xml", TemplateShape::kBody},
    {SkeletonTemplate::kSkeletonWithBreasts, "skeletons/skeleton_with_breasts.xml",
     TemplateShape::kBody},
    {SkeletonTemplate::kRigidBody, "skeletons/rigid_body.xml", TemplateShape::kRigidBody},
    {SkeletonTemplate::kFace, "skeletons/face.xml", TemplateShape::kFace},
    {SkeletonTemplate::kBody34Markers, "skeletons/body_34_markers.xml", TemplateShape::kBody, 34},
    {SkeletonTemplate::kBody36Markers, "skeletons/body_36_markers.xml", TemplateShape::kBody, 36},
    {SkeletonTemplate::kBody38Markers, "skeletons/body_38_markers.xml", TemplateShape::kBody, 38},
    {SkeletonTemplate::kBody45Markers, "skeletons/body_45_markers.xml", TemplateShape::kBody, 45},
    {SkeletonTemplate::kFace23Markers, "skeletons/face_23_markers.xml", TemplateShape::kFace},
    {SkeletonTemplate::kFace37Markers, "skeletons/face_37_markers.xml", TemplateShape::kFace},
    {SkeletonTemplate::kFace33Markers, "skeletons/face_33_markers.xml", TemplateShape::kFace},
};

// Gives a body what the XML has no attributes for.
void CompleteBody(CSkeleton2& skeleton, int marker_layout) {
  // The body's mesh has the 21 pieces in the order of their codes, then their joints.
  constexpr int32_t kMeshPieces = 21;
  for (const auto& bone : skeleton.GetBones()) {
    bone->SetCode(SegmentFromBoneName(bone->GetName()));
    if (!IsStandardSegment(bone->code)) continue;
    // Codes count from 1 and subsets from 0, so code 20 gets mesh subset 19 and joint subset 40.
    // Bones without a standard code were skipped above and keep the subsets they had.
    bone->shape.mesh_subset = static_cast<int32_t>(bone->code) - 1;
    bone->shape.joint_subset = bone->shape.mesh_subset + kMeshPieces;
  }
  skeleton.SetMirrorBones();
  skeleton.SetBoneLevels(marker_layout);
  // The name stands above the head, at its end site.
  const CBoneSet& bones = skeleton.GetBones();
  // This counts on the head's end site coming right behind the head in the bone order: with the
  // head at index 4 the label bone is 5.
  skeleton.label_bone = bones.IndexOf(bones.FindByCode(SegmentCode::kHead)) + 1;
}

}  // namespace

std::shared_ptr<CSkeleton2> LoadSkeletonTemplate(SkeletonTemplate id) {
  const TemplateFile* file = std::ranges::find(kTemplateFiles, id, &TemplateFile::id);
  if (file == std::end(kTemplateFiles)) return nullptr;
  std::shared_ptr<CSkeleton2> skeleton = ReadSkeletonTemplate(FindResource(file->resource));
  // A model without bones is refused here, before the root bone is dereferenced for a face.
  if (skeleton == nullptr || skeleton->GetBoneCount() == 0) return nullptr;
  if (file->shape == TemplateShape::kBody) CompleteBody(*skeleton, file->marker_layout);
  if (file->shape == TemplateShape::kFace) skeleton->GetRootBone()->shape.mesh_subset = 0;
  return skeleton;
}
