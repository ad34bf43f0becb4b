/*
 * Turns a blob's runs, or sums sent in a packet, into x, y and weight sums over a common divisor,
 * from which position, area, bounds and roundness follow. Runs are chained through their own
 * `next` pointers and belong to whoever stores them; a blob keeps just head and tail. The usual
 * path is Clear, adding runs, joining the lists of blobs that touch, then one of the Process
 * methods, which all store through SetSums. Roundness is computed on first request and cached
 * until Clear or SetRoundness.
 */
#include "camera-library/core/frames/object.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/frames/pixel.h"

namespace Vistrel {
namespace {

constexpr float kPi = 3.1415927f;

// A value outside the range changes in the cast and no longer compares equal.
bool Fits32Bits(std::int64_t value) { return value == static_cast<std::int32_t>(value); }

// The weight of a blob's pixels on the four sides of its centroid: once in quadrants along the
// axes, once in quadrants turned by 45 degrees. A pixel that lies across a border is shared out.
class QuadrantSums {
 public:
  // In the order x-y-, x+y-, x-y+, x+y+.
  using Quadrants = std::array<float, 4>;

  QuadrantSums(float center_x, float center_y) : center_x_(center_x), center_y_(center_y) {}

  void AddPixel(int x, int y, float weight) {
    constexpr float kTurn = 0.707f;
    const float dx = static_cast<float>(x) - center_x_;
    const float dy = static_cast<float>(y) - center_y_;
    FillQuad(weight, dx, dy, axis_);
    // 0.707 is about 1 / sqrt(2), which keeps distances unchanged by the turn, so a border one
    // pixel wide suits both sums.
    FillQuad(weight, (dx - dy) * kTurn, (dy + dx) * kTurn, diagonal_);
  }

  const Quadrants& Axis() const { return axis_; }
  const Quadrants& Diagonal() const { return diagonal_; }

 private:
  static void FillQuad(float weight, float dx, float dy, Quadrants& out) {
    // The share of the pixel beyond the centre line: dx = 0.25 puts 0.75 on the high side, and dy
    // = 0 splits it evenly. The four products are then 0.125, 0.375, 0.125 and 0.375, so the whole
    // weight is shared out.
    const float high_x = std::clamp(dx + 0.5f, 0.0f, 1.0f);
    const float high_y = std::clamp(dy + 0.5f, 0.0f, 1.0f);
    out[0] += weight * (1 - high_x) * (1 - high_y);
    out[1] += weight * high_x * (1 - high_y);
    out[2] += weight * (1 - high_x) * high_y;
    out[3] += weight * high_x * high_y;
  }

  float center_x_;
  float center_y_;
  Quadrants axis_{};
  Quadrants diagonal_{};
};

constexpr float kFullPixel = 255;

void AddRuns(const Segment* head, QuadrantSums& sums) {
  for (const Segment* run = head; run != nullptr; run = run->next) {
    for (int x = run->startX; x <= run->StopX(); ++x) sums.AddPixel(x, run->startY, kFullPixel);
  }
}

// Adds the image's pixels in and closely around the blob. False when the frame has no image.
bool AddImagePixels(Frame& frame, const cObject& object, QuadrantSums& sums) {
  // The image carries no width of its own; without a camera's window its rows can't be found.
  if (frame.GetCamera() == nullptr) return false;
  const Window window = frame.GetCamera()->ImageWindow();
  const int width = window.Width(), height = window.Height();
  const std::uint8_t* image = frame.GetGrayscaleData();
  if (image == nullptr || frame.GetGrayscaleDataSize() != std::size_t(width) * height) return false;

  constexpr int kMargin = 2;  // pixels
  // The blob grows by the margin but stays as far from the image's edge: a left of 1 gives max(-1,
  // 2) = 2. If nothing is left, the loops don't run.
  const int left = std::max(object.Left() - kMargin, kMargin);
  const int right = std::min(object.Right() + kMargin, width - 1 - kMargin);
  const int top = std::max(object.Top() - kMargin, kMargin);
  const int bottom = std::min(object.Bottom() + kMargin, height - 1 - kMargin);
  for (int y = top; y <= bottom; ++y) {
    for (int x = left; x <= right; ++x) {
      const std::uint8_t value = image[std::size_t(y) * width + x];
      if (value != 0) sums.AddPixel(x, y, value);
    }
  }
  return true;
}

}  // namespace

void Segment::SetSegment(int start_x, int y, int stop_x) {
  startY = static_cast<std::int16_t>(y);
  startX = static_cast<std::int16_t>(start_x);
  // Both ends count: 30 to 39 is 10 pixels. The links are reset below, so a reused run doesn't
  // drag an old chain along.
  length = static_cast<std::int16_t>(stop_x - start_x + 1);
  next = nullptr;
  object = nullptr;
}

void cObject::Clear() {
  PurgeReferences();
  partialObject = false;
  dimensionsValid = true;
  roundnessValid = false;
  xSum = ySum = weight = 0;
  // ProcessLineSegments keeps the divisor it finds; with 1, a whole pixel weighs 1.
  divisor = 1;
  left = top = 0;
  right = bottom = 32767;
  label = 0;
}

void cObject::PurgeReferences() {
  segmentHead = segmentTail = nullptr;
  aggregationObject = nullptr;
}

void cObject::AddSegment(Segment* segment) {
  // The run's old link is overwritten, so it must not still be part of another blob's list.
  segment->object = this;
  segment->next = nullptr;
  (segmentTail != nullptr ? segmentTail->next : segmentHead) = segment;
  segmentTail = segment;
}

void cObject::AddSegmentList(cObject* other) {
  // Joined to itself, the list would become a ring that no loop over it could leave. The blob is
  // marked as whole instead.
  if (other == this) {
    partialObject = false;
    aggregationObject = nullptr;
    return;
  }
  // Marked before the test for runs, so an empty blob counts as merged too. The moved runs keep
  // `other` as their object; the way to the joined blob leads through aggregationObject.
  other->partialObject = true;
  other->aggregationObject = this;
  if (other->segmentHead == nullptr) return;
  (segmentTail != nullptr ? segmentTail->next : segmentHead) = other->segmentHead;
  segmentTail = other->segmentTail;
  // Emptied so that the runs aren't counted in both blobs.
  other->segmentHead = other->segmentTail = nullptr;
}

void cObject::ProcessLineSegments() {
  std::int64_t double_x = 0, y = 0, pixels = 0;
  for (const Segment* run = segmentHead; run != nullptr; run = run->next) {
    const std::int64_t length = run->length;
    // Twice the sum of the run's x values, free of fractions: for 10 to 13 it is 4 * (4 + 20 - 1)
    // = 92, and 10 + 11 + 12 + 13 = 46. The product is even for any run, so the halving below is
    // exact.
    double_x += length * (length + 2 * run->startX - 1);
    y += length * run->startY;
    pixels += length;
  }
  SetSums(double_x / 2, y, pixels, divisor);
  BoundSegments();
}

void cObject::ProcessWeightedLineSegments() {
  std::int64_t x = 0, y = 0, intensity = 0;
  for (const Segment* run = segmentHead; run != nullptr; run = run->next) {
    // accumulatedX counts from the start of the run: with start 10, intensity 300 and accumulatedX
    // 400 the sum is 3400, a centre of 11.33.
    x += std::int64_t{run->startX} * run->accumulatedInt + run->accumulatedX;
    y += std::int64_t{run->startY} * run->accumulatedInt;
    intensity += run->accumulatedInt;
  }
  // An intensity of 256 counts as one pixel of area.
  SetSums(x, y, intensity, 256);
  BoundSegments();
}

void cObject::ProcessSubPixelLineSegments() {
  std::int64_t x = 0, y = 0, half_pixels = 0;
  for (const Segment* run = segmentHead; run != nullptr; run = run->next) {
    // Unlike the weighted runs, these have the start already in accumulatedX, so startX isn't
    // added.
    x += run->accumulatedX;
    y += std::int64_t{run->startY} * run->accumulatedInt;
    half_pixels += run->accumulatedInt;
  }
  // Brings the sums to one scale. 8 half pixels in row 5 give weight 16 and y sum 80: a centre of
  // 5 and an area of 16 / 4 = 4.
  SetSums(x / 2, 2 * y, 2 * half_pixels, 4);
  BoundSegments();
}

void cObject::ProcessObjectData(int x, int y, int new_weight) {
  // y and weight are doubled in 64 bits, as an int could overflow; x arrives at the doubled scale.
  // Sums of 400, 100 and 10 mean a centre of (20, 10) and an area of 5.
  SetSums(x, 2 * std::int64_t{y}, 2 * std::int64_t{new_weight}, 4);
  segmentHead = segmentTail = nullptr;
  // There are no runs to measure, so the bounds are taken from a circle of the blob's area.
  dimensionsValid = false;
}

// 255 is one full pixel: a weight of 2550 is an area of 10.
void cObject::ProcessPrecisionData(int x, int y, int new_weight) { SetSums(x, y, new_weight, 255); }

void cObject::SetObject(float x, float y, float area, int new_divisor) {
  const double new_weight = std::trunc(double{area} * new_divisor);
  // Uses the truncated weight, so that dividing by it later gives back x and y and not a shifted
  // centre.
  const double new_x = new_weight * x, new_y = new_weight * y;
  constexpr double kLimit = 1e18;  // what a 64-bit sum holds, with room to spare
  // NaN fails these comparisons too and goes to the other branch; converting it or a huge value to
  // an integer would be undefined.
  if (std::abs(new_weight) < kLimit && std::abs(new_x) < kLimit && std::abs(new_y) < kLimit) {
    SetSums(static_cast<std::int64_t>(new_x), static_cast<std::int64_t>(new_y),
            static_cast<std::int64_t>(new_weight), new_divisor);
  } else {
    SetSums(0, 0, 0, new_divisor);  // no centroid, so that the frame drops the blob
  }
  dimensionsValid = false;
}

void cObject::SetSums(std::int64_t x, std::int64_t y, std::int64_t new_weight, int new_divisor) {
  // Halving all four together keeps the ratios: x 3000000000, weight 3000000 and divisor 256
  // become 1500000000, 1500000 and 128, still a centre of 1000.
  while (!Fits32Bits(x) || !Fits32Bits(y) || !Fits32Bits(new_weight)) {
    x /= 2;
    y /= 2;
    new_weight /= 2;
    new_divisor = (new_divisor + 1) / 2;  // upwards, so that it never becomes 0
  }
  xSum = static_cast<std::int32_t>(x);
  ySum = static_cast<std::int32_t>(y);
  weight = static_cast<std::int32_t>(new_weight);
  divisor = static_cast<std::int16_t>(new_divisor);
}

float cObject::Radius() const { return std::sqrt(Area() / kPi); }

int cObject::Width() const {
  const Bounds bounds = CalculateDimensions();
  return bounds.right - bounds.left + 1;
}

int cObject::Height() const {
  const Bounds bounds = CalculateDimensions();
  return bounds.bottom - bounds.top + 1;
}

float cObject::Aspect() const {
  const int height = Height();
  // Without runs there is no measured shape to compare, so the blob counts as even; the second
  // test prevents a division by zero.
  if (segmentHead == nullptr || height == 0) return 1;
  return static_cast<float>(Width()) / static_cast<float>(height);
}

cObject::Bounds cObject::CalculateDimensions() const {
  if (dimensionsValid) return {left, right, top, bottom};
  // The box around a circle of the same area, computed anew on each call. Centre x 120 and area
  // 100 give 114 to 125, a width of 12.
  const float x = X(), y = Y(), radius = Radius();
  return {TruncateToPixel(x - radius), TruncateToPixel(x + radius), TruncateToPixel(y - radius),
          TruncateToPixel(y + radius)};
}

void cObject::BoundSegments() {
  // Without runs the bounds and their flag stay as they were.
  if (segmentHead == nullptr) return;
  int first_x = segmentHead->startX, last_x = first_x;
  int first_y = segmentHead->startY, last_y = first_y;
  for (const Segment* run = segmentHead; run != nullptr; run = run->next) {
    first_x = std::min<int>(first_x, run->startX);
    last_x = std::max(last_x, run->StopX());
    first_y = std::min<int>(first_y, run->startY);
    last_y = std::max<int>(last_y, run->startY);
  }
  left = static_cast<std::int16_t>(first_x);
  // Start plus length can exceed the 16 bits of the field, so the end is capped.
  right = static_cast<std::int16_t>(std::min(last_x, 32767));
  top = static_cast<std::int16_t>(first_y);
  bottom = static_cast<std::int16_t>(last_y);
  dimensionsValid = true;
}

float cObject::Roundness() {
  // Readers on several threads may compute it at once; they store the same value.
  std::atomic_ref<float> value(roundness);
  std::atomic_ref<bool> valid(roundnessValid);
  // Acquire pairs with the release below: whoever sees the flag set also sees the value stored
  // before it. Storing them the other way round would let a reader take an old value.
  if (valid.load(std::memory_order_acquire)) return value.load(std::memory_order_relaxed);

  std::array<float, 8> quads;
  QuadValues(quads[0], quads[1], quads[2], quads[3], quads[4], quads[5], quads[6], quads[7]);
  const auto [smallest, largest] = std::minmax_element(quads.begin(), quads.end());
  // Smallest over largest, so 20 against 25 is 0.8. With no weight in any quadrant the result is 1
  // instead of 0 / 0.
  const float result = *largest > 0 ? *smallest / *largest : 1;
  value.store(result, std::memory_order_relaxed);
  valid.store(true, std::memory_order_release);
  return result;
}

void cObject::SetRoundness(float value) {
  roundness = value;
  roundnessValid = true;
}

bool cObject::QuadValues(float& axis1, float& diagonal1, float& axis2, float& diagonal2,
                         float& axis3, float& diagonal3, float& axis4, float& diagonal4) const {
  constexpr float kLargeArea = 1024;  // above it, only width and height are compared
  // A missing frame counts as kNone, so the frame is dereferenced further down only in precision
  // mode, where it exists.
  const eVideoMode type = frame != nullptr ? frame->FrameType() : eVideoMode::kNone;
  if (type == eVideoMode::kPrecision && Area() >= kLargeArea) {
    // The two values let Roundness yield the ratio of the sides: 40 by 50 gives 0.8, without
    // touching each pixel of a large blob.
    axis1 = axis2 = axis3 = axis4 = static_cast<float>(Width());
    diagonal1 = diagonal2 = diagonal3 = diagonal4 = static_cast<float>(Height());
    return true;
  }

  QuadrantSums sums(X(), Y());
  if (type == eVideoMode::kSegment) {
    AddRuns(segmentHead, sums);
  } else if (type != eVideoMode::kPrecision || !AddImagePixels(*frame, *this, sums)) {
    // Eight equal values make the roundness 1, and the return value tells that nothing was
    // measured.
    axis1 = axis2 = axis3 = axis4 = diagonal1 = diagonal2 = diagonal3 = diagonal4 = 1;
    return false;
  }
  // Turns the weights back into pixels; the ratio used for the roundness isn't affected.
  axis1 = sums.Axis()[0] / kFullPixel;
  axis2 = sums.Axis()[1] / kFullPixel;
  axis3 = sums.Axis()[2] / kFullPixel;
  axis4 = sums.Axis()[3] / kFullPixel;
  diagonal1 = sums.Diagonal()[0] / kFullPixel;
  diagonal2 = sums.Diagonal()[1] / kFullPixel;
  diagonal3 = sums.Diagonal()[2] / kFullPixel;
  diagonal4 = sums.Diagonal()[3] / kFullPixel;
  return true;
}

}  // namespace Vistrel
