/*
 * Follows a face in two layers: the base class places the head as a rigid body, then the skin
 * markers are looked for around their rest places in a face frame that may shift within the head's
 * when a cap slips. The base class goes first, because the skin step reads the head pose from the
 * posture. That step corrects the face frame from calm skin, hands out free measurements,
 * uncrosses them if the settings say so, and claims them last. Last places are kept in the face
 * frame, so that turning the head doesn't disturb them.
 */
#include "workstation/tracking/solvers/face_follower.h"

#include <algorithm>
#include <utility>

FaceFollower::FaceFollower(const Rig& rig, const RigidPose& root) : RigidBodyFollower(rig, root) {
  for (int marker = 0; marker < rig.GetMarkerCount(); ++marker) {
    const int bone = rig.GetMarkers()[marker].bone;
    if (bone == 0) continue;
    // The face frame starts out equal to the head's, so a rest place in one is also right in the
    // other.
    const CVector3 rest = posture_.bones[0].ToLocal(posture_.markers[marker]);
    skin_.push_back({marker, rest, rest, {}, rig.GetBones()[bone].reach});
  }
}

void FaceFollower::Repair(FrameAtHand& frame) {
  RigidBodyFollower::Repair(frame);
  AssignSkin(frame);
}

void FaceFollower::Take(FrameAtHand& frame, const Candidate& candidate) {
  RigidBodyFollower::Take(frame, candidate);
  const PointPairs calm = FindCalmSkin(frame, posture_.bones[0]);
  // Goes the whole way at once, as there is no steady tracking to protect. With too little calm
  // skin the face keeps its last known seat.
  if (ShowsFace(calm)) MoveFace(calm, 1);
  ForgetLast();
  AssignSkin(frame);
}

Follower::LongSearch FaceFollower::PlanSearch(const FrameAtHand& /*frame*/) const {
  // The search works on its own copy, so what it changes doesn't reach this follower.
  return [copy = *this](const FrameAtHand& frame) mutable { return copy.Search(frame); };
}

std::optional<int> FaceFollower::CountSupport(const FrameAtHand& frame,
                                              const RigidPose& pose) const {
  // While it is followed, its cap is where it was.
  const size_t count =
      (IsFound() ? GetCalmSkin(frame, GetFace(pose)) : FindCalmSkin(frame, pose)).size();
  // Under a third is no support: of 37 skin markers, 12 are too few and 13 will do.
  if (count * 3 < skin_.size()) return {};
  return static_cast<int>(count);
}

PointPairs FaceFollower::GetCalmSkin(const FrameAtHand& frame, const RigidPose& face) const {
  constexpr float kCalm = 0.008F;  // metres; much of a face stays so near its rest
  PointPairs calm;
  calm.reserve(skin_.size());
  for (const SkinMarker& marker : skin_) {
    int nearest = kNoIndex;
    float least = kCalm * kCalm;
    frame.cloud.ForEachNear(face.ToWorld(marker.rest), kCalm, [&](int measurement, float squared) {
      if (squared > least || !IsAvailable(frame.cloud, measurement)) return;
      // The bound shrinks with each hit, so the nearest one remains.
      least = squared;
      nearest = measurement;
    });
    if (nearest != kNoIndex) calm.push_back({marker.rest, frame.cloud.GetPosition(nearest)});
  }
  return calm;
}

// Of 37 skin markers 18 are needed, of 10 it is 8. A face with fewer than 8 never gets there, so
// its frame never moves within the head's.
bool FaceFollower::ShowsFace(const PointPairs& calm) const {
  constexpr size_t kAccident = 8;  // so many of a face's markers look like others
  return calm.size() >= std::max(kAccident, skin_.size() / 2);
}

// Of 37 skin markers this takes 25, as 25 * 3 = 75 reaches 74.
bool FaceFollower::IsMostOfSkin(const PointPairs& calm) const {
  return ShowsFace(calm) && calm.size() * 3 >= skin_.size() * 2;
}

PointPairs FaceFollower::FindCalmSkin(const FrameAtHand& frame, const RigidPose& head) const {
  constexpr float kFarthestSlip = 0.025F;  // metres
  PointPairs in_place = GetCalmSkin(frame, GetFace(head));
  if (in_place.size() * 3 >= skin_.size() * 2) return in_place;

  // Any calm marker tells how far the cap has slipped; a third of them will do.
  PointPairs calm;
  // Two guesses of the seat: where the cap was last, and where it was when the model was made.
  for (const RigidPose& face : {GetFace(head), head}) {
    for (size_t i = 0; i < skin_.size(); i += 3) {
      const CVector3 place = face.ToWorld(skin_[i].rest);
      frame.cloud.ForEachNear(place, kFarthestSlip, [&](int measurement, float) {
        // Supposes that this measurement is that marker and moves the whole face along; the guess
        // that makes most markers calm wins.
        const CVector3 slip = frame.cloud.GetPosition(measurement) - place;
        PointPairs moved = GetCalmSkin(frame, {face.rotation, face.position + slip});
        if (moved.size() > calm.size()) calm = std::move(moved);
      });
    }
  }
  // A slip must explain half as many again: with 12 calm in place, at least 18.
  if (!ShowsFace(calm) || calm.size() < in_place.size() * 3 / 2) return in_place;
  // It has turned as well.
  PointPairs turned = GetCalmSkin(frame, FitRigid(calm));
  return turned.size() > calm.size() ? turned : calm;
}

RigidPose FaceFollower::GetFace(const RigidPose& head) const {
  // The face's own turn comes first, then the head's. MoveFace undoes the head's with the
  // conjugate on the same side.
  return {QuaternionProduct(face_in_head_.rotation, head.rotation),
          head.ToWorld(face_in_head_.position)};
}

// With a share of 0.05, a face that is 10 mm off moves by 0.5 mm. Callers check the calm markers
// first, as the fit needs enough of them.
void FaceFollower::MoveFace(const PointPairs& calm, float share) {
  const RigidPose& head = posture_.bones[0];
  const RigidPose face = FitRigid(calm);
  const CQuaternion rotation = QuaternionProduct(face.rotation, head.rotation.Conjugate());
  face_in_head_ = {QuaternionSlerp(face_in_head_.rotation, rotation, share),
                   Lerp(face_in_head_.position, head.ToLocal(face.position), share)};
}

void FaceFollower::ForgetLast() {
  for (SkinMarker& marker : skin_) marker.last = marker.rest;
}

void FaceFollower::FollowFace(const FrameAtHand& frame) {
  constexpr float kShareOfFrame = 0.05F;  // so that a grimace doesn't take the face along
  const RigidPose& head = posture_.bones[0];
  const PointPairs in_place = GetCalmSkin(frame, GetFace(head));
  if (!IsMostOfSkin(in_place)) {
    // Too few are in place: either the cap has slipped, which a shifted face then explains, or the
    // face is moving, and its frame had better stay.
    const PointPairs moved = FindCalmSkin(frame, head);
    if (IsMostOfSkin(moved)) MoveFace(moved, 1);
    return;
  }
  MoveFace(in_place, kShareOfFrame);
  // At rest a face shows which marker is which, also when it was found with its mouth open.
  if (in_place.size() * 10 >= skin_.size() * 9) ForgetLast();
}

void FaceFollower::AssignSkin(FrameAtHand& frame) {
  if (!IsFound()) return;
  const MarkerCloud& cloud = frame.cloud;
  FollowFace(frame);
  const RigidPose face = GetFace(posture_.bones[0]);
  std::vector<MarkerOffer> offers;
  for (SkinMarker& marker : skin_) {
    marker.rest_place = face.ToWorld(marker.rest);
    const CVector3 last = face.ToWorld(marker.last);
    // Looked for around the rest place, so that a marker can't wander off, but ranked by distance
    // from its last place, so that it stays with its own measurement.
    cloud.ForEachNear(marker.rest_place, marker.reach, [&](int measurement, float) {
      if (!cloud.IsFree(measurement)) return;
      const float squared_distance = (cloud.GetPosition(measurement) - last).SquaredLength();
      // Points into assignment_, which must not be resized until the offers are dealt with.
      offers.push_back({squared_distance, &assignment_[marker.index], measurement});
    });
  }
  AcceptNearestOffers(offers, cloud);
  if (frame.settings.fix_swap) UncrossSkin(frame);

  // Comes after the uncrossing, so that the corrected places are remembered. Markers without a
  // measurement keep their old one.
  for (SkinMarker& marker : skin_) {
    const int measurement = assignment_[marker.index];
    if (measurement != kNoIndex) marker.last = face.ToLocal(cloud.GetPosition(measurement));
  }
  Claim(frame.cloud);
}

// Skin stretches, but no two of its markers pass each other.
void FaceFollower::UncrossSkin(const FrameAtHand& frame) {
  // The setting is in millimetres.
  const float radius = static_cast<float>(frame.settings.swap_distance) / 1000;
  const auto stray = [&](const SkinMarker& marker, int measurement) {
    return marker.rest_place - frame.cloud.GetPosition(measurement);
  };
  for (auto first = skin_.begin(); first != skin_.end(); ++first) {
    for (auto second = first + 1; second != skin_.end(); ++second) {
      int& one = assignment_[first->index];
      int& other = assignment_[second->index];
      if (one == kNoIndex || other == kNoIndex) continue;
      const CVector3 first_new = stray(*first, other);
      // After a swap both must lie within the radius and within their own reach.
      if (first_new.Length() > std::min(radius, first->reach)) continue;
      const CVector3 second_new = stray(*second, one);
      if (second_new.Length() > std::min(radius, second->reach)) continue;
      // Only a strict gain swaps, so ties stay as they are.
      if (first_new.SquaredLength() + second_new.SquaredLength() <
          stray(*first, one).SquaredLength() + stray(*second, other).SquaredLength()) {
        std::swap(one, other);
      }
    }
  }
}
