#pragma once

#include <span>

#include "camera-library/core/trackers/tracker_2d_marker.h"

namespace Vistrel {
class Bitmap;
}

namespace Core {

// Picks the markers of interest out of each frame that a cMarkerTracker2D has processed. This one
// picks none.
class cMarkerSelector {
 public:
  virtual ~cMarkerSelector() = default;

  virtual void SetMarkerArrangement(int /*arrangement*/) {}
  virtual void Process(const cTracker2DFrame& /*frame*/) {}
  virtual int GetSelectionCount() const { return 0; }
  // Null for a marker that isn't selected. Valid until the next Process.
  virtual const cTracker2DMarker* GetSelection(int /*i*/) const { return nullptr; }
  virtual void DrawFrame(const cTracker2DFrame& /*frame*/, Vistrel::Bitmap& /*bitmap*/,
                         bool /*option*/) {}
  // Pixels of area.
  virtual float GetAverageMarkerSize() const { return 0; }
};

// The marker with the greatest smoothed speed whose identity isn't among those taken; null when
// nothing moves. When the frame holds more markers than there are places in taken, slow ones don't
// count.
const cTracker2DMarker* FindFastestMarker(const cTracker2DFrame& frame,
                                          std::span<const cTracker2DMarker> taken);

}  // namespace Core
