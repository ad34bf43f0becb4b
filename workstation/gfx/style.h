#pragma once

#include <optional>

#include "workstation/base/math3d.h"
#include "workstation/gfx/material.h"

namespace gfx {

class Texture;

// How something is drawn. All is blended by its alpha, in the order of drawing.
struct Style {
  Material material{};
  // This colour everywhere, in place of material and lights.
  std::optional<Colour> flat{};
  // They replace the material's diffuse colour and alpha.
  bool vertex_colours = false;
  // Multiplies colour and alpha.
  const Texture* texture = nullptr;
  // Without it, nothing hides the thing and it hides nothing that is drawn later.
  bool depth = true;
  // Leaves out the back of triangles.
  bool cull = true;
  bool wire = false;
};

// Grey lights from afar. Directions are those in which the light travels, of any length.
struct Lights {
  // Without it, what is lit has its vertex colours, or else its material's diffuse colour.
  bool on = true;
  float key = 0.5f;
  CVector3 key_direction{0, -1, 0};
  float head = 0.7f;
  CVector3 head_direction{0, 0, 1};
  float ambient = 0.2f;
};

// A world matrix that flattens things onto the plane, along the direction towards the light.
CMatrix4 ShadowMatrix(const CPlane& plane, const CVector3& towards_light);

}  // namespace gfx
