/*
 * Keeps the track and axis to draw on in step with what the list and the graph show. A choice in
 * the dialog goes to the graph through ApplyToGraph; a change outside comes in through
 * FollowShownTracks, which corrects the choice and reloads the controls.
 */
#include "workstation/editing/tracks/draw_track_dialog.h"

#include <QComboBox>
#include <vector>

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
  track_ = FirstShownTrack();
  FollowShownTracks();
}

int CDrawTrackDlg::FirstShownTrack() const {
  const std::vector<int> tracks = editor_.list.GetChecked();
  return tracks.empty() ? -1 : tracks.front();
}

// No axis means no drawing.
void CDrawTrackDlg::OnCancel() { editor_.graph.SetDrawAxis({}); }

void CDrawTrackDlg::FollowShownTracks() {
  // With no track and no drawing, the choice stays empty. Otherwise a hidden track gives way to
  // the first shown: if 3 is unchecked while 1 and 4 are shown, 1 is taken.
  const bool has_chosen = track_ >= 0 || editor_.graph.IsDrawing();
  if (has_chosen && !editor_.list.IsChecked(track_)) track_ = FirstShownTrack();
  const std::vector<Axis> axes = editor_.graph.GetShownAxes();
  if (!editor_.graph.IsAxisShown(axis_) && !axes.empty()) axis_ = axes.front();
  editor_.graph.SetDrawTrack(track_);
  // Only while drawing, as setting an axis would switch it on.
  if (editor_.graph.IsDrawing()) editor_.graph.SetDrawAxis(axis_);
  Load();
}

void CDrawTrackDlg::ShowChosenTrack() {
  // Checked first, since FollowShownTracks replaces a track that isn't.
  editor_.list.SetListItemState(track_, true);
  ApplyToGraph();
}

void CDrawTrackDlg::ApplyToGraph() {
  editor_.graph.SetGraphFlag(axis_, true);
  editor_.graph.SetDrawTrack(track_);
  editor_.graph.SetDrawAxis(axis_);
}
