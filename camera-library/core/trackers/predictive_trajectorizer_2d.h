#pragma once

#include <cstdint>

#include "camera-library/core/toolkit/bounded_list.h"
#include "camera-library/core/toolkit/frame_ring.h"
#include "camera-library/core/toolkit/identity_counter.h"

namespace Predictive {

// A marker in one camera's image, followed from frame to frame even while it blinks.
struct cTrajectorizer2DMarker {
  float x = 0;  // pixels; predicted while the marker is dark
  float y = 0;
  float size = 0;       // area in pixels
  int user_value = -1;  // as given to AddPoint; -1 while the marker is dark
  float vx = 0;         // pixels per frame
  float vy = 0;
  float ax = 0;  // the velocity's last change
  float ay = 0;
  float svx = 0;  // the velocity, smoothed
  float svy = 0;
  int id = -1;           // stays the same while the marker is followed
  int dark_frames = 0;   // in a row, up to now
  uint8_t presence = 0;  // in which of the last eight frames it was seen: bit frame id % 8
};

// Gives 2D points identities that stay the same from frame to frame. Points are predicted with
// their acceleration, and those that are missing stay in the frame for up to two frames. For each
// frame call BeginFrame, AddPoint for every point, and Process.
class cTrajectorizer2D {
 public:
  // minimum_id is the first identity that is handed out.
  explicit cTrajectorizer2D(int minimum_id) : identities_(minimum_id) {}
  virtual ~cTrajectorizer2D() = default;

  // For whoever wants to show the points; nothing is drawn here.
  virtual void Draw() const {}

  void BeginFrame(int frame_id);
  // Leaves out what is far from the size of a marker 10 pixels wide, and points beyond the 512th.
  void AddPoint(float x, float y, float size, int user_value);
  void Process();

  // The current frame's points, after Process with the missing ones behind those that were added.
  int GetMarkerCount() const { return frames_.Current().Count(); }
  const cTrajectorizer2DMarker& GetMarker(int i) const { return frames_.Current()[i]; }

 private:
  Core::FrameRing<Core::BoundedList<cTrajectorizer2DMarker, 512>, 10> frames_;
  Core::IdentityCounter identities_;
  uint8_t frame_bit_ = 1;  // the current frame's bit in the markers' presence
};

// The one that the library's modules own. It draws nothing either.
class cTrajectorizer2DDraw : public cTrajectorizer2D {
 public:
  using cTrajectorizer2D::cTrajectorizer2D;
};

}  // namespace Predictive
