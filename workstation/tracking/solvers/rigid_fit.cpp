/*
 * Finds the pose that brings a body's points closest to where they were seen, by least squares,
 * and measures what error remains. FitRigid takes the rotation about the two centroids first and
 * leaves the position to FitPosition, which needs that rotation; FitRotation keeps the position
 * and turns about it instead. Nothing is stored between calls.
 */
#include "workstation/tracking/solvers/rigid_fit.h"

#include <Eigen/Core>
#include <Eigen/LU>
#include <Eigen/SVD>
#include <cmath>

namespace {

PointPair MeanPair(std::span<const PointPair> pairs) {
  PointPair sum;
  for (const PointPair& pair : pairs) {
    sum.local += pair.local;
    sum.world += pair.world;
  }
  const auto count = static_cast<float>(pairs.size());
  return {sum.local / count, sum.world / count};
}

// Kabsch's method, about a pivot on either side.
CQuaternion BestRotation(std::span<const PointPair> pairs, const PointPair& pivot) {
  Eigen::Matrix3d covariance = Eigen::Matrix3d::Zero();
  for (const PointPair& pair : pairs) {
    const CVector3 local = pair.local - pivot.local;
    const CVector3 world = pair.world - pivot.world;
    covariance.noalias() +=
        Eigen::Vector3d(local.x, local.y, local.z) * Eigen::RowVector3d(world.x, world.y, world.z);
  }
  const Eigen::JacobiSVD<Eigen::Matrix3d, Eigen::NoQRPreconditioner> svd(
      covariance, Eigen::ComputeFullU | Eigen::ComputeFullV);
  if (svd.info() != Eigen::Success) return {};
  Eigen::Matrix3d u = svd.matrixU();
  // The last column belongs to the smallest singular value, so turning its sign costs the fit
  // least; for markers in one plane that value is 0 and it costs nothing.
  if (u.determinant() * svd.matrixV().determinant() < 0) u.col(2) *= -1;  // else it would mirror
  // This is the transpose of the usual V times U transposed, as it is meant for row vectors
  // multiplied from the left.
  const Eigen::Matrix3d best = u * svd.matrixV().transpose();

  CMatrix4 matrix;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      matrix.m[row][column] = static_cast<float>(best(row, column));
    }
  }
  CQuaternion rotation = QuaternionFromMatrix(matrix);
  rotation.Normalize();
  return rotation;
}

}  // namespace

CVector3 TurnBetween(const CQuaternion& from, const CQuaternion& to) {
  const CQuaternion turn = QuaternionProduct(from.Conjugate(), to);
  const CVector3 axis{turn.x, turn.y, turn.z};
  const float sine = axis.Length();  // of half the angle
  if (sine == 0) return {};
  // A quaternion and its negative are the same rotation, so a negative w means the shorter turn
  // about the opposite axis. For 270 degrees w is -0.71 and the sine 0.71: atan2 gives 45 degrees,
  // and the result is 90 degrees the other way.
  return axis * (std::copysign(2 * std::atan2(sine, std::abs(turn.w)), turn.w) / sine);
}

RigidPose FitRigid(std::span<const PointPair> pairs) {
  return FitPosition(pairs, BestRotation(pairs, MeanPair(pairs)));
}

RigidPose FitRotation(std::span<const PointPair> pairs, const RigidPose& present) {
  // A single point leaves the turn about its own direction open, so the present rotation is kept
  // but for the shortest swing.
  if (pairs.size() > 1) return {BestRotation(pairs, {{}, present.position}), present.position};
  const CQuaternion swing = QuaternionFromVectors(Rotated(pairs[0].local, present.rotation),
                                                  pairs[0].world - present.position);
  return {QuaternionProduct(present.rotation, swing), present.position};
}

RigidPose FitPosition(std::span<const PointPair> pairs, const CQuaternion& rotation) {
  const PointPair mean = MeanPair(pairs);
  return {rotation, mean.world - Rotated(mean.local, rotation)};
}

float GetRmsError(std::span<const PointPair> pairs, const RigidPose& pose) {
  float sum = 0;
  for (const PointPair& pair : pairs)
    sum += (pose.ToWorld(pair.local) - pair.world).SquaredLength();
  return std::sqrt(sum / static_cast<float>(pairs.size()));
}
