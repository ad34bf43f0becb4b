#pragma once

#include <Eigen/Core>

// Whether somebody has turned a camera while it watched: what it saw last doesn't lie where it is
// expected, and one turn explains that, but another one explains what it saw first.
//
// Both are image points without lens distortion, in units of the focal length and in the order of
// time; the focal length and the noise of all cameras' ordinary image points are in pixels. Where
// all of them move a little, none was touched.
bool WasTurnedMeanwhile(const Eigen::Matrix2Xd& expected, const Eigen::Matrix2Xd& seen,
                        double focal_length, double noise);
