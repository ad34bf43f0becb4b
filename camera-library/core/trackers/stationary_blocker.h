#pragma once

#include <optional>

#include "camera-library/core/toolkit/bounded_list.h"

namespace Core {

// A place in the image where something keeps shining.
struct sStationaryBlockLocation {
  float x = 0;  // pixels
  float y = 0;
  double level = 0;     // seconds of evidence, at most 4
  bool active = false;  // there is enough evidence to block the place
  bool hit = false;     // something shone there in this frame
};

// Learns which places of the image stay lit for seconds, such as reflections and lamps, so that the
// caller can leave them out. For each frame call BeginFrame, AddPoint for every point, and Process.
class cStationaryBlocker {
 public:
  // The time is in seconds.
  void BeginFrame(double time);
  void AddPoint(float x, float y);
  void Process();

  bool IsBlocked(float x, float y) const;

  int GetBlockCount() const { return blocks_.Count(); }
  // Null when there is no such block.
  const sStationaryBlockLocation* GetBlock(int i) const;

 private:
  BoundedList<sStationaryBlockLocation, 20> blocks_;
  std::optional<double> previous_time_;  // seconds
  double time_step_ = 0;                 // seconds that the current frame counts
};

}  // namespace Core
