#pragma once

#include <memory>

#include "camera-library/core/frames/frame.h"

struct ReleaseFrame {
  void operator()(Vistrel::Frame* frame) const { frame->Release(); }
};
// A reference to a camera frame, given back in the end.
using HeldFrame = std::unique_ptr<Vistrel::Frame, ReleaseFrame>;
