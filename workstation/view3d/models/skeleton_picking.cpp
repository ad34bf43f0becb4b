/*
 * Finds the bone or marker that a ray or a volume meets and wraps it for the selection. The
 * private Pick functions work on copy_ and return places in its lists, with -1 for a miss; the
 * EntryOf functions then turn a place into an entry if the model still has the bone. Origin axes
 * and mesh pieces compete for the nearest hit, while markers, face lines and bone shapes yield the
 * first one in list order. PickOnRay renews the copy first, but PickInVolume relies on an earlier
 * Update.
 */
#include <algorithm>

#include "workstation/tracking/model/bone.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/view3d/models/bone_shapes.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/selection/mouse_handler.h"

namespace {

// How near a ray must come, in metres: about 3 mm on a face, where all is small, else 10 mm.
constexpr float kBodyReach = 0.01f;
// Already squared, unlike kBodyReach, which has to be squared before it is compared with a squared
// distance.
constexpr float kSquaredFaceReach = 0.00001f;

// The direction may have any length but zero. A point 9 mm beside a ray with direction (0, 0, 2)
// gives 0.018² / 2² = 0.000081, below the 0.0001 of a body's reach. The line counts in both
// directions, also behind the origin.
float SquaredDistanceToRay(const CVector3& point, const CVector3& origin,
                           const CVector3& direction) {
  return Cross(point - origin, direction).SquaredLength() / direction.SquaredLength();
}

// In lengths of the direction. What is squeezed flat is never hit.
std::optional<float> HitPlacedSubset(const gfx::Mesh& mesh, int subset,
                                     const CMatrix4& world_from_mesh, const CVector3& origin,
                                     const CVector3& direction) {
  const CMatrix4 mesh_from_world = world_from_mesh.Inverse();
  // A default matrix as the inverse means that there is none, except where the matrix is the
  // default itself, which is its own inverse.
  const bool has_no_inverse = mesh_from_world == CMatrix4() && world_from_mesh != CMatrix4();
  if (has_no_inverse) return {};
  // The ray is brought to the mesh instead of the mesh to the ray. As origin and direction go
  // through the same matrix, distances stay comparable between bones of different scale.
  return mesh.Hit(subset, TransformPoint(origin, mesh_from_world),
                  TransformNormal(direction, mesh_from_world));
}

// An end site stands for the bone whose tip it is.
int SelectableBone(const ModelCopy& model, int place) {
  const ModelCopy::Bone& bone = model.bones[place];
  return bone.id > 0 || bone.parent < 0 ? place : bone.parent;
}

// These are null for what the model has lost since it was copied.
std::unique_ptr<CSelectObject> EntryOfBone(const ModelCopy& model, int place) {
  const std::shared_ptr<CBone2> bone = model.bones[place].original.lock();
  return bone != nullptr ? CSelectObject::OfBone(*bone) : nullptr;
}

std::unique_ptr<CSelectObject> EntryOfMarker(const ModelCopy& model, int place) {
  const ModelCopy::Marker& marker = model.markers[place];
  const std::shared_ptr<CBone2> bone = model.bones[marker.bone].original.lock();
  return bone != nullptr ? CSelectObject::OfBoneMarker(*bone, marker.id) : nullptr;
}

}  // namespace

// Each step runs only while nothing has been found. A marker returns at once, because its place
// belongs to another list than a bone's. The masks are compared with zero and not with a window's
// bit, so what any window shows can be picked from all.
std::unique_ptr<CSelectObject> CROSkeleton::PickOnRay(const CVector3& origin,
                                                      const CVector3& direction) {
  Update();  // an object that no window draws has missed its updates
  int bone = masks.origin_axes != 0 ? PickOriginAxis(origin, direction) : -1;
  if (bone < 0 && masks.markers != 0) {
    const int marker = PickMarker(origin, direction);
    if (marker >= 0) return EntryOfMarker(copy_, marker);
  }
  if (bone < 0 && masks.lines != 0 && copy_.is_face) bone = PickFaceLine(origin, direction);
  if (bone < 0 && masks.bones != 0) bone = PickBoneShape(origin, direction);
  if (bone < 0 && masks.mesh != 0 && mesh_ != nullptr) bone = PickMesh(origin, direction);
  return bone >= 0 ? EntryOfBone(copy_, bone) : nullptr;
}

// On a hit the cursor is the marker's place, and the caller adds one to go on; on a miss it keeps
// its value. Negative cursors start at 0.
std::unique_ptr<CSelectObject> CROSkeleton::PickInVolume(int& cursor, const PickVolume& volume) {
  const ToolKind tool = ActiveMouseTool->GetKind();
  if (masks.markers == 0 || (tool != ToolKind::kAssign && tool != ToolKind::kMeasure)) return {};
  for (int i = std::max(cursor, 0); i < std::ssize(copy_.markers); ++i) {
    if (!volume.Contains(copy_.markers[i].position)) continue;
    // A marker whose bone is gone is passed over, and the search continues.
    if (std::unique_ptr<CSelectObject> entry = EntryOfMarker(copy_, i)) {
      cursor = i;
      return entry;
    }
  }
  return nullptr;
}

int CROSkeleton::PickOriginAxis(const CVector3& origin, const CVector3& direction) const {
  int nearest = -1;
  // Both the limit and the best so far: after a hit at 6 mm another axis must come nearer than
  // that. At equal distance the earlier bone stays.
  float least = kBodyReach;
  for (int i = 0; i < std::ssize(copy_.bones); ++i) {
    const CMatrix4& world = copy_.bones[i].world;
    // The axes are one unit long in the bone's own space, so they turn and scale with it.
    for (const CVector3& axis : {CVector3{1, 0, 0}, CVector3{0, 1, 0}, CVector3{0, 0, 1}}) {
      const float distance = RaySegmentDistance(origin, direction, world.GetTranslation(),
                                                TransformPoint(axis, world));
      if (distance < 0 || distance >= least) continue;
      least = distance;
      nearest = i;
    }
  }
  return nearest;
}

int CROSkeleton::PickMarker(const CVector3& origin, const CVector3& direction) const {
  const float squared_reach = copy_.is_face ? kSquaredFaceReach : kBodyReach * kBodyReach;
  for (int i = 0; i < std::ssize(copy_.markers); ++i) {
    // The first within reach wins, even if a later one is nearer to the ray.
    if (SquaredDistanceToRay(copy_.markers[i].position, origin, direction) < squared_reach)
      return i;
  }
  return -1;
}

int CROSkeleton::PickFaceLine(const CVector3& origin, const CVector3& direction) const {
  for (auto first = copy_.markers.begin(); first != copy_.markers.end(); ++first) {
    for (auto second = first + 1; second != copy_.markers.end(); ++second) {
      if (second->bone != first->bone) continue;
      CVector3 nearest;
      const CVector3 along = second->position - first->position;
      // The line through two markers has no ends, so the product must show that the point is
      // between them. For markers at x = 0.2 and 0.4, x = 0.3 gives 0.1 * -0.1, which is negative;
      // x = 0.45 gives 0.25 * 0.05 and is refused.
      if (ClosestPointOnLine(nearest, first->position, along, origin, direction) &&
          Dot(nearest - first->position, nearest - second->position) <= 0 &&
          SquaredDistanceToRay(nearest, origin, direction) <= kSquaredFaceReach) {
        return SelectableBone(copy_, first->bone);
      }
    }
  }
  return -1;
}

int CROSkeleton::PickBoneShape(const CVector3& origin, const CVector3& direction) const {
  const auto hits = [&](BoneShapeSubset shape, const CMatrix4& world) {
    return HitPlacedSubset(GetBoneShapes(), shape, world, origin, direction).has_value();
  };
  for (int i = 0; i < std::ssize(copy_.bones); ++i) {
    const ModelCopy::Bone& bone = copy_.bones[i];
    if (hits(kJointShape, bone.world)) return SelectableBone(copy_, i);
    if (bone.parent < 0) continue;
    const BoneShaft shaft(bone.offset, copy_.bones[bone.parent].world);
    if (hits(kCollarShape, shaft.world_from_collar) || hits(kSpikeShape, shaft.world_from_spike)) {
      // The shaft leading to a joint is drawn in the parent's space and belongs to the parent.
      return bone.parent;
    }
  }
  return -1;
}

int CROSkeleton::FindBoneBySubset(int subset) const {
  if (mesh_ == nullptr) return -1;
  if (copy_.bones.size() == 1) return 0;  // it has the whole mesh
  for (int i = 0; i < std::ssize(copy_.bones); ++i) {
    // A bone can own two pieces, its own and that of its joint.
    if (GetDrawnSubset(i) == subset || copy_.bones[i].joint_subset == subset) return i;
  }
  return -1;
}

int CROSkeleton::PickMesh(const CVector3& origin, const CVector3& direction) const {
  int nearest = -1;
  float least = 1000;
  for (int subset = 0; subset < mesh_->GetSubsetCount(); ++subset) {
    const int bone = FindBoneBySubset(subset);
    // A piece that belongs to no bone can't be picked and doesn't block those behind it.
    if (bone < 0) continue;
    const std::optional<float> distance =
        HitPlacedSubset(*mesh_, subset, copy_.bones[bone].world_from_mesh, origin, direction);
    if (!distance || *distance > least) continue;
    least = *distance;
    nearest = bone;
  }
  return nearest;
}
