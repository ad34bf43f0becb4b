/*
 * Fills the menus and ties commands to what they do and to how their entries look. The handler
 * functions register an action with commands_ and, where an entry can be checked, disabled or
 * renamed, a function that fills in its CommandState. Those functions read the mode, buttons,
 * windows or scene when they are called, so no second copy of that state is kept here. Bars and
 * windows are captured as pointers and therefore have to exist before the handlers are registered.
 */
#include <QAbstractButton>
#include <QMenu>
#include <QMenuBar>
#include <algorithm>
#include <utility>

#include "workstation/cameras/capture_state.h"
#include "workstation/document/items/current_take.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/bars/settings_tabs.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/bars/status_text_bar.h"
#include "workstation/shell/bars/tool_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/ui/add_view_dialog.h"

void CMainFrame::CreateMenus() {
  using enum Command;
  const auto add = [this](const char* title, std::initializer_list<Command> commands) {
    commands_.FillMenu(menuBar()->addMenu(title), commands);
  };
  add("&File", {kNewProject, kOpenProject, kSaveProject, kSaveProjectAs, kSeparator, kOpenData,
                kSaveData, kExport, kSeparator, kRecentFile1, kRecentFile2, kRecentFile3,
                kRecentFile4, kSeparator, kExit});
  add("&Edit", {kUndo, kSeparator, kTrajectorize});
  add("&Views", {kOneView, kTwoHorizontalViews, kTwoVerticalViews, kFourViews, kSeparator,
                 kViewFront, kViewBack, kViewLeft, kViewRight, kViewTop, kViewBottom, kViewUser,
                 kSeparator, kPerspective, kFollow, kResetView, kSeparator, kAddView});
  add("&Cameras",
      {kSelectCameras, kStartCameras, kRecord, kSeparator, kSynchronization, kCalibrate});
  // The letter after the ampersand opens a menu from the keyboard, and each title needs one of its
  // own: Windows has the W and Views the V, hence the z here and the o in Volume.
  add("Wi&zards", {kCalibrationWizard, kSkeletonWizard, kRigidBodyWizard, kFaceWizard});
  add("&Mode", {kCaptureMode, kEditMode});
  add("V&olume", {kFullBodySpace, kFacialSpace});
  add("&Windows",
      {kAssetsPane, kSettingsPane, kModeBar, kDVCameraWindow, kSeparator, kToolBar, kStatusBar,
       kFpsBar, kSeparator, kShowAllBars, kHideAllBars, kSeparator, kSetLayoutAsDefault});
  add("&Help", {kNews, kNewsCheckOnStartup, kSeparator, kCheckForUpdates, kUpdatesCheckOnStartup,
                kSeparator, kAbout});
}

void CMainFrame::HandleModeCommands() {
  for (const auto& [command, mode] : {std::pair(Command::kCaptureMode, AppMode::kCapture),
                                      std::pair(Command::kEditMode, AppMode::kEdit)}) {
    commands_.Handle(
        command, [mode] { ChooseAppMode(mode); },
        [mode](CommandState& state) {
          // Set first, since the next line reads it: the entry of the current mode stays enabled
          // while cameras run, and only the other one is disabled.
          state.checked = CurrentAppMode == mode;
          state.enabled = *state.checked || !CamerasRunning;
        });
  }
  for (const auto& [command, space] : {std::pair(Command::kFullBodySpace, CaptureSpace::kFullBody),
                                       std::pair(Command::kFacialSpace, CaptureSpace::kFacial)}) {
    commands_.Handle(
        command, [space] { SetCaptureSpace(space); },
        [space](CommandState& state) { state.checked = CurrentCaptureSpace == space; });
  }
}

void CMainFrame::HandleCameraCommands() {
  commands_.Handle(Command::kSelectCameras, [this] { SelectCameras(); });
  for (const auto& [command, id] : {std::pair(Command::kStartCameras, CaptureBar::kStartButton),
                                    std::pair(Command::kRecord, CaptureBar::kRecordButton)}) {
    const auto press = [bar = &capture_bar_, id] {
      // While takes are edited, the bar's page is disabled, and stays so if the user cancels.
      ChooseAppMode(AppMode::kCapture);
      bar->Store();  // a title that is just being typed
      // Qt ignores click() on a disabled button, so if the user refuses the change of mode,
      // nothing is started or recorded.
      bar->Item<QAbstractButton>(id)->click();
    };
    commands_.Handle(command, press, [bar = &capture_bar_, id](CommandState& state) {
      const auto* const button = bar->Item<QAbstractButton>(id);
      // Looks at everything below the bar's window but not at that window's own state. The command
      // can thus be offered while the whole page is disabled for editing, because its action
      // changes the mode first.
      state.enabled = button != nullptr && button->isEnabledTo(bar->GetWindow());
      const bool is_down = button != nullptr && button->isChecked();
      if (id == CaptureBar::kStartButton) {
        // One command both starts and stops, so its text says what it would do next; recording
        // shows a check mark instead.
        state.text = is_down ? "Stop" : "Start";
      } else {
        state.checked = is_down;
      }
    });
  }
}

void CMainFrame::HandleViewCommands() {
  using enum Command;
  using Layout = ScenePane::Layout;
  for (const auto& [command, layout] :
       {std::pair(kOneView, Layout::kOne), std::pair(kTwoHorizontalViews, Layout::kTwoHorizontal),
        std::pair(kTwoVerticalViews, Layout::kTwoVertical), std::pair(kFourViews, Layout::kFour)}) {
    commands_.Handle(command, [this, layout] { scene_.SetLayout(layout); });
  }

  const auto pass_on = [this](Command command) {
    commands_.Handle(
        command, [this, command] { scene_.RunViewCommand(command); },
        [this, command](CommandState& state) { scene_.UpdateViewCommand(command, state); });
  };
  for (const auto& [first, last] :
       {std::pair(kViewFront, kPerspective), std::pair(kFirstListedView, kLastListedView)}) {
    // Both ends are included, and whatever command is inserted between them in the enumeration is
    // passed on to the scene as well.
    for (int id = static_cast<int>(first); id <= static_cast<int>(last); ++id) pass_on(Command{id});
  }
  pass_on(kResetView);
  pass_on(kFollow);
  commands_.Handle(kAddView, [this] { AddView(); });
}

void CMainFrame::AddView() {
  CAddViewDlg dialog(scene_.GetViewNames());
  if (!dialog.DoModal(this)) return;
  scene_.AddCustomView(dialog.GetName());
  // No Change is noted for a new view, so the display page is refreshed directly.
  RefreshSettings(SettingsPage::kDisplay);
}

void CMainFrame::HandleBarCommands() {
  // What a toggle needs to know of a bar, be it a widget or, like the FPS display, something that
  // the scene shows itself.
  struct Bar {
    Command command;
    std::function<bool()> is_shown;
    std::function<void(bool)> show;
  };
  const auto of_window = [](Command command, QWidget* window) {
    // isHidden() rather than isVisible(), because Qt calls a child invisible as long as its parent
    // isn't shown, and a bar would then count as hidden though nobody hid it.
    return Bar{command, [window] { return !window->isHidden(); },
               [window](bool shown) { window->setVisible(shown); }};
  };
  const std::vector<Bar> bars = {of_window(Command::kSettingsPane, settings_),
                                 of_window(Command::kModeBar, mode_bar_),
                                 of_window(Command::kToolBar, tool_bar_),
                                 of_window(Command::kStatusBar, status_),
                                 of_window(Command::kAssetsPane, assets_),
                                 {Command::kFpsBar, [this] { return scene_.IsStatusDialogShown(); },
                                  [this](bool shown) { scene_.ShowStatusDialog(shown); }}};

  // The bar is copied into both functions, because the list it comes from ends with this method.
  const auto handle = [this](const Bar& bar) {
    commands_.Handle(
        bar.command, [bar] { bar.show(!bar.is_shown()); },
        [bar](CommandState& state) { state.checked = bar.is_shown(); });
  };
  std::ranges::for_each(bars, handle);
  // "Show All" and "Hide All" leave it alone.
  handle(of_window(Command::kDVCameraWindow, &videos_));
  for (const bool shown : {true, false}) {
    // Sets the wanted state instead of toggling, so bars that are already shown or hidden as asked
    // stay that way.
    commands_.Handle(shown ? Command::kShowAllBars : Command::kHideAllBars, [bars, shown] {
      for (const Bar& bar : bars) bar.show(shown);
    });
  }
  commands_.Handle(Command::kStatusText,
                   [this] { status_text_->setVisible(status_text_->isHidden()); });
  commands_.Handle(Command::kSetLayoutAsDefault, [this] { SetLayoutAsDefault(); });
}
