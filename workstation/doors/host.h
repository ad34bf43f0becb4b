#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/base/app_mode.h"

class CAVSource;
class CMoCapArchive;
class CSkeleton2;

// Messages that the program's main window handles. The numbers are its contract with modules; what
// the two values mean stands behind each.
enum class HostMessage : int {
  kStatusText = 3174,    // it has changed
  kStatus = 3184,        // a StatusPane, its new state
  kSynchronised = 3185,  // 1 when the cameras' frames belong together by frame ID, else 0
  kSyncSettingsChanged = 3186,
  kDeviceRecording = 3187,     // 1 to begin a take; or 0 to end it, and a RecordingEnd
  kGetCameraPageValue = 3194,  // which one, as below; the answer is its value
  kCameraPageValue = 3195,     // 1 threshold, 2 exposure, 3 intensity; the new value
  kFrameRate = 3196,           // frames per second, 1 when the exposures must fit it
  kExposureRange = 3197,     // exposure, the least one in the low and the most in the high 16 bits
  kStartStopCameras = 3198,  // for the calibration wizard: 1 to start
  kRecordWandData = 3199,    // 1 to begin a take of the wand
  kRecordWandDataIfWanding = 3200,  // the same
  kSetResidual = 3201,              // millimetres
  kWandingDone = 3202,
  kResetCameraWindow = 3225,  // to the main window: nothing, a model whose markers to rename
  kUpdateAssets = 3234,       // an AssetGroup
  kNewsAvailable = 3275,      // the version of the news
  kUpdateAvailable = 3276,
  kRefreshTakes = 32908,  // takes were added, removed or renamed
};

// Why a take is to be ended. Ending one that has broken off tells the user what happened.
enum class RecordingEnd : int {
  kByDevice = 1,   // the synchronisation device's recording input went off
  kBrokenOff = 2,  // nothing more can be recorded
};

// The panes of the status bar, and their states.
enum class StatusPane : int {
  kCameras = 61204,          // a CameraState, and what ShowCameraStatus adds to it
  kCalibration = 61205,      // a CalibrationState
  kReconstruction = 61206,   // 1 while it runs
  kTracking = 61207,         // 1 while it runs; the bar itself looks whether it finds anything
  kSynchronisation = 61208,  // 1 when the cameras keep step
};
enum CameraState : int { kNoCameras, kCamerasStopped, kCamerasStarted, kCamerasRecording };
enum CalibrationState : int { kNotCalibrated, kCalibrated, kPartlyCalibrated };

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

// What a file holds, by the numbers that callers pass.
enum class DataKind : int {
  kAny = 0,
  kProject = 1,
  kCalibration = 2,
  k2DTake = 3,
  k3DTake = 4,
  kSkeleton = 5,
  kRigidBody = 6,
  kFaceTemplate = 7,
  kBvh = 8,
  kC3d = 9,
  kTrc = 10,
  kMesh = 11,
  kSceneVideo = 12,
  kFbx = 13,
  kSkeletonFbx = 14,
  kGrayscaleTake = 15,
  kMotion = 16,
};

// What a command has changed, so that all who show it follow. A command doesn't know who they are.
enum class Change {
  kCameras,       // which ones there are
  kCalibrations,  // theirs; or the synchronisation that belongs to them
  kTakes,         // which ones there are, what they are called, and which is the current one
  kModels,        // the same for models, and what is drawn of them
  kVideos,        // video cameras, video files and greyscale takes
  kProject,       // all of that
};

enum class Answer { kYes, kNo, kCancel };

// How the capture reaches whoever sits in front of it. The workstation's shell implements it;
// without a window there is the headless host, which writes messages to the log and never asks
// back. Unless it says otherwise, a call comes from the user interface's thread.
class Host {
 public:
  virtual ~Host() = default;

  // One clear sentence for the user, to be confirmed.
  virtual void ShowMessage(const std::string& text) = 0;
  // What a command has done, told in passing: "Exported Take_t01.bvh". Whoever does something whose
  // success can't be seen at once says so here.
  virtual void TellDone(const std::string& /*text*/) {}
  // kCancel when nobody is there to answer.
  virtual Answer AskYesNoCancel(const std::string& /*question*/) { return Answer::kCancel; }
  // Whether a take that is being recorded may end for what was just asked for. Without anybody in
  // front of the capture, whoever asks for it knows.
  virtual bool MayEndTake() { return true; }
  // Asks where a file has gone; empty when the user cancels.
  virtual std::optional<std::string> LocateFile(DataKind /*kind*/, const std::string& /*path*/) {
    return {};
  }
  // Lets the user choose among the connected cameras; those with these ids are proposed.
  virtual void SelectCameras(const std::vector<int32_t>* /*ids*/ = nullptr) {}
  // Shown while something takes its time; calls may nest.
  virtual void BeginWait() {}
  virtual void EndWait() {}
  // All that waits for the disk or for a device, perhaps for minutes, is done here: one work after
  // the other, and after each what is to follow it. A host with windows has another thread do the
  // work and returns at once. Neither of the two throws. See disk_steps.h for longer ones.
  virtual void DoOnDisk(
      std::function<void()> work, std::function<void()> then = [] {}) {
    work();
    then();
  }
  // For whoever can't go on before something is done on the disk. Meanwhile the windows live on and
  // show the share that is done, from 0 to 1; whatever else is asked for or posted waits for its
  // turn.
  virtual void WaitUntil(const std::function<bool()>& /*is_done*/, const std::string& /*what*/,
                         const std::function<double()>& /*get_share*/) {}
  // Whether somebody waits so, in the middle of what he does to the document. Nobody may begin
  // anything else then.
  virtual bool IsHeldUp() const { return false; }
  // Both in one: returns when the work is done, and throws what it throws.
  void WaitForDisk(const std::string& what, const std::function<void()>& work,
                   const std::function<double()>& get_share);
  // Delivered later, on the user interface's thread; any thread may post.
  virtual void PostMessage(HostMessage /*message*/, int /*first*/ = 0, int /*second*/ = 0) {}
  // Handled at once; returns the answer of a message that has one, else 0.
  virtual int SendMessage(HostMessage /*message*/, int /*first*/ = 0, int /*second*/ = 0) {
    return 0;
  }
  // Lets the user choose one of several codecs; empty when the user cancels.
  virtual std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& codecs,
                                                      std::string_view preferred) = 0;

  // Views and render objects show what is in the document. They let go of it before it is deleted,
  // and begin anew afterwards.
  virtual void ReleaseScene() {}
  virtual void CreateScene() {}
  // The cameras, the takes or the mode have changed. Unlike all that NoteChange() brings up to date
  // this happens at once, because windows hold cameras.
  virtual void RefreshViews(AppMode /*mode*/) {}
  // Whoever shows it follows once the command is done. See NoteChange() below.
  virtual void OnChange(Change /*change*/) {}

  virtual void ClearSelection() {}
  // A model that was loaded is drawn from now on, and its attached views join the windows' own.
  virtual void AddModelToScene(const std::shared_ptr<CSkeleton2>& /*model*/) {}
  virtual void RemoveModelFromScene(const CSkeleton2& /*model*/) {}
  // CurrentCaptureSpace has changed.
  virtual void FollowCaptureSpace() {}
  // The track editor shows a trajectory; unlabelled ones are counted behind the others.
  virtual void ShowTrack(int /*trajectory*/) {}

  // The windows that show the scene's video sources. Without windows no source is opened.
  // Opens the source in a window of its own; false when that fails.
  virtual bool ShowSceneVideo(CAVSource& /*source*/) { return false; }
  virtual void CloseSceneVideo(CAVSource& /*source*/) {}
  virtual bool IsSceneVideoShown(const std::string& /*name*/) { return false; }

  // The settings of all pages get their defaults.
  virtual void ResetSettings() {}
  // The blocks of all pages in a project file. Without windows there are none.
  virtual void SerializeSettings(CMoCapArchive& /*archive*/) {}
  // The timeline begins anew, with the data that is played now. This happens at once, because it
  // also seeks in them.
  virtual void RefreshTimeline() {}
  virtual void StopPlayback() {}
  virtual void ShowAppMode(AppMode /*mode*/) {}
  // New and Open, which wait while the cameras run. The buttons that start them follow, too.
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

// To be said by whoever changes something, and as often as it does.
inline void NoteChange(Change change) { GetHost().OnChange(change); }

// Shows that the program is busy, for as long as it exists.
class WaitCursor {
 public:
  WaitCursor() { GetHost().BeginWait(); }
  ~WaitCursor() { GetHost().EndWait(); }
  WaitCursor(const WaitCursor&) = delete;
  WaitCursor& operator=(const WaitCursor&) = delete;
};
