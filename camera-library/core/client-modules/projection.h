#pragma once

#include "camera-library/core/client-modules/driven_module.h"

namespace Vistrel {

struct cProjectionSettings : cPinholeSettings {
  double markerDiameter = 0;  // the results come in its unit
};

// Places markers of a known diameter in space by how large one camera sees them. For each frame
// call BeginFrame, then PushMarkerData for every marker.
class cModuleProjection : public cPointModule {
 public:
  cModuleProjection() { settings_.markerDiameter = 11.1125; }

  cProjectionSettings* Settings() { return &settings_; }
  void SetSettings(const cProjectionSettings& settings) { settings_ = settings; }

  void BeginFrame() { ClearResults(); }
  // `size` is the area in pixels; width and height have no influence.
  void PushMarkerData(float x, float y, float size, int width, int height);

 private:
  cProjectionSettings settings_;
};

}  // namespace Vistrel
