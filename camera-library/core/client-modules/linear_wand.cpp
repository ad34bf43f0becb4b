/*
 * Passes a frame's markers through a tracker, whose selector picks the three of the wand, to a
 * solver that computes their places from the known lengths.
 */
#include "camera-library/core/client-modules/linear_wand.h"

#include <cmath>

#include "camera-library/core/trackers/vector_selector.h"

namespace Vistrel {

cModuleLinearWand::cModuleLinearWand() {
  tracker_.SetSelector(std::make_unique<Core::cVectorSelector>());
  tracker_.GetSelector()->SetMarkerArrangement(Core::cVectorSelector::kStraightWand);
}

void cModuleLinearWand::SetSettings(const cLinearWandSettings& settings) {
  settings_ = settings;
  solver_.SetWandLength(settings.centreOffset, settings.wandLength);
  solver_.SetCameraProperties(settings.sensorWidth, settings.sensorHeight, settings.fx, settings.fy,
                              settings.imageWidth, settings.imageHeight, settings.cx, settings.cy);
}

void cModuleLinearWand::Calculate() {
  tracker_.Process();
  const Core::cMarkerSelector& selector = *tracker_.GetSelector();
  valid_ = false;
  // The solver isn't touched here, so GetResult still gives the last wand found.
  if (selector.GetSelectionCount() < 3) return;
  const Core::cTracker2DMarker& near_end = *selector.GetSelection(0);
  const Core::cTracker2DMarker& middle = *selector.GetSelection(1);
  const Core::cTracker2DMarker& far_end = *selector.GetSelection(2);
  // The selection begins with the near end, the solver with the far one.
  solver_.Calculate(far_end.x, far_end.y, middle.x, middle.y, near_end.x, near_end.y);
  // The limit is read at each call, so a change through Settings() works without SetSettings.
  valid_ = std::abs(solver_.AngleOfIncidence()) < settings_.maximumAngle;
}

}  // namespace Vistrel
