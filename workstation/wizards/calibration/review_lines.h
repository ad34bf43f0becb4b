#pragma once

#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/tracking/model/geometry.h"

class cModuleCorvCalibration;
struct C2DTakeBody;

// The wand's path, to judge a calibration by. Each list has at most 1,000 points.
struct ReviewLines {
  // Through the room, by the calibrations that the active cameras have now.
  std::vector<CVector3> path;
  // As each active camera saw it.
  std::vector<std::vector<ImagePoint>> seen;
};

// Every three points are one sample: an end, the middle marker and the other end.
ReviewLines TraceThreeMarkerWand(const cModuleCorvCalibration& wand);
// From all over the take, whose frames are in memory.
ReviewLines TraceOneMarker(const C2DTakeBody& take);
