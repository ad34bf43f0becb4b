#pragma once

#include <cstdint>
#include <vector>

namespace simulated_cameras {

// A room as a camera photographs it: detail of every size, so that it is as hard to compress as a
// real picture. The light goes from 0, which is black, to 1.
std::vector<std::uint8_t> PhotographRoom(int width, int height, double light);

}  // namespace simulated_cameras
