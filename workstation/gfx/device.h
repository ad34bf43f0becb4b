#pragma once

#include <QImage>
#include <memory>
#include <span>

#include "workstation/gfx/canvas.h"

namespace gfx {

// The one OpenGL 3.3 context of the program, on a surface that is never shown, with its copies of
// meshes and textures and the canvases' framebuffers. It belongs to the user interface's thread.
class Device {
 public:
  // Made on first use; it ends with Qt's application object.
  static Device& Get();
  ~Device();

  // Whether it can draw. A context that is missing or was lost is made anew first; meshes,
  // textures and canvases need nothing done to them.
  bool Restore();
  bool IsLost() const;
  // What a driver's reset does: all on the device is gone, and nothing draws until Restore.
  void ForceLoss();

 private:
  friend class Canvas;
  class Context;

  // One call of drawing: a mesh's subset, or loose vertices.
  struct Call {
    const Style& style;
    CMatrix4 world;
    CMatrix4 clip_from_world;
    const Mesh* mesh = nullptr;
    int subset = 0;
    std::span<const Instance> instances{};
    std::span<const Vertex> line_ends{};
    float line_width = 1;  // the framebuffer's pixels
  };

  Device();

  bool Begin(const Stamp& target, QSize pixels, const Colour& clear, const Lights& lights);
  void Draw(const Call& call);
  // Into the image, whose memory is used again where it fits.
  bool Read(QImage& image);

  std::unique_ptr<Context> context_;  // null when lost
};

}  // namespace gfx
