/*
 * Simple parts from which a test can build the main window without its real panes, pages and
 * wizards. MakeNotingParts() puts them together; those that note calls all write to the same
 * CallNotes, so a test can also check the order of calls across parts. They hold the notes by
 * reference, so the notes must outlive the parts and every wizard made later. Other parts keep
 * what they were told in public fields, or do nothing.
 */
#pragma once

#include <QPushButton>
#include <array>
#include <string>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/shell/frame/window_parts.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/ui/form_rows.h"

// Panes, bars and pages that only note what the main window asks of them.

class CallNotes {
 public:
  // Compared with the whole note, numbers and names included: "present" makes PresentWindows()
  // answer false each time until this is changed. It has no effect on calls that return nothing.
  std::string failing;  // the call that answers false

  bool Note(const std::string& call) {
    // Noted before the comparison, so a call that is made to fail shows up among the notes too.
    calls_.push_back(call);
    return call != failing;
  }
  // Those since the last time.
  std::vector<std::string> Take() { return std::exchange(calls_, {}); }

 private:
  std::vector<std::string> calls_;
};

// Layouts and commands are noted by number, as in "layout 2". Changes of models, the status dialog
// and the queries leave no note.
class NotingScenePane : public ScenePane {
 public:
  explicit NotingScenePane(CallNotes& notes) : notes_(notes) {}

  // These four pass on the answer of Note(), so a test can let a frame fail at a step of its
  // choice.
  bool RestoreDevice() override { return notes_.Note("restore"); }
  bool UpdateFrame(float, bool) override { return notes_.Note("update"); }
  bool RenderWindows() override { return notes_.Note("render"); }
  bool PresentWindows() override { return notes_.Note("present"); }
  void ReleaseScene() override { notes_.Note("release scene"); }
  void CreateScene() override { notes_.Note("create scene"); }
  // The pointer isn't kept, so the pane doesn't prolong the life of a model.
  void AddModel(const std::shared_ptr<CSkeleton2>&) override {}
  void RemoveModel(const CSkeleton2&) override {}
  void RebuildCameraViews(AppMode) override { notes_.Note("rebuild views"); }
  void UpdateCameraViews() override { notes_.Note("update views"); }
  void FollowCaptureSpace() override { notes_.Note("capture space"); }
  void SetLayout(Layout layout) override { notes_.Note(Format("layout %d", int(layout))); }
  // Kept instead of noted, so that IsStatusDialogShown() answers with what was set last.
  void ShowStatusDialog(bool show) override { shows_strip_ = show; }
  bool IsStatusDialogShown() const override { return shows_strip_; }
  void RunViewCommand(Command command) override { notes_.Note(Format("view %d", int(command))); }
  void UpdateViewCommand(Command, CommandState&) override {}
  // The same single name each time; AddCustomView() notes a new one but doesn't add it here.
  std::vector<std::string> GetViewNames() const override { return {"View 1"}; }
  void AddCustomView(const std::string& name) override { notes_.Note("add " + name); }

 private:
  CallNotes& notes_;
  bool shows_strip_ = true;
};

class NotingCameraPane : public CameraPane {
 public:
  explicit NotingCameraPane(CallNotes& notes) : notes_(notes) {}

  void CreateCameraWindows() override { notes_.Note("create camera windows"); }
  void DestroyWindows() override { notes_.Note("destroy camera windows"); }
  bool SetTime(float) override { return notes_.Note("camera time"); }
  // A test sets best_width, and the caller's limit still holds: 300 with a limit of 200 gives 200.
  int GetBestWidth(int, int most) const override { return std::min(best_width, most); }

  int best_width = 0;

 private:
  CallNotes& notes_;
};

// Starts the cameras and records at once.
class PlainCaptureBar : public CaptureBar {
 public:
  void RefreshButtons(bool cameras_present) override {
    // The Start button also stops the cameras, so it needs only their presence, while Record needs
    // them running.
    EnableItem(kStartButton, cameras_present);
    EnableItem(kRecordButton, CamerasRunning);
    Load();
  }
  void SetRecording(bool on) override {
    SetRecordingState(on);
    Load();
  }
  // Kept for a test to read; the buttons don't depend on it.
  void SetRecordingInputActive(bool active) override { timed_by_device = active; }

  bool timed_by_device = false;

 private:
  void Build(FormRows& rows) override {
    // Both buttons go by the real state, not by their check marks, which a click flips by itself.
    // OnLoad() sets the marks to that state again.
    rows.Button(kStartButton, "Start", [] { StartStopAllCameras(!CamerasRunning); })
        ->setCheckable(true);
    rows.Button(kRecordButton, "Record", [] { SetRecordingState(!Recording::Get().IsRunning()); })
        ->setCheckable(true);
  }
  void OnLoad() override {
    Item<QPushButton>(kStartButton)->setChecked(CamerasRunning);
    Item<QPushButton>(kRecordButton)->setChecked(Recording::Get().IsRunning());
  }
};

class NotingPage : public CToolPageDlg {
 public:
  NotingPage(SettingsPage id, CallNotes& notes) : CToolPageDlg(id), notes_(notes) {}

  void UpdatePage(bool reset) override {
    // The number tells apart the pages that share the notes: page 3 gives "reset 3" or "page 3".
    notes_.Note(Format("%s %d", reset ? "reset" : "page", GetId()));
  }
  // The archive is left alone, so a test learns which blocks were asked for and in which order,
  // but no data is read or written.
  void SerializePage(CMoCapArchive&) override { notes_.Note(Format("block %d", GetId())); }

 private:
  void Build(FormRows&) override {}

  CallNotes& notes_;
};

class PlainCameraPage : public CameraSettingsPage {
 public:
  std::array<int, 3> values = {150, 55, 15};
  std::pair<int, int> exposure_range;

  // Values 1 to 3 are kept at the indices 0 to 2. For any other, at() throws std::out_of_range.
  int GetValue(Value which) const override { return values.at(static_cast<int>(which) - 1); }
  void SetValue(Value which, int value) override { values.at(static_cast<int>(which) - 1) = value; }
  void ShowExposure(int exposure, int minimum, int maximum) override {
    // The same place that GetValue() and SetValue() use for the Value with the number 2, so a
    // shown exposure can be read back there.
    values[1] = exposure;
    exposure_range = {minimum, maximum};
  }

 private:
  void Build(FormRows&) override {}
};

// Notes frames, wand data and the end of wanding, and ignores the other notifications. Exit()
// agrees each time, so this wizard never refuses to be left.
class NotingWizard : public WizardFrame {
 public:
  bool Exit() override { return true; }
  void Abandon() override {}
  explicit NotingWizard(CallNotes& notes) : notes_(notes) {}

  // A test sets these two to choose the answers of IsShown() and UsesLiveCameras().
  bool shown = true;
  bool live = false;

  bool IsShown() const override { return shown; }
  void RenderFrame(float) override { notes_.Note("wizard frame"); }
  void RefreshViews() override {}
  void RefreshCameraViews() override {}
  void RefreshCameraButtons(bool) override {}
  void FollowCaptureSpace() override {}
  bool UsesLiveCameras() const override { return live; }
  bool IsWanding() const override { return false; }
  void RecordWandData(bool) override { notes_.Note("record wand"); }
  void ShowExposure(int, int, int) override {}
  void OnWandingDone() override { notes_.Note("wanding done"); }

 private:
  CallNotes& notes_;
};

// Accepts no source and reports none as checked. The overrides are private, so they are called
// through the base class.
class EmptyVideoSourcePane : public VideoSourcePane {
  bool ShowSource(CAVSource&) override { return false; }
  void CloseSource(CAVSource&) override {}
  bool IsSourceChecked(const std::string&) const override { return false; }
  void RefreshSourceList() override {}
};

class EmptyAssetsPane : public AssetsPane {
  void UpdateTree(AssetGroup) override {}
  void EnableTree(bool) override {}
  void RenameMarkerset(int) override {}
  void ClearAVProperties() override {}
  void UpdateAVPropertiesFrameRate() override {}
};

// Takes no CallNotes: it counts the reloads and keeps the last frame and view in fields, where a
// test can read them.
struct NotingTimelineEditor : TimelineEditor {
  void ShowTracks(int) override {}
  QWidget* GetGraphPanel() override { return graph; }
  QWidget* GetMarkerList() override { return list; }
  void Reload() override { ++reloads; }
  void FillMarkerList() override {}
  void FollowModels() override {}
  void SetCurrentFrame(int current) override { frame = current; }
  void SetFrameRange(int first, int last) override { view = {first, last}; }

  // Neither widget has a parent at first. CTimeFrameBar::SetEditor() adds them to its grid, which
  // makes the bar their parent and owner.
  QWidget* const graph = new QWidget;
  QWidget* const list = new QWidget;
  int reloads = 0;
  // Stays -1 until the first SetCurrentFrame().
  int frame = -1;
  std::pair<int, int> view;
};

// All of them. A test that is about one puts the real one in its place.
inline WindowParts MakeNotingParts(CallNotes& notes) {
  WindowParts parts;
  parts.scene_pane = std::make_unique<NotingScenePane>(notes);
  parts.camera_pane = std::make_unique<NotingCameraPane>(notes);
  parts.capture_bar = std::make_unique<PlainCaptureBar>();
  for (const SettingsPage id : {SettingsPage::kStreaming, SettingsPage::kDisplay,
                                SettingsPage::kTracking, SettingsPage::kReconstruction}) {
    parts.pages.push_back(std::make_unique<NotingPage>(id, notes));
  }
  parts.pages.push_back(std::make_unique<PlainCameraPage>());
  parts.video_source_pane = std::make_unique<EmptyVideoSourcePane>();
  parts.make_assets_pane = [](CMainFrame&) { return new EmptyAssetsPane; };
  parts.make_timeline_editor = [](CTimeFrameBar&) {
    return std::make_unique<NotingTimelineEditor>();
  };
  // Captured by reference, since a wizard is made only when this is called, after the function has
  // returned.
  parts.make_wizards = [&notes](CMainFrame&) { return std::make_unique<NotingWizard>(notes); };
  parts.edit_skeleton = [](WizardFrame&, int) {};
  // Answers at once without a dialog, which would keep a test waiting.
  parts.select_cameras = [](QWidget*, const std::vector<int32_t>*) { return false; };
  return parts;
}

// For tests that don't look at the notes.
inline WindowParts MakeQuietParts() {
  // Static because the parts keep a reference to it, which would dangle if this were an ordinary
  // local. All quiet parts share it.
  static CallNotes nobody_reads_them;
  return MakeNotingParts(nobody_reads_them);
}
