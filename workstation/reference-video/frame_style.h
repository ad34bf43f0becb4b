#pragma once

#include <atomic>
#include <cstdint>
#include <span>

// How a source's pictures are drawn before they are shown and recorded. The user changes it while
// pictures arrive.
struct FrameStyle {
  enum Display : int32_t { kRaw = 0, kContours = 1, kRawAndContours = 2, kThreshold = 3 };
  enum TimeStamp : int32_t { kNone = 0, kSystemClock = 1, kSampleTime = 2 };

  std::atomic<int32_t> display{kRaw};
  std::atomic<int32_t> threshold{155};            // grey level below which kThreshold shows black
  std::atomic<int32_t> minimum_contour_size{10};  // pixels that a contour must exceed in width
  std::atomic<int32_t> time_stamp{kSystemClock};  // burned into the pictures of a device
};

// Pixels of a picture, y from its top. It counts while x, width and height are above 0.
struct FrameRegion {
  int x = 0;
  int y = 0;
  int width = 0;
  int height = 0;
};

// Blue, green and red of each pixel, the bottom row first and without padding.
struct FramePicture {
  std::span<uint8_t> bytes;
  int width = 0;   // pixels
  int height = 0;  // pixels
};

// Draws the picture anew as `display` has it, but only within the region if that counts.
void ApplyDisplayStyle(const FrameStyle& style, const FrameRegion& region, FramePicture picture);
// Writes the time of day, or that of the picture in seconds, into the lower right corner.
void BurnInTime(int32_t time_stamp, double sample_time, FramePicture picture);
void OutlineRegion(const FrameRegion& region, FramePicture picture);
