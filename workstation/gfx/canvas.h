#pragma once

#include <QSize>
#include <memory>
#include <span>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/gfx/mesh.h"
#include "workstation/gfx/picture.h"
#include "workstation/gfx/stamp.h"
#include "workstation/gfx/style.h"

namespace gfx {

class Device;

// One of many copies of a mesh.
struct Instance {
  CVector3 position;
  Colour colour;
  Glow glow = Glow::kThird;
};

// What a window draws on; it has a framebuffer of its own on the device.
//
//   if (!canvas.Begin(widget.size(), widget.devicePixelRatioF(), black, lights)) return false;
//   canvas.SetCamera(view, projection);
//   canvas.Draw(mesh, 0, {.material = red}, world);
//   if (!canvas.End()) return false;
//   ...
//   canvas.GetPicture().Paint(painter);  // in paintEvent
//
// Matrices are those of math3d.h. Every number of pixels means logical ones. One canvas at a time
// is between Begin and End; outside of them drawing does nothing.
class Canvas {
 public:
  Canvas() = default;
  Canvas(const Canvas&) = delete;
  Canvas& operator=(const Canvas&) = delete;

  // False without a usable device, see Device::Restore.
  bool Begin(QSize size, qreal pixel_ratio, const Colour& clear, const Lights& lights);
  // False when the device was lost meanwhile; the picture then stays the one before.
  bool End();
  const Picture& GetPicture() const { return picture_; }
  // Gives up picture and framebuffer until the next Begin.
  void Release();

  // For all that follows; it may change within a picture.
  void SetCamera(const CMatrix4& view, const CMatrix4& projection);

  // The world matrix may be projective, as that of a shadow is.
  void Draw(const Mesh& mesh, int subset, const Style& style, const CMatrix4& world = {});
  // In one call: the subset times `shape`, moved to each position, in the material of each colour.
  void DrawInstances(const Mesh& mesh, int subset, const Style& style, const CMatrix4& shape,
                     std::span<const Instance> instances);
  // Two vertices for each line.
  void DrawLines(std::span<const Vertex> ends, const Style& style, const CMatrix4& world = {},
                 float width = 1);
  void DrawLineStrip(std::span<const Vertex> points, const Style& style, const CMatrix4& world = {},
                     float width = 1);
  // Above all that is drawn in 3D, before or afterwards.
  void Write(Text text);

  QSize GetSize() const { return size_; }
  qreal GetPixelRatio() const { return pixel_ratio_; }

 private:
  Device* device_ = nullptr;  // between Begin and End
  QSize size_;
  qreal pixel_ratio_ = 1;
  CMatrix4 clip_from_world_;
  std::vector<Text> texts_;
  Picture picture_;
  std::unique_ptr<Stamp> target_;  // names the framebuffer
};

}  // namespace gfx
