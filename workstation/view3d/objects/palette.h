#pragma once

#include "workstation/gfx/material.h"

// The scene's 29 materials, by number: white 0 to 3, black 4, greys 5 to 8, red 9 to 11, green 12
// to 14, blue 15 to 17, cyan 18 to 21, yellow 22 to 25, orange 26 to 28. The first of a colour is
// opaque, those in between are translucent, and the last glows fully. White for any other number.
gfx::Material GetPaletteMaterial(int entry);

inline constexpr int kPlainWhite = 0;
inline constexpr int kHalfWhite = 1;
inline constexpr int kGlowingWhite = 3;
inline constexpr int kGlowingRed = 11;
inline constexpr int kGlowingGreen = 14;
inline constexpr int kGlowingBlue = 17;
inline constexpr int kGlowingCyan = 21;
