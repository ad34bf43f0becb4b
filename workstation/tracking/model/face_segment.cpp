/*
 * Gives a new face segment a free id and name, both found under one hold of the skeleton's lock,
 * and works out where its tip is at rest.
 */
#include "workstation/tracking/model/face_segment.h"

#include <string>

#include "workstation/tracking/model/skeleton.h"

CFaceSegment::CFaceSegment(const CSkeleton2& skeleton, const CMatrix4& matrix) {
  std::lock_guard guard(skeleton.GetLock());
  const CBoneSet& bones = skeleton.GetBones();
  SetId(bones.FindFreeId(1));
  int number = 1;
  while (bones.FindByName("section" + std::to_string(number)) != nullptr) ++number;
  SetName("section" + std::to_string(number));
  world_ = matrix;
}

void CFaceSegment::UpdateRestTip() {
  rest_tip_ = {};
  if (IsRoot()) return;
  // The end site's offset is in this segment's frame, so it is turned by the segment's reference
  // rotation before it is added.
  rest_tip_ = reference.offset;
  if (const CBone2* end = GetFirstChild()) {
    rest_tip_ +=
        TransformNormal(end->reference.offset, RotationMatrixFromQuaternion(reference.rotation));
  }
}
