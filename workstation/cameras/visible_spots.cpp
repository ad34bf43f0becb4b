/*
 * Gathers where a camera sees blobs over many frames and turns the places into rectangles for
 * masking. Each blob either widens the spot that it belongs to or begins a new one. A mutex guards
 * the spots, so the rectangles can be asked for while frames come in.
 */
#include "workstation/cameras/visible_spots.h"

#include <algorithm>
#include <cmath>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/object.h"

namespace {

// More can't be masked.
constexpr size_t kMostSpots = 256;

bool Contains(const BlockingRectangle& rectangle, float x, float y) {
  // The last column and row belong to the rectangle: pixels 10 to 12 reach from 10.0 to 13.0.
  return x >= static_cast<float>(rectangle.left) && x <= static_cast<float>(rectangle.right + 1) &&
         y >= static_cast<float>(rectangle.top) && y <= static_cast<float>(rectangle.bottom + 1);
}

// Of blobs that the device has found by itself only the centre and the area are known.
BlockingRectangle ExtentOf(const Vistrel::cObject& object) {
  if (object.Segments() != nullptr) {
    return {object.Left(), object.Top(), object.Right(), object.Bottom()};
  }
  // Rounds down below zero too, where a plain cast would turn -0.5 into 0 instead of -1.
  const auto pixel = [](float place) { return static_cast<int32_t>(std::floor(place)); };
  const float radius = object.Radius();
  return {pixel(object.X() - radius), pixel(object.Y() - radius), pixel(object.X() + radius),
          pixel(object.Y() + radius)};
}

}  // namespace

void VisibleSpots::PrePostFrame(Vistrel::FrameCamera* /*camera*/, Vistrel::Frame* frame) {
  std::lock_guard guard(mutex_);
  for (int i = 0; i < frame->ObjectCount(); ++i) Note(*frame->Object(i));
}

void VisibleSpots::Note(const Vistrel::cObject& object) {
  const BlockingRectangle seen = ExtentOf(object);
  // Compares with the extent at first sight, which never grows. A wandering blob therefore begins
  // new spots instead of stretching one across the image.
  const auto known = std::ranges::find_if(
      spots_, [&](const Spot& spot) { return Contains(spot.first, object.X(), object.Y()); });
  if (known == spots_.end()) {
    // When the list is full, new places are dropped, but known spots still grow.
    if (spots_.size() < kMostSpots) spots_.push_back({seen, seen});
    return;
  }
  BlockingRectangle& extent = known->extent;
  extent = {std::min(extent.left, seen.left), std::min(extent.top, seen.top),
            std::max(extent.right, seen.right), std::max(extent.bottom, seen.bottom)};
}

std::vector<BlockingRectangle> VisibleSpots::GetRectangles(std::array<int, 2> margins) const {
  std::lock_guard guard(mutex_);
  std::vector<BlockingRectangle> rectangles;
  rectangles.reserve(spots_.size());
  for (const Spot& spot : spots_) {
    // The margins are for the sides and for top and bottom; the result isn't cut off at the
    // image's edges, so a spot from 3 with a margin of 5 begins at -2.
    rectangles.push_back({spot.extent.left - margins[0], spot.extent.top - margins[1],
                          spot.extent.right + margins[0], spot.extent.bottom + margins[1]});
  }
  return rectangles;
}
