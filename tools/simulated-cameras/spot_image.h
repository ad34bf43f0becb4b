#pragma once

#include <compare>
#include <cstdint>
#include <span>
#include <vector>

#include "tools/simulated-cameras/camera_model.h"

namespace simulated_cameras {

// Pixels from first to last of one row, both included.
struct PixelRun {
  int row;
  int first;
  int last;

  friend auto operator<=>(const PixelRun&, const PixelRun&) = default;
};

// A camera's picture: bright round spots on black, or in a room with some light. It knows where its
// spots are, so that neither clearing nor reading it touches the whole image.
class SpotImage {
 public:
  // The light is that of PhotographRoom.
  SpotImage(int width, int height, double light = 0);

  int width() const { return width_; }
  int height() const { return height_; }
  double light() const { return light_; }
  std::span<const std::uint8_t> pixels() const { return pixels_; }

  void Clear();  // of spots

  // The brightness of the pixels, weighted as hosts do (dark_level() is worth nothing, 255 most),
  // has its centroid at the sighting's centre.
  void Draw(const Sighting& sighting);

  // The runs of pixels that are at least as bright as the level, top to bottom and left to right.
  std::vector<PixelRun> Runs(std::uint8_t level) const;

  // Hosts give pixels up to this brightness no weight.
  static constexpr std::uint8_t dark_level() { return 32; }
  // Half the weight of a full pixel: the outline of a spot.
  static constexpr std::uint8_t outline_level() { return 144; }

 private:
  const std::vector<float>& SampleDisc(ImagePoint centre, double radius, int columns, int rows);

  int width_;
  int height_;
  double light_;
  std::vector<std::uint8_t> room_;
  std::vector<std::uint8_t> pixels_;
  std::vector<PixelRun> touched_;
  std::vector<float> spot_;  // the one being drawn
};

}  // namespace simulated_cameras
