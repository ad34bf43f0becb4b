/*
 * Looks for frames where two tracks change places and swaps the tracks over a range of frames.
 * FindSwap asks the timeline bar for the next or previous place and takes over the pair found
 * there; ApplySwap then hands the pair and the frames to FixSwap. The frames come from typing,
 * from the selection in the graph, or from the current frame, and OnLoad works them out again at
 * each load.
 */
#include "workstation/editing/tracks/fix_swap_dialog.h"

#include "workstation/base/timeline_values.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/doors/host.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/editing/tracks/track_list.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/theme.h"

void CFixSwapDlg::Build(FormRows& rows) {
  // Another option or track makes the last "No further swap." outdated.
  const auto search_anew = [this] { found_none_ = false; };
  rows.Heading("Find Option:");
  rows.Choice(kFindOption, {}, {"In Tracks 1 & 2", "In Visible Tracks", "In Any Tracks"}, &search_,
              search_anew);
  rows.Buttons({{kFindPrevious, "<< Find &Previous", [this] { FindSwap(false); }},
                {kFindNext, "Find &Next >>", [this] { FindSwap(true); }}});
  rows.Note(kFindNote);
  rows.Heading("Tracks");
  rows.Choice(kTrack1, "Track 1", {}, &track_1_, search_anew);
  rows.Choice(kTrack2, "Track 2", {}, &track_2_, search_anew);
  rows.Heading("Frames");
  rows.Choice(kRangeChoice, {},
              {"All Frames", "Selected Frames", "From Current Frame Forward",
               "From Current Frame Backward"},
              &range_, [this] {
                // With nothing selected in the graph, the frames stay as they were.
                if (range_ == Range::kSelected) FollowSelection();
              });
  // Typed frames are a choice of their own: neither another frame nor "Apply Swap" changes them.
  const auto choose = [this] { range_ = Range::kSelected; };
  rows.Number(kFromFrame, "From", {0, RangeEnd}, &frames_.first, choose);
  rows.Number(kToFrame, "To", {0, RangeEnd}, &frames_.last, choose);
  rows.Buttons({StoringButton(kApplySwap, "Apply &Swap", [this] { ApplySwap(); }), UndoButton()});
  SetToolTips({{kTrack1, "Select swap track 1"},
               {kTrack2, "Select swap track 2"},
               {kRangeChoice, "Select range of frames to swap"},
               {kFromFrame, "Enter starting frame of track"},
               {kToFrame, "Enter ending frame of track"},
               {kFindOption, "Find swaps in which tracks"},
               {kApplySwap, "Apply swap fix"},
               {kFindNext, "Find next swap"},
               {kFindPrevious, "Find previous swap"}});
}

void CFixSwapDlg::ReadTake() {
  // The first row is what both hold anyway, so it takes no place away from the others.
  track_1_ = track_2_ = 0;
  for (const int row : editor_.list.GetChecked()) {
    // Fills the first track, then the second, and ignores the rest: rows 0, 2, 5 and 7 give 2 and
    // 5. With only row 2 checked the second stays 0.
    if (track_2_ == 0) (track_1_ == 0 ? track_1_ : track_2_) = row;
  }
  for (const int id : {kTrack1, kTrack2}) SetItemChoices(id, editor_.list.GetNames());
  search_ = SwapSearch::kGivenPair;
  found_none_ = false;
  range_ = Range::kAll;
  // After the reset to all frames, because an existing selection takes precedence. It also loads
  // the controls.
  FollowSelection();
}

void CFixSwapDlg::OnLoad() {
  // Selected or typed frames are kept; the others follow the timeline. At frame 40, forward means
  // 40 to RangeEnd and backward 0 to 40.
  if (range_ != Range::kSelected) {
    frames_ = {range_ == Range::kForward ? CurrentFrame.load() : 0,
               range_ == Range::kBackward ? CurrentFrame.load() : RangeEnd.load()};
  }
  LimitToTimeline(kFromFrame, frames_.first);
  LimitToTimeline(kToFrame, frames_.last);
  EnableItem(kApplySwap, track_1_ != track_2_);
  Theme::SetRole(Item(kFindNote), found_none_ ? Theme::Role::kWarning : Theme::Role::kDim);
  SetItemText(kFindNote,
              found_none_ ? "No further swap." : "Stops where two tracks change places.");
}

void CFixSwapDlg::FollowSelection() {
  if (const auto span = editor_.graph.GetSelectionSpan()) {
    range_ = Range::kSelected;
    frames_ = *span;
  }
  // Loads even without a selection, as ReadTake relies on it.
  Load();
}

void CFixSwapDlg::ApplySwap() {
  // A track can't change places with itself; OnLoad disables the button for the same reason.
  if (track_1_ == track_2_) return;
  // The swap changes the tracks, so the last search no longer tells anything about them.
  found_none_ = false;
  FixSwap(track_1_, track_2_, frames_);
}

void CFixSwapDlg::FindSwap(bool forward) {
  const WaitCursor wait;
  // The search works on copies and overwrites them. A negative number means nothing was found, and
  // then the chosen pair and the shown tracks stay as they are.
  int track_a = track_1_;
  int track_b = track_2_;
  forward ? editor_.bar.FindNextSwap(search_, track_a, track_b)
          : editor_.bar.FindPreviousSwap(search_, track_a, track_b);
  found_none_ = track_a < 0 || track_b < 0;
  if (found_none_) return;
  track_1_ = track_a;
  track_2_ = track_b;
  // Those that stay shown keep what is selected of them.
  for (const int row : editor_.list.GetChecked()) {
    if (row != track_a && row != track_b) editor_.list.SetListItemState(row, false);
  }
  // A search beyond the visible tracks can find hidden ones, so both are shown.
  for (const int track : {track_a, track_b}) editor_.list.SetListItemState(track, true);
}
