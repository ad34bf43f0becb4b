/*
 * Builds the bar's controls: the slider in one grid row and, below it, a row that scrolls sideways
 * with the number fields, the buttons around the frame display, and the loop boxes. LayOutControls
 * drives it, calling AddNumber and AddButtons, which in turn calls MakeFrameDisplay. On the way
 * they fill the bar's member pointers, which are null until then, so the layout has to come before
 * any use of them. Each control's id becomes its object name, by which it can be looked up.
 */
#include <QCheckBox>
#include <QGridLayout>
#include <QSpinBox>
#include <algorithm>

#include "workstation/base/timeline_values.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/controls/custom_slider.h"
#include "workstation/ui/controls/sideways_scroller.h"
#include "workstation/ui/widgets.h"

namespace {

// Any number may be typed; one beyond the limits becomes the limit.
class ClampingNumberField : public QSpinBox {
 public:
  // Without keyboard tracking the value changes once the entry is finished, so typing 240 doesn't
  // pass through 2 and 24 as ranges or speeds of their own.
  ClampingNumberField() {
    setLocale(QLocale::c());
    setAlignment(Qt::AlignRight);
    setKeyboardTracking(false);
    setCorrectionMode(CorrectToNearestValue);
  }

 protected:
  // Limits play no part here, since valueFromText applies them. An empty field is Intermediate, so
  // that it can be cleared before typing; letters, a minus sign or a number too big for 32 bits
  // are refused.
  QValidator::State validate(QString& text, int&) const override {
    const QString digits = Digits(text);
    if (digits.isEmpty()) return QValidator::Intermediate;
    bool is_number = false;
    digits.toUInt(&is_number);
    return is_number ? QValidator::Acceptable : QValidator::Invalid;
  }
  // With limits of 1 and 250, "300" gives 250 and "0" gives 1. The clamping is done in 64 bits
  // because an unsigned number such as 3000000000 would turn negative as an int and end up at the
  // minimum.
  int valueFromText(const QString& text) const override {
    return static_cast<int>(std::clamp<qlonglong>(Digits(text).toUInt(), minimum(), maximum()));
  }

 private:
  // Takes a copy because remove() changes the string in place: "120 fps" becomes "120".
  QString Digits(QString text) const {
    return (suffix().isEmpty() ? text : text.remove(suffix())).trimmed();
  }
};

// Hands back the same pointer with its own type, so that a control can be made, named and stored
// in one expression.
template <typename Control>
Control* NameControl(Control* control, int id, const QString& tool_tip) {
  control->setObjectName(QString::number(id));
  control->setToolTip(tool_tip);
  control->setAccessibleName(tool_tip);
  return control;
}

}  // namespace

void CTimeFrameBar::LayOutControls() {
  setObjectName("139");
  setFocusPolicy(Qt::ClickFocus);
  grid_->setContentsMargins(Theme::kPanelMargin, Theme::kControlGap, Theme::kPanelMargin, 0);
  grid_->setHorizontalSpacing(0);
  grid_->setVerticalSpacing(Theme::kStep);
  grid_->setColumnStretch(0, 1);
  // Height left over goes to the empty last row instead of stretching the controls.
  grid_->setRowStretch(kSpareRow, 1);
  slider_->setObjectName("1500");
  slider_->setAccessibleName("Frame");
  grid_->addWidget(slider_, kSliderRow, 0);

  // At the window's side only the controls scroll, so that the marker list stays in sight.
  auto* const controls = new QWidget;
  auto* const line = new QHBoxLayout(controls);
  line->setContentsMargins(0, 0, 0, Theme::kControlGap);
  line->setSpacing(Theme::kControlGap);
  auto* const scroller = new SidewaysScroller(controls);
  scroller->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  grid_->addWidget(scroller, kControlRow, 0, 1, 2);
  start_ = AddNumber(line, 1073, "Start", "Starting frame");
  line->addStretch();
  AddButtons(line);
  line->addSpacing(Theme::kControlGap);
  speed_ = AddNumber(line, 1089, "Speed", "Playback Speed FPS");
  speed_->setRange(1, kMaxPlaybackSpeed);
  speed_->setSuffix(" fps");
  // Unlike the start and end fields, this one doesn't shrink in a narrow bar; its suffix needs the
  // room.
  speed_->setFixedWidth(speed_->maximumWidth());
  line->addWidget(loop_ = NameControl(new QCheckBox("Loop"), 1123, "Playback in loop"));
  line->addWidget(loop_visible_ = NameControl(new QCheckBox("Current Frames"), 1124,
                                              "Playback currrently visible frames in loop"));
  loop_visible_->hide();
  line->addStretch();
  end_ = AddNumber(line, 1074, "End", "Ending frame");

  // They have uses of their own for the arrow keys.
  for (QWidget* const control : findChildren<QWidget*>()) {
    // This loop comes last because findChildren only finds what is already there; a control added
    // after it would keep its arrow keys to itself.
    if (control->focusPolicy() != Qt::NoFocus) control->installEventFilter(this);
  }
}

// The field has Qt's default range of 0 to 99 until somebody sets another, as LayOutControls does
// for the speed.
QSpinBox* CTimeFrameBar::AddNumber(QBoxLayout* line, int id, const char* label,
                                   const char* tool_tip) {
  constexpr int kFieldWidth = 88;       // for an hour's frames
  constexpr int kLeastFieldWidth = 56;  // in a narrow wizard, so that the time stays whole
  QSpinBox* const field = NameControl(new ClampingNumberField, id, tool_tip);
  field->setMinimumWidth(kLeastFieldWidth);
  field->setMaximumWidth(kFieldWidth);
  field->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  line->addWidget(MakeLabel(label, Theme::Role::kDim));
  line->addWidget(field);
  return field;
}

void CTimeFrameBar::AddButtons(QBoxLayout* line) {
  auto* const buttons = new QHBoxLayout;
  buttons->setSpacing(Theme::kStep);
  line->addLayout(buttons);
  // The order of the calls is the order on the screen. With the bar as context, a connection ends
  // when the bar does.
  const auto add = [&](int id, const char* icon, const char* tool_tip, std::function<void()> run,
                       const char* checked_icon = "") {
    auto* const button = NameControl(new CCustomButton(icon, tool_tip, checked_icon), id, tool_tip);
    button->setIconSize({Theme::kToolIconSize, Theme::kToolIconSize});
    connect(button, &QToolButton::clicked, this, std::move(run));
    buttons->addWidget(button);
    return button;
  };
  const auto add_play = [&](int id, const char* icon, const char* tool_tip, PlayDirection way) {
    // The handler outlives this function, so it holds the direction by value.
    return add(
        id, icon, tool_tip, [this, way] { TogglePlayback(way); }, "pause");
  };

  add(1072, "go-to-start", "Go to the starting frame", [this] {
    // Stopped first, or the next tick would carry the frame away from the start again.
    timeline_.StopPlayback();
    slider_->GoToStart();
  });
  add(1071, "step-backward", "Step one frame backward (Left Arrow Key)",
      [this] { OnStepBackward(); });
  play_backward_ =
      add_play(1036, "play-backward", "Playback backward (Ctrl+B)", PlayDirection::kBackward);
  buttons->addWidget(MakeFrameDisplay());
  play_forward_ =
      add_play(1035, "play-forward", "Playback forward (Ctrl+F)", PlayDirection::kForward);
  add(1068, "step-forward", "Step one frame forward (Right Arrow Key)",
      [this] { OnStepForward(); });
  add(1069, "go-to-end", "Go to the ending frame", [this] {
    timeline_.StopPlayback();
    slider_->GoToEnd();
  });
  buttons->addSpacing(Theme::kControlGap);
  trajectorize_ = add(1033, "trajectorize", "Trajectorize 2D data", [this] { OnTrajectorize(); });
  // Timeline::CheckTrajectorizing signals whether there are a skeleton and active 2D frames to
  // work on.
  trajectorize_->setEnabled(false);
}

QWidget* CTimeFrameBar::MakeFrameDisplay() {
  auto* const display = new QWidget;
  display->setObjectName("1080");
  display->setToolTip("Current Frame/Time");
  auto* const lines = new QVBoxLayout(display);
  lines->setContentsMargins({});
  lines->setSpacing(0);
  frame_number_ = NameControl(new FigureLabel, 1044, display->toolTip());
  time_code_ = NameControl(new FigureLabel, 1081, display->toolTip());
  Theme::SetRole(frame_number_, Theme::Role::kHeading);
  Theme::SetRole(time_code_, Theme::Role::kDim);
  // Leaves room for three digits of minutes, as they don't turn into hours.
  const int width = qRound(FiguresWidth(font(), "00:000:00:00")) + Theme::kControlGap;
  for (FigureLabel* const figures : {frame_number_, time_code_}) {
    figures->setAlignment(Qt::AlignCenter);
    // With a size of its own, a new text doesn't make the whole window lay itself out again.
    figures->setFixedSize(width, fontMetrics().height());
    lines->addWidget(figures);
  }
  return display;
}
