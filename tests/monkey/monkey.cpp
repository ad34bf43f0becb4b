/*
 * Works the program's windows at random, partly through Qt and partly through an xdotool process
 * that moves the real pointer and presses real keys. Step draws a habit by its share, and the
 * habit chooses a window, a widget and what to do there. A habit has to arrange for the next step,
 * either by GoOn or by UseHands, whose answer leads to GoOn; otherwise the monkey stands still.
 * All choices come from one seeded generator, and candidates are kept in an order that doesn't
 * depend on addresses where possible, so that a seed gives much the same run again.
 */
#include "tests/monkey/monkey.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QAbstractSlider>
#include <QAbstractSpinBox>
#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QProcess>
#include <QTabBar>
#include <QTimer>
#include <algorithm>
#include <array>
#include <csignal>
#include <iterator>
#include <map>

#include "workstation/ui/commands.h"
#include "workstation/ui/main_window.h"

namespace {

std::string Describe(const QWidget* widget) {
  const auto* const button = qobject_cast<const QAbstractButton*>(widget);
  const QWidget* const window = widget->window();
  // Passing all strings in one call keeps a "%1" in a title from being taken for a placeholder.
  return QString("%1 %2 \"%3\" in \"%4\" (%5)")
      .arg(widget->metaObject()->className(), widget->objectName(),
           button != nullptr ? button->text() : QString(), window->windowTitle(),
           window->metaObject()->className())
      .toStdString();
}

bool IsControl(const QWidget* widget) {
  return qobject_cast<const QAbstractButton*>(widget) != nullptr ||
         qobject_cast<const QAbstractItemView*>(widget) != nullptr ||
         qobject_cast<const QAbstractSlider*>(widget) != nullptr ||
         qobject_cast<const QAbstractSpinBox*>(widget) != nullptr ||
         qobject_cast<const QComboBox*>(widget) != nullptr ||
         qobject_cast<const QTabBar*>(widget) != nullptr;
}

// It ends the program, which CloseWindow does often enough.
bool EndsProgram(const QAction* action) {
  // Actions carry the number of their command as object name.
  return action->objectName() == QString::number(static_cast<int>(Command::kExit));
}

// What a day consists of, which would come about too seldom.
bool IsUsual(const QAction* action) {
  using enum Command;
  return std::ranges::any_of(
      std::array{kStartCameras, kRecord, kCaptureMode, kEditMode, kTrajectorize, kPlayForward},
      [&](Command command) {
        return action->objectName() == QString::number(static_cast<int>(command));
      });
}

// What menus and tool bars offer now, each by its name.
std::map<std::string, QAction*> FindCommands() {
  // Sorted by name, so that the same drawn number means the same command in another run. Of
  // several actions with one name the first is kept.
  std::map<std::string, QAction*> commands;
  for (const QWidget* const widget : QApplication::allWidgets()) {
    for (QAction* const action : widget->actions()) {
      // An action with a menu merely opens that, so it isn't a command.
      const bool is_there = action->isEnabled() && action->isVisible() && !action->isSeparator() &&
                            action->menu() == nullptr && !EndsProgram(action);
      const std::string name = (action->objectName() + " " + action->text()).toStdString();
      if (is_there) commands.emplace(name, action);
    }
  }
  return commands;
}

}  // namespace

Monkey::Monkey(unsigned seed, int steps, std::vector<std::string> scenes)
    : random_(seed), steps_(steps), scenes_(std::move(scenes)) {
  QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
  environment.remove("LD_PRELOAD");  // what is for the program only
  hands_.setProcessEnvironment(environment);
  // Standard output stays with the monkey, since it tells when the hands are done.
  hands_.setProcessChannelMode(QProcess::ForwardedErrorChannel);
  connect(&hands_, &QProcess::readyReadStandardOutput, this, [this] {
    constexpr int kPause = 5;  // ms, for the program to notice
    // The text doesn't matter, only that it came; it is read to empty the buffer.
    hands_.readAllStandardOutput();
    GoOn(kPause);
  });
  // It ends when a window vanishes that it is looking at.
  connect(&hands_, &QProcess::finished, this, &Monkey::TakeNewHands);
  TakeNewHands();
}

// Also makes the next step, because the answer of a process that has ended won't come any more.
void Monkey::TakeNewHands() {
  hands_.start("xdotool", {"-"});
  GoOn();
}

Monkey::~Monkey() {
  // Has to be first: otherwise the end of the process would call TakeNewHands and start another
  // one.
  hands_.disconnect(this);
  hands_.closeWriteChannel();
  hands_.waitForFinished();
}

void Monkey::Step() {
  if (step_ == steps_) {
    std::puts("The end");
    // Asks the program to end and plans no further step.
    std::raise(SIGTERM);
    return;
  }
  // Counted before the habit acts, so that its note bears this number.
  ++step_;
  static constexpr struct {
    int share;  // in 1000
    void (Monkey::*act)();
  } kHabits[] = {
      {250, &Monkey::GiveCommand}, {200, &Monkey::UseControl}, {200, &Monkey::Click},
      {100, &Monkey::PressKeys},   {80, &Monkey::Drag},        {70, &Monkey::Type},
      {50, &Monkey::TurnWheel},    {35, &Monkey::Wait},        {10, &Monkey::CloseWindow},
      {5, &Monkey::ChangeScene},
  };
  // The shares must add up to 1000, or the search would run past the table. A 460, for example,
  // becomes 210 after the first share and 10 after the second, which is below 200 and means Click.
  int choice = Below(1000);
  const auto* habit = kHabits;
  while (choice >= habit->share) choice -= habit++->share;
  (this->*habit->act)();
}

void Monkey::Note(const char* what, const std::string& target) {
  std::printf("%d %s %s\n", step_.load(), what, target.c_str());
  // Flushed at once, so that after a crash the last line names the act that led to it.
  std::fflush(stdout);
}

void Monkey::GoOn(int pause) {
  // The step runs from the event loop, not inside the habit that asked for it, and is dropped if
  // the monkey is destroyed before.
  QTimer::singleShot(pause, this, [this] { Step(); });
}

void Monkey::UseHands(const std::string& words) {
  // The answer tells that the rest is done.
  hands_.write((words + "\nversion\n").c_str());
}

// An open popup or a modal dialog comes first, as it keeps input from the other windows. Otherwise
// it is the main window in two of three cases if there are others. The result is null if there is
// no window at all.
QWidget* Monkey::ChooseWindow() {
  if (QWidget* const popup = QApplication::activePopupWidget()) return popup;
  if (QWidget* const modal = QApplication::activeModalWidget()) return modal;
  QWidget* const main = GetMainWindow();
  std::map<std::string, QWidget*> others;
  // Keyed by description, so windows that look alike count as one.
  for (QWidget* const window : QApplication::topLevelWidgets()) {
    if (window->isVisible() && window != main) others.emplace(Describe(window), window);
  }
  if (others.empty() || (main != nullptr && Below(3) > 0)) return main;
  return std::next(others.begin(), Below(static_cast<int>(others.size())))->second;
}

QWidget* Monkey::ChooseWidget(const std::function<bool(QWidget*)>& suits) {
  QWidget* const window = ChooseWindow();
  if (window == nullptr) return nullptr;
  if (!window->isActiveWindow()) window->activateWindow();  // as a window manager would
  QList<QWidget*> widgets = window->findChildren<QWidget*>();
  widgets.prepend(window);
  // findChildren also returns what belongs to dialogs below this window, hence the comparison of
  // windows. An empty visible region means there is no spot to click.
  widgets.removeIf([&](QWidget* widget) {
    return widget->window() != window || !widget->isVisible() ||
           widget->visibleRegion().isEmpty() || !suits(widget);
  });
  return widgets.isEmpty() ? nullptr : widgets[Below(static_cast<int>(widgets.size()))];
}

std::string Monkey::PlaceIn(QWidget* widget, bool middle) {
  const QRect seen = widget->visibleRegion().boundingRect();
  // Below excludes its limit, so a width of 100 gives offsets from 0 to 99 and the point stays
  // within the rectangle.
  const QPoint point =
      middle ? seen.center() : seen.topLeft() + QPoint(Below(seen.width()), Below(seen.height()));
  const QPoint global = widget->mapToGlobal(point);
  return "mousemove " + std::to_string(global.x()) + " " + std::to_string(global.y()) + " ";
}

// --- Habits ---

void Monkey::GiveCommand() {
  // trigger works even where a person couldn't reach the menu, so while a popup, a dialog or a
  // held button is in the way a control is used instead.
  const bool is_held_up = QApplication::activePopupWidget() != nullptr ||
                          QApplication::activeModalWidget() != nullptr ||
                          QApplication::mouseButtons() != Qt::NoButton;
  if (is_held_up || !may_command_) return UseControl();
  std::map<std::string, QAction*> commands = FindCommands();
  if (Below(3) == 0)
    std::erase_if(commands, [](const auto& entry) { return !IsUsual(entry.second); });
  if (commands.empty()) return Wait();
  const auto& [name, action] =
      *std::next(commands.begin(), Below(static_cast<int>(commands.size())));
  Note("command", name);
  // The next step is planned before the command, as trigger may open a dialog and return only when
  // that is closed. The timer then fires in the dialog's own event loop, and the monkey can close
  // it.
  GoOn();
  action->trigger();
}

void Monkey::Click() {
  QWidget* const widget = ChooseWidget([](QWidget*) { return true; });
  if (widget == nullptr) return Wait();
  const int kind = Below(12);
  // Nine in twelve are left clicks, two are right clicks and one is a middle click.
  const int button = kind < 9 ? 1 : kind < 11 ? 3 : 2;
  const std::string place = PlaceIn(widget);
  static constexpr const char* kHeld[] = {"ctrl", "shift", "alt"};
  const int held = Below(12);
  std::string words =
      place + "click " + (Below(6) == 0 ? "--repeat 2 --delay 20 " : "") + std::to_string(button);
  // A quarter of the clicks are made with a key held, which is released again so that it doesn't
  // affect later steps.
  if (held < 3) {
    words = std::string("keydown ") + kHeld[held] + " " + words + " keyup " + kHeld[held];
  }
  Note("click", words + ": " + Describe(widget));
  UseHands(words);
}

void Monkey::UseControl() {
  QWidget* const widget =
      ChooseWidget([](QWidget* each) { return each->isEnabled() && IsControl(each); });
  // The fallbacks lead one way, from Type to UseControl to Click to Wait, so they can't go round
  // in circles.
  if (widget == nullptr) return Click();
  const bool is_button = qobject_cast<QAbstractButton*>(widget) != nullptr;
  const std::string words = PlaceIn(widget, is_button) + "click 1";
  Note("use", words + ": " + Describe(widget));
  UseHands(words);
}

void Monkey::Drag() {
  QWidget* const from = ChooseWidget([](QWidget*) { return true; });
  QWidget* const to = Below(2) == 0 ? from : ChooseWidget([](QWidget*) { return true; });
  if (from == nullptr || to == nullptr) return Wait();
  const std::string button = std::to_string(1 + Below(3)) + " ";
  std::string words = PlaceIn(from) + "mousedown " + button;
  // Each PlaceIn draws a new point, so the pointer moves on within the target, and the pauses let
  // the program see the moves one by one.
  for (int i = 0; i < 3; ++i) words += "sleep 0.01 " + PlaceIn(to);
  words += "sleep 0.01 mouseup " + button;
  Note("drag", words + ": " + Describe(from) + " to " + Describe(to));
  UseHands(words);
}

void Monkey::TurnWheel() {
  QWidget* const widget = ChooseWidget([](QWidget*) { return true; });
  if (widget == nullptr) return Wait();
  // X reports the wheel as buttons 4 and 5, up and down; it turns by one to five notches.
  const std::string words = PlaceIn(widget) + "click --repeat " + std::to_string(1 + Below(5)) +
                            " --delay 5 " + std::to_string(4 + Below(2));
  Note("wheel", words + ": " + Describe(widget));
  UseHands(words);
}

void Monkey::PressKeys() {
  // Keys listed twice, such as Escape, come twice as often: 2 in 40.
  static constexpr const char* kKeys[] = {
      "Escape",      "Escape", "Return",    "Return",     "space",  "Tab",    "Tab",    "shift+Tab",
      "Up",          "Down",   "Left",      "Right",      "Home",   "End",    "Prior",  "Next",
      "Delete",      "F1",     "F2",        "F5",         "ctrl+a", "ctrl+c", "ctrl+v", "ctrl+z",
      "ctrl+s",      "ctrl+f", "ctrl+b",    "ctrl+r",     "ctrl+t", "ctrl+n", "ctrl+o", "alt+f",
      "shift+Right", "Menu",   "BackSpace", "ctrl+space", "plus",   "minus",  "x",      "1",
  };
  ChooseWidget([](QWidget*) { return true; });  // whose window gets them
  std::string words = "key --delay 5";
  for (int i = 1 + Below(3); i > 0; --i) {
    words += std::string(" ") + kKeys[Below(static_cast<int>(std::size(kKeys)))];
  }
  Note("press", words);
  UseHands(words);
}

void Monkey::Type() {
  static constexpr const char* kTexts[] = {"0",    "1",      "2",     "17",  "100",
                                           "-1",   "0.5",    "99999", "1e9", "-0.00001",
                                           "name", "a_b(1)", "nan",   "1,5"};
  QWidget* const field = ChooseWidget(
      [](QWidget* each) { return each->isEnabled() && qobject_cast<QLineEdit*>(each) != nullptr; });
  if (field == nullptr) return UseControl();
  // ctrl+a selects the old text so that typing replaces it, and "--" keeps "-1" from being read as
  // an option.
  const std::string words = PlaceIn(field) + "click 1 key ctrl+a type --delay 5 -- ";
  const char* const text = kTexts[Below(static_cast<int>(std::size(kTexts)))];
  Note("type", words + text + ": " + Describe(field));
  // Return needs a line of its own, since type would take the rest of its line as text.
  UseHands(words + text + (Below(3) > 0 ? "\nkey Return" : ""));
}

void Monkey::CloseWindow() {
  constexpr int kMostOfTheTime = 8;
  QWidget* const window = ChooseWindow();
  if (window == nullptr ||
      (window == GetMainWindow() && (!may_command_ || Below(kMostOfTheTime) > 0)))
    return Click();
  Note("close", Describe(window));
  // Planned first for the same reason as in GiveCommand: closing may ask a question that waits for
  // an answer.
  GoOn();
  window->close();
}

void Monkey::ChangeScene() {
  if (scenes_.empty()) return Wait();
  const std::string& scene = scenes_[Below(static_cast<int>(scenes_.size()))];
  Note("scene", scene);
  // Blocks until the tool has ended, so the next step follows the change of scene.
  QProcess::execute(QCoreApplication::applicationDirPath() + "/simulated-cameras",
                    {"--tell", QString::fromStdString("scene " + scene)});
  GoOn();
}

void Monkey::Wait() {
  const int pause = Below(1000);  // ms
  Note("wait", std::to_string(pause) + " ms");
  GoOn(pause);
}
