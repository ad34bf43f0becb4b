// The picture of a camera that films the scene; README.md describes it.
#pragma once

#include <cstdint>
#include <vector>

#include "tools/simulated-video/scene_view.h"

namespace simulated_video {

class ScenePicture {
 public:
  // A picture of other proportions than the view's has its whole width.
  void Paint(int width, int height, const SceneView& view);

  // BT.601 with the limited range.
  std::vector<uint8_t> AsYuy2() const;
  std::vector<uint8_t> AsJpeg() const;

 private:
  void PaintFloor(const SceneView& view);
  void PaintDisc(float x, float y, float radius);
  void PaintNumber(uint16_t number);
  uint8_t* Find(int x, int y);
  float Scale(const SceneView& view) const { return float(width_) / float(view.width); }
  float Across(const SceneView& view, float x) const;
  float Down(const SceneView& view, float y) const;

  int width_ = 0;
  int height_ = 0;
  std::vector<uint8_t> grey_;  // row by row from the top, 255 is white
  // It hardly ever changes.
  std::vector<uint8_t> floor_;
  std::vector<SceneView::Line> painted_lines_;
};

}  // namespace simulated_video
