#pragma once

#include <vector>

#include "workstation/tracking/solvers/rigid_body_follower.h"

// Follows a face: its head as a rigid body, and the other markers within the head's frame. The
// posture is that of the face at rest.
class FaceFollower : public RigidBodyFollower {
 public:
  FaceFollower(const Rig& rig, const RigidPose& root);

  void Repair(FrameAtHand& frame) override;
  void Take(FrameAtHand& frame, const Candidate& candidate) override;
  LongSearch PlanSearch(const FrameAtHand& frame) const override;

 private:
  // Its places are in the head's frame, metres.
  struct SkinMarker {
    int index = 0;
    CVector3 modelled;  // at rest, as the cap sat when the model was made
    CVector3 rest;      // as it sits now
    CVector3 last;
    float reach = 0;
  };

  // Among so many markers close together, three are soon found that look like the head's.
  std::optional<int> CountSupport(const FrameAtHand& frame, const RigidPose& pose) const override;
  // Those that are near their rest places when the face stands there, with these places.
  PointPairs GetCalmSkin(const FrameAtHand& frame, const RigidPose& face) const;
  // How the face stands under this head. Nobody puts on a cap twice in the same place.
  RigidPose FindFace(const FrameAtHand& frame, const RigidPose& head) const;
  void AssignSkin(FrameAtHand& frame);
  void UncrossSkin(const FrameAtHand& frame);

  std::vector<SkinMarker> skin_;
};
