/*
 * Compares the whole text, first with the health monitor's ordinary items, then with its inverse
 * ones; a match with part of an item doesn't count.
 */
#pragma once

#include <string_view>

#include "camera-library/core/frames/frame_camera.h"

// Whether the camera's picture would show this text.
inline bool ShowsText(Vistrel::FrameCamera& camera, std::string_view text) {
  const Vistrel::HealthMonitor& health = camera.Health();
  for (int i = 0; i < health.ItemCount(); ++i) {
    if (health.ItemText(i) == text) return true;
  }
  for (int i = 0; i < health.InverseCount(); ++i) {
    if (health.InverseText(i) == text) return true;
  }
  return false;
}
