#pragma once

#include <array>

#include "camera-library/core/client-modules/driven_module.h"
#include "camera-library/core/trackers/marker_tracker_2d.h"

namespace Vistrel {

class cModuleVectorProcessing;

struct cVectorSettings : cPinholeSettings {
  double distance01 = 116.052;  // between markers 0 and 1; the results come in this unit
  double distance02 = 116.052;
  double distance12 = 69.621;
  int arrangement = 0;  // Core::cVectorSelector::Arrangement
};

// Finds a moving clip of three markers in one camera's view and solves where they are in space.
// For each frame call BeginFrame, PushMarkerData for every marker, and Calculate.
class cModuleVector : public cPointModule {
 public:
  // The caller deletes it.
  static cModuleVector* Create() { return new cModuleVector; }
  cModuleVector();

  cVectorSettings* Settings() { return &settings_; }
  void SetSettings(const cVectorSettings& settings) { settings_ = settings; }

  void BeginFrame();
  void PushMarkerData(float x, float y, float size, int width, int height) {
    tracker_.AddPoint(x, y, size, width, height);
  }
  // Adds the clip's markers to the results: all three, or none when one is missing or there is no
  // finite solution.
  void Calculate();
  // Adds the point at this distance behind a pixel to the results.
  void Project(float x, float y, double distance);

  // Where the clip's marker was last seen, in pixels; 0, 0 for one that it doesn't have.
  void Get2DMarker(int i, float& x, float& y) const;
  void OverlayTrackingInfo(Bitmap* bitmap) { tracker_.DrawFrame(*bitmap, false); }

  // Only remembered: the client passes the results on by itself.
  void Attach(cModuleVectorProcessing* processing) { processing_ = processing; }
  void Detach(cModuleVectorProcessing* /*processing*/) { processing_ = nullptr; }

 private:
  cVectorSettings settings_;
  Core::cMarkerTracker2D tracker_;
  std::array<Core::cTracker2DMarker, 3> clip_;
  cModuleVectorProcessing* processing_ = nullptr;  // not owned
};

}  // namespace Vistrel
