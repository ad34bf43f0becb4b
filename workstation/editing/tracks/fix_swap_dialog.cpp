#include "workstation/editing/tracks/fix_swap_dialog.h"

#include <QTimer>
#include <vector>

#include "workstation/base/timeline_values.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/doors/host.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/editing/tracks/track_list.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"

void CFixSwapDlg::Build(FormRows& rows) {
  rows.Heading("Find Option:");
  rows.Choice(kFindOption, {}, {"In Tracks 1 & 2", "In Visible Tracks", "In Any Tracks"}, &search_);
  rows.Buttons({{kFindPrevious, "<< Find &Previous", [this] { FindSwap(false); }},
                {kFindNext, "Find &Next >>", [this] { FindSwap(true); }}});
  rows.Note(kFindNote);
  rows.Heading("Tracks");
  rows.Choice(kTrack1, "Track 1", {}, &track_1_);
  rows.Choice(kTrack2, "Track 2", {}, &track_2_);
  rows.Heading("Frames");
  rows.Choice(kRangeChoice, {},
              {"All Frames", "Selected Frames", "From Current Frame Forward",
               "From Current Frame Backward"},
              &range_, [this] {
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
    if (track_2_ == 0) (track_1_ == 0 ? track_1_ : track_2_) = row;
  }
  for (const int id : {kTrack1, kTrack2}) SetItemChoices(id, editor_.list.GetNames());
  search_ = SwapSearch::kGivenPair;
  chosen_in_vain_.reset();
  range_ = Range::kAll;
  FollowSelection();
}

void CFixSwapDlg::OnLoad() {
  if (range_ != Range::kSelected) {
    frames_ = {range_ == Range::kForward ? CurrentFrame.load() : 0,
               range_ == Range::kBackward ? CurrentFrame.load() : RangeEnd.load()};
  }
  LimitToTimeline(kFromFrame, frames_.first);
  LimitToTimeline(kToFrame, frames_.last);
  EnableItem(kApplySwap, track_1_ != track_2_);
  const bool in_vain = HasSearchedInVain();
  Theme::SetRole(Item(kFindNote), in_vain ? Theme::Role::kWarning : Theme::Role::kDim);
  SetItemText(kFindNote, in_vain ? "No further swap." : "Stops where two tracks change places.");
}

void CFixSwapDlg::FollowSelection() {
  if (const auto span = editor_.graph.GetSelection().GetSelectionSpan()) {
    range_ = Range::kSelected;
    frames_ = *span;
  }
  Load();
}

// Once all are ticked that are ticked together. Only two say which ones are meant: whoever looks at
// others during a search doesn't end it.
void CFixSwapDlg::FollowShownTracks() {
  QTimer::singleShot(0, GetWindow(), [this] {
    const TrackList& list = editor_.list;
    if (track_1_ != track_2_ && list.IsChecked(track_1_) && list.IsChecked(track_2_)) return;
    const std::vector<int> shown = list.GetChecked();
    if (shown.size() != 2) return;
    track_1_ = shown[0];
    track_2_ = shown[1];
    Load();
  });
}

void CFixSwapDlg::ApplySwap() {
  if (track_1_ == track_2_) return;
  // Whoever finds and applies by turns would exchange the last pair back.
  if (HasSearchedInVain() &&
      !GetPrompt().Confirm("No further swap was found.\n\nExchange the chosen tracks anyway?",
                           Answer::kNo)) {
    return;
  }
  chosen_in_vain_.reset();
  FixSwap(track_1_, track_2_, frames_);
}

void CFixSwapDlg::FindSwap(bool forward) {
  const WaitCursor wait;
  int track_a = track_1_;
  int track_b = track_2_;
  forward ? editor_.bar.FindNextSwap(search_, track_a, track_b)
          : editor_.bar.FindPreviousSwap(search_, track_a, track_b);
  chosen_in_vain_.reset();
  if (track_a < 0 || track_b < 0) {
    chosen_in_vain_ = GetExchange();
    return;
  }
  track_1_ = track_a;
  track_2_ = track_b;
  // Those that stay shown keep what is selected of them.
  for (const int row : editor_.list.GetChecked()) {
    if (row != track_a && row != track_b) editor_.list.SetListItemState(row, false);
  }
  for (const int track : {track_a, track_b}) editor_.list.SetListItemState(track, true);
}
