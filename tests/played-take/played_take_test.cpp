#include <gtest/gtest.h>

#include <QApplication>
#include <QDeadlineTimer>
#include <QTimer>
#include <filesystem>
#include <sstream>

#include "tests/played-take/material.h"
#include "tests/played-take/user.h"
#include "tests/played-take/window_sight.h"
#include "tools/simulated-video/testing/simulated_video.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/settings.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/program/window_parts.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/shell/timeline/timeline.h"

namespace {

int NumberFromEnvironment(const char* name, int otherwise) {
  const char* const text = getenv(name);
  return text != nullptr ? std::stoi(text) : otherwise;
}

// The real program with its loop, before a user with some takes that are easily told apart. Each
// parameter is the seed of another order of actions. KINETRA_ORDERS is how many of them are tried.
// KINETRA_ORDER repeats the one that a failure tells, which may have been shortened.
class PlayedTake : public testing::TestWithParam<int> {
 protected:
  static void SetUpTestSuite() {
    cVistrelStartupSettings::X().EnableEthernetDevices(false);
    cVistrelStartupSettings::X().EnableUSBDevices(false);
    static const SimulatedVideo machine;
    static const TestFolder folder;
    material_ = folder.path();
    MakeMaterial(material_);
  }
  PlayedTake() {
    std::filesystem::copy(material_, folder_.path());
    MakeProjects(folder_.path(), folder_.path());
    GetSettings().SetString("TakeFolder", folder_.path());
    setenv("HOME", folder_.path().c_str(), 1);  // nothing of the order before is found again
  }
  ~PlayedTake() override {
    CurrentAppMode = AppMode::kCapture;
    Vistrel::CameraManager::DestroyInstance();
  }

  // Lets the user work with the window until he closes it.
  void Run(const std::function<void(User&)>& work) {
    WindowParts parts = MakeWindowParts();
    CMoCapApp application;
    ASSERT_TRUE(application.InitInstance(parts, {}));
    SetVideoPaneLayout(VideoPaneLayout::kRightFifth);
    User user(folder_.path());
    QTimer::singleShot(0, [&] {
      work(user);
      user.CloseWindow();
      QCoreApplication::exit();
    });
    application.Run();
    application.ExitInstance();
  }

  // It looks ten times a second whether they have stopped.
  static void WaitForCamerasPage(User& user) {
    const QDeadlineTimer enough(200);
    while (!enough.hasExpired()) user.LookOn();
    user.LookOn();
  }

  // What still doesn't belong together when the program has had the time to see to it.
  std::vector<std::string> FindLastingFaults(User& user) {
    constexpr int kTurns = 10;
    const QDeadlineTimer patience(std::chrono::seconds(30));
    Timeline::Get().StopPlayback();
    std::vector<std::string> faults;
    do {
      for (int i = 0; i < kTurns; ++i) user.LookOn();
      faults = FindWhatDoesNotBelongTogether(chosen_film_);
    } while (!faults.empty() && !patience.hasExpired());
    if (faults.empty() && !CamerasRunning) faults = FindOldTexts();
    if (!user.GetComplaint().empty()) faults.push_back(user.GetComplaint());
    return faults;
  }

  // False when something is wrong afterwards. A step that isn't possible does nothing.
  bool DoStep(User& user, const Step& step) {
    std::printf("%s, ", step.ToText().c_str());  // before it, as the program may not survive it
    std::fflush(stdout);
    const int played = GetPlayedTakeId();
    const bool did_run = CamerasRunning;
    if (!user.Do(step)) return true;
    ++steps_done_;
    order_ += (order_.empty() ? "" : ", ") + step.ToText();
    // It stays until another take is played.
    if (user.HasChosenFilm()) chosen_film_ = GetShownFilm();
    if (GetPlayedTakeId() != played || user.HasSeenOtherTake()) chosen_film_.reset();
    if (did_run && !CamerasRunning) WaitForCamerasPage(user);
    const std::vector<std::string> faults = FindLastingFaults(user);
    if (faults.empty()) return true;
    std::string text;
    for (const std::string& fault : faults) text += "\n  " + fault;
    text += "\nafter KINETRA_ORDER=\"" + order_ + "\"\nThe user was told:";
    for (const std::string& message : user.GetMessages()) text += "\n  " + message;
    ADD_FAILURE() << text;
    return false;
  }

  static inline std::string material_;
  const TestFolder folder_;
  const SettingsGuard settings_;
  std::string order_;
  int steps_done_ = 0;
  std::optional<std::string> chosen_film_;
};

TEST_P(PlayedTake, IsWhatEveryPlaceShowsWhateverTheUserDid) {
  constexpr int kSteps = 30;
  Run([this](User& user) {
    if (const char* const order = getenv("KINETRA_ORDER")) {
      std::istringstream steps(order);
      for (std::string step; std::getline(steps >> std::ws, step, ',');) {
        if (!DoStep(user, Step::FromText(step))) return;
      }
      return;
    }
    std::mt19937 random(GetParam());
    bool is_good = DoStep(user, {"open project", GetParam()});
    while (is_good && steps_done_ < kSteps) is_good = DoStep(user, User::ThinkOf(random));
  });
}

INSTANTIATE_TEST_SUITE_P(Orders, PlayedTake,
                         testing::Range(0, getenv("KINETRA_ORDER") != nullptr
                                               ? 1
                                               : NumberFromEnvironment("KINETRA_ORDERS", 24)));

}  // namespace
