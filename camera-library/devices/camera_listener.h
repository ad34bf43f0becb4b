#pragma once

namespace Vistrel {

// Is told about a camera's frames on the thread that received the packet; it must not block.
class cCameraListener {
 public:
  virtual ~cCameraListener() = default;
  virtual void FrameAvailable() {}  // GetFrame has a new one
  virtual void FrameOverflow() {}   // a packet arrived and no frame was free
  virtual void ButtonPressed() {}
};

}  // namespace Vistrel
