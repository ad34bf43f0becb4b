#pragma once

#include <span>
#include <vector>

#include "workstation/base/math3d.h"

// The same as multiplying by the rotation's matrix.
inline CVector3 Rotated(const CVector3& vector, const CQuaternion& rotation) {
  const CVector3 axis{rotation.x, rotation.y, rotation.z};
  const CVector3 across = Cross(axis, vector) * 2;
  return vector + across * rotation.w + Cross(axis, across);
}

// The turn that takes one rotation to the other: its axis, at the length of its angle (0 to pi).
CVector3 TurnBetween(const CQuaternion& from, const CQuaternion& to);

// A frame of reference in the world.
struct RigidPose {
  CVector3 ToWorld(const CVector3& local) const { return Rotated(local, rotation) + position; }
  CVector3 ToLocal(const CVector3& world) const {
    return Rotated(world - position, rotation.Conjugate());
  }

  CQuaternion rotation;
  CVector3 position;  // metres
};

// A point of a body, and where it was seen.
struct PointPair {
  CVector3 local;
  CVector3 world;
};
using PointPairs = std::vector<PointPair>;

// All of these need at least one pair, and give the pose with the least summed squared distances.

// It is the only one from three points on that don't lie on a line, and never a mirror image.
RigidPose FitRigid(std::span<const PointPair> pairs);
// The body only turns about its origin. With one point it takes the shortest way.
RigidPose FitRotation(std::span<const PointPair> pairs, const RigidPose& present);
// The body only moves.
RigidPose FitPosition(std::span<const PointPair> pairs, const CQuaternion& rotation);

// The root of the mean squared distance, in metres.
float GetRmsError(std::span<const PointPair> pairs, const RigidPose& pose);
