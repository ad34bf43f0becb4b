#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tools/simulated-cameras/scene.h"

namespace simulated_cameras {

// What a video camera's picture has to show of a frame, in lines:
//   frame NUMBER
//   image WIDTH HEIGHT      the pixels in which the rest counts; a whole number is a pixel's middle
//   disc X Y RADIUS         for each marker before the camera
//   line X Y X Y            for each visible line of the grid on the floor
std::string DescribeVideoView(const CameraModel& camera, std::uint32_t frame,
                              const std::vector<Marker>& markers);

}  // namespace simulated_cameras
