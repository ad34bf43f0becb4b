/*
 * Smooths tracks with a filter whose cutoff, frames and tracks are set in a form. Build binds the
 * fields to the members; a new take, timeline or selection adjusts the members and calls Load, and
 * OnLoad brings the limits, the notes and the button in line with them. CanSmooth is asked both
 * there and before the work, so an incomplete form starts nothing.
 */
#include "workstation/editing/tracks/smooth_dialog.h"

#include <QLabel>

#include "workstation/base/timeline_values.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/editing/tracks/track_list.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"

void CSmoothDlg::Build(FormRows& rows) {
  rows.Heading("Filter Cutoff Frequency");
  // The field takes any number: one that corrected "50" would smooth at an unasked frequency.
  ApplyWhileTyping(rows.Number(kCutoff, "Max. Freq (Hz)", {0, 1000}, &cutoff_));
  rows.Note(kCutoffNote);
  rows.Heading("Frames");
  // The buttons carry no values of their own, so their order has to be that of Range.
  rows.Radios({{kAllFrames, "All Frames"},
               {kVisibleFrames, "Currently Visible Frames"},
               {kChosenFrames, "Select Frames"}},
              &range_);
  ApplyWhileTyping(rows.Number(kFromFrame, "From", {0, RangeEnd}, &frames_.first));
  ApplyWhileTyping(rows.Number(kToFrame, "To", {0, RangeEnd}, &frames_.last));
  rows.Heading("Smooth Track Option");
  rows.Radios({{kShownTracks, "Currently Shown Tracks Only"}, {kAllTracks, "All Tracks"}},
              &tracks_);
  rows.Note(kTracksNote);
  rows.Buttons({StoringButton(kSmooth, "&Smooth", [this] { Smooth(); }), UndoButton()});
  SetToolTips(
      {{kCutoff, "Tracks that vibrates faster than this frequency is smoothed"},
       {kAllFrames, "Smooth entire frames for tracks selected in \"Smooth Track Option\""},
       {kVisibleFrames,
        "Smooth currently visible frames for tracks selected in \"Smooth Track Option\""},
       {kChosenFrames, "Smooth selected frames for tracks selected in \"Smooth Track Option\""},
       {kFromFrame, "Enter starting frame for smoothing"},
       {kToFrame, "Enter ending frame for smoothing"},
       {kShownTracks, "Smooth currently shown tracks only"},
       {kAllTracks, "Smooth all tracks"},
       {kSmooth, "Smooth tracks based on the settings"}});
}

void CSmoothDlg::ReadTake() {
  // Chosen frames belong to the former take. This has to come first, as FollowTimeline leaves a
  // chosen range alone; a selection in the graph can then choose again.
  if (range_ == Range::kChosen) range_ = Range::kAll;
  FollowTimeline();
  FollowSelection();
}

void CSmoothDlg::FollowTimeline() {
  if (range_ != Range::kChosen) frames_ = {0, RangeEnd};
  Load();
}

void CSmoothDlg::FollowSelection() {
  // Without a span the range stays as it is: after 20 to 79 was selected, a click that empties the
  // selection does not turn Smooth loose on all frames.
  const std::optional<FrameSpan> span = editor_.graph.GetSelectionSpan();
  // A click on a curve selects a single frame, and there is nothing to smooth in that.
  if (span && span->first < span->last) {
    range_ = Range::kChosen;
    frames_ = *span;
  }
  Load();
}

void CSmoothDlg::OnLoad() {
  LimitToTimeline(kFromFrame, frames_.first);
  LimitToTimeline(kToFrame, frames_.last);
  for (const int field : {kFromFrame, kToFrame}) EnableItem(field, range_ == Range::kChosen);
  SetItemText(kCutoffNote,
              QString("The filter takes %1 to %2 Hz.").arg(kLeastCutoff).arg(GetGreatestCutoff()));
  Theme::SetRole(Item(kCutoffNote), IsCutoffValid() ? Theme::Role::kDim : Theme::Role::kBad);
  SetItemText(kTracksNote, HasTracks() ? "Undo brings the tracks back." : "No track is shown.");
  Theme::SetRole(Item(kTracksNote), HasTracks() ? Theme::Role::kDim : Theme::Role::kWarning);
  EnableItem(kSmooth, CanSmooth());
}

bool CSmoothDlg::HasTracks() const {
  return tracks_ == TrackChoice::kAll ? editor_.list.topLevelItemCount() > 0
                                      : !editor_.list.GetChecked().empty();
}

bool CSmoothDlg::CanSmooth() const {
  // The order of the two frames counts only where they were chosen; the other ranges do not use
  // them.
  return IsCutoffValid() && HasTracks() &&
         (range_ != Range::kChosen || frames_.first <= frames_.last);
}

void CSmoothDlg::Smooth() {
  constexpr int kLeastGoodRange = 40;  // frames
  if (!CanSmooth()) return;
  // A last frame of -1 stands for the whole track; it skips the question about short ranges and is
  // handed on unchanged.
  const auto [first, last] = range_ == Range::kAll       ? FrameSpan{0, -1}
                             : range_ == Range::kVisible ? editor_.graph.GetScale().frames
                                                         : frames_;
  if (last > first && last - first < kLeastGoodRange &&
      !GetPrompt().Confirm("Smoothing trajectoriy range shorter than 40 frames will not yield best "
                           "result.\n\nProceed with smoothing anyway?")) {
    return;
  }
  const WaitCursor wait;
  // The end is passed as the frame after the last one: 20 to 79 becomes 20 and 80.
  SmoothTracks(cutoff_, first, last < 0 ? last : last + 1, tracks_);
}
