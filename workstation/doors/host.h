#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/base/app_mode.h"

// Messages that the program's main window handles. The numbers are its contract with modules; what
// the two values mean stands behind each.
enum class HostMessage : int {
  kStatus = 3184,        // a StatusPane, its new state
  kSynchronised = 3185,  // 1 when the cameras' frames belong together by frame ID, else 0
  kSyncSettingsChanged = 3186,
  kDeviceRecording = 3187,  // 1 when the synchronisation device has started a recording, else 0
  kCameraPageValue = 3195,  // 1 threshold, 2 exposure, 3 intensity; the new value
  kFrameRate = 3196,        // frames per second, 1 when the exposures must fit it
  kExposureRange = 3197,    // exposure, the least one in the low and the most in the high 16 bits
  kSetResidual = 3201,      // millimetres
  kResetCameraWindow = 3225,
  kRefreshTakes = 32908,  // takes were added, removed or renamed
};

// The panes of the status bar, and their states.
enum class StatusPane : int {
  kCameras = 61204,         // 0 none, 1 stopped, 2 started, 3 recording
  kCalibration = 61205,     // 1 when there is one
  kReconstruction = 61206,  // 1 while it runs
  kTracking = 61207,        // 1 while it runs
  kSynchronisation = 61208,
};

// The groups of the assets tree.
enum class AssetGroup : int {
  kProject = 10,  // the whole tree
  kCameras = 20,
  k2DTakes = 30,
  k3DTakes = 40,
  kSkeletons = 50,
  kRigidBodies = 60,
  kFaceTemplates = 70,
  kSceneCameras = 80,
  kSceneVideos = 90,  // and greyscale takes
};

enum class SettingsPage : int {
  kAll = 0,
  kReconstruction = 145,
  kCameras = 154,
  kDisplay = 156,
  kTracking = 171,
  kStreaming = 221,
};

// How the capture reaches whoever sits in front of it. The workstation's shell implements it;
// without a window there is the headless host, which writes messages to the log and never asks
// back. Unless it says otherwise, a call comes from the user interface's thread.
class Host {
 public:
  virtual ~Host() = default;

  // One clear sentence for the user, to be confirmed.
  virtual void ShowMessage(const std::string& text) = 0;
  // Shown while something takes its time; calls may nest.
  virtual void BeginWait() {}
  virtual void EndWait() {}
  // Delivered later, on the user interface's thread; any thread may post.
  virtual void PostMessage(HostMessage /*message*/, int /*first*/ = 0, int /*second*/ = 0) {}
  // Lets the user choose one of several codecs; empty when the user cancels.
  virtual std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& codecs,
                                                      std::string_view preferred) = 0;

  // Views and render objects show what is in the document. They let go of it before it is deleted,
  // and begin anew afterwards.
  virtual void ReleaseScene() {}
  virtual void CreateScene() {}
  // The cameras, the takes or the mode have changed.
  virtual void RefreshViews(AppMode /*mode*/) {}
  // The cameras' calibrations have changed.
  virtual void RefreshCameraViews() {}

  // Bars and panels read again what they show.
  virtual void RefreshAssets(AssetGroup /*group*/) {}
  virtual void RefreshSettings(SettingsPage /*page*/) {}
  // The timeline; it is at least so many frames long.
  virtual void RefreshTimeline(int /*frames*/ = 0) {}
  virtual void ShowAppMode(AppMode /*mode*/) {}
  // The buttons that start the cameras and a recording.
  virtual void RefreshCameraButtons(bool /*cameras_present*/) {}
  // New and Open, which wait while the cameras run.
  virtual void EnableFileButtons(bool /*enabled*/) {}
  // All panes of the status bar.
  virtual void ResetStatus() {}
  virtual void AddRecentFile(const std::string& /*path*/) {}
};

// The host in charge; the headless one until another is set. Null sets the headless one again.
Host& GetHost();
void SetHost(Host* host);

// Any thread may call it.
inline void ShowStatus(StatusPane pane, int state) {
  GetHost().PostMessage(HostMessage::kStatus, static_cast<int>(pane), state);
}

// Shows that the program is busy, for as long as it exists.
class WaitCursor {
 public:
  WaitCursor() { GetHost().BeginWait(); }
  ~WaitCursor() { GetHost().EndWait(); }
  WaitCursor(const WaitCursor&) = delete;
  WaitCursor& operator=(const WaitCursor&) = delete;
};
