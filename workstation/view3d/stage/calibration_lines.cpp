/*
 * Stores and draws the lines that show the fit of a calibration. Create makes the room and has to
 * come first, as the setters refuse an index without a set. One LineSet serves two purposes: its
 * index is a set number for the 3D line and a camera's place for the seen path and the grid. The
 * setters convert image points to overlay space at once, so drawing only joins points and picks
 * the camera.
 */
#include "workstation/view3d/stage/calibration_lines.h"

#include <algorithm>
#include <cmath>

#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/views/camera_view.h"

namespace {

using CameraImage = CROCalibLines::CameraImage;

// The centre and focal lengths come from the first two rows of the matrix, without their signs,
// and the radial coefficients from the fourth.
RadialLens RadialLensOf(const CameraImage& image) {
  const auto& m = image.lens.m;
  return {{std::abs(m[0][2]), std::abs(m[1][2])},
          {std::abs(m[0][0]), std::abs(m[1][1])},
          m[3][0],
          m[3][1],
          m[3][2]};
}

// Scales the offset from the centre by 1 + k1 r2 + k2 r2^2 + k3 r2^3, with r2 measured in focal
// lengths. For k1 = 0.5 at 0.4 focal lengths, r2 is 0.16 and the factor 1.08. Without a focal
// length the point stays where it is.
ImagePoint ThroughPolynomial(const ImagePoint& point, const RadialLens& lens) {
  if (lens.focal_length.x == 0 || lens.focal_length.y == 0) return point;
  const float dx = point.x - lens.centre.x, dy = point.y - lens.centre.y;
  const float u = dx / lens.focal_length.x, v = dy / lens.focal_length.y;
  const float r2 = u * u + v * v;
  const float factor = 1 + r2 * (lens.k1 + r2 * (lens.k2 + r2 * lens.k3));
  return {lens.centre.x + dx * factor, lens.centre.y + dy * factor};
}

// Where the camera's view shows what the camera has seen at this point.
CVector3 IdealInOverlay(const ImagePoint& observed, const CameraImage& image, bool forward_lens) {
  const RadialLens lens = RadialLensOf(image);
  const ImagePoint ideal = forward_lens
                               ? ThroughPolynomial(observed, lens)
                               : UndistortPoint(observed, lens, image.use_k2, image.use_k3);
  // Half the image's height is one unit, and y turns to point up. In a 640 x 480 image, pixel
  // (320, 240) becomes (0, 0) and pixel (640, 0) becomes (1.333, 1). The height must not be 0,
  // which both callers check.
  return {(2 * ideal.x - image.width) / image.height, 1 - 2 * ideal.y / image.height, 0};
}

// 0 when it isn't active.
int PlaceOfCamera(int32_t id) {
  for (int i = 0; const std::shared_ptr<CCameraBase> camera = DocGetCamera(i); ++i) {
    if (camera->GetId() == id) return i;
  }
  return 0;
}

}  // namespace

// Negative numbers count as 0. The scale goes back to 1 too, so it has to be set after this call.
void CROCalibLines::Create(int sets, int points) {
  sets_ = std::vector<LineSet>(std::max(sets, 0));
  most_points_ = std::max(points, 0);
  scale = 1;
}

CROCalibLines::LineSet* CROCalibLines::FindSet(int index) {
  return index >= 0 && index < std::ssize(sets_) ? &sets_[index] : nullptr;
}

bool CROCalibLines::Set3DLine(int set, std::span<const CVector3> points) {
  LineSet* const found = FindSet(set);
  if (found == nullptr) return false;
  const auto kept = points.first(std::min(points.size(), most_points_));
  found->line = std::make_unique<C3DLine>(set, std::vector(kept.begin(), kept.end()));
  // The points stay as given and the scale goes into the pose, so a later change of `scale`
  // doesn't touch this line.
  found->line->pose = CMatrix4::Scaling({scale, scale, scale});
  return true;
}

bool CROCalibLines::Transform3DLine(const CMatrix4& transform) {
  if (sets_.empty()) return false;
  // The new transform acts after what the pose already holds, so repeated calls add up. A first
  // set without a line still gives true.
  if (C3DLine* const line = sets_.front().line.get()) line->pose = line->pose * transform;
  return true;
}

bool CROCalibLines::Set2DLine(int camera, std::span<const ImagePoint> points,
                              const CameraImage& image, bool forward_lens) {
  LineSet* const found = FindSet(camera);
  if (found == nullptr || image.height < 1) return false;
  std::vector<CVector3>& seen = found->seen;
  seen.clear();
  for (const ImagePoint& point : points.first(std::min(points.size(), most_points_))) {
    // After the first point, a gap repeats the last position. That keeps the count of points, on
    // which the groups of three depend, and adds a stroke of no length.
    const bool is_gap = !seen.empty() && (point.x < 0 || point.y < 0);
    seen.push_back(is_gap ? seen.back() : IdealInOverlay(point, image, forward_lens));
  }
  return true;
}

bool CROCalibLines::SetDistortionGrid(int camera, const CameraImage& image) {
  constexpr int kSquares = 10;  // each way
  LineSet* const found = FindSet(camera);
  if (found == nullptr || image.height < 1) return false;
  const auto crossing = [&image](float column, float row) {
    const ImagePoint point{column * image.width / kSquares, row * image.height / kSquares};
    return gfx::Vertex{IdealInOverlay(point, image, false)};
  };
  found->grid.clear();
  // Eleven lines each way are cut into ten pieces, so that they can follow the bend: 440 vertices
  // in all. The first pair belongs to a vertical line, the second to a horizontal one.
  for (int line = 0; line <= kSquares; ++line) {
    for (int step = 0; step < kSquares; ++step) {
      found->grid.insert(found->grid.end(), {crossing(line, step), crossing(line, step + 1),
                                             crossing(step, line), crossing(step + 1, line)});
    }
  }
  return true;
}

std::vector<gfx::Vertex> CROCalibLines::Join(std::span<const CVector3> points) const {
  const bool in_threes = wand_mode == kThreeMarkerWand;
  // Drops an unfinished sample at the end. Of 7 points 6 remain, joined as 0-1, 1-2, 3-4 and 4-5;
  // the step from 2 to 3 is left out because 3 begins a new sample.
  const size_t count = in_threes ? points.size() / 3 * 3 : points.size();
  std::vector<gfx::Vertex> ends;
  for (size_t i = 1; i < count; ++i) {
    if (!in_threes || i % 3 != 0) ends.insert(ends.end(), {{points[i - 1]}, {points[i]}});
  }
  return ends;
}

void CROCalibLines::Draw(gfx::Canvas& canvas, const C3DView& view) {
  // Room for fewer than two points per set hides everything here, the grid included.
  if (most_points_ <= 1) return;
  constexpr size_t kMaskBits = 64;
  // The mask has 64 bits, and shifting by 64 or more is undefined, so later sets are not drawn in
  // 3D.
  for (size_t i = 0; i < std::min(sets_.size(), kMaskBits); ++i) {
    const C3DLine* const line = sets_[i].line.get();
    if (line == nullptr || (line_3d_mask >> i & 1) == 0) continue;
    canvas.DrawLines(Join(line->points), {.material = GetPaletteMaterial(kGlowingGreen)},
                     line->pose);
  }
  if (view.GetTypeCode() == SceneItemType::kCameraView) DrawInCameraView(canvas, view);
}

// The cast relies on Draw having checked the type code.
void CROCalibLines::DrawInCameraView(gfx::Canvas& canvas, const C3DView& view) {
  const LineSet* const set =
      FindSet(PlaceOfCamera(static_cast<const CCameraView&>(view).GetCameraId()));
  if (set == nullptr) return;
  canvas.SetCamera(view.GetOverlayView(), view.GetOverlayProjection());
  if (show_2d_line) {
    canvas.DrawLines(Join(set->seen), {.material = GetPaletteMaterial(kGlowingRed)});
  }
  if (show_distortion) canvas.DrawLines(set->grid, {.material = GetPaletteMaterial(kGlowingBlue)});
  // Puts the scene's matrices back, so that what is drawn next doesn't land in overlay space.
  canvas.SetCamera(view.GetViewMatrix(), view.GetProjection());
}
