#pragma once

#include "workstation/base/bounded.h"

// What a camera's blobs must look like to count as markers. One setting for the whole program,
// which the camera settings page changes and the capture asks for with every frame.
struct ObjectFilterSettings {
  using Area = Bounded<1, 2000>;  // pixels

  bool size_filter = false;
  Area minimum_area = 4;
  Area maximum_area = 500;
  bool roundness_filter = false;
  float minimum_roundness = 0.6F;  // 1 for a perfectly round blob

  bool IsOn() const { return size_filter || roundness_filter; }
  bool Accepts(float area, float roundness) const {
    return (!size_filter || (area >= minimum_area && area <= maximum_area)) &&
           (!roundness_filter || roundness >= minimum_roundness);
  }
};

// Any thread may call these.
ObjectFilterSettings GetObjectFilterSettings();
void SetObjectFilterSettings(const ObjectFilterSettings& settings);
