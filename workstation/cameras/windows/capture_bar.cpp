/*
 * Runs the bar that starts and stops the cameras and the takes. The truth lies outside the
 * widgets: in CamerasRunning, in Recording and in take_timer_, which knows the delay, the length
 * and the countdown. Clicks and calls from outside change that state, and OnLoad then sets every
 * widget from it. While the cameras run, a timer ticks every 10 ms, moves the take timer on and
 * reloads the bar when the state of the take has changed. What is being typed is stored before a
 * take ends, so that it still counts for that take.
 */
#include "workstation/cameras/windows/capture_bar.h"

#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <cmath>

#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/icons.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

// A take's length is right to within one tick.
constexpr int kTickMilliseconds = 10;
constexpr int kLongestDelay = 600;            // seconds
constexpr int kLongestLength = 24 * 60 * 60;  // seconds

// Minutes are not split into hours: 75 seconds give 1:15, and the longest length of 86400 gives
// 1440:00.
QString MinutesAndSeconds(int seconds) {
  return QString::asprintf("%d:%02d", seconds / 60, seconds % 60);
}

// The second click of a double click would take back what the first one has begun.
class DoubleClicksCountOnce : public QObject {
 public:
  // The button becomes the parent and deletes the filter, so whoever creates one need not keep it.
  explicit DoubleClicksCountOnce(QPushButton* button) : QObject(button) {
    button->installEventFilter(this);
  }

 private:
  bool eventFilter(QObject* /*button*/, QEvent* event) override {
    // True swallows the event. The release that follows then finds a button that is not pressed,
    // and no second click comes of it.
    return event->type() == QEvent::MouseButtonDblClick;
  }
};

// So that nothing beside the button moves when its text changes.
void MakeRoomForTexts(QPushButton& button, const QStringList& texts) {
  // The style may change the font, so it has to be applied before the texts are measured.
  button.ensurePolished();
  int widest = 0;
  for (const QString& text : texts) {
    widest = std::max(widest, button.fontMetrics().horizontalAdvance(text));
  }
  // The theme's style sheet would overrule setMinimumWidth.
  const int width = widest + button.iconSize().width() + Theme::kControlGap;
  button.setStyleSheet(QString("QPushButton { min-width: %1px; }").arg(width));
}

}  // namespace

CCameraControlDlg::CCameraControlDlg() {
  // Not with the frames, which pause behind a dialog while the take goes on.
  ticks_.setTimerType(Qt::PreciseTimer);
  ticks_.setInterval(kTickMilliseconds);
  // The timer is a member, so it cannot fire after the bar is gone. It is not started until OnLoad
  // finds the cameras running.
  QObject::connect(&ticks_, &QTimer::timeout, [this] { RunGuarded([this] { OnTick(); }); });
}

void CCameraControlDlg::Build(FormRows& rows) {
  QPushButton* const start = rows.Button(kStartButton, "Start", [this] { OnStartStopCameras(); });
  // A click flips a checkable button at once, whether or not the cameras follow; OnLoad sets the
  // mark from the real state.
  start->setCheckable(true);
  Theme::SetRole(start, Theme::Role::kLarge);
  QPushButton* const record =
      rows.Button(kRecordButton, "Record", [this] { OnStartStopRecording(); });
  record->setCheckable(true);
  for (QPushButton* const button : {start, record}) new DoubleClicksCountOnce(button);
  Theme::SetRole(record, Theme::Role::kRecord);
  MakeRoomForTexts(*record, {"End Take", "Cancel", "Record"});

  const auto set_title = [](const std::string& entered) {
    const QString title = QString::fromStdString(entered).trimmed();
    // An empty title, or one of blanks, is ignored and the former one stays.
    if (!title.isEmpty()) Recording::Get().SetTitle(title.toStdString());
  };
  rows.Text(kTitleField, "Take", {GetNextTakeTitle, set_title})
      ->setToolTip(
          "The title of the take that is being recorded, or of the next one; its number counts up "
          "by itself");
  // The field is bound to the take timer's own variable, as is the length below, so an entry needs
  // no handler.
  rows.Number(kDelayField, "Start Delay", {0, kLongestDelay, "s"}, &take_timer_.start_delay)
      ->setToolTip("From pressing Record until the take begins");
  rows.Number(kLengthField, "Recording Length", {0, kLongestLength, "s"}, &take_timer_.length)
      ->setToolTip(
          "The take ends by itself after this time; with 0 it goes on until it is stopped");

  auto* const time = rows.Add(kTimeLabel, {}, new FigureLabel);
  time->setAccessibleName("Recording time");
  time->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
  Theme::SetRole(time, Theme::Role::kTitle);
  rows.Add(kDisconnectedLabel, {}, MakeLabel({}, Theme::Role::kBad))
      ->setToolTip(
          "A take goes on with the other cameras. Check cables and power: a camera that is back "
          "joins again by itself.");
  rows.Stretch();
  rows.Button(kSynchButton, "Synch", [] { GetMainCommands()->Run(Command::kSynchronization); });
}

// --- What the user does ---

void CCameraControlDlg::OnStartStopCameras() {
  const bool start = !CamerasRunning;
  Store();  // a title that is just being typed
  // The recording ends before the cameras stop, so a running take is closed while they still
  // deliver. The casts give both branches the same type.
  start ? void(SetAppMode(AppMode::kCapture)) : void(SetRecordingState(false));
  StartStopAllCameras(start);
}

// A click during the countdown cancels it, just as a click during a take ends it. With a delay of
// 10 seconds the first click starts the countdown and a second one within that time passes false.
void CCameraControlDlg::OnStartStopRecording() {
  const bool on = !Recording::Get().IsRunning() && !take_timer_.GetCountdown();
  Store();
  take_timer_.Record(on);
}

// --- What others ask ---

void CCameraControlDlg::SetButtonStates(bool start_enabled, bool record_enabled) {
  start_enabled_ = start_enabled;
  record_enabled_ = record_enabled;
  // The ticks stand still while the cameras do, so the take timer gets its turn here to notice
  // that they have stopped.
  if (!CamerasRunning) take_timer_.Tick();
  Load();
}

void CCameraControlDlg::SetRecording(bool on) {
  // The title has to be stored before the take is closed.
  if (!on) Store();
  take_timer_.RecordAtOnce(on);
  Load();
}

void CCameraControlDlg::SetRecordingInputActive(bool active) {
  take_timer_.timed_by_device = active;
  Load();
}

void CCameraControlDlg::HideTakeTitle() {
  shows_title_ = false;
  Load();
}

void CCameraControlDlg::SetRecordingLength(int seconds) {
  take_timer_.length = seconds;
  Load();
}

// --- Showing ---

void CCameraControlDlg::OnTick() {
  if (take_timer_.IsEndDue()) Store();  // a title that is just being typed
  take_timer_.Tick();
  WatchCapture();
  // Without its widgets the bar has nothing to show, but the take timer and the watch above have
  // had their turn.
  if (Item(kRecordButton) == nullptr) return;
  const std::pair state(Recording::Get().GetState(), take_timer_.GetCountdown().has_value());
  // Loading sets every widget, too much for a hundred times a second, so it is done when the state
  // differs from the one shown last. The two labels below are refreshed with each tick.
  if (std::exchange(shown_state_, state) != state) Load();
  ShowTime();
  ShowDisconnected();
}

void CCameraControlDlg::OnLoad() {
  const bool counts_down = take_timer_.GetCountdown().has_value();
  const bool is_busy = Recording::Get().IsRunning() || counts_down;

  auto* const start = Item<QPushButton>(kStartButton);
  // Running cameras can be stopped even if starting them is not allowed at the moment.
  start->setEnabled(start_enabled_ || CamerasRunning);
  start->setChecked(CamerasRunning);
  start->setText(CamerasRunning ? "Stop" : "Start");
  start->setIcon(ThemeIcon(CamerasRunning ? "stop-fill" : "play-fill"));
  start->setToolTip(CamerasRunning   ? "Stops the cameras; a running take is saved"
                    : start_enabled_ ? "Starts the cameras"
                                     : "No cameras are in use: Cameras > Select...");

  auto* const record = Item<QPushButton>(kRecordButton);
  // While a take is being prepared or saved the button is locked, so a click cannot interfere with
  // the step in progress.
  EnableRecordButton(record_enabled_ && CamerasRunning && !Recording::Get().IsChanging());
  record->setChecked(is_busy);
  record->setText(counts_down ? "Cancel" : Recording::Get().IsRunning() ? "End Take" : "Record");
  record->setIcon(ThemeIcon(is_busy ? "end-take" : "record-fill"));
  record->setToolTip(CamerasRunning ? "" : "Takes can be recorded once the cameras run");

  ShowItem(kTitleField, shows_title_);
  EnableItem(kTitleField, Recording::Get().GetState() != Recording::State::kEnding);
  EnableItem(kDelayField, !take_timer_.timed_by_device && !is_busy);
  // Unlike the delay, the length can still be changed during the countdown, as it is not needed
  // until the take runs.
  EnableItem(kLengthField, !take_timer_.timed_by_device && !Recording::Get().IsRunning());
  const CommandHub* const commands = GetMainCommands();
  EnableItem(kSynchButton,
             commands != nullptr && commands->GetState(Command::kSynchronization).visible);
  ShowTime();
  ShowDisconnected();

  if (!CamerasRunning) {
    ticks_.stop();
  } else if (!ticks_.isActive()) {
    ticks_.start();
  }
}

// Whoever ends takes with the space bar can begin the next one with it, too. While the button is
// disabled, nobody else gets what is typed.
void CCameraControlDlg::EnableRecordButton(bool enabled) {
  auto* const record = Item<QPushButton>(kRecordButton);
  // Asks the window and not hasFocus(), which would be false whenever another window is active.
  const bool has_focus = record->window()->focusWidget() == record;
  // Before disabling, as Qt would otherwise pass the focus on to the next widget.
  if (has_focus && !enabled) record->clearFocus();
  record->setEnabled(enabled);
  // The focus is given back once, and not if the user has gone to another field in the meantime.
  if (enabled && std::exchange(awaits_focus_, false) && !record->window()->focusWidget()) {
    record->setFocus();
  }
  // Added to the former value, not assigned: a second load while the button is disabled finds no
  // focus on it and would forget that it is owed.
  awaits_focus_ |= has_focus && !enabled;
}

void CCameraControlDlg::ShowTime() {
  QString text;
  if (const auto countdown = take_timer_.GetCountdown()) {
    // Rounded up, so 2.3 seconds left are shown as 3 and the count does not reach 0 before the
    // time is over.
    text = QString("  Recording in %1 s").arg(std::ceil(*countdown));
  } else if (Recording::Get().IsRunning()) {
    // No value means that the take is armed but has not begun, which is not the same as a time of
    // 0.
    const std::optional<double> seconds = GetTimeInTake();
    const QString time = MinutesAndSeconds(static_cast<int>(seconds.value_or(0)));
    // Beside a missing camera, a wizard's bar has no room for more than the two times.
    text = !seconds                  ? "  Waiting for the trigger"
           : take_timer_.HasSetEnd() ? "  " + time + " of " + MinutesAndSeconds(take_timer_.length)
                                     : "  Recording " + time;
  } else if (Recording::Get().IsChanging()) {
    text = Recording::Get().GetState() == Recording::State::kEnding ? "  Saving…" : "  Preparing…";
  }
  SetItemText(kTimeLabel, text);
}

void CCameraControlDlg::ShowDisconnected() {
  const int count = CountDisconnectedCameras();
  SetItemText(kDisconnectedLabel, count > 0 ? CountText(count, "camera") + " disconnected" : "");
}
