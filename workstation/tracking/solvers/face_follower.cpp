#include "workstation/tracking/solvers/face_follower.h"

#include <algorithm>
#include <utility>

FaceFollower::FaceFollower(const Rig& rig, const RigidPose& root) : RigidBodyFollower(rig, root) {
  for (int marker = 0; marker < rig.GetMarkerCount(); ++marker) {
    const int bone = rig.GetMarkers()[marker].bone;
    if (bone == 0) continue;
    const CVector3 rest = posture_.bones[0].ToLocal(posture_.markers[marker]);
    skin_.push_back({marker, rest, rest, rig.GetBones()[bone].reach});
  }
}

void FaceFollower::Repair(FrameAtHand& frame) {
  RigidBodyFollower::Repair(frame);
  AssignSkin(frame);
}

void FaceFollower::Take(FrameAtHand& frame, const Candidate& candidate) {
  for (SkinMarker& marker : skin_) marker.last = marker.rest;
  RigidBodyFollower::Take(frame, candidate);
  AssignSkin(frame);
}

Follower::LongSearch FaceFollower::PlanSearch(const FrameAtHand& /*frame*/) const {
  return [copy = *this](const FrameAtHand& frame) mutable { return copy.Search(frame); };
}

std::optional<int> FaceFollower::CountSupport(const FrameAtHand& frame,
                                              const RigidPose& pose) const {
  constexpr float kCalmSkin = 0.008F;  // metres; much of a face stays so near its rest
  int count = 0;
  for (const SkinMarker& marker : skin_) {
    bool is_there = false;
    frame.cloud.ForEachNear(pose.ToWorld(marker.rest), kCalmSkin, [&](int measurement, float) {
      is_there = is_there || IsAvailable(frame.cloud, measurement);
    });
    count += is_there;
  }
  if (count * 3 < static_cast<int>(skin_.size())) return {};
  return count;
}

void FaceFollower::AssignSkin(FrameAtHand& frame) {
  if (!IsFound()) return;
  const MarkerCloud& cloud = frame.cloud;
  const RigidPose& head = posture_.bones[0];
  std::vector<MarkerOffer> offers;
  for (const SkinMarker& marker : skin_) {
    const CVector3 last = head.ToWorld(marker.last);
    cloud.ForEachNear(head.ToWorld(marker.rest), marker.reach, [&](int measurement, float) {
      if (!cloud.IsFree(measurement)) return;
      const float squared_distance = (cloud.GetPosition(measurement) - last).SquaredLength();
      offers.push_back({squared_distance, &assignment_[marker.index], measurement});
    });
  }
  AcceptNearestOffers(offers, cloud);
  if (frame.settings.fix_swap) UncrossSkin(frame);

  for (SkinMarker& marker : skin_) {
    const int measurement = assignment_[marker.index];
    if (measurement != kNoIndex) marker.last = head.ToLocal(cloud.GetPosition(measurement));
  }
  Claim(frame.cloud);
}

// Skin stretches, but no two of its markers pass each other.
void FaceFollower::UncrossSkin(const FrameAtHand& frame) {
  const float radius = static_cast<float>(frame.settings.swap_distance) / 1000;
  const auto stray = [&](const SkinMarker& marker, int measurement) {
    return posture_.markers[marker.index] - frame.cloud.GetPosition(measurement);
  };
  for (auto first = skin_.begin(); first != skin_.end(); ++first) {
    for (auto second = first + 1; second != skin_.end(); ++second) {
      int& one = assignment_[first->index];
      int& other = assignment_[second->index];
      if (one == kNoIndex || other == kNoIndex) continue;
      const CVector3 first_new = stray(*first, other);
      if (first_new.Length() > std::min(radius, first->reach)) continue;
      const CVector3 second_new = stray(*second, one);
      if (second_new.Length() > std::min(radius, second->reach)) continue;
      if (first_new.SquaredLength() + second_new.SquaredLength() <
          stray(*first, one).SquaredLength() + stray(*second, other).SquaredLength()) {
        std::swap(one, other);
      }
    }
  }
}
