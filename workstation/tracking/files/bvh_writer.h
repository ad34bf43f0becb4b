#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"

class CArchive;
class CBone2;
class CSkeleton2;

// How a skeleton is written as a BVH file.
struct BvhOptions {
  int skeleton = 0;  // position in the document's list of models
  float scale = 1;   // 1 gives centimetres
  bool single_joint_torso = true;
  bool hands_downward = false;
  bool arms_downward = false;
  bool toes = false;
};

// The text of a BVH file: a skeleton's joints, then one line for each of its poses, in a
// right-handed world: x is negated.
//
//   BvhWriter writer(archive, skeleton, options, frame_count, frame_rate);
//   writer.WriteFrame();  // for every frame, once the skeleton stands so
//
// The skeleton has at least one bone, and the caller doesn't hold its lock. Everything throws an
// ArchiveError when the file can't be written.
class BvhWriter {
 public:
  BvhWriter(CArchive& archive, const CSkeleton2& skeleton, const BvhOptions& options,
            int frame_count, int frame_rate);

  void WriteFrame();

 private:
  struct Joint {
    std::shared_ptr<const CBone2> bone;
    std::shared_ptr<const CBone2> merged_parent;  // left out of the file; its turn counts here
    // From the axes of the bone, and of its parent, to those that they have in the file.
    CQuaternion own_axes;
    CQuaternion parent_axes;
    std::optional<CVector3> angles = {};  // radians, in the last frame
  };

  void AddJoint(const CBone2& bone, const CQuaternion& parent_axes, int depth, std::string& text);
  void AddEndSite(const CVector3& offset, int depth, std::string& text) const;
  std::string PlaceAsText(const CVector3& place) const;

  CArchive& archive_;
  const CSkeleton2& skeleton_;
  const BvhOptions options_;
  std::vector<Joint> joints_;  // in the order of their channels
};

// A rotation in the exported world, whose x is negated: radians about x, y and z, to be turned
// about z first, then x, then y.
CVector3 MirroredEulerAngles(const CQuaternion& rotation);

// Of all angles that give the same rotation, those that lie nearest to the ones before. Readers go
// from frame to frame by the angles, and would turn a joint all the way round where one begins
// anew.
CVector3 NearestEulerAngles(const CVector3& angles, const CVector3& before);
