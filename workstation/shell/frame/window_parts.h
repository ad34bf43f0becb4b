#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "workstation/shell/frame/assets_pane.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/shell/timeline/timeline_editor.h"
#include "workstation/ui/panes.h"

class CTimeFrameBar;

class CMainFrame;

// The windows' process-wide objects, which other rooms give to the main window. They are made after
// the application object, outlive the main window, and end in the reverse of their order here. All
// of them are there; tests take those of shell/testing.
struct WindowParts {
  std::unique_ptr<ScenePane> scene_pane;
  std::unique_ptr<CameraPane> camera_pane;
  std::unique_ptr<CaptureBar> capture_bar;
  // A window of its own, in front of the main window.
  std::unique_ptr<VideoSourcePane> video_source_pane;
  // The main window takes them over, and puts them in the order of its tabs.
  std::vector<std::unique_ptr<CToolPageDlg>> pages;
  // Makes the track editor for the main window's timeline, which takes it over.
  std::function<std::unique_ptr<TimelineEditor>(CTimeFrameBar& bar)> make_timeline_editor;
  // The main window owns what this makes.
  std::function<AssetsPane*(CMainFrame& frame)> make_assets_pane;
  std::function<std::unique_ptr<WizardFrame>(CMainFrame& frame)> make_wizards;
  // Opens the document's skeleton with this index in what make_wizards has made.
  std::function<void(WizardFrame& wizards, int skeleton)> edit_skeleton;
  // Runs the camera selection, with the cameras of these ids checked. True when it was confirmed.
  std::function<bool(QWidget* parent, const std::vector<int32_t>* ids)> select_cameras;
};
