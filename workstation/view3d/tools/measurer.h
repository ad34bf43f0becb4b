#pragma once

#include "workstation/view3d/tools/selector.h"

// Tells in the status strip how far the first two selected markers are apart, and the angle at the
// first when there is a third. Bone markers count as well.
class CDistMeasurer : public C3DSelector {
 public:
  CDistMeasurer() : C3DSelector(ToolKind::kMeasure) {}

  int Select(const SceneWindow& window, MouseFlags flags, QPoint point) override;
};
