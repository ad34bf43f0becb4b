#pragma once

#include "workstation/view3d/tools/selector.h"

// With a bone selected first, whatever is added to the selection is given to that bone: a marker
// becomes one of its bone markers, a custom view rides on it, and a bone of another model repeats
// its motion.
class CMarkerAssigner : public C3DSelector {
 public:
  CMarkerAssigner() : C3DSelector(ToolKind::kAssign) {}

  void OnLButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) override;
};
