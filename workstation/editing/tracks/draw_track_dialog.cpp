#include "workstation/editing/tracks/draw_track_dialog.h"

#include <QComboBox>

#include "workstation/editing/tracks/graph_window.h"
#include "workstation/editing/tracks/track_list.h"

void CDrawTrackDlg::Build(FormRows& rows) {
  constexpr int kLettersOfAName = 22;
  constexpr const char* kAxisTip = "Select axis to draw line for";
  axis_ = Axis::kX;
  const auto apply = [this] { ApplyToGraph(); };
  rows.Heading("Track");
  QComboBox* const tracks = rows.Choice(kTrack, {}, {}, &track_, [this] { ShowChosenTrack(); });
  tracks->setMinimumContentsLength(kLettersOfAName);
  tracks->setPlaceholderText("Choose a track");
  rows.Heading("Axis");
  rows.Radios({{kAxisX, "X"}, {kAxisY, "Y"}, {kAxisZ, "Z"}}, &axis_, apply);
  rows.Buttons({UndoButton()});
  SetToolTips({{kTrack, "Select track to draw line for"},
               {kAxisX, kAxisTip},
               {kAxisY, kAxisTip},
               {kAxisZ, kAxisTip}});
}

void CDrawTrackDlg::ReadTake() {
  SetItemChoices(kTrack, editor_.list.GetNames());
  ChooseShownTrack();
}

void CDrawTrackDlg::OnCancel() { editor_.graph.SetDrawAxis({}); }

void CDrawTrackDlg::FollowShownTracks() {
  if (!HasWindow() || editor_.list.IsChecked(track_)) return;
  ChooseShownTrack();
  Load();
}

void CDrawTrackDlg::ChooseShownTrack() {
  const int count = editor_.list.topLevelItemCount();
  track_ = 0;
  while (track_ < count && !editor_.list.IsChecked(track_)) ++track_;
  if (track_ == count) track_ = -1;
  editor_.graph.SetDrawTrack(track_);
}

void CDrawTrackDlg::ShowChosenTrack() {
  if (const int chosen = track_; !editor_.list.IsChecked(chosen)) {
    editor_.list.SetListItemState(-1, false);
    editor_.list.SetListItemState(chosen, true);
  }
  ApplyToGraph();
}

void CDrawTrackDlg::ApplyToGraph() {
  editor_.graph.SetDrawTrack(track_);
  editor_.graph.SetDrawAxis(axis_);
}
