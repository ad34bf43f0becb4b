/*
 * Adds the "Edit" tab's timeline to the main window and connects it with the mode bar, the
 * playback commands and the deletion of 3D data. CreateTimeline has to come first: the other
 * methods and handlers use timeline_ without a check for null.
 */
#include <utility>

#include "workstation/base/render_pause.h"
#include "workstation/doors/doc.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/prompt.h"

void CMainFrame::CreateTimeline() {
  mode_bar_->AddTab("Edit", timeline_ = new CTimeFrameBar);
  SetMainTimeline(timeline_);
  CModeDlg::Timeline for_mode_bar;
  for_mode_bar.step = [](bool forward) {
    StepTimeline(forward ? PlayDirection::kForward : PlayDirection::kBackward);
  };
  timeline_->SetEditor(parts_.make_timeline_editor(*timeline_));
  for_mode_bar.toggle_editor = [this] { timeline_->OnToggleEditor(); };
  mode_bar_->SetTimeline(std::move(for_mode_bar));

  commands_.Handle(Command::kPlayForward, [] { TogglePlayback(PlayDirection::kForward); });
  commands_.Handle(Command::kPlayBackward, [] { TogglePlayback(PlayDirection::kBackward); });
  commands_.Handle(Command::kRefreshTakes, [this] { timeline_->FillMarkerList(); });
  commands_.Handle(Command::kDelete3DData, [this] { Delete3DData(); });
}

void CMainFrame::Delete3DData() {
  // With no 3D takes the count ends the method before anybody is asked.
  if (DocGet3DTakeCount(false) == 0 || !GetPrompt().Confirm("Delete 3D Point Data?")) return;
  // CMoCapView::RenderFrame returns at once while this is set, so it draws nothing from 3D data
  // that is just being closed.
  RenderPaused = true;
  RunGuarded([this] { data_commands_.CloseData(DataKind::k3DTake, -1, false); });
  RenderPaused = false;
}

void CMainFrame::ShowTrack(int trajectory) { timeline_->GetEditor()->ShowTracks(trajectory); }

void CMainFrame::StopPlayback() { Timeline::Get().StopPlayback(); }

void CMainFrame::RefreshTimeline() { timeline_->UpdateBar(); }
