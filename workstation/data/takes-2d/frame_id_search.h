#pragma once

#include <memory>
#include <vector>

#include "workstation/data/takes-2d/point_set.h"

// The frame in which a camera (-1 for any) has this frame ID, or one that misses it by at most the
// tolerance; -1 when there is none. A negative ID is found at once.
//
// The search begins at the frame `start`, which is near the wanted one in time and must have a set
// of the camera. It ends where IDs repeat, because some cameras count only to 255.
int FindFrameByFrameId(const std::vector<std::shared_ptr<C2DPointSetArray>>& frames, int start,
                       int camera, int frame_id, int tolerance);
