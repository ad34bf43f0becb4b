/*
 * Connects the timeline with the controls that show and change it: a slider, fields, buttons and,
 * once SetEditor() was called, an editor. What the user enters goes to timeline_, and its signals
 * bring the result back to the controls. A change started here carries `this` along, so that the
 * control it came from isn't set again. For playback the timeline gets a function that moves the
 * slider by one step at a time.
 */
#include "workstation/shell/timeline/time_frame_bar.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QSpinBox>
#include <algorithm>

#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/controls/custom_slider.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kWidestEditorView = 500;  // frames, when the editor opens

}  // namespace

std::string FormatTimelineTime(int frame, int frames_per_second) {
  // The rate must not be 0. At 120 frames per second, frame 250 is 2 seconds and 10 frames, and 10
  // * 100 / 120 gives 8 hundredths: "00:00:02:08".
  const int seconds = frame / frames_per_second;
  const auto hundredths = int64_t{frame % frames_per_second} * 100 / frames_per_second;
  return Format("%02d:%02d:%02d:%02d", 0, seconds / 60, seconds % 60, static_cast<int>(hundredths));
}

CTimeFrameBar::CTimeFrameBar(QWidget* parent)
    : QWidget(parent), grid_(new QGridLayout(this)), slider_(new CCustomSliderCtrl) {
  LayOutControls();
  // The controls get their first values before ConnectControls(), so that these aren't taken for
  // the user's input.
  ShowRange();
  slider_->SetPos(CurrentFrame, true);
  ShowFrame();
  ShowPlayback();
  ConnectControls();
  FollowTimeline();
}

CTimeFrameBar::~CTimeFrameBar() {
  // A field that loses the focus while the bar ends would call into it.
  for (QSpinBox* const field : {start_, end_, speed_}) field->disconnect(this);
  editor_.reset();
  // Disconnected before playback stops, so the signals of stopping don't reach a bar that is half
  // gone. Playback has to stop, as its function calls Advance() on this bar.
  timeline_.disconnect(this);
  timeline_.StopPlayback();
}

void CTimeFrameBar::ConnectControls() {
  slider_->position_set = [this](int frame) {
    // Ends the round trip: a position that merely repeats the current frame isn't sent to the
    // timeline again.
    if (frame != CurrentFrame) timeline_.SetCurrentFrame(frame, this);
  };
  slider_->view_moved = [this](CCustomSliderCtrl::Frames view) {
    if (editor_ != nullptr) editor_->SetFrameRange(view.start, view.end);
  };
  connect(start_, &QSpinBox::valueChanged, this, [this] { OnRangeEntered(true); });
  connect(end_, &QSpinBox::valueChanged, this, [this] { OnRangeEntered(false); });
  connect(speed_, &QSpinBox::valueChanged, this, [this](int speed) { timeline_.SetSpeed(speed); });
  for (QCheckBox* const box : {loop_, loop_visible_}) {
    // clicked() comes only from the user, not from the setChecked() calls in ShowPlayback(), so
    // showing the state doesn't set it again.
    connect(box, &QCheckBox::clicked, this,
            [this] { timeline_.SetLoop(loop_->isChecked(), loop_visible_->isChecked()); });
  }
}

void CTimeFrameBar::FollowTimeline() {
  connect(&timeline_, &Timeline::DataChanged, this, [this] {
    if (editor_ != nullptr) editor_->Reload();
  });
  connect(&timeline_, &Timeline::TrajectorizingChanged, trajectorize_, &QWidget::setEnabled);
  connect(&timeline_, &Timeline::RangeChanged, this,
          [this](const QObject* view) { view == this ? ShowSliderRange() : ShowRange(); });
  connect(&timeline_, &Timeline::FrameChanged, this, [this](const QObject* view) {
    if (view != this) slider_->SetPos(CurrentFrame, true);
    ShowFrame();
  });
  connect(&timeline_, &Timeline::PlaybackChanged, this, &CTimeFrameBar::ShowPlayback);
}

// --- The range ---

void CTimeFrameBar::UpdateBar() {
  timeline_.Restart();
  if (is_editor_shown_) ZoomAroundCurrentFrame(kWidestEditorView);
}

void CTimeFrameBar::ShowRange() {
  for (QSpinBox* const field : {start_, end_}) {
    // Otherwise setRange() and setValue() would run OnRangeEntered() while one field is new and
    // the other still old.
    const QSignalBlocker quiet(field);
    field->setRange(0, timeline_.GetTotal());
    field->setValue(field == start_ ? RangeStart : RangeEnd);
  }
  ShowSliderRange();
}

void CTimeFrameBar::ShowSliderRange() {
  slider_->SetRange(RangeStart, RangeEnd);
  // While the editor is hidden, the view is the whole range. An open editor keeps the view that
  // was chosen for it.
  if (!is_editor_shown_) slider_->SetView(RangeStart, RangeEnd);
}

// A value that is too near the other end stays in its field, and counts once that has made room.
void CTimeFrameBar::OnRangeEntered(bool is_start) {
  int first = start_->value();
  int last = end_->value();
  const auto is_too_short = [&] { return last - first < CCustomSliderCtrl::kLeastSpan; };
  // The other field may hold a waiting value, so its end of the range in force is tried instead.
  // With a range of 0 to 100, a start of 300 fails both checks and waits; an end of 500 then
  // passes the first one, and 300 to 500 is chosen.
  if (is_too_short()) is_start ? last = RangeEnd : first = RangeStart;
  if (is_too_short()) return;

  timeline_.ChooseFrameRange(first, last, this);
}

void CTimeFrameBar::ShowFrame() {
  frame_number_->setText(QString::number(CurrentFrame));
  time_code_->setText(ToQt(FormatTimelineTime(CurrentFrame, TimelineFrameRate)));
  if (editor_ != nullptr) editor_->SetCurrentFrame(CurrentFrame);
}

// --- Playback ---

void CTimeFrameBar::TogglePlayback(PlayDirection direction) {
  if (timeline_.IsPlaying(direction)) return timeline_.StopPlayback();
  speed_->interpretText();  // one that is just being typed
  // PlaybackStep is read anew at each call, so a change of it counts during playback too.
  timeline_.Play(direction, [=, this] { return Advance(direction, PlaybackStep); });
}

void CTimeFrameBar::Step(PlayDirection direction) {
  timeline_.StopPlayback();
  Advance(direction, 1);
}

bool CTimeFrameBar::Advance(PlayDirection direction, int frames) {
  return direction == PlayDirection::kForward
             ? slider_->StepForward(PlaybackLoop, LoopVisibleFrames, frames)
             : slider_->StepBackward(PlaybackLoop, LoopVisibleFrames, frames);
}

void CTimeFrameBar::OnTrajectorize() {
  timeline_.StopPlayback();
  if (CommandHub* const commands = GetMainCommands()) commands->Run(Command::kTrajectorize);
}

void CTimeFrameBar::ShowPlayback() {
  // The marks follow the timeline, so they are also right when playback ends without a click.
  play_forward_->setChecked(timeline_.IsPlaying(PlayDirection::kForward));
  play_backward_->setChecked(timeline_.IsPlaying(PlayDirection::kBackward));
  loop_->setChecked(PlaybackLoop);
  loop_visible_->setChecked(LoopVisibleFrames);
  loop_visible_->setEnabled(PlaybackLoop);
  // Showing the speed must not send it back through SetSpeed().
  const QSignalBlocker quiet(speed_);
  speed_->setValue(PlaybackSpeed);
}

void CTimeFrameBar::HideTrajectorizeButton() { trajectorize_->hide(); }

// --- Keys ---

bool CTimeFrameBar::HandleArrowKey(const QKeyEvent& event) {
  if (event.key() != Qt::Key_Left && event.key() != Qt::Key_Right) return false;
  event.key() == Qt::Key_Right ? OnStepForward() : OnStepBackward();
  return true;
}

bool CTimeFrameBar::eventFilter(QObject*, QEvent* event) {
  // True keeps the event from the watched widget, so it loses its left and right arrow keys to the
  // bar; everything else reaches it.
  return event->type() == QEvent::KeyPress && HandleArrowKey(*static_cast<QKeyEvent*>(event));
}

// Enter, which a field passes on, must not press the default button of a dialog around the bar.
void CTimeFrameBar::keyPressEvent(QKeyEvent* event) {
  const bool is_enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
  event->setAccepted(is_enter || HandleArrowKey(*event));
}

// --- The editor ---

void CTimeFrameBar::SetEditor(std::unique_ptr<TimelineEditor> editor) {
  editor_ = std::move(editor);
  grid_->addWidget(editor_->GetGraphPanel(), kEditorRow, 0);
  grid_->addWidget(editor_->GetMarkerList(), kEditorRow, 1, 2, 1);
  editor_->Reload();
  // The editor starts hidden, until OnToggleEditor().
  ShowEditor(false);
}

void CTimeFrameBar::OnToggleEditor() {
  if (editor_ == nullptr) return;
  if (is_editor_shown_) return CloseEditor();
  ShowEditor(true);
  // The view was the whole range until now. It first gets the width from the last time, and is cut
  // to kWidestEditorView if that is still wider.
  slider_->CentreOnRememberedView(CurrentFrame);
  ZoomAroundCurrentFrame(kWidestEditorView);
  editor_->SetCurrentFrame(CurrentFrame);
}

void CTimeFrameBar::CloseEditor() {
  if (!is_editor_shown_) return;
  // Before ShowEditor(), which sets the view back to the whole range, so that the width would be
  // lost.
  slider_->RememberViewWidth();
  ShowEditor(false);
}

void CTimeFrameBar::ShowEditor(bool shown) {
  // Needs an editor. The flag is set first because ShowSliderRange() below goes by it.
  is_editor_shown_ = shown;
  editor_->GetGraphPanel()->setVisible(shown);
  editor_->GetMarkerList()->setVisible(shown);
  loop_visible_->setVisible(shown);
  grid_->setHorizontalSpacing(shown ? Theme::kControlGap : 0);
  grid_->setRowStretch(kEditorRow, shown ? 1 : 0);
  grid_->setRowStretch(kSpareRow, shown ? 0 : 1);
  // Looping over the visible frames ends at every switch, as its box can be seen only with the
  // editor.
  timeline_.SetLoop(PlaybackLoop, false);
  ShowSliderRange();
}

void CTimeFrameBar::FillMarkerList() {
  if (editor_ != nullptr) editor_->FillMarkerList();
}

bool CTimeFrameBar::SetViewRange(int first, int last, bool strict) {
  slider_->SetViewChecked(first, last, strict);
  // Tells whether the editor is shown, not whether the slider took the view.
  return is_editor_shown_;
}

void CTimeFrameBar::ZoomAroundCurrentFrame(int frames) {
  if (slider_->GetViewRange().Span() <= frames) return;
  // Near an end of the range the view is shifted, not shortened: in a range of 0 to 1000 at frame
  // 900, 500 frames would start at 650, and the clamp makes that 500 to 1000. Views that are
  // narrow enough have returned above and stay as they are.
  const int start = std::clamp<int>(CurrentFrame - frames / 2, RangeStart, RangeEnd - frames);
  slider_->SetView(start, start + frames);
}
