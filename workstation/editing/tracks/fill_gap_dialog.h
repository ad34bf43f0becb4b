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
  };

  explicit CFillGapDlg(TrackEditorParts editor);

  // A trajectory has changed. The list follows when all those of an edit have.
  void FollowEdit();

 private:
  void Build(FormRows& rows) override;
  void ReadTake() override;
  void OnLoad() override;
  void UpdateGapList();

  GapFilling filling_;
  int chosen_gap_ = 0;
  QTimer pending_update_;
};
