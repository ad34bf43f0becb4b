/*
 * Keeps the pointer's last place and where each button went down.
 */
#include "workstation/view3d/selection/mouse_handler.h"

#include <cstdlib>

void CMouseHandler::OnLButtonDown(const SceneWindow&, MouseFlags, QPoint point) {
  left_press_ = current_ = point;
}

void CMouseHandler::OnRButtonDown(const SceneWindow&, MouseFlags, QPoint point) {
  if (active_) right_press_ = current_ = point;
}

void CMouseHandler::OnMouseMove(const SceneWindow&, MouseFlags, QPoint point) { current_ = point; }

bool IsWithinPixels(QPoint a, QPoint b, int pixels) {
  // The limit is included: for 3 pixels, (3, 3) passes and (4, 0) doesn't.
  return std::abs(a.x() - b.x()) <= pixels && std::abs(a.y() - b.y()) <= pixels;
}
