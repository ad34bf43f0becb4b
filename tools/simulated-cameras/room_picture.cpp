#include "tools/simulated-cameras/room_picture.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace simulated_cameras {
namespace {

// The picture is tiled, which takes milliseconds where a whole one would hold up the cameras.
constexpr int kTile = 512;  // pixels
using Tile = std::vector<float>;

// Adds random heights that are `size` pixels apart, and what lies between them.
void AddDetail(Tile& tile, int size, float contrast, std::minstd_rand& random) {
  const int across = kTile / size;
  std::vector<float> heights(static_cast<std::size_t>(across) * across);
  std::uniform_real_distribution<float> any(-contrast, contrast);
  std::ranges::generate(heights, [&] { return any(random); });
  for (int y = 0; y < kTile; ++y) {
    const float below = static_cast<float>(y % size) / static_cast<float>(size);
    const float* const upper = &heights[y / size * across];
    const float* const lower = &heights[(y / size + 1) % across * across];
    for (int x = 0; x < kTile; ++x) {
      const float beside = static_cast<float>(x % size) / static_cast<float>(size);
      const int left = x / size, right = (left + 1) % across;
      const float top = upper[left] + beside * (upper[right] - upper[left]);
      const float bottom = lower[left] + beside * (lower[right] - lower[left]);
      tile[static_cast<std::size_t>(y) * kTile + x] += top + below * (bottom - top);
    }
  }
}

}  // namespace

std::vector<std::uint8_t> PhotographRoom(int width, int height, double light) {
  constexpr float kMiddle = 110, kContrast = 45;  // brightness
  std::vector<std::uint8_t> pixels(static_cast<std::size_t>(width) * height);
  if (light <= 0) return pixels;
  Tile tile(kTile * kTile, kMiddle);
  std::minstd_rand random;
  for (int size = kTile / 2; size >= 2; size /= 2) {
    // Small things differ less than large ones.
    AddDetail(tile, size, kContrast * std::pow(static_cast<float>(size) / kTile, 0.3f), random);
  }
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const double brightness = light * tile[y % kTile * kTile + x % kTile];
      pixels[static_cast<std::size_t>(y) * width + x] =
          static_cast<std::uint8_t>(std::clamp<double>(brightness, 0, 255));
    }
  }
  return pixels;
}

}  // namespace simulated_cameras
