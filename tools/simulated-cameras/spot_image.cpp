#include "tools/simulated-cameras/spot_image.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "tools/simulated-cameras/room_picture.h"

namespace simulated_cameras {
namespace {

constexpr int kSamplesPerPixel = 3;  // along each axis
constexpr double kSmallestRadius = 0.25;
constexpr float kGlow = 1.8f;  // pixels around a spot

std::uint8_t Brightness(float weight) {
  constexpr float kRange = 255 - SpotImage::dark_level();
  if (weight < 0.5f / kRange) return 0;
  return static_cast<std::uint8_t>(SpotImage::dark_level() + kRange * weight + 0.5f);
}

// The faint light around a spot, too dark to weigh anything. Without it the ragged outline of a
// small spot would make hosts take it for a reflection that isn't round.
std::uint8_t Glow(float distance_from_spot) {
  constexpr float kBrightest = SpotImage::dark_level() - 1;
  const float share = std::clamp(kGlow + 0.5f - distance_from_spot, 0.0f, 1.0f);
  return static_cast<std::uint8_t>(kBrightest * share + 0.5f);
}

std::vector<PixelRun> MergeOverlapping(std::vector<PixelRun> runs) {
  std::sort(runs.begin(), runs.end());
  std::vector<PixelRun> merged;
  for (const PixelRun& run : runs) {
    if (!merged.empty() && merged.back().row == run.row && run.first <= merged.back().last + 1) {
      merged.back().last = std::max(merged.back().last, run.last);
    } else {
      merged.push_back(run);
    }
  }
  return merged;
}

}  // namespace

SpotImage::SpotImage(int width, int height, double light)
    : width_(width),
      height_(height),
      light_(light),
      room_(PhotographRoom(width, height, light)),
      pixels_(room_) {}

void SpotImage::Clear() {
  for (const PixelRun& run : touched_) {
    const std::ptrdiff_t first = run.row * width_ + run.first;
    std::copy_n(room_.begin() + first, run.last - run.first + 1, pixels_.begin() + first);
  }
  touched_.clear();
}

void SpotImage::Draw(const Sighting& sighting) {
  const double radius = std::max(std::sqrt(sighting.area / std::numbers::pi), kSmallestRadius);
  const double reach = radius + kGlow + 0.5;
  const int left = static_cast<int>(std::ceil(sighting.centre.x - reach));
  const int top = static_cast<int>(std::ceil(sighting.centre.y - reach));
  const int columns = static_cast<int>(std::floor(sighting.centre.x + reach)) + 1 - left;
  const int rows = static_cast<int>(std::floor(sighting.centre.y + reach)) + 1 - top;
  if (left < 0 || top < 0 || left + columns > width_ || top + rows > height_) return;

  const ImagePoint centre{sighting.centre.x - left, sighting.centre.y - top};
  const std::vector<float>& weights = SampleDisc(centre, radius, columns, rows);
  // A small spot is as bright as a large one, or no threshold would find it.
  const float gain = 1 / *std::max_element(weights.begin(), weights.end());
  for (int row = 0; row < rows; ++row) {
    std::uint8_t* pixels = &pixels_[static_cast<std::size_t>(top + row) * width_ + left];
    for (int column = 0; column < columns; ++column) {
      const float weight = gain * weights[static_cast<std::size_t>(row) * columns + column];
      const double dx = column - centre.x, dy = row - centre.y;
      const float distance = static_cast<float>(std::sqrt(dx * dx + dy * dy) - radius);
      pixels[column] = std::max({pixels[column], Brightness(weight), Glow(distance)});
    }
    touched_.push_back({top + row, left, left + columns - 1});
  }
}

// The disc is sampled on a grid that is symmetric about its centre, and each sample is shared out
// among its four nearest pixels in proportion to its nearness. That keeps the centroid exact
// wherever the centre lies between the pixels, which plain area coverage does not.
const std::vector<float>& SpotImage::SampleDisc(ImagePoint centre, double radius, int columns,
                                                int rows) {
  spot_.assign(static_cast<std::size_t>(columns) * rows, 0.0f);
  const int reach = static_cast<int>(std::ceil(radius * kSamplesPerPixel));
  for (int j = -reach; j < reach; ++j) {
    const double dy = (j + 0.5) / kSamplesPerPixel;
    const int row = static_cast<int>(centre.y + dy);
    const float below = static_cast<float>(centre.y + dy - row);
    const double half_chord = std::sqrt(std::max(0.0, radius * radius - dy * dy));
    const int side = static_cast<int>(half_chord * kSamplesPerPixel + 0.5);  // samples
    for (int i = -side; i < side; ++i) {
      const double dx = (i + 0.5) / kSamplesPerPixel;
      const int column = static_cast<int>(centre.x + dx);
      const float beside = static_cast<float>(centre.x + dx - column);
      float* pixel = &spot_[static_cast<std::size_t>(row) * columns + column];
      pixel[0] += (1 - beside) * (1 - below);
      pixel[1] += beside * (1 - below);
      pixel[columns] += (1 - beside) * below;
      pixel[columns + 1] += beside * below;
    }
  }
  return spot_;
}

std::vector<PixelRun> SpotImage::Runs(std::uint8_t level) const {
  std::vector<PixelRun> runs;
  for (const PixelRun& area : MergeOverlapping(touched_)) {
    const std::uint8_t* row = &pixels_[static_cast<std::size_t>(area.row) * width_];
    for (int column = area.first; column <= area.last; ++column) {
      if (row[column] < level) continue;
      const int first = column;
      while (column < area.last && row[column + 1] >= level) ++column;
      runs.push_back({area.row, first, column});
    }
  }
  return runs;
}

}  // namespace simulated_cameras
