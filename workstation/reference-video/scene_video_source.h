#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <utility>

// A video whose picture stands behind the scene. Its own threads may fill it: everything but the
// lock itself is asked for, and read, under the lock.
class SceneVideoSource {
 public:
  struct Sound {
    std::span<const int32_t> samples;  // a ring of the left channel; empty without sound
    int write_position = 0;            // where the next sample goes
  };

  virtual ~SceneVideoSource() = default;

  virtual std::mutex& GetLock() const = 0;
  // Width and height of the buffer's picture, in pixels.
  virtual std::pair<int, int> GetFrameSize() const = 0;
  // Another one with every picture, also when two of them have the same time.
  virtual uint64_t GetFrameCounter() const = 0;
  // Blue, green and red of each pixel, the bottom row first and without padding. Empty until there
  // is a picture.
  virtual std::span<const uint8_t> GetFrameBuffer() const = 0;
  virtual Sound GetSound() const = 0;
  // How much the picture hides what lies behind it, 0 to 1.
  virtual double GetOpacity() const { return 1; }
};
