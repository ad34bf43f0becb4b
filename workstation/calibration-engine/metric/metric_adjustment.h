#pragma once

#include <Eigen/Core>
#include <array>
#include <optional>
#include <vector>

#include "workstation/calibration-engine/metric/calibration_outcome.h"
#include "workstation/calibration-engine/run/calibration_run.h"

// What an adjustment looks for in the lenses, besides their focal lengths.
struct LensTerms {
  bool centre = true;  // of the distortion; else it is the image's
  std::array<bool, 4> distortion = {true, true, false, false};  // k1, k2, p1, p2
};

// A camera in a world of which only the scale may be unknown. A point X lies at R * (X - C) in it.
struct AdjustedCamera {
  static AdjustedCamera From(const CalibratedCamera& camera);
  // All but the errors.
  void Store(CalibratedCamera& camera) const;
  void CentreDistortionAt(const Eigen::Vector2d& pixel);
  // Where it looks, which needn't be the centre of the distortion.
  Eigen::Vector2d GetPrincipalPoint() const;
  // The pixel at which it sees the point.
  Eigen::Vector2d See(const Eigen::Vector3d& point) const;
  // The way back: where in the plane at distance 1 these pixels show something.
  Eigen::Matrix2Xd Normalize(const Eigen::Matrix2Xd& pixels) const;

  Eigen::Matrix3d rotation;
  Eigen::Vector3d centre;
  LensModel lens;
  // From the centre of the distortion to the line of sight, in focal lengths.
  Eigen::Vector2d offset = {0, 0};
};

// What one camera has seen, sample by sample.
struct CameraSightings {
  Eigen::Matrix2Xd pixels;
  std::vector<bool> seen;
  Eigen::Vector2d image_centre;  // pixels
};

struct MetricAdjustment {
  // Of what a camera is trusted with: 1 x n, pixels.
  RMatrix MeasureErrors(int camera, const CameraSightings& seen) const;

  // Whether it was touched while the marker was waved.
  bool WasMoved(int camera, const CameraSightings& seen) const;
  // The one that stands elsewhere when they see this at last.
  std::optional<int> FindMovedSince(const std::vector<CameraSightings>& last) const;

  std::vector<AdjustedCamera> cameras;
  std::vector<int> samples;                // that were located, ascending
  Eigen::Matrix3Xd points;                 // one for each of them
  std::vector<std::vector<bool>> trusted;  // by camera and sample: what fits the others
  double noise = 0;                        // the deviation of an ordinary pixel along one axis
  // By how much points of the volume may be off, also where no marker was waved; a share of the
  // distance from which the cameras look at it.
  double point_error = 0;
};

// A bundle adjustment of all cameras with their lenses to everything that fits. It locates each
// sample anew where most cameras agree about it, so that the start only has to be roughly right and
// wrong observations do no harm, however many a camera has.
MetricAdjustment AdjustMetric(std::vector<AdjustedCamera> start,
                              const std::vector<CameraSightings>& sightings, const LensTerms& terms,
                              const CalibrationRun& run);
