#pragma once

#include <algorithm>
#include <cmath>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/devices/camera.h"

// Small calculations that several models share.
namespace Vistrel {

// What a register gets for a computed value: truncated towards zero; 0 for what is no number.
inline int RegisterValue(double value) {
  constexpr double kLimit = 2e9;
  return std::isnan(value) ? 0 : static_cast<int>(std::clamp(value, -kLimit, kLimit));
}

// By how much Camera::FrameDecimation slows the frames down.
inline int DecimationFactor(int decimation) {
  return decimation == 1 || decimation == 3 || decimation == 7 || decimation == 15 ? decimation + 1
                                                                                   : 1;
}

// The lens that a model is sold with, centred on the imager.
struct StandardLens {
  double fx, fy;  // pixels
  float k1, k2, k3;

  void Describe(const Camera& camera, Core::DistortionModel& model) const {
    model.enabled = true;
    model.cx = camera.PhysicalPixelWidth() / 2;
    model.cy = camera.PhysicalPixelHeight() / 2;
    model.fx = fx;
    model.fy = fy;
    model.k1 = k1;
    model.k2 = k2;
    model.k3 = k3;
  }
};

// The big-endian number in the last four bytes, by which a packet tells its length.
inline std::size_t LengthTrailer(Bytes packet) {
  std::size_t length = 0;
  for (const std::uint8_t byte : packet.last(4)) length = length << 8 | byte;
  return length;
}

}  // namespace Vistrel
