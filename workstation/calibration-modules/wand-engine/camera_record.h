#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "camera-library/core/math/marker.h"
#include "camera-library/core/trackers/linear_markers.h"
#include "camera-library/core/trackers/linear_wand_selector.h"
#include "camera-library/core/trackers/stationary_blocker.h"
#include "workstation/calibration-modules/wand-engine/wand_geometry.h"
#include "workstation/calibration-modules/wand-engine/wand_settings.h"

namespace Vistrel {
class Camera;
class Frame;
}  // namespace Vistrel

// One camera's view of one frame group. Arrays of two are indexed by the wand's end.
struct CWandSample {
  bool found = false;           // the wand was seen
  bool singlePoseValid = true;  // at an angle at which this camera alone can tell where it is
  int32_t groupIndex = 0;
  int32_t frameId = 0;
  double timeStamp = 0;  // seconds, the group's
  std::array<WandPixel, 2> ends;
  WandPixel middle;
  // Where this camera alone puts the ends, in the world as it stood then.
  std::array<Marker, 2> singleCamera;
};

// A sample that the solver works with.
struct SelectedWandSample : CWandSample {
  // Counts for the camera's errors.
  bool IsMeasured() const { return found && reprojected; }

  bool reprojected = false;  // both ends were triangulated, and the next two are set
  std::array<Core::Vector, 2> markers;
  std::array<WandPixel, 2> projections;  // of the markers
  // By the camera's model at the last UpdateRays.
  std::array<WandPixel, 2> corrected;
  std::array<Core::Vector, 2> rayPoints;
};

// All that the engine knows of one camera. Entry i of every camera's samples, and of every
// camera's selected ones, is of the same frame group.
class CWandCameraRecord : public WandCameraModel {
 public:
  // With the pose of the camera's calibration, if it has one. Keeps the device alive.
  CWandCameraRecord(Vistrel::Camera& device, const CWandCalibrationSettings& settings);
  ~CWandCameraRecord();
  CWandCameraRecord(const CWandCameraRecord&) = delete;
  CWandCameraRecord& operator=(const CWandCameraRecord&) = delete;

  // Takes over the calibration that the workstation has for the camera. False when there is none.
  bool LoadCalibration();
  void SetModel(const WandCameraModel& model) { WandCameraModel::operator=(model); }

  CWandSample DetectWand(Vistrel::Frame& frame, int32_t group_index, double time_stamp,
                         const CWandCalibrationSettings& settings);
  // Drops the oldest one when there are too many.
  void AppendSample(const CWandSample& sample, int max_samples);
  // Of the selected samples, or of all while none is selected.
  void ComputeSamplePoses(const CWandCalibrationSettings& settings);
  // How widely the wand was seen in the image, 0 to 1.
  float GetCoverage() const;

  // To be called when the model has changed, before the selected samples are measured.
  void UpdateRays();
  void UpdateReprojectionErrors();
  // Adds the selected samples whose errors are far beyond the others'.
  void FindOutliers(std::vector<SelectedWandSample*>& outliers);

  Vistrel::Camera& camera;
  const int32_t serial;
  const int32_t cameraId;     // when the record was made
  bool isCalibrated = false;  // in the workstation, at the last LoadCalibration
  WandLens initialLens;
  int32_t objectCount = 0;  // in the latest frame, without those that are blocked

  std::deque<CWandSample> samples;
  int foundCount = 0;   // among the samples
  int doubleCount = 0;  // of all frames with several wands, like one and its reflection
  std::vector<SelectedWandSample> selected;

  double rayError = 0;                     // square metres
  double meanReprojectionError = 0;        // pixels
  double meanSquareReprojectionError = 0;  // square pixels
  double reprojectionDeviation = 0;        // pixels

 private:
  // End A, the middle marker and end B.
  using WandImage = std::array<WandPixel, 3>;

  // Leaves the blobs that could be markers of the wand in candidates_.
  void FindCandidates(Vistrel::Frame& frame, const CWandCalibrationSettings& settings);
  // The three candidates that are a wand. Empty when none are, or when it could be several.
  std::optional<WandImage> FindWand(const CWandCalibrationSettings& settings);
  // Returns the wand's mean distance along the camera's axis in metres.
  double ComputeSamplePose(CWandSample& sample, const CWandCalibrationSettings& settings);

  Core::cStationaryBlocker blocker_;
  std::vector<Core::cTracker2DMarker> candidates_;  // of the latest frame
  Core::cLinearWandSelector selector_;
  Core::cLinearMarkers single_wand_;
};
