#pragma once

#include "workstation/data/scene/axis.h"
#include "workstation/editing/tracks/track_tool_dialog.h"

// "Draw Track": chooses the trajectory and the coordinate that strokes in the graph go into. Both
// are always shown, or else nobody would see what a stroke has changed.
class CDrawTrackDlg : public TrackToolDlg {
 public:
  enum Id { kAxisX = 1026, kAxisY = 1027, kAxisZ = 1028, kTrack = 1647 };

  explicit CDrawTrackDlg(TrackEditorParts editor) : TrackToolDlg(414, "Draw Track", editor) {}

  bool HasTrack() const { return track_ >= 0; }
  // Switches drawing on. Without a track strokes change nothing.
  void ApplyToGraph();
  void FollowShownTracks() override;
  void FollowShownAxes() override { FollowShownTracks(); }

 private:
  void Build(FormRows& rows) override;
  void ReadTake() override;
  void OnCancel() override;
  void ShowChosenTrack();
  int FirstShownTrack() const;  // -1 for none

  int track_ = -1;
  Axis axis_ = Axis::kX;
};
