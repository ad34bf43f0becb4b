#pragma once

#include <cstdint>

namespace gfx {

// Each from 0 to 1.
struct Colour {
  float r = 0;
  float g = 0;
  float b = 0;
  float a = 1;

  bool operator==(const Colour&) const = default;
};

// A colour as project files keep it: 0x00BBGGRR.
using PackedColour = std::uint32_t;

Colour Unpack(PackedColour colour, float alpha = 1);
PackedColour Pack(const Colour& colour);

// A lit vertex gets emissive + ambient x the ambient light + diffuse x what each light brings, at
// most 1. Its alpha is that of diffuse.
struct Material {
  Colour diffuse{1, 1, 1, 1};
  Colour ambient{1, 1, 1, 1};
  Colour emissive{0, 0, 0, 0};

  bool operator==(const Material&) const = default;
};

// How much of its colour a material shows without any light.
enum class Glow { kThird, kFull };
inline float ShareOf(Glow glow) { return glow == Glow::kFull ? 1 : 1.0f / 3; }

Material InitMaterial(const Colour& colour, Glow glow = Glow::kThird);

}  // namespace gfx
