#pragma once

#include <utility>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/tracks/frame_selection.h"
#include "workstation/editing/tracks/track_tool_dialog.h"

// "Swap Fix": finds the frames at which two trajectories change places, and changes them back.
class CFixSwapDlg : public TrackToolDlg {
 public:
  enum Id {
    kApplySwap = 1499,
    kFindNext = 1500,
    kFindPrevious = 1501,
    kFromFrame = 1506,
    kToFrame = 1508,
    kTrack1 = 1528,
    kTrack2 = 1529,
    kRangeChoice = 1530,
    kFindOption = 1531,
    kFindNote = 1532,
  };

  explicit CFixSwapDlg(TrackEditorParts editor) : TrackToolDlg(350, "Swap Fix", editor) {}

  void FollowSelection() override;
  void FollowEdit() override {
    if (std::exchange(found_none_, false)) Load();
  }
  void FollowFrame() override { Load(); }
  void FollowTimeline() override { Load(); }

 private:
  enum class Range { kAll, kSelected, kForward, kBackward };

  void Build(FormRows& rows) override;
  void ReadTake() override;
  void OnLoad() override;
  void ApplySwap();
  void FindSwap(bool forward);

  int track_1_ = -1;
  int track_2_ = -1;
  Range range_ = Range::kAll;
  FrameSpan frames_;
  SwapSearch search_ = SwapSearch::kGivenPair;
  bool found_none_ = false;  // the last search, and nothing has been changed or chosen since
};
