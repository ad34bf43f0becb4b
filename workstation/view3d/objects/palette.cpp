/*
 * Looks a material up by its place in a fixed table and builds it anew for each call.
 */
#include "workstation/view3d/objects/palette.h"

#include <iterator>

gfx::Material GetPaletteMaterial(int entry) {
  struct Entry {
    gfx::Colour colour;
    // An entry that names no glow gets this one.
    gfx::Glow glow = gfx::Glow::kThird;
  };
  // The order of the entries is fixed by the numbers in the header: moving one would change what
  // kGlowingRed, 11, stands for. Both -1 and 29 lie outside the table and give entry 0.
  constexpr gfx::Glow kFull = gfx::Glow::kFull;
  // clang-format off
  static constexpr Entry kEntries[] = {
      {{1, 1, 1, 1}}, {{1, 1, 1, 0.5f}}, {{1, 1, 1, 0.2f}}, {{1, 1, 1, 1}, kFull},
      {{0, 0, 0, 1}},
      {{0.5f, 0.5f, 0.5f, 1}}, {{0.3f, 0.3f, 0.3f, 0.2f}}, {{0.2f, 0.2f, 0.2f, 0.01f}},
      {{0.5f, 0.5f, 0.5f, 1}, kFull},
      {{1, 0, 0, 1}}, {{1, 0, 0, 0.5f}}, {{1, 0, 0, 1}, kFull},
      {{0, 1, 0, 1}}, {{0, 1, 0, 0.3f}}, {{0, 1, 0, 1}, kFull},
      {{0, 0, 1, 1}}, {{0, 0, 1, 0.3f}}, {{0, 0, 1, 1}, kFull},
      {{0, 1, 1, 1}}, {{0, 1, 1, 0.4f}}, {{0, 1, 1, 0.2f}}, {{0, 1, 1, 1}, kFull},
      {{1, 1, 0, 1}}, {{1, 1, 0, 0.3f}}, {{1, 1, 0, 0.1f}}, {{1, 1, 0, 1}, kFull},
      {{1, 0.6f, 0, 1}}, {{1, 0.6f, 0, 0.3f}}, {{1, 0.6f, 0, 1}, kFull}};
  // clang-format on
  const Entry& chosen = kEntries[entry >= 0 && entry < std::ssize(kEntries) ? entry : 0];
  return gfx::InitMaterial(chosen.colour, chosen.glow);
}
