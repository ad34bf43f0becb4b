#pragma once

#include <QImage>
#include <QTimer>
#include <QWidget>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "workstation/data/trajectories/graph_lines.h"
#include "workstation/document/tracks/frame_selection.h"
#include "workstation/document/tracks/stroke.h"
#include "workstation/editing/tracks/graph_scale.h"

class CCustomScrollBar;

// The current take's trajectories as curves of x, y and z over the frames, and the place where
// their samples are selected, moved, drawn and deleted. A line is a trajectory's index, the
// unlabelled ones counted behind the others.
class CGraphWnd : public QWidget {
 public:
  // What dragging with the right button does. The middle one always zooms.
  enum class MouseTool { kNone, kZoom, kPan };

  // The sample under the mouse.
  struct Hover {
    int line = 0;
    Axis axis = Axis::kX;
    QPoint position;
    std::string name;  // of the trajectory
    QString text;
  };

  CGraphWnd();

  // Zooming or panning wants these frames; the graph shows them once SetFrameRange says so.
  std::function<void(FrameSpan frames)> frames_wanted;
  // After the left button has left something selected.
  std::function<void()> samples_selected;

  // --- Lines ---

  // Begins anew with so many lines, none of them shown, selected or being edited.
  void ResetGraph(int lines);
  // The first one that is shown fills the graph's height.
  void ShowLine(int line, bool show);
  bool IsLineShown(int line) const;
  // Its trajectory has changed.
  void ReplaceLine(int line);

  // --- What is shown ---

  void SetFrameRange(FrameSpan frames);
  void SetCursorFrame(int frame);
  void SetGraphFlag(Axis axis, bool show);
  bool IsAxisShown(Axis axis) const { return axis_shown_[axis]; }
  std::vector<Axis> GetShownAxes() const;
  static QColor ColourOf(Axis axis);
  const GraphScale& GetScale() const { return scale_; }
  // The frames from one line of the grid to the next in a view of so many.
  static int GridStep(int view_span);

  // --- The mouse ---

  void SetMouseTool(MouseTool tool) { mouse_tool_ = tool; }
  MouseTool GetMouseTool() const { return mouse_tool_; }
  // What a drag of the left button does: it draws while there is an axis for that, or else moves
  // selected samples in move mode, or else selects.
  void SetMoveMode(bool on) { move_mode_ = on; }
  bool IsInMoveMode() const { return move_mode_ && !IsDrawing(); }
  // Where strokes go.
  void SetDrawTrack(int line) { draw_track_ = line; }
  void SetDrawAxis(std::optional<Axis> axis);
  bool IsDrawing() const { return draw_axis_.has_value(); }

  const FrameSelection& GetSelection() const { return selection_; }
  // Which frames an edit of the selected samples is about.
  std::optional<FrameSpan> GetSelectionSpan() const;
  const std::optional<Hover>& GetHover() const { return hover_; }

  QSize sizeHint() const override { return {600, 240}; }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void keyReleaseEvent(QKeyEvent* event) override;

 private:
  // From the press of the left button to its release.
  struct LeftDrag {
    QPoint from;
    QPoint to;
    std::optional<Axis> move_axis = {};  // of the selected sample that it has grabbed
    bool has_moved_samples = false;
    Stroke stroke = {};
  };
  // The same for the right or the middle one.
  struct ViewDrag {
    Qt::MouseButton button;
    QPoint from;
    GraphScale scale;  // at the press
  };
  // Pixels.
  struct DataExtent {
    double top;
    double bottom;
  };

  // In the order in which they were shown.
  std::vector<int> GetShownLines() const;
  const GraphLine& GetLine(Axis axis, int line) const { return *lines_[axis].GetLine(line); }
  void LoadLine(int line);
  DataExtent GetDataExtent() const;
  void UpdateScrollBar();
  void ScrollValues(double position);
  // The first for what lies over the curves, the second for those too.
  void Redraw();
  void RedrawCurves();

  // graph_painting.cpp
  void PaintCurves();
  const char* TellWhatToDo() const;  // while no line is shown
  void PaintGrid(QPainter& painter) const;
  void PaintLine(QPainter& painter, Axis axis, int line) const;
  void PaintPointMarks(QPainter& painter, Axis axis, int line) const;
  void PaintHover(QPainter& painter) const;
  void PaintStroke(QPainter& painter) const;
  void PaintRubberBand(QPainter& painter) const;

  // graph_mouse.cpp
  std::optional<Hover> FindHover(QPoint point) const;
  void SetHover(std::optional<Hover> hover);
  std::optional<Axis> PickSelectedPoint(QPoint point) const;
  void DragLeftButton(QPoint point);
  void ReleaseLeftButton(QPoint point, bool keeps_selection);
  void SelectInRect(QRectF band);
  void ZoomOrPan(QPoint point);

  // Only a line that is shown has its points, so a long take costs nothing until it is looked at.
  PerAxis<CV2LineArray> lines_{
      {CV2LineArray(Axis::kX), CV2LineArray(Axis::kY), CV2LineArray(Axis::kZ)}};
  PerAxis<bool> axis_shown_{{true, true, true}};
  GraphScale scale_;
  int cursor_frame_ = 0;
  CCustomScrollBar* const value_bar_;

  MouseTool mouse_tool_ = MouseTool::kPan;
  bool move_mode_ = false;
  int draw_track_ = -1;
  std::optional<Axis> draw_axis_;
  FrameSelection selection_;
  std::optional<Hover> hover_;
  std::optional<LeftDrag> left_drag_;
  std::optional<ViewDrag> view_drag_;
  bool is_moving_samples_ = false;

  QImage curves_;  // with the grid, so that playback paints the cursor alone
  bool are_curves_stale_ = true;
  bool wants_redraw_ = false;
  QTimer pace_;  // runs for a while after each redraw
};
