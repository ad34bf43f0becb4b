/*
 * Turns mouse and key events into changes of the selection, the samples and the view. A press only
 * records a LeftDrag or a ViewDrag, a move works on whichever is there, the view first, and the
 * release of its button ends it. A left drag may collect a stroke that is written at the release,
 * shift the selected samples step by step, or span the band for SelectInRect. Zooming and panning
 * set the value ranges at once but only ask for frames, through frames_wanted.
 */
#include <QKeyEvent>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <algorithm>
#include <cmath>

#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"

namespace {

bool HasPointAt(const GraphLine& line, int frame) {
  return frame >= 0 && frame < std::ssize(line.points) && !IsInRuns(line.gaps, frame);
}

}  // namespace

void CGraphWnd::mousePressEvent(QMouseEvent* event) {
  const QPoint point = event->position().toPoint();
  const Qt::MouseButton button = event->button();
  SetHover({});
  if (button == Qt::LeftButton) {
    left_drag_ = LeftDrag{point, point, IsInMoveMode() ? PickSelectedPoint(point) : std::nullopt};
  } else if (button == Qt::MiddleButton ||
             (button == Qt::RightButton && mouse_tool_ != MouseTool::kNone)) {
    view_drag_ = ViewDrag{button, point, scale_};
  }
}

void CGraphWnd::mouseMoveEvent(QMouseEvent* event) {
  if (Timeline::Get().IsPlaying()) return;
  // A dialog that came up meanwhile may have got the release.
  if (!(event->buttons() & Qt::LeftButton)) left_drag_.reset();
  if (view_drag_ && !(event->buttons() & view_drag_->button)) view_drag_.reset();

  const QPoint point = event->position().toPoint();
  if (view_drag_) {
    ZoomOrPan(point);
  } else if (left_drag_) {
    RunGuarded([&] { DragLeftButton(point); });
  } else {
    SetHover(FindHover(point));
  }
}

void CGraphWnd::mouseReleaseEvent(QMouseEvent* event) {
  if (view_drag_ && view_drag_->button == event->button()) view_drag_.reset();
  if (!left_drag_ || event->button() != Qt::LeftButton) return;
  const bool keeps_selection = event->modifiers() & (Qt::ShiftModifier | Qt::ControlModifier);
  RunGuarded([&] { ReleaseLeftButton(event->position().toPoint(), keeps_selection); });
}

void CGraphWnd::leaveEvent(QEvent*) { SetHover({}); }

void CGraphWnd::keyPressEvent(QKeyEvent* event) {
  // Delete is taken here although keyReleaseEvent does the deleting; an ignored press would go on
  // to the parent widget.
  event->setAccepted(SteerTimeline(*event) || event->key() == Qt::Key_Delete);
}

void CGraphWnd::keyReleaseEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Delete) return event->setAccepted(SteerTimeline(*event));
  // A key held down sends releases too while it repeats; only the real one may ask.
  if (event->isAutoRepeat() || selection_.IsEmpty()) return;
  if (!GetPrompt().Confirm("Delete currently selected points from the 3D tracks?")) return;
  RunGuarded([this] { DeleteSelection(selection_); });
}

// --- Hovering ---

std::optional<CGraphWnd::Hover> CGraphWnd::FindHover(QPoint point) const {
  const int frame = scale_.FrameAtX(point.x());
  if (frame < scale_.frames.first || frame > scale_.frames.last) return {};
  for (const Axis axis : GetShownAxes()) {
    const double value = scale_.ValueAtY(axis, point.y());
    // About two pixels, as a difference of values: at a height of 240 and a span of 2 m it is 2 /
    // 120, or 0.017 m.
    const double tolerance = scale_.values[axis].Span() / std::max(height() / 2, 1);
    for (const int line : GetShownLines()) {
      const GraphLine& curve = GetLine(axis, line);
      if (!HasPointAt(curve, frame)) continue;
      // Negated so that a NaN sample counts as a miss. The first curve near enough wins, by axis
      // and then by line, not the nearest.
      if (!(std::abs(value - curve.points[frame].value) < tolerance)) continue;
      std::optional<Hover> hover;
      LookAtTrack(line, [&](const C3DTrackStream& track) {
        const C3DTrack* const sample = track.GetTrack(frame);
        if (sample == nullptr) return;
        const std::string& name = track.GetMarkerName();
        const auto [x, y, z] = sample->position;
        hover = Hover{
            line, axis, point, name,
            ToQt(Format("%s\nFrame=%d\nx=%0.3fm y=%0.3fm z=%0.3fm", name.c_str(), frame, x, y, z))};
      });
      return hover;
    }
  }
  return {};
}

void CGraphWnd::SetHover(std::optional<Hover> hover) {
  if (hover || hover_) Redraw();
  hover_ = std::move(hover);
}

// --- The left button ---

std::optional<Axis> CGraphWnd::PickSelectedPoint(QPoint point) const {
  double least_distance = 5;  // pixels
  std::optional<Axis> picked;
  const int before = scale_.FrameAtX(point.x());
  for (const Axis axis : GetShownAxes()) {
    for (const int line : GetShownLines()) {
      const GraphLine& curve = GetLine(axis, line);
      // The mouse stands between these two frames, so only they are tried; the nearest selected
      // sample less than 5 pixels away gives the axis.
      for (const int frame : {before, before + 1}) {
        if (!selection_.IsFrameSelected(line, frame) || !HasPointAt(curve, frame)) continue;
        const double distance =
            std::hypot(scale_.XOfFrame(frame) - point.x(),
                       scale_.YOfValue(axis, curve.points[frame].value) - point.y());
        if (!(distance < least_distance)) continue;
        least_distance = distance;
        picked = axis;
      }
    }
  }
  return picked;
}

void CGraphWnd::DragLeftButton(QPoint point) {
  LeftDrag& drag = *left_drag_;
  // The way since the last move, not since the press, and positive upwards: from y = 100 to y = 97
  // it is 3.
  const int rise = std::exchange(drag.to, point).y() - point.y();
  if (drag.move_axis) {
    // While this is set, ReplaceLine does not take a reload for an Undo and leaves
    // has_moved_samples as it is.
    const QScopedValueRollback moving(is_moving_samples_, true);
    const double distance = rise * scale_.values[*drag.move_axis].Span() / std::max(height(), 1);
    if (MoveSelection(*drag.move_axis, static_cast<float>(distance), selection_,
                      !drag.has_moved_samples)) {
      drag.has_moved_samples = true;
    }
  } else if (draw_axis_) {
    const int frame = scale_.FrameAtX(point.x());
    if (frame < scale_.frames.first || frame > scale_.frames.last) return;
    drag.stroke.ExtendTo(frame, static_cast<float>(scale_.ValueAtY(*draw_axis_, point.y())));
  }
  Redraw();
}

void CGraphWnd::ReleaseLeftButton(QPoint point, bool keeps_selection) {
  // Taken out of the member first, so the drag is over even if a later step throws.
  const LeftDrag drag = *std::exchange(left_drag_, std::nullopt);
  if (draw_axis_) DrawLine(draw_track_, *draw_axis_, drag.stroke);
  if (!drag.move_axis) {
    if (!keeps_selection) selection_.ClearSelection();
    SelectInRect(QRectF(QPointF(drag.from), QPointF(point)).normalized());
  }
  RedrawCurves();
  if (!drag.move_axis && !selection_.IsEmpty() && samples_selected) samples_selected();
}

// A click selects one frame only.
void CGraphWnd::SelectInRect(QRectF band) {
  constexpr double kReach = 4;  // of a band without width or height, pixels
  // Asked before the widening: a click becomes a band of 8 by 8 pixels and would no longer look
  // like one.
  const bool is_click = band.width() <= 1 && band.height() <= 1;
  if (band.width() <= 1) band.adjust(-kReach, 0, kReach, 0);
  if (band.height() <= 1) band.adjust(0, -kReach, 0, kReach);
  // The left edge is excluded and the right one included: a band from 10.3 to 14.7 selects 11 to
  // 14, and one from exactly 10 also begins with 11.
  const int first = static_cast<int>(std::floor(scale_.ExactFrameAtX(band.left()))) + 1;
  const int last = static_cast<int>(std::floor(scale_.ExactFrameAtX(band.right())));
  for (const Axis axis : GetShownAxes()) {
    const double least = scale_.ValueAtY(axis, band.bottom());
    const double greatest = scale_.ValueAtY(axis, band.top());
    for (const int line : GetShownLines()) {
      const GraphLine& curve = GetLine(axis, line);
      for (int frame = std::max(first, 0); frame <= last && frame < std::ssize(curve.points);
           ++frame) {
        const float value = curve.points[frame].value;
        if (!(value >= least && value <= greatest) || !HasPointAt(curve, frame)) continue;
        // The selection knows lines and frames but no axis, so a sample caught on its x curve is
        // selected in y and z as well.
        if (selection_.AddFrameToSelection(line, frame) && is_click) return;
      }
    }
  }
}

// --- The right and the middle button ---

void CGraphWnd::ZoomOrPan(QPoint point) {
  constexpr double kSharePerPixel = 0.002;  // of what was shown at the press
  constexpr int kTooFewFrames = 20;
  constexpr double kNarrowestValues = 0.01;  // metres
  if (GetShownAxes().empty() || point == view_drag_->from) return;
  const bool zooms = view_drag_->button == Qt::MiddleButton || mouse_tool_ == MouseTool::kZoom;
  // Each move is reckoned from the scale at the press, so rounding to whole frames does not add
  // up.
  const GraphScale& before = view_drag_->scale;
  const double leftward = (view_drag_->from.x() - point.x()) * kSharePerPixel;
  const double downward = (point.y() - view_drag_->from.y()) * kSharePerPixel;

  const auto [first, last] = before.frames;
  const int count = before.FrameCount();
  FrameSpan frames;
  if (zooms) {
    // The frame under the press stays in place: with 0 to 100 in view, a press at 50 and 100
    // pixels to the left, leftward is 0.2 and the view becomes -10 to 110.
    const int centre = before.FrameAtX(view_drag_->from.x());
    frames = {static_cast<int>(first + (first - centre) * leftward),
              static_cast<int>(last + (last - centre) * leftward)};
  } else {
    // At an end of the timeline the view stops, and keeps its width.
    const int wanted = static_cast<int>(first + count * leftward);
    // The start is bounded last, so a view longer than the timeline begins at RangeStart.
    frames.first = std::max<int>(std::min(wanted, RangeEnd - count), RangeStart);
    frames.last = frames.first + count;
  }
  if (frames.last - frames.first <= kTooFewFrames) return;

  for (const Axis axis : kGraphAxes) {
    const GraphScale::Values& old = before.values[axis];
    const double shift = old.Span() * downward;
    // Dragging down by 50 pixels makes downward 0.1: -1 to 1 zooms to -1.2 to 1.2, or pans to -0.8
    // to 1.2, which moves the curves down with the mouse.
    const GraphScale::Values values{old.least + (zooms ? -shift : shift), old.greatest + shift};
    // Zooming up by 250 pixels or more would bring the span to zero or below; the last accepted
    // values stay instead.
    if (!zooms || values.Span() >= kNarrowestValues) scale_.values[axis] = values;
  }
  if (frames_wanted) frames_wanted(frames);
  UpdateScrollBar();
  RedrawCurves();
}
