/*
 * Flattens a model into lists of values, in which bones refer to each other by place instead of by
 * pointer. The weak pointers lead back to the originals without keeping them alive.
 */
#include "workstation/view3d/models/model_copy.h"

#include "workstation/tracking/model/skeleton.h"

void ModelCopy::CopyFrom(const CSkeleton2& model) {
  const CBoneSet& originals = model.GetBones();
  bones.clear();
  control_lines.clear();
  for (const auto& bone : originals) {
    // Bones are added in the order of `originals`, so a place found there holds for this list too.
    // Matrices apply from left to right: shape, scale, world.
    bones.push_back(
        {.original = bone,
         .id = bone->GetId(),
         .parent = originals.IndexOf(bone->GetParent()),
         .first_child = originals.IndexOf(bone->GetFirstChild()),
         .offset = bone->GetOffset(),
         .world = bone->GetWorldMatrix(),
         .world_from_mesh = bone->shape.matrix * model.GetScaleRef() * bone->GetWorldMatrix(),
         .mesh_subset = bone->shape.mesh_subset,
         .joint_subset = bone->shape.joint_subset,
         .tracked_frames = bone->tracked_frames,
         .expected_marker_count = bone->expected_marker_count,
         .marker_count = bone->GetMarkerCount()});
    for (const SolverBody::ControlPoint& point : bone->solver_body.control_points) {
      // Inactive points give no line.
      if (point.active) control_lines.push_back({point.on_bone, point.measured});
    }
  }
  markers.clear();
  for (const auto& marker : model.GetMarkers()) {
    // The measured position is copied, so no pointer to the C3DMarker is kept.
    const C3DMarker* const assigned = marker->GetAssignedMarker();
    markers.push_back({marker, marker->GetId(), originals.IndexOf(marker->GetBone()),
                       marker->position,
                       assigned != nullptr ? std::optional(assigned->position) : std::nullopt});
  }
  label_bone = model.label_bone;
  is_face = model.IsFaceTemplate();
}
