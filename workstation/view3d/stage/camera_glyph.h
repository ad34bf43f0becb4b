#pragma once

#include <optional>

#include "workstation/gfx/canvas.h"

// What stands for a camera in the scene: a small wire pyramid with its apex at the camera, whose
// base carries a number in seven-segment digits. `pose` leads from the camera to the world.
class CameraGlyph {
 public:
  CameraGlyph();

  void DrawPyramid(gfx::Canvas& canvas, const gfx::Material& material, const CMatrix4& pose) const;
  // In red, and readable from both sides. Of 100 and more it shows only the units.
  void DrawCameraNumber(gfx::Canvas& canvas, int number, const CMatrix4& pose) const;
  // Where the ray first meets a side of the pyramid, in lengths of the direction.
  std::optional<float> Hit(const CVector3& origin, const CVector3& direction,
                           const CMatrix4& pose) const;

 private:
  gfx::Mesh pyramid_;
  gfx::Mesh digits_;  // subsets 0 to 9 are the units, 10 to 19 the tens
};
