#pragma once

#include <memory>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"

class CBone2;
class CMoCapArchive;
class CSkeleton2;

// The text of a BVH file: a skeleton's joints, then one line for each of its poses. Lengths are
// centimetres times the archive's scale, in a right-handed world: x is negated. The archive's
// export_frame_rate and bvh_ options count too, but for bvh_skeleton.
//
//   BvhWriter writer(archive, skeleton, frame_count);
//   writer.WriteFrame();  // for every frame, once the skeleton stands so
//
// The skeleton has at least one bone, and the caller doesn't hold its lock. Everything throws an
// ArchiveError when the file can't be written.
class BvhWriter {
 public:
  BvhWriter(CMoCapArchive& archive, const CSkeleton2& skeleton, int frame_count);

  void WriteFrame();

 private:
  struct Joint {
    std::shared_ptr<const CBone2> bone;
    std::shared_ptr<const CBone2> merged_parent;  // left out of the file; its turn counts here
    // From the axes of the bone, and of its parent, to those that they have in the file.
    CQuaternion own_axes;
    CQuaternion parent_axes;
  };

  void AddJoint(const CBone2& bone, const CQuaternion& parent_axes, int depth, std::string& text);
  void AddEndSite(const CVector3& offset, int depth, std::string& text) const;
  std::string PlaceAsText(const CVector3& place) const;

  CMoCapArchive& archive_;
  const CSkeleton2& skeleton_;
  std::vector<Joint> joints_;  // in the order of their channels
};

// A rotation in the exported world, whose x is negated: radians about x, y and z, to be turned
// about z first, then x, then y.
CVector3 MirroredEulerAngles(const CQuaternion& rotation);
