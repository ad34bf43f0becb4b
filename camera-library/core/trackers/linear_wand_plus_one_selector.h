#pragma once

#include "camera-library/core/toolkit/bounded_list.h"
#include "camera-library/core/trackers/marker_selector.h"

namespace Core {

// Finds the straightest line of three among the four fastest markers. The selection is the line's
// left end, its middle marker, its right end, and the fourth marker.
class cLinearWandPlusOneSelector : public cMarkerSelector {
 public:
  void Process(const cTracker2DFrame& frame) override;
  int GetSelectionCount() const override { return selection_.Count(); }
  const cTracker2DMarker* GetSelection(int i) const override;

 private:
  BoundedList<cTracker2DMarker, 4> selection_;
};

}  // namespace Core
