#include "workstation/editing/tracks/track_tool_dialog.h"

#include <QKeyEvent>
#include <algorithm>

#include "workstation/base/timeline_values.h"
#include "workstation/doors/doc.h"
#include "workstation/shell/timeline/time_frame_bar.h"

namespace {

class EscapeSwallower : public QObject {
 public:
  explicit EscapeSwallower(QWidget* window) : QObject(window) { window->installEventFilter(this); }

  bool eventFilter(QObject*, QEvent* event) override {
    return event->type() == QEvent::KeyPress &&
           static_cast<QKeyEvent*>(event)->matches(QKeySequence::Cancel);
  }
};

}  // namespace

void TrackToolDlg::CreateTool() { OpenDialog(&editor_.bar); }

void TrackToolDlg::OnInitDialog() {
  new EscapeSwallower(GetWindow());
  SetToolTips({{kUndoButton, "Undo modifications made in tracks"}});
  FollowTake();
}

void TrackToolDlg::FollowTake() {
  if (!HasWindow()) return;
  timeline_end_ = RangeEnd;
  ReadTake();
  Load();
}

void TrackToolDlg::FollowTimeline() {
  if (!HasWindow() || std::exchange(timeline_end_, RangeEnd.load()) == RangeEnd) return;
  OnTimelineEnd();
  Load();
}

FormRows::Action TrackToolDlg::StoringButton(int id, const QString& text, FormRows::Handler run) {
  return {id, text, [this, run = std::move(run)] {
            Store();
            run();
          }};
}

FormRows::Action TrackToolDlg::UndoButton() { return {kUndoButton, "&Undo", DocUndo}; }

void TrackToolDlg::SetToolTips(std::initializer_list<std::pair<int, const char*>> tips) {
  for (const auto& [id, tip] : tips) {
    if (QWidget* const item = Item(id)) item->setToolTip(tip);
  }
}

void TrackToolDlg::LimitToTimeline(int id, int& frame) {
  frame = std::clamp<int>(frame, 0, RangeEnd);
  SetItemRange(id, 0, RangeEnd);
}
