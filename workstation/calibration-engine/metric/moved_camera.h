#pragma once

#include <Eigen/Core>

// Whether somebody has turned or pushed a camera while it watched: what it saw last doesn't lie
// where it is expected, and one move explains that, but another one explains what it saw first.
//
// Both are in the order of time. The places are in the camera's space, whose third axis is its line
// of sight; what it saw of them are image points without lens distortion, in units of the focal
// length. That length and the noise of all cameras' ordinary image points are in pixels. Where all
// of them move a little, none was touched.
bool WasMovedMeanwhile(const Eigen::Matrix3Xd& places, const Eigen::Matrix2Xd& seen,
                       double focal_length, double noise);

// The same of a camera that stood where it is expected until then: all these places are what it saw
// last. Returns how far beside them it sees them now, in focal lengths; 0 when it wasn't moved.
double MeasureLastMove(const Eigen::Matrix3Xd& places, const Eigen::Matrix2Xd& seen,
                       double focal_length, double noise);
