/*
 * Turns a camera, a frame number and the markers into lines of text. Markers and the ends of floor
 * lines go through one pinhole projection, which divides by the depth, so whatever lies nearer
 * than kNearestDepth is left out or cut off beforehand. Nothing is kept between calls.
 */
#include "tools/simulated-cameras/video_view.h"

#include <algorithm>
#include <cmath>
#include <sstream>

namespace simulated_cameras {
namespace {

constexpr double kNearestDepth = 0.1;  // metres
constexpr double kSmallestDisc = 2;    // pixels; the true ones would hardly be seen
constexpr int kFloor = 3;              // metres from the middle to the edge

double DepthOf(const CameraModel& camera, Vector3 point) {
  return Dot(point - camera.position, camera.forward);
}

// The lens has no distortion.
ImagePoint Project(const CameraModel& camera, Vector3 point) {
  const Vector3 ray = point - camera.position;
  const double depth = Dot(ray, camera.forward);
  return {camera.lens.cx + camera.lens.fx * Dot(ray, camera.right) / depth,
          camera.lens.cy - camera.lens.fy * Dot(ray, camera.up) / depth};
}

void DescribeLine(const CameraModel& camera, Vector3 from, Vector3 to, std::ostream& text) {
  // With the farther end in `from`, only `to` can still need cutting.
  if (DepthOf(camera, from) < DepthOf(camera, to)) std::swap(from, to);
  const double far = DepthOf(camera, from), near = DepthOf(camera, to);
  if (far <= kNearestDepth) return;
  // Cuts the line where its depth is kNearestDepth. Depths of 2.1 and -1.9 give 2.0 / 4.0, so `to`
  // moves to the middle.
  if (near < kNearestDepth) to = from + (far - kNearestDepth) / (far - near) * (to - from);
  const ImagePoint a = Project(camera, from), b = Project(camera, to);
  text << "line " << a.x << ' ' << a.y << ' ' << b.x << ' ' << b.y << '\n';
}

}  // namespace

std::string DescribeVideoView(const CameraModel& camera, std::uint32_t frame,
                              const std::vector<Marker>& markers) {
  const Lens& lens = camera.lens;
  std::ostringstream text;
  text << "frame " << frame << "\nimage " << lens.width << ' ' << lens.height << '\n';
  for (const Marker& marker : markers) {
    const double depth = DepthOf(camera, marker.position);
    if (depth <= kNearestDepth) continue;
    const ImagePoint centre = Project(camera, marker.position);
    // The geometric mean serves both directions: fx 400 and fy 900 count as 600, so 0.01 m at a
    // depth of 3 m makes 2 pixels.
    const double radius = std::sqrt(lens.fx * lens.fy) * marker.radius / depth;
    text << "disc " << centre.x << ' ' << centre.y << ' ' << std::max(radius, kSmallestDisc)
         << '\n';
  }
  for (int i = -kFloor; i <= kFloor; ++i) {
    DescribeLine(camera, {1.0 * i, 0, -kFloor}, {1.0 * i, 0, kFloor}, text);
    DescribeLine(camera, {-kFloor, 0, 1.0 * i}, {kFloor, 0, 1.0 * i}, text);
  }
  return text.str();
}

}  // namespace simulated_cameras
