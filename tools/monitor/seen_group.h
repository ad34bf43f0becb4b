#pragma once

#include <memory>
#include <vector>

class C2DPointSetArray;

namespace Vistrel {
class FrameGroup;
}

// What is shown of a frame group: the document's 2D frame, and what only the group itself tells.
struct SeenGroup {
  struct Camera {
    int serial;
    int slot;  // in the 2D frame
  };

  // For the thread that delivers the group, when the document has taken it in.
  explicit SeenGroup(const Vistrel::FrameGroup& group);

  int frame_id = 0;
  int mode = 0;                 // a Vistrel::FrameGroup::Modes
  double time = 0;              // seconds
  double spread = 0;            // seconds
  double last_arrival = 0;      // of a camera's frame, in the camera library's time, seconds
  std::vector<Camera> cameras;  // that have a frame in the group
  std::shared_ptr<const C2DPointSetArray> frame;  // null when no camera saw anything
};
