/*
 * Collects the points that can be markers in the ring's current frame. Process matches them with
 * the frame before, which settles identities and motion, and only then shows the frame to the
 * selector, if there is one.
 */
#include "camera-library/core/trackers/marker_tracker_2d.h"

#include <utility>

#include "camera-library/core/trackers/marker_matching.h"

namespace Core {

void cMarkerTracker2D::AddPoint(float x, float y, float size, int width, int height) {
  if (const auto marker = MakeTracker2DMarker(x, y, size, width, height)) {
    frames_.Current().Add(*marker);
  }
}

void cMarkerTracker2D::Process() {
  MatchMarkers(frames_.Previous(), frames_.Current(), Tracker2DRules{}, identities_);
  if (selector_) selector_->Process(frames_.Current());
}

std::unique_ptr<cMarkerSelector> cMarkerTracker2D::SetSelector(
    std::unique_ptr<cMarkerSelector> selector) {
  return std::exchange(selector_, std::move(selector));
}

void cMarkerTracker2D::DrawFrame(Vistrel::Bitmap& bitmap, bool option) {
  if (selector_) selector_->DrawFrame(frames_.Current(), bitmap, option);
}

}  // namespace Core
