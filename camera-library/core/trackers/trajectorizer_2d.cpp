/*
 * Filters points and gives them identities by matching them with the frame before; the caller's
 * value is kept beside each marker and plays no part in the matching.
 */
#include "camera-library/core/trackers/trajectorizer_2d.h"

#include "camera-library/core/trackers/marker_matching.h"

namespace Core {

void cTrajectorizer2D::AddPoint(float x, float y, float size, int width, int height,
                                int user_value) {
  if (const auto marker = MakeTracker2DMarker(x, y, size, width, height)) {
    frames_.Current().Add({*marker, user_value});
  }
}

void cTrajectorizer2D::Process() {
  MatchMarkers(frames_.Previous(), frames_.Current(), Tracker2DRules{}, identities_);
}

}  // namespace Core
