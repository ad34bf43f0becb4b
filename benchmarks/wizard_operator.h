/*
 * Runs the program against a simulator process that stands in for cameras, and operates one of its
 * wizards as a user would, to time it or to take pictures of it. RunWizardBenchmarks creates the
 * application that a WizardOperator starts in its constructor and ends in its destructor, so
 * operators may only live while the benchmarks run. The program's event loop turns in RunFor, on
 * which the waits, the clicks and the pictures build. Whether picture_folder is empty decides
 * between measuring frame rates and saving pictures.
 */
#pragma once

#include <benchmark/benchmark.h>

#include <QAbstractButton>
#include <QElapsedTimer>
#include <QProcess>
#include <QScreen>
#include <QTemporaryDir>
#include <QTest>
#include <fstream>
#include <nlohmann/json.hpp>

#include "benchmarks/budget.h"
#include "benchmarks/desktop.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/program/window_parts.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/ui/testing/picture_names.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/wizards/frame/wizard_main.h"

// What the benchmarks of the wizards share.

using namespace std::chrono_literals;
using enum CWizardMainDlg::Button;
using nlohmann::json;

constexpr double kMostGrowth = 10;  // of the memory, in MB over twenty runs

inline QString picture_folder;
// One for all benchmarks, since no frame reaches a document after its end.
inline std::optional<CMoCapApp> wizard_application;

// The path is relative, so the benchmarks have to be started in the directory that contains tools.
inline QString ScenePath(const QString& name) {
  return "tools/simulated-cameras/scenes/" + name + ".json";
}
inline CVector3 VectorOf(const json& point) { return {point[0], point[1], point[2]}; }

// Blocks until the simulator ends, at most for Qt's default of 30 seconds. The result is empty if
// the program can't be started.
inline QByteArray AskSimulator(const QStringList& arguments) {
  QProcess simulator;
  simulator.start(QCoreApplication::applicationDirPath() + "/simulated-cameras", arguments);
  simulator.waitForFinished();
  return simulator.readAllStandardOutput();
}

// The program with a new project before the cameras of a scene file, and somebody who operates it.
class WizardOperator : QObject {
 public:
  // The names of the pictures begin with the prefix.
  WizardOperator(const QString& scene, Command wizard, const QString& prefix)
      : scene_(scene), wizard_(wizard), prefix_(prefix) {
    cameras_.setStandardErrorFile(QProcess::nullDevice());
    cameras_.start(QCoreApplication::applicationDirPath() + "/simulated-cameras",
                   {"--scene", scene});
    // The simulator's first output is awaited before the program starts to look for cameras.
    cameras_.waitForReadyRead();
    wizard_application->InitInstance(parts_, {});
    GetMainWindow()->resize(1280, 800);
    // The scene file itself tells how many cameras to wait for. The count has to match exactly, so
    // a camera too many also ends in the exception of WaitUntil.
    const auto count = std::ssize(json::parse(std::ifstream(scene.toStdString()))["cameras"]);
    WaitUntil([count] { return Vistrel::CameraList().Count() == count; });
  }
  // The program and then the camera manager end while the simulator still runs, so neither sees
  // its cameras vanish. The application object itself stays for the next operator.
  ~WizardOperator() override {
    wizard_application->ExitInstance();
    Vistrel::CameraManager::DestroyInstance();
    cameras_.terminate();
    cameras_.waitForFinished();
  }

  CWizardMainDlg& Wizard() { return static_cast<CWizardMainDlg&>(GetMainFrame()->GetWizards()); }
  template <typename Control = QWidget>
  Control* Find(int id) {
    // A control's object name is its number in decimal. The current page is searched before the
    // whole window, so its control wins over one elsewhere with the same number. The result is
    // null if neither has one of that type.
    const QString name = QString::number(id);
    auto* const control = Wizard().GetCurrentPage()->GetWindow()->findChild<Control*>(name);
    return control != nullptr ? control : Wizard().GetWindow()->findChild<Control*>(name);
  }

  // Returns the longest time in which the windows didn't answer, milliseconds.
  double RunFor(std::chrono::milliseconds time) {
    // A timer beats every 2 ms, and the longest gap between beats is the stall: a handler that
    // blocks for 80 ms holds up the next beat and gives about 80. Even an idle program therefore
    // yields about 2 rather than 0.
    QElapsedTimer since;
    qint64 longest = 0;
    QTimer beat;
    connect(&beat, &QTimer::timeout, [&] { longest = std::max(longest, since.restart()); });
    since.start();
    beat.start(2ms);
    // This ends the loop that Run is about to enter; without it Run wouldn't return.
    QTimer::singleShot(time, Qt::PreciseTimer, [] { QCoreApplication::exit(); });
    wizard_application->Run();
    return static_cast<double>(longest);
  }
  // The condition is tested before any event is handled, so one that already holds returns 0 at
  // once. Otherwise it is tested again after every 50 ms, and the result is the worst stall of all
  // these slices.
  double WaitUntil(const std::function<bool()>& condition) {
    double stall = 0;
    const auto longest = picture_folder.isEmpty() ? 180s : 60s;
    for (const QDeadlineTimer patience(longest); !condition();
         stall = std::max(stall, RunFor(50ms))) {
      if (patience.hasExpired()) throw std::runtime_error("the wizard doesn't get on");
    }
    return stall;
  }
  double WaitFor(int button) {
    // The control is looked up anew at each test, since the current page may change while waiting.
    return WaitUntil([=, this] { return Find<QAbstractButton>(button)->isEnabled(); });
  }
  void Click(int button) {
    WaitFor(button);
    QWidget* const control = Find<QAbstractButton>(button);
    // Near the left edge a check box or radio button has its indicator. The middle of a wide one
    // can lie beyond its text, where a click has no effect.
    QTest::mouseClick(control, Qt::LeftButton, {}, {8, control->height() / 2});
    RunFor(20ms);
  }
  // Milliseconds.
  double Open() {
    QElapsedTimer clock;
    clock.start();
    GetMainCommands()->Run(wizard_);
    // Lets the events that the command has posted be handled within the measured time, which thus
    // includes about 1 ms of waiting.
    RunFor(1ms);
    return static_cast<double>(clock.elapsed());
  }
  void ReportFrameRate(benchmark::State& state, const char* figure, QWidget* window) {
    if (!picture_folder.isEmpty()) return;
    constexpr auto kMeasured = 3s;
    paints_ = 0;
    window->installEventFilter(this);
    RunFor(kMeasured);
    window->removeEventFilter(this);
    // The count of kMeasured is 3 because its unit is seconds; written in milliseconds it would
    // spoil the rate. 150 paints give 50 per second.
    ReportAtLeast(state, figure, paints_ / static_cast<double>(kMeasured.count()), 50);
  }

  // At the least size with which the wizard opens, and at those of usual screens that aren't larger
  // than this one.
  void Picture(const QString& name) {
    if (picture_folder.isEmpty()) return;
    QWidget* const window = Wizard().GetWindow();
    const QSize screen = window->screen()->size();
    // It stays at the last one; larger ones are slow to draw.
    for (const QSize size : {QSize(2560, 1440), {1920, 1080}, {800, 640}, {1280, 800}}) {
      if (size.width() > screen.width()) continue;
      // A size that is narrow enough but too high is cut: on a screen of 1366 x 768, 1280 x 800
      // becomes 1280 x 768. The name below takes the window's real size, which its minimum may
      // keep above the one asked for.
      window->setGeometry({{}, size.boundedTo(screen)});
      RunFor(400ms);
      Save(name + '-' + NameOfSize(window->size(), window->devicePixelRatio()), window);
    }
  }
  void Save(const QString& name, QWidget* window) const {
    const QString path = picture_folder + "/" + prefix_ + "-" + name + ".png";
    // This copies what the screen shows, so the window has to be drawn by now; Picture runs the
    // loop for 400 ms beforehand.
    const QPixmap picture = window->screen()->grabWindow(window->winId());
    if (!picture.save(path)) throw std::runtime_error("a picture can't be written");
    std::puts(qUtf8Printable(path));
  }

  // The file lies in a temporary folder that is deleted together with the operator.
  std::string PathOf(const char* name) const { return folder_.filePath(name).toStdString(); }

  ScriptedPrompt prompt;

 protected:
  const QString scene_;

 private:
  bool eventFilter(QObject*, QEvent* event) override {
    // Counts paint events of the watched window itself, not those of its children. Returning false
    // passes every event on; true would keep the window from painting.
    paints_ += event->type() == QEvent::Paint;
    return false;
  }

  const Command wizard_;
  const QString prefix_;
  QTemporaryDir folder_;
  QProcess cameras_;
  WindowParts parts_ = MakeWindowParts();
  int paints_ = 0;
};

// The program's argument, if it has one, is the folder for the pictures.
inline void RunWizardBenchmarks(int argc, char** argv) {
  // Declared first, the desktop outlasts the application, which is reset explicitly below instead
  // of lingering until the static objects are destroyed.
  const BenchmarkDesktop desktop(argc, argv);
  if (argc > 1) picture_folder = argv[1];
  wizard_application.emplace();
  benchmark::RunSpecifiedBenchmarks();
  wizard_application.reset();
}
