#pragma once

#include <QPoint>

class SceneWindow;

enum class ToolKind : int {
  kNavigation = 0,
  kSelect = 1,  // the target tool too
  kMove = 3,
  kRotate = 4,
  kScale = 5,
  kAssign = 6,
  kMeasure = 7,
  kPlaceByRays = 9,
};

// The buttons and keys that are held during an event of the mouse.
struct MouseFlags {
  bool left = false;
  bool right = false;
  bool middle = false;
  bool shift = false;
  bool control = false;
};

// What the left button does in a 3D window. This base does nothing but note where things happen, in
// logical pixels of the window that tells it. For the user interface's thread.
class CMouseHandler {
 public:
  explicit CMouseHandler(ToolKind kind = ToolKind::kNavigation) : kind_(kind) {}
  CMouseHandler(const CMouseHandler&) = delete;
  CMouseHandler& operator=(const CMouseHandler&) = delete;
  virtual ~CMouseHandler() = default;

  virtual void OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point);
  virtual void OnLButtonUp(const SceneWindow&, MouseFlags, QPoint) {}
  // The right button is the view's; its points are noted only while the tool is active.
  virtual void OnRButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point);
  virtual void OnRButtonUp(const SceneWindow&, MouseFlags, QPoint) {}
  virtual void OnMouseMove(const SceneWindow& window, MouseFlags flags, QPoint point);
  virtual bool IsActive() const { return active_; }
  virtual void SetActive(bool on) { active_ = on; }

  ToolKind GetKind() const { return kind_; }
  QPoint GetLeftPressPoint() const { return left_press_; }
  QPoint GetRightPressPoint() const { return right_press_; }
  QPoint GetCurrentPoint() const { return current_; }

 protected:
  QPoint left_press_;
  QPoint right_press_;
  QPoint current_;
  bool active_ = false;

 private:
  const ToolKind kind_;
};

inline CMouseHandler NavigationTool;
// Never null; see ChooseMouseTool.
inline CMouseHandler* ActiveMouseTool = &NavigationTool;

// Whether they are no farther apart than so many pixels, along either axis.
bool IsWithinPixels(QPoint a, QPoint b, int pixels);
