#pragma once

#include <cstdint>
#include <span>

#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// The entropy-coded scan of a greyscale picture, without any JPEG header or end marker.
// The quality index runs from 0, the coarsest, to 3.
Bytes EncodeMjpegScan(std::span<const std::uint8_t> pixels, int width, int height,
                      int quality_index);

}  // namespace simulated_cameras
