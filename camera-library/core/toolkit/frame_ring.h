#pragma once

#include <array>

namespace Core {

// The last kFrames frames of markers. What a frame holds stays valid until the ring comes round to
// it again.
template <typename Frame, int kFrames>
class FrameRing {
 public:
  // The current frame becomes the previous one, and the oldest one is emptied and becomes current.
  void BeginFrame() {
    previous_ = current_;
    current_ = (current_ + 1) % kFrames;
    Current().Clear();
  }

  Frame& Current() { return frames_[current_]; }
  const Frame& Current() const { return frames_[current_]; }
  const Frame& Previous() const { return frames_[previous_]; }

 private:
  std::array<Frame, kFrames> frames_{};
  int previous_ = 0;
  int current_ = 1;
};

}  // namespace Core
