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
  QComboBox* const tracks = rows.Choice(kTrack, {}, {}, &track_, apply);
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
  const QStringList names = editor_.list.GetNames();
  track_ = -1;
  for (int row = 0; row < names.size() && track_ < 0; ++row) {
    if (editor_.list.IsChecked(row)) track_ = row;
  }
  SetItemChoices(kTrack, names);
  ApplyToGraph();
}

void CDrawTrackDlg::OnCancel() {
  track_ = -1;
  ApplyToGraph();
}

void CDrawTrackDlg::ApplyToGraph() {
  editor_.graph.SetDrawTrack(track_);
  editor_.graph.SetDrawAxis(track_ >= 0 ? std::optional(axis_) : std::nullopt);
}
