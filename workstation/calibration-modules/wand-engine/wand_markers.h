#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "workstation/calibration-modules/wand-engine/wand_session.h"

// Two cameras that have both found the wand in a frame group, by their indices.
struct CWandRayPair {
  uint16_t first;
  uint16_t second;
};

// The points at which pairs of rays come closest.
class ClosestPoints {
 public:
  // Each ray is given by two of its points. Also hands out both closest points; false for parallel
  // rays, which have none and are left out.
  bool Add(const Core::Vector& a1, const Core::Vector& a2, const Core::Vector& b1,
           const Core::Vector& b2, std::array<Core::Vector, 2>& points);
  bool IsEmpty() const { return count_ == 0; }
  Core::Vector GetMean() const { return {x_ / count_, y_ / count_, z_ / count_}; }

 private:
  double x_ = 0;
  double y_ = 0;
  double z_ = 0;
  int count_ = 0;
};

// The wand's two ends in one selected frame group, from all pairs of cameras that found it.
struct CWandMarker {
  int group = 0;  // among the selected ones
  std::vector<CWandRayPair> pairs;
  std::array<Core::Vector, 2> positions;
  double lengthError = 0;  // metres, never negative
};

struct WandStatistics {
  double meanError = 0;        // pixels; the mean of the cameras' means
  double meanSquareError = 0;  // the mean of the squares of the cameras' mean squares
  double errorSpread = 0;      // pixels
  double meanWandErrorMm = 0;
  double meanSquareWandErrorMm2 = 0;
  double wandErrorDeviation = 0;  // millimetres
};

// Measures a solution: triangulates the wand's ends and projects them back into the cameras.
// Everything here leaves the cameras' reprojection errors and the statistics up to date.
class WandMarkers {
 public:
  // Both must outlive it.
  WandMarkers(const WandCameras& cameras, const CWandCalibrationSettings& settings)
      : cameras_(cameras), settings_(settings) {}

  // Makes the markers anew from the cameras' selected samples.
  void Triangulate();
  // These views, selected samples of any camera, no longer count as found, and the markers are made
  // anew without them.
  void Reject(const std::vector<SelectedWandSample*>& views);
  // The same with those whose errors are far beyond their camera's others.
  void RejectOutliers();
  // The wand in all samples, for the display. The wand's errors are then those of all samples.
  std::vector<WandMarkerDisplay> TriangulateAll();
  // Moves the markers to where the cameras see them now.
  void Evaluate();
  // For a search over one camera: after Isolate, EvaluateIsolated does what Evaluate does for as
  // long as no other camera changes, but intersects only that camera's rays.
  void Isolate(int camera);
  void EvaluateIsolated();

  const std::vector<CWandMarker>& GetMarkers() const { return markers_; }
  const WandStatistics& GetStatistics() const { return statistics_; }

 private:
  using Ends = std::array<ClosestPoints, 2>;
  struct LengthErrors {
    void Add(double error) {
      ++count;
      sum += error;
      squares += error * error;
    }
    int count = 0;
    double sum = 0;
    double squares = 0;
  };
  struct IsolatedMarker {
    Ends of_others;
    std::vector<CWandRayPair> pairs;  // with the isolated camera
  };

  void UpdateRays();
  void Intersect(int group, const std::vector<CWandRayPair>& pairs, Ends& ends) const;
  void Place(CWandMarker& marker, const Ends& ends);
  LengthErrors GetLengthErrors() const;
  void UpdateStatistics(const LengthErrors& errors);

  const WandCameras& cameras_;
  const CWandCalibrationSettings& settings_;
  std::vector<CWandMarker> markers_;
  WandStatistics statistics_;
  int isolated_camera_ = 0;
  std::vector<IsolatedMarker> isolated_;  // one for each marker
};

// Over all samples of the cameras.
WandingQuality MeasureWandingQuality(const WandCameras& cameras);

// What the wand measures by the calibration that the cameras have; metres. 0 when no two of them
// have one and found the wand.
double MeasureWandLength(const WandCameras& cameras);
