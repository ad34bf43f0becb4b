#pragma once

#include <QProcess>
#include <atomic>
#include <functional>
#include <random>
#include <string>
#include <vector>

class QAction;
class QWidget;

// Plays with the program's windows as long as events are handled: it gives commands, clicks, drags,
// types and turns the wheel at random. Each step is printed before it is done. The mouse and the
// keys are those of the X display, which must have no other user.
class Monkey : public QObject {
 public:
  Monkey(unsigned seed, int steps, std::vector<std::string> scenes);
  ~Monkey() override;  // so that the hands rest

  // Before that it leaves the commands alone, which the program may not be ready for.
  void AllowCommands() { may_command_ = true; }
  int Below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
  // Any thread may ask.
  int GetStepCount() const { return step_; }

 private:
  void Step();
  void Note(const char* what, const std::string& target);
  // Plans the next step. Whatever the present one brings up, the next one is done there.
  void GoOn(int pause = 0);
  void TakeNewHands();
  // With xdotool's words. Goes on once that is done.
  void UseHands(const std::string& words);

  void GiveCommand();
  void Click();
  void UseControl();
  void Drag();
  void TurnWheel();
  void PressKeys();
  void Type();
  void CloseWindow();
  void ChangeScene();
  void Wait();

  // The popup or modal window that holds all others up, or any window.
  QWidget* ChooseWindow();
  QWidget* ChooseWidget(const std::function<bool(QWidget*)>& suits);
  std::string PlaceIn(QWidget* widget, bool middle = false);

  std::minstd_rand random_;
  const int steps_;
  const std::vector<std::string> scenes_;
  std::atomic<int> step_ = 0;
  bool may_command_ = false;
  QProcess hands_;
};
