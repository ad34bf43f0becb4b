/*
 * Draws on the pictures of a video source in place: edges, contours or a threshold, the time, and
 * the outline of a region. The three public functions don't depend on each other and keep no
 * picture. Regions count from the top but rows begin at the bottom, so each region is turned over
 * before it is used. OpenCV works directly on the caller's bytes, which must outlive the call.
 */
#include "workstation/reference-video/frame_style.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/base/text.h"

namespace {

constexpr int kTextColour = 0xB4B4B4;  // as the frame around the region

// Copies nothing: what is drawn into the matrix changes the picture.
cv::Mat Wrap(FramePicture picture) {
  return {picture.height, picture.width, CV_8UC3, picture.bytes.data()};
}

// The region among rows that begin at the bottom.
cv::Rect Upended(const FrameRegion& region, const cv::Mat& picture) {
  // In a picture of 120 rows, a region with y 20 and height 40 begins at row 120 - 20 - 40 = 60.
  return {region.x, picture.rows - region.y - region.height, region.width, region.height};
}

// What is to be drawn anew; nothing when the region lies outside.
cv::Mat StyledPart(const FrameRegion& region, cv::Mat picture) {
  if (region.x <= 0 || region.width <= 0 || region.height <= 0) return picture;
  // OpenCV throws for a part that reaches beyond the picture, so the region is cut to it first.
  // One that lies outside leaves an empty matrix.
  return picture(Upended(region, picture) & cv::Rect({0, 0}, picture.size()));
}

cv::Mat EdgesOf(const cv::Mat& picture, int aperture) {
  cv::Mat edges;
  cv::cvtColor(picture, edges, cv::COLOR_BGR2GRAY);
  cv::Canny(edges, edges, 50, 150, aperture);
  return edges;
}

void DrawWideContours(const cv::Mat& edges, int least_width, cv::Mat& picture) {
  const cv::Scalar blue(255, 0, 0);
  std::vector<std::vector<cv::Point>> contours;
  cv::findContours(edges, contours, cv::RETR_LIST, cv::CHAIN_APPROX_SIMPLE);
  for (const auto& contour : contours) {
    // The width is the distance between the outermost points. One of exactly `least_width` isn't
    // drawn.
    const auto [left, right] = std::ranges::minmax(contour, {}, &cv::Point::x);
    if (right.x - left.x > least_width) cv::polylines(picture, contour, true, blue);
  }
}

// "14:03:22:29": the last number counts thirtieths of a second.
std::string ClockText() {
  const auto now = std::chrono::system_clock::now();
  const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
  const auto milliseconds =
      std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count() % 1000;
  std::tm local{};
  localtime_r(&seconds, &local);
  // 999 milliseconds give 29, so the last number stays below 30. It isn't padded, which makes the
  // text ten or eleven characters long.
  return Format("%02d:%02d:%02d:%d", local.tm_hour, local.tm_min, local.tm_sec,
                static_cast<int>(milliseconds * 30 / 1000));
}

}  // namespace

void ApplyDisplayStyle(const FrameStyle& style, const FrameRegion& region, FramePicture picture) {
  // Read once, because the user may change it while this picture is drawn.
  const int32_t display = style.display;
  if (display == FrameStyle::kRaw) return;
  // A picture is done quickly, and the other processors are needed for the markers.
  static const bool stays_on_its_thread = (cv::setNumThreads(1), true);
  if (!stays_on_its_thread) return;
  cv::Mat part = StyledPart(region, Wrap(picture));
  // OpenCV's conversions throw for an empty picture.
  if (part.empty()) return;
  if (display == FrameStyle::kContours) {
    // The result has the size and type that `part` has already, so OpenCV keeps its memory and
    // writes into the picture.
    cv::cvtColor(EdgesOf(part, 3), part, cv::COLOR_GRAY2BGR);
  } else if (display == FrameStyle::kRawAndContours) {
    DrawWideContours(EdgesOf(part, 5), style.minimum_contour_size, part);
  } else if (display == FrameStyle::kThreshold) {
    // Each colour is compared by itself: 155 becomes 0 at a threshold of 155, and 156 stays.
    cv::threshold(part, part, style.threshold, 255, cv::THRESH_TOZERO);
  }
}

void BurnInTime(int32_t time_stamp, double sample_time, FramePicture picture) {
  constexpr int kCharacterWidth = 10, kFromRight = 100, kFromBottom = 20;  // pixels
  if (time_stamp == FrameStyle::kNone || picture.bytes.empty()) return;
  const std::string text =
      time_stamp == FrameStyle::kSystemClock ? ClockText() : Format("%3.2f", sample_time);
  // The canvas begins at the top, with the picture's last row, and goes backwards from there.
  const int row_bytes = 3 * picture.width;
  Vistrel::Bitmap canvas(picture.width, picture.height, -row_bytes, Vistrel::Bitmap::kDepth24,
                         picture.bytes.last(row_bytes).data());
  // Eleven characters need 110 pixels and begin further left than the usual 100, so that the last
  // one isn't cut off.
  const int width = std::max(kFromRight, kCharacterWidth * static_cast<int>(text.size()));
  canvas.PrintLarge(picture.width - width, picture.height - kFromBottom, text.c_str(), kTextColour);
}

void OutlineRegion(const FrameRegion& region, FramePicture picture) {
  // Unlike the display style, this doesn't ask for x above 0.
  if (region.width <= 0 || region.height <= 0) return;
  cv::Mat whole = Wrap(picture);
  cv::rectangle(whole, Upended(region, whole), cv::Scalar::all(kTextColour & 0xFF));
}
