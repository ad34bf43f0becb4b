#pragma once

#include <memory>

#include "camera-library/core/toolkit/frame_ring.h"
#include "camera-library/core/toolkit/identity_counter.h"
#include "camera-library/core/trackers/marker_selector.h"
#include "camera-library/core/trackers/tracker_2d_marker.h"

namespace Core {

// Follows the markers in one camera's image and lets a selector pick those of interest. For each
// frame call BeginFrame, AddPoint for every point, and Process.
class cMarkerTracker2D {
 public:
  void BeginFrame() { frames_.BeginFrame(); }
  // Leaves out what can't be a marker (see MakeTracker2DMarker), and points beyond the 256th.
  void AddPoint(float x, float y, float size, int width, int height);
  void Process();

  int GetAvailableID() { return identities_.Next(); }

  // Returns the selector that was there before.
  std::unique_ptr<cMarkerSelector> SetSelector(std::unique_ptr<cMarkerSelector> selector);
  // Null without one.
  cMarkerSelector* GetSelector() const { return selector_.get(); }

  // Lets the selector draw on the image.
  void DrawFrame(Vistrel::Bitmap& bitmap, bool option);

 private:
  std::unique_ptr<cMarkerSelector> selector_;
  // Selectors may point into the frames that they were given, for as long as the ring keeps them.
  FrameRing<cTracker2DFrame, 10> frames_;
  IdentityCounter identities_{2};
};

}  // namespace Core
