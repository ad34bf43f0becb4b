// The road of the cameras' frames in a terminal: finds and starts the cameras, groups their frames
// and shows what arrives.
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "camera-library/core/camera_module.h"
#include "camera-library/core/frame_group.h"
#include "camera-library/core/module_sync.h"
#include "camera-library/core/precision_time_base.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "tools/monitor/camera_watch.h"
#include "tools/monitor/options.h"
#include "tools/monitor/statistics.h"
#include "tools/monitor/take_player.h"
#include "tools/monitor/take_recorder.h"
#include "workstation/base/archive.h"

namespace {

using namespace std::chrono_literals;

volatile std::sig_atomic_t interrupted = 0;

// Wakes the monitor when a group is ready.
class GroupSignal : public Vistrel::cModuleSyncListener {
 public:
  void FrameGroupAvailable() override {
    {
      std::lock_guard guard(mutex_);
      ready_ = true;
    }
    event_.notify_one();
  }

  void Wait() {
    std::unique_lock guard(mutex_);
    event_.wait_for(guard, 100ms, [this] { return ready_; });
    ready_ = false;
  }

 private:
  std::mutex mutex_;
  std::condition_variable event_;
  bool ready_ = false;
};

// All cameras that came up, with a reference on each.
std::vector<Vistrel::Camera*> FindCameras() {
  std::vector<Vistrel::Camera*> cameras;
  Vistrel::CameraManager::X().WaitForInitialization();
  const Vistrel::CameraList list;
  for (int i = 0; i < list.Count(); ++i) {
    std::fprintf(stderr, "%-24s %s\n", list[i].Name(), Vistrel::CameraStateText(list[i].State()));
    Vistrel::Camera* camera = Vistrel::CameraManager::X().GetCamera(list[i].UID());
    if (camera != nullptr) cameras.push_back(camera);
  }
  return cameras;
}

// Takes every waiting group and shows it as the options say.
class Display {
 public:
  explicit Display(const Options& options) : options_(options) {}

  void Show(Vistrel::FrameGroup& group) {
    if (first_) since_first_.CatchUp();
    first_ = false;
    if (options_.json) {
      std::printf("%s\n", GroupAsJson(group).c_str());
      std::fflush(stdout);
    } else {
      statistics_.Add(group);
    }
  }

  // Writes the figures of each second over those of the last.
  void Refresh() {
    if (options_.json || since_refresh_.Elapsed() < 1) return;
    const std::string report = statistics_.Report(since_refresh_.Elapsed());
    since_refresh_.CatchUp();
    constexpr const char* kEraseBelow = "\033[J";
    if (lines_ > 0) std::printf("\033[%dA%s", lines_, kEraseBelow);
    std::fputs(report.c_str(), stdout);
    std::fflush(stdout);
    lines_ = static_cast<int>(std::count(report.begin(), report.end(), '\n'));
  }

  // Says which cameras have gone or come up.
  void ReportChanges() {
    if (since_look_.Elapsed() < 0.25) return;
    since_look_.CatchUp();
    const std::string changes = camera_watch_.Changes();
    if (changes.empty()) return;
    std::fputs(changes.c_str(), stderr);
    lines_ = 0;  // the next figures go below
  }

  bool IsOver() const {
    return interrupted ||
           (options_.seconds > 0 && !first_ && since_first_.Elapsed() >= options_.seconds);
  }

 private:
  const Options& options_;
  Statistics statistics_;
  cPrecisionTimeBase since_first_;
  cPrecisionTimeBase since_refresh_;
  CameraWatch camera_watch_;
  cPrecisionTimeBase since_look_;
  bool first_ = true;
  int lines_ = 0;  // of the report on the screen
};

// Shows what the cameras deliver, and records it when there is a recorder. False when the recording
// failed.
bool Monitor(const std::vector<Vistrel::Camera*>& cameras, const Options& options,
             TakeRecorder* recorder) {
  GroupSignal signal;
  Vistrel::cModuleSync synchroniser;
  synchroniser.SetAllowIncompleteGroups(true);
  synchroniser.SetTimeStampMode(Vistrel::cModuleSync::kFromFrameID);
  synchroniser.ResetTimeStamp();
  synchroniser.AttachListener(&signal);
  for (Vistrel::Camera* camera : cameras) {
    synchroniser.AddCamera(camera, recorder != nullptr ? recorder->AddCamera(*camera) : 0);
  }
  if (recorder != nullptr && !recorder->Start()) return false;
  for (Vistrel::Camera* camera : cameras) {
    camera->SetVideoType(eVideoMode::kObject);
    camera->Start();
  }

  Display display(options);
  while (!display.IsOver()) {
    signal.Wait();
    while (Vistrel::FrameGroup* group = synchroniser.GetFrameGroup()) {
      if (recorder != nullptr) recorder->Add(*group);
      display.Show(*group);
      group->Release();
    }
    display.Refresh();
    display.ReportChanges();
  }

  for (Vistrel::Camera* camera : cameras) camera->Stop();
  synchroniser.RemoveAllCameras();
  return recorder == nullptr || recorder->Finish();
}

// The exit code.
int RunCameras(const Options& options) {
  std::unique_ptr<TakeRecorder> recorder;
  try {
    if (!options.record.empty()) recorder = std::make_unique<TakeRecorder>(options.record);
  } catch (const ArchiveError& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
  std::fputs("Looking for cameras…\n", stderr);
  const std::vector<Vistrel::Camera*> cameras = FindCameras();
  bool success = false;
  if (cameras.empty()) {
    std::fputs("No camera came up. Are they switched on and on a network of this computer?\n",
               stderr);
  } else {
    success = Monitor(cameras, options, recorder.get());
  }
  for (Vistrel::Camera* camera : cameras) camera->Release();
  Vistrel::CameraManager::X().Shutdown();
  return success ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  std::string error;
  const std::optional<Options> options = ParseOptions(argc, argv, error);
  if (!options) {
    std::fprintf(stderr, "%s\n%s", error.c_str(), kUsage);
    return 2;
  }
  if (options->help) {
    std::fputs(kUsage, stdout);
    return 0;
  }
  std::signal(SIGINT, [](int) { interrupted = 1; });
  std::signal(SIGTERM, [](int) { interrupted = 1; });

  if (!options->play.empty()) return PlayTake(options->play, options->json) ? 0 : 1;
  return RunCameras(*options);
}
