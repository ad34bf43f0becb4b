#include "workstation/shell/timeline/time_frame_bar.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QSpinBox>
#include <algorithm>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/doors/doc.h"
#include "workstation/shell/timeline/timeline_source.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/controls/custom_slider.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kForwardTimer = 1100;
constexpr int kBackwardTimer = 1101;
constexpr int kLeastTotal = 100;        // frames that the operator can always choose from
constexpr int kWidestEditorView = 500;  // frames, when the editor opens

CTimer PlaybackTimer;
std::vector<CTimeFrameBar*> timeline_bars;
int timeline_total = kLeastTotal;

}  // namespace

std::string FormatTimelineTime(int frame, int frames_per_second) {
  const int seconds = frame / frames_per_second;
  const auto hundredths = int64_t{frame % frames_per_second} * 100 / frames_per_second;
  return Format("%02d:%02d:%02d:%02d", 0, seconds / 60, seconds % 60, static_cast<int>(hundredths));
}

CTimeFrameBar::CTimeFrameBar(QWidget* parent)
    : QWidget(parent), grid_(new QGridLayout(this)), slider_(new CCustomSliderCtrl) {
  LayOutControls();
  ShowRange();
  slider_->SetPos(CurrentFrame, true);
  ShowFrame();
  ConnectControls();
  timeline_bars.push_back(this);
  ShowPlayback();
}

CTimeFrameBar::~CTimeFrameBar() {
  // A field that loses the focus while the bar ends would call into it.
  for (QSpinBox* const field : {start_, end_, speed_}) field->disconnect(this);
  editor_.reset();
  std::erase(timeline_bars, this);
  StopPlayback();
}

void CTimeFrameBar::ConnectControls() {
  slider_->position_set = [this](int frame) {
    if (frame != CurrentFrame) SetCurrentFrame(frame, slider_);
  };
  slider_->view_moved = [this](CCustomSliderCtrl::Frames view) {
    if (editor_ != nullptr) editor_->SetFrameRange(view.start, view.end);
  };
  connect(start_, &QSpinBox::valueChanged, this, [this] { OnRangeEntered(true); });
  connect(end_, &QSpinBox::valueChanged, this, [this] { OnRangeEntered(false); });
  connect(speed_, &QSpinBox::valueChanged, this, [](int speed) {
    PlaybackSpeed = speed;
    PlaybackTimer.SetRate(speed);
    ShowPlayback();
  });
  for (QCheckBox* const box : {loop_, loop_visible_}) {
    connect(box, &QCheckBox::clicked, this, &CTimeFrameBar::OnLoopClicked);
  }
}

// --- The take ---

void CTimeFrameBar::UpdateBar(bool reset) {
  StopPlayback();
  if (!reset) return;

  const TimelineSource source = GetTimelineSource();
  TimelineFrameRate = source.rate;
  PlaybackSpeed = std::min(source.rate, kMaxPlaybackSpeed);
  PlaybackStep = 1;
  PlaybackLoop = true;
  UpdateTrajectorizeButtons();
  for (CTimeFrameBar* const bar : timeline_bars) {
    // Before it hears of any frame: what it shows may be gone.
    if (bar->editor_ != nullptr) bar->editor_->Reload();
  }
  SetFrameRange(std::max(source.total, kLeastTotal), source.first, source.last);
  SetCurrentFrame(RangeStart);
  ShowPlayback();
}

void CTimeFrameBar::UpdateTrajectorizeButtons() {
  const bool is_possible = CanTrajectorizeTimelineSource();
  for (CTimeFrameBar* const bar : timeline_bars) bar->trajectorize_->setEnabled(is_possible);
}

void CTimeFrameBar::ExtendRange(int frames) {
  if (RangeEnd < frames && !GetTimelineSource().is_marked) {
    SetFrameRange(std::max(frames, kLeastTotal), 0, frames);
  }
  if (is_editor_shown_) ZoomAroundCurrentFrame(kWidestEditorView);
}

void CTimeFrameBar::SetFrameRange(int total, int first, int last) {
  RangeStart = first;
  RangeEnd = std::max(last, first + CCustomSliderCtrl::kLeastSpan);
  timeline_total = std::max<int>(total, RangeEnd);
  for (CTimeFrameBar* const bar : timeline_bars) bar->ShowRange();
}

void CTimeFrameBar::ShowRange() {
  for (QSpinBox* const field : {start_, end_}) {
    const QSignalBlocker quiet(field);
    field->setRange(0, timeline_total);
    field->setValue(field == start_ ? RangeStart : RangeEnd);
  }
  ShowSliderRange();
}

void CTimeFrameBar::ShowSliderRange() {
  slider_->SetRange(RangeStart, RangeEnd);
  if (!is_editor_shown_) slider_->SetView(RangeStart, RangeEnd);
}

// A value that is too near the other end stays in its field, and counts once that has made room.
void CTimeFrameBar::OnRangeEntered(bool is_start) {
  int first = start_->value();
  int last = end_->value();
  const auto is_too_short = [&] { return last - first < CCustomSliderCtrl::kLeastSpan; };
  if (is_too_short()) is_start ? last = RangeEnd : first = RangeStart;
  if (is_too_short()) return;

  RangeStart = first;
  RangeEnd = last;
  MarkTimelineSource(first, last);
  for (CTimeFrameBar* const bar : timeline_bars) {
    bar == this ? ShowSliderRange() : bar->ShowRange();
  }
}

// --- The current frame ---

void CTimeFrameBar::SetCurrentFrame(int frame, const CCustomSliderCtrl* moving_slider) {
  CurrentFrame = frame;
  CurrentTime = static_cast<float>(static_cast<double>(frame) / TimelineFrameRate);
  // No tick comes while the message is up, and none must bring it again.
  if (!RunGuarded([] { DocSetPlaybackTime(CurrentTime); })) StopPlayback();
  for (CTimeFrameBar* const bar : timeline_bars) {
    if (bar->slider_ != moving_slider) bar->slider_->SetPos(frame, true);
    bar->ShowFrame();
  }
}

void CTimeFrameBar::ShowFrame() {
  frame_number_->setText(QString::number(CurrentFrame));
  time_code_->setText(ToQt(FormatTimelineTime(CurrentFrame, TimelineFrameRate)));
  if (editor_ != nullptr) editor_->SetCurrentFrame(CurrentFrame);
}

// --- Playback ---

bool CTimeFrameBar::IsPlaying() { return PlaybackTimer.GetId() != 0; }

void CTimeFrameBar::StopPlayback() {
  PlaybackTimer.Stop();
  ShowPlayback();
}

void CTimeFrameBar::TogglePlayback(PlayDirection direction) {
  const int id = direction == PlayDirection::kForward ? kForwardTimer : kBackwardTimer;
  if (PlaybackTimer.GetId() == id) return StopPlayback();
  speed_->interpretText();  // one that is just being typed
  PlaybackTimer.Start(id, this, PlaybackSpeed);
  ShowPlayback();
}

void CTimeFrameBar::Step(PlayDirection direction) {
  StopPlayback();
  Advance(direction, 1);
}

void CTimeFrameBar::OnTimer(int id) {
  const auto direction = id == kForwardTimer ? PlayDirection::kForward : PlayDirection::kBackward;
  if (!Advance(direction, PlaybackStep)) StopPlayback();
}

bool CTimeFrameBar::Advance(PlayDirection direction, int frames) {
  return direction == PlayDirection::kForward
             ? slider_->StepForward(PlaybackLoop, LoopVisibleFrames, frames)
             : slider_->StepBackward(PlaybackLoop, LoopVisibleFrames, frames);
}

void CTimeFrameBar::OnLoopClicked() {
  PlaybackLoop = loop_->isChecked();
  LoopVisibleFrames = PlaybackLoop && loop_visible_->isChecked();
  ShowPlayback();
}

void CTimeFrameBar::OnTrajectorize() {
  StopPlayback();
  if (CommandHub* const commands = GetMainCommands()) commands->Run(Command::kTrajectorize);
}

void CTimeFrameBar::ShowPlayback() {
  for (CTimeFrameBar* const bar : timeline_bars) {
    bar->play_forward_->setChecked(PlaybackTimer.GetId() == kForwardTimer);
    bar->play_backward_->setChecked(PlaybackTimer.GetId() == kBackwardTimer);
    bar->loop_->setChecked(PlaybackLoop);
    bar->loop_visible_->setChecked(LoopVisibleFrames);
    bar->loop_visible_->setEnabled(PlaybackLoop);
    const QSignalBlocker quiet(bar->speed_);
    bar->speed_->setValue(PlaybackSpeed);
  }
}

void CTimeFrameBar::HideTrajectorizeButton() { trajectorize_->hide(); }

// --- Keys ---

bool CTimeFrameBar::HandleArrowKey(const QKeyEvent& event) {
  if (event.key() != Qt::Key_Left && event.key() != Qt::Key_Right) return false;
  event.key() == Qt::Key_Right ? OnStepForward() : OnStepBackward();
  return true;
}

bool CTimeFrameBar::eventFilter(QObject*, QEvent* event) {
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
  ShowEditor(false);
}

void CTimeFrameBar::OnToggleEditor() {
  if (editor_ == nullptr) return;
  if (is_editor_shown_) return CloseEditor();
  ShowEditor(true);
  slider_->CentreOnRememberedView(CurrentFrame);
  ZoomAroundCurrentFrame(kWidestEditorView);
  editor_->SetCurrentFrame(CurrentFrame);
}

void CTimeFrameBar::CloseEditor() {
  if (!is_editor_shown_) return;
  slider_->RememberViewWidth();
  ShowEditor(false);
}

void CTimeFrameBar::ShowEditor(bool shown) {
  is_editor_shown_ = shown;
  editor_->GetGraphPanel()->setVisible(shown);
  editor_->GetMarkerList()->setVisible(shown);
  loop_visible_->setVisible(shown);
  grid_->setHorizontalSpacing(shown ? Theme::kControlGap : 0);
  grid_->setRowStretch(kEditorRow, shown ? 1 : 0);
  grid_->setRowStretch(kSpareRow, shown ? 0 : 1);
  LoopVisibleFrames = false;
  ShowPlayback();
  ShowSliderRange();
}

void CTimeFrameBar::FillMarkerList() {
  if (editor_ != nullptr) editor_->FillMarkerList();
}

bool CTimeFrameBar::SetViewRange(int first, int last, bool strict) {
  slider_->SetViewChecked(first, last, strict);
  return is_editor_shown_;
}

void CTimeFrameBar::ZoomAroundCurrentFrame(int frames) {
  if (slider_->GetViewRange().Span() <= frames) return;
  const int start = std::clamp<int>(CurrentFrame - frames / 2, RangeStart, RangeEnd - frames);
  slider_->SetView(start, start + frames);
}
