#pragma once

#include "camera-library/core/toolkit/bounded_list.h"
#include "camera-library/core/trackers/marker_selector.h"

namespace Core {

// Finds a straight wand of three markers in frames that hold nothing else. The selection is the end
// farther from the middle marker, the middle marker, and the end nearer to it.
class cLinearWandSelector : public cMarkerSelector {
 public:
  // The distance between the ends, and that of the middle marker from the nearer end; any unit.
  void SetWandLength(float length) { wand_length_ = length; }
  void SetWandCenterOffset(float offset) { wand_center_offset_ = offset; }
  // The least length of the wand in the image, in pixels.
  void SetMinimumFeatureSize(float size) { minimum_feature_size_ = size; }

  void Process(const cTracker2DFrame& frame) override;
  int GetSelectionCount() const override { return selection_.Count(); }
  const cTracker2DMarker* GetSelection(int i) const override;

 private:
  bool IsWand(const cTracker2DMarker& far_end, const cTracker2DMarker& middle,
              const cTracker2DMarker& near_end) const;

  float wand_length_ = 1;
  float wand_center_offset_ = 0.5f;
  float minimum_feature_size_ = 100;
  BoundedList<cTracker2DMarker, 3> selection_;
};

}  // namespace Core
