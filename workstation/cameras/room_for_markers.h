#pragma once

#include <cstdint>
#include <string>

// What films and images leave of the disk to the markers, which are recorded into the same folder.
// They mostly grow many times as fast.
class RoomForMarkers {
 public:
  // With the file into which the markers are recorded.
  explicit RoomForMarkers(std::string take_recording);

  bool IsLeft() const;

 private:
  uintmax_t FindRoom() const;

  std::string take_recording_;
  uintmax_t reserve_;  // bytes, for what is still to be recorded
};
