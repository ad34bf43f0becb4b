// The workstation's road in a terminal: connects and starts the cameras and shows what arrives in
// the document, or plays a take through it.
#include <chrono>
#include <csignal>
#include <cstdio>
#include <optional>
#include <string>

#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "tools/common/calibration.h"
#include "tools/common/terminal_host.h"
#include "tools/common/tool_main.h"
#include "tools/common/watched_document.h"
#include "tools/monitor/display.h"
#include "tools/monitor/following.h"
#include "tools/monitor/group_queue.h"
#include "tools/monitor/options.h"
#include "tools/monitor/take_file.h"
#include "tools/monitor/take_player.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/recording.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/streaming/streaming.h"

namespace {

volatile std::sig_atomic_t interrupted = 0;

// Whatever ends the monitor, a take that is being recorded is saved.
void EndInOrder() {
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    std::signal(signal, [](int) { interrupted = 1; });
  }
  std::signal(SIGPIPE, SIG_IGN);  // The display notices when nobody reads any more.
}

// False, with a message, when no camera came up.
bool Connect() {
  constexpr int kFrameRate = 120;  // frames per second; what the cameras themselves begin with
  std::fputs("Looking for cameras…\n", stderr);
  ConnectCameras();
  const Vistrel::CameraList list;
  for (int i = 0; i < list.Count(); ++i) {
    std::fprintf(stderr, "%-24s %s\n", list[i].Name(), Vistrel::CameraStateText(list[i].State()));
  }
  if (DocGetCameraCount() == 0) {
    for (const std::string& sentence : DescribeUnavailableDevices()) {
      std::fprintf(stderr, "%s\n", sentence.c_str());
    }
    std::fputs("No camera came up. Are they switched on and on a network of this computer?\n",
               stderr);
    return false;
  }
  ApplyFrameRate(kFrameRate, true);
  return true;
}

// Everything that arrives belongs to the take, if one is to be recorded. False when it can't be.
bool Start(GroupQueue& groups, bool record) {
  const FrameGroupPause pause;
  while (groups.Take()) continue;  // stragglers of the cameras' warming up
  StartStopAllCameras(true);
  return !record || SetRecordingState(true);
}

// Stragglers belong to no take.
void Stop(GroupQueue& groups) {
  const FrameGroupPause pause;
  StartStopAllCameras(false);
  groups.Close();
}

// One group at a time: whoever is behind the cameras may never see the end of the queue.
void ShowNext(GroupQueue& groups, Display& display) {
  if (const std::optional<SeenGroup> group = groups.Take()) {
    display.Show(*group);
  } else {
    groups.Wait(std::chrono::milliseconds(100));
  }
}

// What had arrived when the cameras stopped. A further Ctrl+C does without it.
void ShowTheRest(GroupQueue& groups, Display& display) {
  interrupted = 0;
  for (auto group = groups.Take(); group && !interrupted; group = groups.Take()) {
    display.Show(*group);
  }
}

// False when it failed.
bool RunCameras(const Options& options) {
  EndInOrder();
  GroupQueue groups;
  WatchedDocument document(
      [&groups](const Vistrel::FrameGroup& group) { groups.Add(SeenGroup(group)); });
  const StreamingLifetime streaming;
  UseModels(document, options);
  std::optional<TakeFile> take;
  if (!options.record.empty()) take.emplace(document, options.record);
  if (!Connect()) return false;
  const std::string& calibration =
      options.calibration.empty() ? options.scene : options.calibration;
  if (!calibration.empty()) UseCalibration(document, calibration);

  Display display(options);
  if (!StartFollowing(options) || !Start(groups, take.has_value())) return false;
  while (!interrupted && !display.IsOver() && !Recording::Get().HasBrokenOff()) {
    ShowNext(groups, display);
    display.Refresh();
  }
  Stop(groups);
  ShowTheRest(groups, display);
  return !take || take->Finish();
}

bool Run(const Options& options) {
  const std::string recovered = RecoverRecordings();
  if (!recovered.empty()) std::fprintf(stderr, "%s\n", recovered.c_str());
  TerminalHost host;
  if (options.play.empty()) return RunCameras(options);
  return PlayTake(options) && !host.HasShownMessages();
}

}  // namespace

int main(int argc, char** argv) {
  const int status = RunTool(argc, argv, kUsage, ReadOptions, Run);
  if (Vistrel::CameraManager::IsActive()) Vistrel::CameraManager::X().Shutdown();
  return status;
}
