#pragma once

#include <array>

#include "camera-library/core/math/marker.h"
#include "camera-library/core/math/vector.h"

// The camera model of the wand calibration.

// The wand's ends as indices. End A is the one that is farther from the middle marker.
inline constexpr int kEndA = 0;
inline constexpr int kEndB = 1;

struct WandPixel {
  double x = 0;
  double y = 0;
};

struct WandLens {
  double cx = 0;  // principal point, pixels
  double cy = 0;
  double fx = 0;  // focal lengths, pixels, never negative
  double fy = 0;
  double k1 = 0;  // radial coefficients, from observed to ideal points
  double k2 = 0;
  double k3 = 0;
  double imagerWidth = 0;  // metres
  double imagerHeight = 0;
  double imageWidth = 0;  // pixels
  double imageHeight = 0;
};

struct WandPose {
  Core::Vector position;  // metres
  // Row by row; its columns are the camera's axes in the world: left, up and backward.
  std::array<double, 9> rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};
};

// Where a camera stands and how it sees.
struct WandCameraModel {
  // The ideal image point of an observed one.
  WandPixel CorrectLens(const WandPixel& observed) const;
  Core::Vector CameraToWorld(const Core::Vector& point) const;
  // A point of the world on the line of sight through an observed image point, at depth 1.
  Core::Vector RayPoint(const WandPixel& observed) const;
  Core::Vector RayPointOfIdeal(const WandPixel& ideal) const;
  // The ideal image point of a point of the world.
  WandPixel Project(const Core::Vector& point) const;
  // All its numbers are finite, and it has focal lengths.
  bool IsUsable() const;

  WandLens lens;
  WandPose pose;
};

bool IsFinite(const Core::Vector& point);
Marker MarkerAt(const Core::Vector& point);
// Of values with this sum and this sum of squares; 0 for fewer than two.
double SampleDeviation(double count, double sum, double squares);
