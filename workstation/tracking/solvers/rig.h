#pragma once

#include <optional>
#include <span>
#include <vector>

#include "workstation/tracking/solvers/rigid_fit.h"

// Stands for a bone, a marker or a measurement where there is none.
inline constexpr int kNoIndex = -1;

// Where each marker of a rig was seen in one frame.
using Sightings = std::vector<std::optional<CVector3>>;

// All that solvers know of a model: a tree of bones with markers on them. It is a copy, so they
// work without the model's lock.
class Rig {
 public:
  struct Bone {
    int parent = kNoIndex;
    CVector3 offset;        // of its joint in the parent's frame, metres; 0 for the root
    CQuaternion reference;  // its rotation in the parent's frame while it is at rest
    float reach = 0;        // on a face: how far its markers stray from their rest places, metres

    bool operator==(const Bone&) const = default;
  };
  struct Marker {
    int bone = 0;
    CVector3 offset;  // in the bone's frame, metres

    bool operator==(const Marker&) const = default;
  };

  // The root comes first, and every bone is followed by all that hangs on it.
  Rig(std::vector<Bone> bones, std::vector<Marker> markers);

  const std::vector<Bone>& GetBones() const { return bones_; }
  const std::vector<Marker>& GetMarkers() const { return markers_; }
  int GetBoneCount() const { return static_cast<int>(bones_.size()); }
  int GetMarkerCount() const { return static_cast<int>(markers_.size()); }
  int GetParent(int bone) const { return bones_[bone].parent; }
  std::span<const int> GetMarkersOf(int bone) const { return links_[bone].markers; }
  // Their offsets, in the same order.
  std::span<const CVector3> GetPatternOf(int bone) const { return links_[bone].pattern; }

  // A limb is a bone with all that hangs on it. This is the first bone behind it.
  int GetLimbEnd(int bone) const { return links_[bone].limb_end; }
  bool IsInLimb(int bone, int limb) const { return bone >= limb && bone < GetLimbEnd(limb); }
  // The bone whose markers tell how this one stands: itself, else the first of its limb that has
  // any. kNoIndex for a limb without markers.
  int GetGuide(int bone) const { return links_[bone].guide; }
  // The nearest bone above it that has markers, on which its joint depends; kNoIndex when there is
  // none.
  int GetSupport(int bone) const { return links_[bone].support; }
  // How many of its markers it takes to say how a bone stands: three, or all that it has when its
  // parent gives it a joint.
  int GetNeededCount(int bone) const;
  // Whether muscles move its three or more markers against each other: where one limb goes on, as
  // on an upper arm. Heads, hands and the trunk keep theirs in place.
  bool HasSoftSkin(int bone) const { return links_[bone].has_soft_skin; }
  // Whether it is a collar bone without markers: it hardly turns, while the arm on it swings.
  bool IsBareCollarBone(int bone) const;

  int CountSeen(int bone, const Sightings& sightings) const;
  // Whether enough of its guide's markers were seen.
  bool IsDetermined(int bone, const Sightings& sightings) const;
  // Its markers that were seen.
  PointPairs GetPairs(int bone, const Sightings& sightings) const;

 private:
  struct Links {
    std::vector<int> markers;
    std::vector<CVector3> pattern;
    int limb_end = 0;
    int guide = kNoIndex;
    int support = kNoIndex;
    bool has_soft_skin = false;
  };

  std::vector<Bone> bones_;
  std::vector<Marker> markers_;
  std::vector<Links> links_;  // by bone
};

// How a rig stands.
struct Posture {
  // At rest, at the origin.
  explicit Posture(const Rig& rig);

  // Derives the places in the world.
  void Update(const Rig& rig);
  // Both update.
  void SetWorldRotation(const Rig& rig, int bone, const CQuaternion& rotation);
  void SetRoot(const Rig& rig, const RigidPose& pose);

  CVector3 root_position;              // metres
  std::vector<CQuaternion> rotations;  // by bone, in the parent's frame

  // In the world, as of the last Update.
  std::vector<RigidPose> bones;
  std::vector<CVector3> markers;
};

// Summed over the markers that were seen, in square metres.
float GetSquaredErrors(const Sightings& sightings, const Posture& posture);
