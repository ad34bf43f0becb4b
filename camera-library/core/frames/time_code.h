#pragma once

#include <cstddef>
#include <cstdint>

namespace Vistrel {

// The timecode that a frame carries.
struct sTimeCode {
  std::uint32_t timeCodeWord = 0;  // hours, minutes, seconds, frame from the high byte down
  int subFrame = 0;
  std::uint8_t flag = 0;
  bool valid = false;

  int Hours() const { return timeCodeWord >> 24 & 255; }
  int Minutes() const { return timeCodeWord >> 16 & 255; }
  int Seconds() const { return timeCodeWord >> 8 & 255; }
  int Frame() const { return timeCodeWord & 255; }
  int SubFrame() const { return subFrame; }

  // Writes for example 01:02:03:04.05 into a buffer of `size` bytes, always terminated.
  void Stringify(char* buffer, std::size_t size) const;
};

}  // namespace Vistrel
