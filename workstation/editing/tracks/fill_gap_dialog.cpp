/*
 * Shows the gaps of the tracks and fills them through the document's track operations. A change of
 * frame only renews buttons and note, in EnableButtons; an edit or another set of shown tracks
 * also renews the list, in UpdateGapList. That is put off with a timer, so that many changes in a
 * row cost one search.
 */
#include "workstation/editing/tracks/fill_gap_dialog.h"

#include <QComboBox>
#include <algorithm>

#include "workstation/base/timeline_values.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/editing/tracks/track_list.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

CFillGapDlg::CFillGapDlg(TrackEditorParts editor) : TrackToolDlg(291, "Gap Fill", editor) {
  // Started without an interval, it fires when the event loop is next reached. Starting it again
  // while it waits adds nothing: ten calls of FollowEdit lead to one update.
  pending_update_.setSingleShot(true);
  QObject::connect(&pending_update_, &QTimer::timeout, [this] { UpdateGapList(); });
}

void CFillGapDlg::Build(FormRows& rows) {
  constexpr int kLettersOfAGap = 38;
  rows.Heading("Gap Info");
  rows.Note(kGapCount);
  rows.Choice(kGapList, {}, {}, &chosen_gap_)->setMinimumContentsLength(kLettersOfAGap);
  rows.Buttons({{kPreviousGap, "&Previous Gap", [this] { editor_.bar.GoToPreviousGap(); }},
                {kNextGap, "&Next Gap", [this] { editor_.bar.GoToNextGap(); }}});
  rows.Heading("Fill Gap Option");
  ApplyWhileTyping(
      rows.Number(kLongestGap, "Max. Gap Size", {1, 1000, "frames"}, &filling_.longest));
  rows.Note(kFillNote);
  rows.Choice(kInterpolation, "Interpolation", {}, &filling_.mode, [this] { has_failed_ = false; });
  rows.Heading("Fill All Gaps Option");
  rows.Radios({{kShownTracks, "Currently Shown Tracks Only"}, {kAllTracks, "All Tracks"}},
              &filling_.tracks);
  // Reads CurrentFrame when the button is pressed, not when the form is built. It captures
  // nothing, so it can be passed to Fill as a plain function pointer.
  const auto fill_one = [](const GapFilling& filling) { return FillGapsAt(CurrentFrame, filling); };
  rows.Buttons({StoringButton(kFillGap, "&Fill Gap", [=, this] { Fill(fill_one); }),
                StoringButton(kFillAllGaps, "Fill &All Gaps", [this] { Fill(FillGaps); }),
                UndoButton()});
  SetToolTips({{kGapList, "Shows gaps in current tracks"},
               {kLongestGap, "Max length of gap to fill"},
               {kInterpolation, "Interpolation method of gap filling"},
               {kShownTracks, "Fill gaps in currently visible tracks"},
               {kAllTracks, "Fill gaps in all tracks"},
               {kFillAllGaps, "Fill all gaps in tracks specified by \"Fill All Gaps Option\""},
               {kFillGap, "Fill a single gap in currently visible tracks"},
               {kNextGap, "Go to next gap in currently visible tracks"},
               {kPreviousGap, "Go to previous gap in currently visible tracks"}});
}

void CFillGapDlg::ReadTake() {
  QStringList modes = {"Cubic", "Linear"};
  if (DocGetSkeletonCount() > 0) modes << "Angle";
  // The mode doubles as the row in the list. If the last model is gone, row 2, "Angle", no longer
  // exists among two rows, and the choice falls back to "Cubic".
  if (static_cast<int>(filling_.mode) >= modes.size()) filling_.mode = GapFill::kCubic;
  SetItemChoices(kInterpolation, modes);
  UpdateGapList();
}

void CFillGapDlg::FollowShownTracks() {
  // Buttons and note are renewed at once, the list a little later.
  FollowFrame();
  FollowEdit();  // it lists the gaps of these tracks
}

void CFillGapDlg::FollowFrame() {
  has_failed_ = false;
  EnableButtons();
}

// A waiting update is done now, or the controls would show an outdated count. UpdateGapList stops
// the timer and ends with EnableButtons itself.
void CFillGapDlg::OnLoad() { pending_update_.isActive() ? UpdateGapList() : EnableButtons(); }

void CFillGapDlg::Fill(bool (*fill)(const GapFilling& filling)) {
  const WaitCursor wait;
  // Kept for the note in EnableButtons, until another frame, another interpolation or a new list
  // clears it.
  has_failed_ = !fill(filling_);
}

void CFillGapDlg::EnableButtons() {
  // Empty if there is no gap at this frame. The shortest one decides: if even that is longer than
  // the maximum, there is nothing to fill.
  const std::optional<int> here = FindShortestGap(filling_.tracks, CurrentFrame);
  const std::optional<int> anywhere = FindShortestGap(filling_.tracks);
  const bool has_previous = editor_.bar.HasPreviousGap();
  const bool has_next = editor_.bar.HasNextGap();
  EnableItem(kGapList, gap_count_ > 0);
  EnableItem(kPreviousGap, has_previous);
  EnableItem(kNextGap, has_next);
  EnableItem(kFillGap, here && *here <= filling_.longest);
  EnableItem(kFillAllGaps, anywhere && *anywhere <= filling_.longest);

  const auto say = [this](const QString& note, Theme::Role role = Theme::Role::kDim) {
    SetItemText(kFillNote, note);
    Theme::SetRole(Item(kFillNote), role);
  };
  // Those of unlabelled tracks aren't listed, so nobody is told of them.
  const std::optional<int> shortest = here || gap_count_ == 0 ? here : anywhere;
  // The first case that fits gives the note, and a gap that is too long comes before a failed
  // fill. With a maximum of 10 and a gap of 12 elsewhere it reads "The shortest gap has 12 frames;
  // Max. Gap Size is 10."
  if (shortest && *shortest > filling_.longest) {
    say(QString("%1 gap has %2 frames; Max. Gap Size is %3.")
            .arg(here ? "This" : "The shortest")
            .arg(*shortest)
            .arg(filling_.longest),
        Theme::Role::kWarning);
  } else if (has_failed_) {
    say("Too little is seen around the gap. Try \"Linear\".", Theme::Role::kWarning);
  } else if (here || filling_.tracks == TrackChoice::kAll) {
    say("Longer gaps stay open.");
  } else if (editor_.list.GetChecked().empty()) {
    say("No track is shown.");
  } else {
    say(has_previous || has_next ? "Go to a gap to fill it." : "The shown tracks have no gaps.");
  }
}

void CFillGapDlg::UpdateGapList() {
  pending_update_.stop();
  has_failed_ = false;
  QStringList gaps;
  for (const std::string& gap : ListGaps()) gaps << ToQt(gap);
  // Keeps the choice within the new list: if row 4 was chosen and 3 gaps are left, it becomes row
  // 2. With no gaps the upper limit is -1, and the outer max makes it 0.
  chosen_gap_ = std::max(std::min(chosen_gap_, static_cast<int>(gaps.size()) - 1), 0);
  SetItemChoices(kGapList, gaps);
  gap_count_ = static_cast<int>(gaps.size());
  SetItemText(kGapCount, QString("%1 Gaps").arg(gap_count_));
  // Last, because it reads the new gap_count_.
  EnableButtons();
}
