/*
 * Lets the user record a take within the wizard: entering the page switches to capture mode,
 * attaches the 3D view and the camera bar and starts the ticks. The button pointed out follows the
 * state of the cameras, and going forward needs a recording. Leaving or cancelling stops the
 * cameras.
 */
#include "workstation/wizards/shared/capture_page.h"

#include <QPushButton>
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/windows/capture_bar.h"
#include "workstation/data/scene/scene_item.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/widgets.h"
#include "workstation/wizards/frame/take_files.h"

namespace {

constexpr int kNoCamerasNote = 1249;

}  // namespace

CapturePage::CapturePage(int id, CWizardMainDlg& frame, Slot slot, Setup setup,
                         QString instructions)
    : ModelPage(id, frame, slot, std::move(setup)), instructions_(std::move(instructions)) {}

void CapturePage::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Note(1248, instructions_);
  Theme::SetRole(rows.Note(kNoCamerasNote,
                           "No cameras are in use. Go back and choose recorded data, or select "
                           "cameras in the main window."),
                 Theme::Role::kWarning);
}

void CapturePage::OnLoadPage() {
  ShowItem(kNoCamerasNote, DocGetCameraCount(SceneItemType::kLumoraCam) == 0);
}

void CapturePage::OnEnterPage(bool) {
  frame_.TrackWizardModels(false);
  SetAppMode(AppMode::kCapture);
  // Those of a take may have been the active cameras until now.
  frame_.EnableHostedControl1035(DocGetCameraCount() > 0);
  frame_.EnableReconstruction(true);
  frame_.Attach3DView(Item(kViewHost));
  frame_.GetCameraControlBar().RecordScratchTakes();
  frame_.AttachCameraControlBar(this);
  ShowPerspectiveView();
  StartTicks();
}

void CapturePage::OnTick() {
  // Models made from the former take don't belong to the one now being recorded.
  if (Recording::Get().IsRunning()) frame_.DropModelsOfTake();
  frame_.ShowNavigation();
}

QPushButton* CapturePage::GetNextButton() const {
  // With a finished recording the page has no button left to press. Before that it is Record while
  // the cameras run, otherwise Start.
  if (HasScratchTake() && !Recording::Get().IsRunning()) return nullptr;
  using Bar = CCameraControlDlg;
  return frame_.GetCameraControlBar().Item<QPushButton>(CamerasRunning ? Bar::kRecordButton
                                                                       : Bar::kStartButton);
}

bool CapturePage::CanLeavePage(bool forward) {
  // Going back is free. A recording that still runs is enough to go forward, as OnLeavePage stops
  // the cameras.
  if (!forward || Recording::Get().IsRunning() || HasScratchTake()) return true;
  GetPrompt().Tell(
      "Nothing has been recorded yet. Start the cameras and press Record, or go back and choose "
      "recorded data.");
  return false;
}

void CapturePage::OnLeavePage(bool) {
  // Done here too, because a recording may have begun since the last tick.
  if (Recording::Get().IsRunning()) frame_.DropModelsOfTake();
  frame_.SetCamerasRunning(false);
  frame_.GoToFrame(0);  // a new take is shown from its beginning
}

void CapturePage::OnCancelPage() { frame_.SetCamerasRunning(false); }
