#pragma once

#include <array>

class CCameraBase;

// k1 to k3 of the polynomial that takes observed points to ideal ones, in focal lengths from the
// principal point, fitted to where the camera looks: whatever its own coefficients mean.
std::array<double, 3> FitLens(const CCameraBase& camera);
