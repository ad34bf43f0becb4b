#pragma once

#include <span>
#include <string>

class C2DPointSetArray;
class C3DMarkerSet;
struct SeenGroup;
struct C2DCamera;

// The lines of JSON that the monitor prints, without their ends:
//   {"frame": ID, "mode": 2, "time": 1.5, "spread": 0.001, "cameras": {"1001": [[x, y, area], ...],
//   ...}, "markers": [[id, x, y, z], ...]}
// The frame ID has 24 bits; times are in seconds, image positions in pixels, markers in metres.
// Without calibrated cameras (markers are null) there are no markers.

std::string GroupAsJson(const SeenGroup& group, const C3DMarkerSet* markers);
// A take's frame has no mode and no spread.
std::string FrameAsJson(const C2DPointSetArray& frame, std::span<const C2DCamera> cameras,
                        const C3DMarkerSet* markers);
