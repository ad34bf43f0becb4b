#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "workstation/tracking/model_tracker.h"

class C2DPointSetArray;
class C3DMarkerSet;
struct SeenGroup;
struct C2DCamera;

// The lines of JSON that the monitor prints, without their ends:
//   {"frame": ID, "mode": 2, "time": 1.5, "spread": 0.001, "cameras": {"1001": [[x, y, area], ...],
//   ...}, "markers": [[id, x, y, z], ...], "bodies": [{"name": "MODEL_BONE", "tracked": true,
//   "position": [x, y, z], "rotation": [x, y, z, w]}, ...]}
// The frame ID has 24 bits; times are in seconds, image positions in pixels, markers and bodies
// in metres in the world. Without calibrated cameras (markers are null) there are no markers.

// Nothing without models, and then a line has no "bodies"; empty for a frame that wasn't tracked.
using FrameBones = std::optional<std::vector<TrackedBone>>;

std::string GroupAsJson(const SeenGroup& group, const C3DMarkerSet* markers,
                        const FrameBones& bones);
// A take's frame has no mode and no spread.
std::string FrameAsJson(const C2DPointSetArray& frame, std::span<const C2DCamera> cameras,
                        const C3DMarkerSet* markers, const FrameBones& bones);
