#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "workstation/data/scene/line_3d.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/view3d/objects/render_object.h"

// Shows how well a fresh calibration fits: the wand's path through the room and, in each camera's
// own view, the path as that camera saw it and a grid that its lens bends. The calibration wizard
// fills it and shows it:
//
//   lines->Create(camera_count, 1030);
//   lines->Set3DLine(0, path);
//   lines->Set2DLine(camera, seen, {camera.image_width, camera.image_height, camera.lens}, false);
//   lines->line_3d_mask = 1;
//   ShowRenderObjectType(CROCalibLines::kType, true);
//
// Cameras are counted by their places in the document's active list.
class CROCalibLines : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kCalibrationLines;
  static constexpr int kThreeMarkerWand = 3;

  struct CameraImage {
    int width = 0;  // pixels
    int height = 0;
    CMatrix4 lens;  // see CCameraBase
    // Whether the second and third radial coefficients count when distortion is taken out.
    bool use_k2 = true;
    bool use_k3 = true;
  };

  CROCalibLines() : CRenderObject(kType, "Calib Lines") {}

  using CRenderObject::Create;
  // Drops all lines, and makes room for so many sets and cameras with so many points each.
  void Create(int sets, int points);
  void Clear() { Create(0, 0); }

  // These are false, and change nothing, for a set or camera that has no room. Points that have
  // none are left out.
  bool Set3DLine(int set, std::span<const CVector3> points);
  // A point with a negative coordinate is a frame in which the camera saw nothing. With
  // `forward_lens` the lens's polynomial takes observed to ideal points, else the other way round.
  bool Set2DLine(int camera, std::span<const ImagePoint> points, const CameraImage& image,
                 bool forward_lens);
  bool SetDistortionGrid(int camera, const CameraImage& image);
  // Moves the line of the first set.
  bool Transform3DLine(const CMatrix4& transform);

  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  TreeItems AddTreeItems(int) const override { return {}; }

  uint64_t line_3d_mask = 0;  // bit i shows the line of set i
  bool show_2d_line = false;
  bool show_distortion = false;
  // With kThreeMarkerWand every three points are one sample of the wand, else all are one path.
  int wand_mode = kThreeMarkerWand;
  // For the points of the 3D lines that are set from now on.
  float scale = 1;

 private:
  struct LineSet {
    std::unique_ptr<C3DLine> line;
    // In the overlay space of the camera's view.
    std::vector<CVector3> seen;
    std::vector<gfx::Vertex> grid;  // two for each line
  };

  LineSet* FindSet(int index);
  // Two vertices for each line, as the wand mode joins the points.
  std::vector<gfx::Vertex> Join(std::span<const CVector3> points) const;
  void DrawInCameraView(gfx::Canvas& canvas, const C3DView& view);

  std::vector<LineSet> sets_;
  size_t most_points_ = 0;
};
