#pragma once

#include <QTimer>

#include "workstation/document/tracks/track_operations.h"
#include "workstation/editing/tracks/track_tool_dialog.h"

// "Gap Fill": lists the gaps, goes from one to the next, and fills them.
class CFillGapDlg : public TrackToolDlg {
 public:
  enum Id {
    kShownTracks = 1026,
    kAllTracks = 1027,
    kLongestGap = 1418,
    kInterpolation = 1420,
    kFillGap = 1428,
    kFillAllGaps = 1429,
    kNextGap = 1430,
    kPreviousGap = 1431,
    kGapCount = 1556,
    kGapList = 1560,
    kFillNote = 1561,
  };

  explicit CFillGapDlg(TrackEditorParts editor);

  void FollowShownTracks() override;
  // The list follows when all trajectories of an edit have changed.
  void FollowEdit() override { pending_update_.start(); }
  void FollowFrame() override;
  void FollowModels() override { FollowTake(); }  // "Angle" needs one

 private:
  void Build(FormRows& rows) override;
  void ReadTake() override;
  void OnLoad() override;
  void UpdateGapList();
  // Also says why "Fill Gap" can't be pressed.
  void EnableButtons();
  void Fill(bool (*fill)(const GapFilling& filling));

  GapFilling filling_;
  int chosen_gap_ = 0;
  int gap_count_ = 0;        // of those in the list
  bool has_failed_ = false;  // the fill that was asked for last
  QTimer pending_update_;
};
