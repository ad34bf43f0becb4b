#pragma once

#include <QSize>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>

// A video camera or file whose picture stands behind the scene. Its own threads may fill it:
// everything but the lock itself is asked for, and read, under the lock.
class SceneVideoSource {
 public:
  struct Sound {
    std::span<const int32_t> samples;  // a ring of the left channel; empty without sound
    int write_position = 0;            // where the next sample goes
  };

  virtual ~SceneVideoSource() = default;

  virtual std::mutex& GetLock() const = 0;
  virtual QSize GetSourceSize() const = 0;
  // Seconds; another one with every frame.
  virtual double GetLastFrameTime() const = 0;
  // Blue, green and red of each pixel, the bottom row first and without padding. Empty until there
  // is a frame.
  virtual std::span<const uint8_t> GetFrameBuffer() const = 0;
  virtual Sound GetSound() const = 0;
};

// Gives the source that scene-video views show, or null. Whoever has the sources sets it.
inline std::function<const SceneVideoSource*()> GetActiveSceneVideoSource;
