/*
 * Copies from a frame group what is shown of it, and pairs it with the document's current 2D frame
 * if that has the same time stamp.
 */
#include "tools/monitor/seen_group.h"

#include <algorithm>

#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/modules/frame_group.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/takes/held_frame.h"
#include "workstation/doors/doc.h"

SeenGroup::SeenGroup(const Vistrel::FrameGroup& group)
    : mode(group.Mode()),
      time(group.TimeStamp()),
      spread(group.TimeSpread()),
      frame(DocGet2DCurrentFrame()) {
  for (int i = 0; i < group.Count(); ++i) {
    const int slot = group.GetFrameUserData(i);
    if (slot < 0) continue;  // a synchronisation device
    const HeldFrame held(group.GetFrame(i));
    // Overwritten by each camera in turn, so the last one's ID stays; it remains 0 when the group
    // holds nothing but synchronisation devices.
    frame_id = held->FrameID();
    last_arrival = std::max(last_arrival, held->TimeStamp());
    cameras.push_back({held->GetCamera()->Serial(), slot});
  }
  // The document makes no frame of a group in which nothing was seen.
  if (frame != nullptr && frame->GetTimeStamp() != time) frame = nullptr;
}
