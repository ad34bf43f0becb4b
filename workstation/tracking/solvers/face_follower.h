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
  bool IsSearchSlow() const override { return true; }
  LongSearch PlanSearch(const FrameAtHand& frame) const override;

 private:
  // Its places are in the face's frame, metres.
  struct SkinMarker {
    int index = 0;
    CVector3 rest;
    CVector3 last;
    CVector3 rest_place;  // in the world, in this frame
    float reach = 0;
  };

  // Among so many markers close together, three are soon found that look like the head's.
  std::optional<int> CountSupport(const FrameAtHand& frame, const RigidPose& pose) const override;
  // Those that are near their rest places when the face stands there, with these places.
  PointPairs GetCalmSkin(const FrameAtHand& frame, const RigidPose& face) const;
  // Whether they are enough to tell where the face is.
  bool ShowsFace(const PointPairs& calm) const;
  // Whether few others move, so that nothing but a slipped cap looks like this.
  bool IsMostOfSkin(const PointPairs& calm) const;
  // The calm skin under this head, on which the cap may sit elsewhere than it did: nobody puts it
  // on twice in one place.
  PointPairs FindCalmSkin(const FrameAtHand& frame, const RigidPose& head) const;
  // How the face stands under this head, as far as is known.
  RigidPose GetFace(const RigidPose& head) const;
  // Moves it by that share of the way to where these markers have it.
  void MoveFace(const PointPairs& calm, float share);
  // Caps slide, while most of a face stays near its rest as it speaks.
  void FollowFace(const FrameAtHand& frame);
  // The skin is looked for around its rest places.
  void ForgetLast();
  void AssignSkin(FrameAtHand& frame);
  void UncrossSkin(const FrameAtHand& frame);

  std::vector<SkinMarker> skin_;
  RigidPose face_in_head_;  // the same frame when the model was made
};
