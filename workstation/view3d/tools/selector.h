#pragma once

#include <memory>

#include "workstation/data/scene/scene_item.h"
#include "workstation/view3d/selection/mouse_handler.h"

class CSelectObject;

// Selects what is clicked, or what lies in a rubber band; with Shift or Ctrl it adds to the
// selection. A press that doesn't make the selection larger begins a rubber band, once the mouse is
// far enough away for that to be no trembling.
class C3DSelector : public CMouseHandler {
 public:
  // Values of the type filter besides 0, which takes everything.
  static constexpr int Only(SceneItemType type) { return static_cast<int>(type); }
  static constexpr int AllBut(SceneItemType type) { return -static_cast<int>(type); }

  explicit C3DSelector(ToolKind kind = ToolKind::kSelect) : CMouseHandler(kind) {}

  void OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void OnLButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void OnMouseMove(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void SetActive(bool on) override;

  // The models of the selected bones are drawn anew.
  void NotifySelectionChanged();
  // One pass of a click or of the rubber band. Returns how many are selected.
  virtual int Select(const SceneWindow& window, MouseFlags flags, QPoint point);
  void SetTypeFilter(int filter) { type_filter_ = filter; }
  int GetTypeFilter() const { return type_filter_; }

 protected:
  int count_at_press_ = 0;

 private:
  void SelectAtPoint(const SceneWindow& window, QPoint point);
  void SelectInRubberBand(const SceneWindow& window);
  // False for null, for what the filter rejects and for what is selected already.
  bool AddIfWanted(std::unique_ptr<CSelectObject> entry) const;
  void EndRubberBand();

  int type_filter_ = 0;
  bool may_drag_ = false;  // the press can still become a rubber band
  bool rubber_band_ = false;
};
