#pragma once

#include <memory>

#include "workstation/tracking/model/bone.h"

// A bone of a face template. The first is the head. On it hang the segments, each with a few
// markers that move together and an end site at their centroid.
class CFaceSegment : public CBone2 {
 public:
  CFaceSegment() = default;
  // With the model's first free id and the first free name of "section1", "section2" and so on. It
  // stands at the matrix until CSkeleton2::AddBone puts it on its parent's joint.
  CFaceSegment(const CSkeleton2& skeleton, const CMatrix4& matrix);

  // Where its end site is in the head's frame while the face is at rest, as of the last
  // CSkeleton2::UpdateFaceSegments. For a bone without one, its own joint.
  const CVector3& GetRestTip() const { return rest_tip_; }
  void UpdateRestTip();

 private:
  std::shared_ptr<CBone2> MakeEmpty() const override { return std::make_shared<CFaceSegment>(); }

  CVector3 rest_tip_;
};
