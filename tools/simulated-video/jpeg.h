/*
 * Encodes rows of RGB pixels as a JPEG.
 */
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace simulated_video {

// EncodeJpeg hands rows of these to libjpeg as plain bytes, so order and size matter.
struct Colour {
  uint8_t red, green, blue;
};

std::vector<uint8_t> EncodeJpeg(int width, int height,
                                const std::function<const Colour*(int y)>& row);

}  // namespace simulated_video
