#pragma once

#include "camera-library/core/client-modules/driven_module.h"
#include "camera-library/core/trackers/linear_markers.h"
#include "camera-library/core/trackers/marker_tracker_2d.h"

namespace Vistrel {

struct cLinearWandSettings {
  double centreOffset = 0;  // from the farther end to the middle marker
  double wandLength = 0;    // between the end markers; the results come in its unit
  double sensorWidth = 0;
  double sensorHeight = 0;
  double fx = 0;  // focal lengths, pixels
  double fy = 0;
  double cx = 0;  // principal point, pixels
  double cy = 0;
  int imageWidth = 0;  // pixels
  int imageHeight = 0;
  double maximumAngle = 60;  // of incidence, degrees
};

// Finds a moving, straight wand of three markers in one camera's view and measures where they are.
// For each frame call BeginFrame, PushMarkerData for every marker, and Calculate.
class cModuleLinearWand : public cDrivenModule {
 public:
  cModuleLinearWand();

  // Wand and camera count only once they have gone through SetSettings.
  cLinearWandSettings* Settings() { return &settings_; }
  void SetSettings(const cLinearWandSettings& settings);

  void BeginFrame() { tracker_.BeginFrame(); }
  void PushMarkerData(float x, float y, float size, int width, int height) {
    tracker_.AddPoint(x, y, size, width, height);
  }
  void Calculate();

  // False when the wand wasn't found, or points too much at the camera.
  bool IsValidSolution() const { return valid_; }
  // Of the last frame that showed the wand: the end farther from the middle marker, the middle
  // marker, the other end.
  void GetResult(double& x1, double& y1, double& z1, double& x2, double& y2, double& z2, double& x3,
                 double& y3, double& z3) const {
    solver_.GetSolution(x1, y1, z1, x2, y2, z2, x3, y3, z3);
  }

 private:
  cLinearWandSettings settings_{.centreOffset = 81.813, .wandLength = 140.893};
  Core::cLinearMarkers solver_;
  Core::cMarkerTracker2D tracker_;
  bool valid_ = false;
};

}  // namespace Vistrel
