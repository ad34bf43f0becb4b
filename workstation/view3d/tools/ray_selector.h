#pragma once

#include <map>
#include <optional>

#include "workstation/view3d/tools/selector.h"
#include "workstation/view3d/views/view.h"

// A click with Ctrl gives its window a ray, and a right click takes that away. Once two windows
// have one, the first selected bone's joint goes where the rays meet.
class CRaySelector : public C3DSelector {
 public:
  CRaySelector() : C3DSelector(ToolKind::kPlaceByRays) {}

  void OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void OnLButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void OnRButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) override;

  int GetRayCount() const { return static_cast<int>(rays_.size()); }
  std::optional<C3DView::Ray> GetRay(int window) const;
  void ClearRays() { rays_.clear(); }

 private:
  // Nothing unless two of the rays aren't parallel.
  std::optional<CVector3> Triangulate() const;

  std::map<int, C3DView::Ray> rays_;  // by the windows' indices
};
