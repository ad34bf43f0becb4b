#pragma once

#include <array>

#include "camera-library/core/trackers/marker_selector.h"

namespace Core {

// Keeps hold of three moving markers and reports them in a fixed order, or none while one of them
// is missing. A marker that has stood still for long gives way to a moving one.
class cVectorSelector : public cMarkerSelector {
 public:
  enum Arrangement {
    kTopThenLeftToRight = 0,
    kTopToBottom = 1,
    kStraightWand = 2,  // the end nearer to the middle marker, the middle marker, the other end
  };

  void SetMarkerArrangement(int arrangement) override { arrangement_ = arrangement; }
  void Process(const cTracker2DFrame& frame) override;
  int GetSelectionCount() const override { return count_; }
  const cTracker2DMarker* GetSelection(int i) const override;
  float GetAverageMarkerSize() const override { return average_size_; }

 private:
  void Update(cTracker2DMarker& slot, const cTracker2DFrame& frame);
  void MeasureAverageSize();
  void Arrange();
  bool ArrangeStraightWand();

  std::array<cTracker2DMarker, 3> slots_;  // id -1 while empty
  int count_ = 0;
  int arrangement_ = kTopThenLeftToRight;
  float average_size_ = 0;
};

}  // namespace Core
