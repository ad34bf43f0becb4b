// What a camera films while simulated infrared cameras run: their scene, of which they tell.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

namespace simulated_video {

struct SceneView {
  struct Disc {
    float x, y, radius;
  };
  struct Line {
    float x1, y1, x2, y2;
    bool operator==(const Line&) const = default;
  };

  uint16_t frame_number = 0;  // the low bits of the scene's own
  // The size of the picture in whose pixels the rest counts. A whole number is a pixel's middle.
  int width = 640;
  int height = 480;
  std::vector<Disc> markers;
  std::vector<Line> floor;
};

// Whether this process was told of simulated infrared cameras.
bool HasScene();

// Brings the view up to the moment. When nobody answers, it keeps its floor and loses its markers.
void LookAtScene(uint32_t serial, std::chrono::steady_clock::time_point moment, SceneView& view);

}  // namespace simulated_video
