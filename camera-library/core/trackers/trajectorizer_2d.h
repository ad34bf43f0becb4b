#pragma once

#include "camera-library/core/toolkit/bounded_list.h"
#include "camera-library/core/toolkit/frame_ring.h"
#include "camera-library/core/toolkit/identity_counter.h"
#include "camera-library/core/trackers/tracker_2d_marker.h"

namespace Core {

struct cTrajectorizer2DMarker : cTracker2DMarker {
  int user_value = 0;  // as given to AddPoint
};

// Gives 2D points identities that stay the same from frame to frame. For each frame call
// BeginFrame, AddPoint for every point, and Process.
class cTrajectorizer2D {
 public:
  void BeginFrame() { frames_.BeginFrame(); }
  // Leaves out what can't be a marker (see MakeTracker2DMarker), and points beyond the 512th.
  void AddPoint(float x, float y, float size, int width, int height, int user_value);
  void Process();

  // The current frame's points.
  int GetMarkerCount() const { return frames_.Current().Count(); }
  const cTrajectorizer2DMarker& GetMarker(int i) const { return frames_.Current()[i]; }

  // The smallest identity that is handed out from now on.
  void SetMinID(int minimum) { identities_.SetMinimum(minimum); }
  int GetAvailableID() { return identities_.Next(); }

 private:
  FrameRing<BoundedList<cTrajectorizer2DMarker, 512>, 2> frames_;
  IdentityCounter identities_{2};
};

}  // namespace Core
