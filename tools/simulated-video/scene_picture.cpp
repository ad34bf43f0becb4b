/*
 * Paints what a camera sees of the scene in shades of grey and encodes it. Paint comes first: it
 * takes the floor, which is kept between frames, and draws the discs and then the frame number
 * over it. AsYuy2 and AsJpeg only read the result. View coordinates are scaled to the picture's
 * width.
 */
#include "tools/simulated-video/scene_picture.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "tools/simulated-video/jpeg.h"

namespace simulated_video {
namespace {

constexpr uint8_t kGround = 50, kGridLine = 100, kMarker = 255;
constexpr int kNumberShare = 30;  // of the height, for the bars at the top

// Half covered, a ground of 50 under a grey of 100 becomes 75.
void Blend(uint8_t& pixel, uint8_t grey, float coverage) {
  pixel = uint8_t(std::lround(pixel + (grey - pixel) * std::clamp(coverage, 0.0F, 1.0F)));
}

}  // namespace

void ScenePicture::Paint(int width, int height, const SceneView& view) {
  const bool same_size = width == width_ && height == height_;
  // Set before anything is painted, because Scale, Down and Find use them.
  width_ = width;
  height_ = height;
  if (!same_size || painted_lines_ != view.floor) PaintFloor(view);
  // The fresh copy also wipes out the previous frame's discs and bars.
  grey_ = floor_;
  for (const SceneView::Disc& marker : view.markers) {
    PaintDisc(Across(view, marker.x), Down(view, marker.y), marker.radius * Scale(view));
  }
  PaintNumber(view.frame_number);
}

// The halves are there because whole numbers are pixel middles: at twice the size, 0 becomes 0.5,
// between the two pixels that replace it.
float ScenePicture::Across(const SceneView& view, float x) const {
  return (x + 0.5F) * Scale(view) - 0.5F;
}

// Measured from the middle, so that surplus height is cut off or added equally above and below. A
// 640 by 480 view in 1280 by 720 loses 120 rows at either end.
float ScenePicture::Down(const SceneView& view, float y) const {
  const float from_middle = y + 0.5F - float(view.height) / 2;
  return float(height_) / 2 + from_middle * Scale(view) - 0.5F;
}

uint8_t* ScenePicture::Find(int x, int y) {
  const bool inside = x >= 0 && x < width_ && y >= 0 && y < height_;
  return inside ? &grey_[size_t(y) * width_ + x] : nullptr;
}

void ScenePicture::PaintFloor(const SceneView& view) {
  painted_lines_ = view.floor;
  grey_.assign(size_t(width_) * height_, kGround);
  for (const SceneView::Line& line : view.floor) {
    float x1 = Across(view, line.x1), y1 = Down(view, line.y1);
    float x2 = Across(view, line.x2), y2 = Down(view, line.y2);
    // Two pixels for every step along the longer way.
    const bool steep = std::abs(y2 - y1) > std::abs(x2 - x1);
    // Swaps the axes of a steep line, so that the loop moves one pixel along the longer way and
    // leaves no holes.
    if (steep) std::swap(x1, y1), std::swap(x2, y2);
    if (x1 > x2) std::swap(x1, x2), std::swap(y1, y2);
    const float slope = x2 > x1 ? (y2 - y1) / (x2 - x1) : 0;
    const int last = int(std::min(x2, float(std::max(width_, height_))));
    for (int along = int(std::max(x1, 0.0F)); along <= last; ++along) {
      const float across = y1 + (float(along) - x1) * slope;
      const float first = std::floor(across);
      // Such a number might not fit an int, and it is far outside the picture anyway.
      if (std::abs(first) > 1e6F) continue;
      for (const int side : {0, 1}) {
        const int beside = int(first) + side;
        uint8_t* pixel = steep ? Find(beside, along) : Find(along, beside);
        // Shares the line between two neighbours by distance: at 10.25, pixel 10 gets 0.75 of it
        // and pixel 11 gets 0.25.
        if (pixel) Blend(*pixel, kGridLine, 1 - std::abs(across - float(beside)));
      }
    }
  }
  floor_ = grey_;
}

void ScenePicture::PaintDisc(float x, float y, float radius) {
  const bool near =
      x > -radius && x < float(width_) + radius && y > -radius && y < float(height_) + radius;
  if (!near) return;
  for (int row = int(y - radius) - 1; float(row) <= y + radius + 1; ++row) {
    for (int column = int(x - radius) - 1; float(column) <= x + radius + 1; ++column) {
      const float distance = std::hypot(float(column) - x, float(row) - y);
      // The edge is one pixel wide and soft. A radius of 2 covers fully up to a distance of 1.5,
      // half at 2 and nothing from 2.5.
      if (uint8_t* pixel = Find(column, row)) Blend(*pixel, kMarker, radius + 0.5F - distance);
    }
  }
}

// Sixteen bars show the number in binary, white for 1, the highest bit on the left. In 640 pixels
// each bar is 40 wide.
void ScenePicture::PaintNumber(uint16_t number) {
  for (int x = 0; x < width_; ++x) {
    const uint8_t bar = number >> (15 - x * 16 / width_) & 1 ? 255 : 0;
    for (int y = 0; y < height_ / kNumberShare; ++y) *Find(x, y) = bar;
  }
}

std::vector<uint8_t> ScenePicture::AsYuy2() const {
  std::vector<uint8_t> bytes(2 * grey_.size(), 128);
  for (size_t i = 0; i < grey_.size(); ++i)
    bytes[2 * i] = uint8_t(16 + (grey_[i] * 219 + 127) / 255);
  return bytes;
}

std::vector<uint8_t> ScenePicture::AsJpeg() const {
  std::vector<Colour> row(width_);
  return EncodeJpeg(width_, height_, [&](int y) {
    for (int x = 0; x < width_; ++x) {
      const uint8_t grey = grey_[size_t(y) * width_ + x];
      row[x] = {grey, grey, grey};
    }
    return row.data();
  });
}

}  // namespace simulated_video
