#pragma once

#include <QWidget>
#include <memory>
#include <string>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/form.h"
#include "workstation/ui/tool_page.h"

class CAVSource;
class CSkeleton2;

// What the main window asks of the panes and bars that other rooms give it.

// The 3D windows.
class ScenePane : public QWidget {
 public:
  enum class Layout : int { kOne = 0, kTwoHorizontal = 1, kTwoVertical = 2, kFour = 3 };

  // The steps of a frame, in their order; false ends the frame. The time is in seconds.
  virtual bool RestoreDevice() = 0;
  virtual bool UpdateFrame(float time, bool clear_scene_changed) = 0;
  virtual bool RenderWindows() = 0;
  virtual bool PresentWindows() = 0;

  // See Host.
  virtual void ReleaseScene() = 0;
  virtual void CreateScene() = 0;
  virtual void AddModel(const std::shared_ptr<CSkeleton2>& model) = 0;
  virtual void RemoveModel(const CSkeleton2& model) = 0;
  virtual void RebuildCameraViews(AppMode mode) = 0;
  virtual void UpdateCameraViews() = 0;
  // CurrentCaptureSpace is another one: markers, gizmos and the preset views' eyes get their sizes.
  virtual void FollowCaptureSpace() = 0;

  virtual void SetLayout(Layout layout) = 0;
  virtual void ShowStatusDialog(bool show) = 0;
  virtual bool IsStatusDialogShown() const = 0;
  // For the active window: the views, kPerspective, kResetView and kFollow.
  virtual void RunViewCommand(Command command) = 0;
  virtual void UpdateViewCommand(Command command, CommandState& state) = 0;
  // Those of the first window.
  virtual std::vector<std::string> GetViewNames() const = 0;
  // To every window.
  virtual void AddCustomView(const std::string& name) = 0;
};

// The windows that show what each camera sees.
class CameraPane : public QWidget {
 public:
  // One for each camera that isn't virtual.
  virtual void CreateCameraWindows() = 0;
  // They let go of the document.
  virtual void DestroyWindows() = 0;
  // In which their images use up this height, as far as that is possible.
  virtual int GetBestWidth(int /*height*/, int /*most*/) const { return 0; }
  // The last step of every frame. Seconds.
  virtual bool SetTime(float time) = 0;
};

// The window in which the scene's video cameras and files show their pictures. Sources work while
// it is hidden.
class VideoSourcePane : public QWidget {
 public:
  // Opens the source in a window of its own. False when it has one already or can't be opened.
  virtual bool ShowSource(CAVSource& source) = 0;
  virtual void CloseSource(CAVSource& source) = 0;
  virtual bool IsSourceChecked(const std::string& name) const = 0;
  // The list follows the document's cameras and files.
  virtual void RefreshSourceList() = 0;
};

// The page of the "Capture" tab. The menu's Start and Record press its buttons, which are check
// buttons, and are enabled as those are.
class CaptureBar : public Form {
 public:
  static constexpr int kRecordButton = 1033;
  static constexpr int kStartButton = 1035;
  static constexpr int kSynchButton = 1222;

  CaptureBar() : Form(150, {}, Flow::kLine) {}

  // The buttons and the next title follow what is going on, see capture_state.h.
  virtual void RefreshButtons(bool cameras_present) = 0;
  // A device has begun or ended the recording: no start delay counts.
  virtual void SetRecording(bool on) = 0;
  // While an input of the synchronisation device times the takes, the bar doesn't.
  virtual void SetRecordingInputActive(bool active) = 0;
};

// The "Cameras" page, as modules and the cameras themselves address it through the main window.
class CameraSettingsPage : public CToolPageDlg {
 public:
  enum class Value : int { kThreshold = 1, kExposure = 2, kIntensity = 3 };
  static constexpr int kFrameRateSlider = 1390;

  CameraSettingsPage() : CToolPageDlg(SettingsPage::kCameras) {}

  virtual int GetValue(Value which) const = 0;
  // These two only change what the page holds and shows, not the cameras.
  virtual void SetValue(Value which, int value) = 0;
  virtual void ShowExposure(int exposure, int minimum, int maximum) = 0;
};
