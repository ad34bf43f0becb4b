/*
 * Gives the tool windows of the track editor their common behaviour: window flags, keys, the undo
 * button, loading and a first position. OnInitDialog connects the undo button, then has the
 * derived class read the take and loads the fields, and places the window last. FollowTake repeats
 * the reading and loading whenever the trajectories are replaced.
 */
#include "workstation/editing/tracks/track_tool_dialog.h"

#include <QAction>
#include <QDialog>
#include <QKeyEvent>
#include <QScreen>
#include <QSpinBox>
#include <algorithm>

#include "workstation/base/timeline_values.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/tracks/free_place.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/main_window.h"

namespace {

// Stops Escape at the window before QDialog would close on it. The window is its parent and
// deletes it.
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
  // Only in front of tools do the main window's keys go on working, such as Undo.
  GetWindow()->setWindowFlags(Qt::Tool | Qt::WindowTitleHint | Qt::WindowCloseButtonHint);
  new EscapeSwallower(GetWindow());
  SetToolTips({{kUndoButton, "Undo modifications made in tracks"}});
  // With the window as context, Qt drops the connection when the window is destroyed.
  QObject::connect(GetMainCommands()->GetAction(Command::kUndo), &QAction::enabledChanged,
                   GetWindow(), [this] { EnableUndo(); });
  EnableUndo();
  FollowTake();
  MoveOffTheGraph();
}

void TrackToolDlg::MoveOffTheGraph() {
  constexpr int kTitleBar = 32;  // the least that a window manager adds; pixels
  QWidget& window = *GetWindow();
  std::vector<QRect> others;
  for (const QDialog* const dialog : editor_.bar.findChildren<QDialog*>()) {
    if (dialog != &window && dialog->isVisible()) others.push_back(dialog->frameGeometry());
  }
  // Climbs from the bar to the outermost window, whose visible part on the screen bounds the
  // search for a place.
  const QWidget* frame = editor_.bar.window();  // the bar's own while it floats
  while (frame->parentWidget() != nullptr) frame = frame->parentWidget()->window();
  window.adjustSize();
  // The size leaves out the title bar, so a window of 300 x 200 looks for a place of 300 x 232.
  window.move(FindFreePlace(window.size() + QSize(0, kTitleBar),
                            frame->screen()->availableGeometry() & frame->frameGeometry(),
                            QRect(editor_.bar.mapToGlobal(QPoint()), editor_.bar.size()), others));
}

void TrackToolDlg::FollowTake() {
  ReadTake();
  Load();
}

FormRows::Action TrackToolDlg::StoringButton(int id, const QString& text, FormRows::Handler run) {
  // Store comes first, so that the handler works with the values now in the fields.
  return {id, text, [this, run = std::move(run)] {
            Store();
            run();
          }};
}

void TrackToolDlg::EnableUndo() { EnableItem(kUndoButton, DocGetUndoCount(UndoType::kAny) > 0); }

FormRows::Action TrackToolDlg::UndoButton() { return {kUndoButton, "&Undo", DocUndo}; }

void TrackToolDlg::ApplyWhileTyping(QSpinBox* field) { field->setKeyboardTracking(true); }

void TrackToolDlg::SetToolTips(std::initializer_list<std::pair<int, const char*>> tips) {
  for (const auto& [id, tip] : tips) {
    // Ids without a widget are passed over, so OnInitDialog can name the undo button for every
    // window.
    if (QWidget* const item = Item(id)) item->setToolTip(tip);
  }
}

void TrackToolDlg::LimitToTimeline(int id, int& frame) {
  // Changes the caller's variable too: with RangeEnd at 500, 620 becomes 500 and -3 becomes 0.
  frame = std::clamp<int>(frame, 0, RangeEnd);
  SetItemRange(id, 0, RangeEnd);
}
