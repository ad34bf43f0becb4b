/*
 * Converts colours between floats and packed bytes, and makes a material from one colour.
 */
#include "workstation/gfx/material.h"

#include <algorithm>
#include <cmath>

namespace gfx {

Colour Unpack(PackedColour colour, float alpha) {
  // Red is lowest: 0x00FF8000 gives red 0, green 128/255, blue 1.
  const auto channel = [colour](int shift) { return ((colour >> shift) & 0xFF) / 255.0f; };
  return {channel(0), channel(8), channel(16), alpha};
}

PackedColour Pack(const Colour& colour) {
  const auto byte = [](float value) {
    // Rounds to the nearest: 0.5 gives 127.5, so 128.
    return static_cast<PackedColour>(std::lround(std::clamp(value, 0.0f, 1.0f) * 255));
  };
  return byte(colour.r) | byte(colour.g) << 8 | byte(colour.b) << 16;
}

Material InitMaterial(const Colour& colour, Glow glow) {
  const float share = ShareOf(glow);
  return {colour, colour, {colour.r * share, colour.g * share, colour.b * share, colour.a * share}};
}

}  // namespace gfx
