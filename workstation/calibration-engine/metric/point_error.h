#pragma once

#include <Eigen/Core>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

// How far points may be off that the cameras will locate one day, also where nothing was waved: the
// errors of what was waved don't tell it.

// A place in the captured volume, and the cameras that see it.
struct VolumePoint {
  // How the image changes with the place and with the camera's parameters.
  struct Sight {
    int camera;
    Eigen::Matrix<double, 2, 3> by_place;
    Eigen::Matrix2Xd by_camera;
  };

  Eigen::Vector3d place;
  std::vector<Sight> sights;
};

// Places all over the volume in which something was waved. Along axes on which it was thin, as when
// it was waved at one height, they reach so far to either side of its middle.
std::vector<VolumePoint> SpreadOverVolume(const Eigen::Matrix3Xd& waved, double least_reach);

// How the places where the points are located change with the parameters of all cameras: three rows
// for each point. What moves, turns or, where the scale is free, scales all of them together is
// taken out: the ground plane decides about it.
Eigen::MatrixXd LocatedByCameras(const std::vector<VolumePoint>& points, Eigen::Index parameters,
                                 bool scale_is_free);

// The root of the points' mean square distance from where they are, by the equations of an
// adjustment to image points with that noise. 0 when the cameras share too little to tell.
template <typename Equations>
double ExpectPointError(const Equations& equations, double noise,
                        const std::vector<VolumePoint>& points, bool scale_is_free) {
  constexpr size_t kFewestPoints = 10;
  // Two cameras locate a point badly, but some rooms have no more for it.
  for (const size_t fewest_cameras : {3, 2}) {
    std::vector<VolumePoint> seen;
    std::ranges::copy_if(points, std::back_inserter(seen), [&](const VolumePoint& point) {
      return point.sights.size() >= fewest_cameras;
    });
    if (seen.size() < kFewestPoints) continue;
    const Eigen::VectorXd variances = equations.VariancesOf(
        LocatedByCameras(seen, equations.CountCameraParameters(), scale_is_free));
    return noise * std::sqrt(variances.sum() / static_cast<double>(seen.size()));
  }
  return 0;
}
