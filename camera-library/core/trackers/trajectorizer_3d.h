#pragma once

#include "camera-library/core/toolkit/bounded_list.h"
#include "camera-library/core/toolkit/frame_ring.h"
#include "camera-library/core/toolkit/identity_counter.h"

namespace Core {

// A marker in space, followed from frame to frame.
struct cTracker3DMarker {
  float x = 0;  // metres
  float y = 0;
  float z = 0;
  float size = 0;
  int user_value = 0;  // as given to AddPoint
  float vx = 0;        // metres per frame
  float vy = 0;
  float vz = 0;
  float svx = 0;  // the velocity, smoothed
  float svy = 0;
  float svz = 0;
  int motion = 0;  // frames in a row that it has been moving or, negative, still
  int id = -1;     // stays the same while the marker is followed
};

// Gives 3D points identities that stay the same from frame to frame, from 1001 on. For each frame
// call BeginFrame, AddPoint for every point, and Process.
class cTrajectorizer3D {
 public:
  void BeginFrame() { frames_.BeginFrame(); }
  // Leaves out points beyond the 512th.
  void AddPoint(float x, float y, float z, float size, int user_value);
  void Process();

  // The current frame's points.
  int GetMarkerCount() const { return frames_.Current().Count(); }
  const cTracker3DMarker& GetMarker(int i) const { return frames_.Current()[i]; }

  int GetAvailableID() { return identities_.Next(); }
  // Gives a point of the current frame a new identity.
  void AssignNewID(int i) { frames_.Current()[i].id = identities_.Next(); }

  // Whether a point of the current frame is expected near this place in the next one.
  bool TestLocation(float x, float y, float z) const;

 private:
  FrameRing<BoundedList<cTracker3DMarker, 512>, 2> frames_;
  IdentityCounter identities_{1001};
};

}  // namespace Core
