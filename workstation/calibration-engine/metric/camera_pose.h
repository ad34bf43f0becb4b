#pragma once

#include <Eigen/Core>

#include "workstation/calibration-engine/metric/lens_model.h"

// A world point X lies at R(rotation) * X + translation in the camera.
struct CameraPose {
  Eigen::Vector3d rotation;  // along the axis, its length the angle in radians
  Eigen::Vector3d translation;
};

// Rotation vector to rotation matrix and back.
Eigen::Matrix3d RodriguesOf(const Eigen::Vector3d& rotation);
Eigen::Vector3d RodriguesOf(const Eigen::Matrix3d& rotation);
// Also gives the derivative of the matrix, column by column, by the vector.
Eigen::Matrix3d Rodrigues(const Eigen::Vector3d& rotation, Eigen::Matrix<double, 9, 3>& derivative);

// Image points of 3 x n world points, with derivatives; rows 2i and 2i + 1 belong to point i.
struct Projection {
  RMatrix points;         // 2 x n, pixels
  RMatrix by_pose;        // 2n x 6: rotation, translation
  RMatrix by_intrinsics;  // 2n x 10: focal lengths, principal point, skew, distortion
};
Projection ProjectPoints(const RMatrix& world, const CameraPose& pose, const LensModel& lens);
// Without the derivatives by the lens.
Projection ProjectPointsPose(const RMatrix& world, const CameraPose& pose, const LensModel& lens);

// The pose from which a camera sees the world points (3 x n) at the pixels (2 x n), by linear
// equations, from at least four points.
CameraPose InitPose(const RMatrix& pixels, const RMatrix& world, const LensModel& lens);

// Gauss-Newton steps towards the least reprojection error. Ends early when the points hardly
// determine the pose.
CameraPose RefinePose(const CameraPose& start, const RMatrix& pixels, const RMatrix& world,
                      const LensModel& lens, int most_steps, double condition_limit);

// Both in turn.
CameraPose EstimateViewPose(const RMatrix& pixels, const RMatrix& world, const LensModel& lens);
