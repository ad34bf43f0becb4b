#include "workstation/editing/tracks/fill_gap_dialog.h"

#include <QComboBox>
#include <algorithm>

#include "workstation/base/timeline_values.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/qt_text.h"

CFillGapDlg::CFillGapDlg(TrackEditorParts editor) : TrackToolDlg(291, "Gap Fill", editor) {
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
  rows.Number(kLongestGap, "Max. Gap Size", {1, 1000, "frames"}, &filling_.longest);
  rows.Note(0, "Longer gaps stay open.");
  rows.Choice(kInterpolation, "Interpolation", {}, &filling_.mode);
  rows.Heading("Fill All Gaps Option");
  rows.Radios({{kShownTracks, "Currently Shown Tracks Only"}, {kAllTracks, "All Tracks"}},
              &filling_.tracks);
  const auto fill_all = [this] {
    const WaitCursor wait;
    FillGaps(filling_);
  };
  rows.Buttons(
      {StoringButton(kFillGap, "&Fill Gap", [this] { FillGapsAt(CurrentFrame, filling_); }),
       StoringButton(kFillAllGaps, "Fill &All Gaps", fill_all), UndoButton()});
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
  if (static_cast<int>(filling_.mode) >= modes.size()) filling_.mode = GapFill::kCubic;
  SetItemChoices(kInterpolation, modes);
  UpdateGapList();
}

void CFillGapDlg::FollowEdit() {
  if (HasWindow()) pending_update_.start();
}

void CFillGapDlg::OnLoad() {
  if (pending_update_.isActive()) UpdateGapList();
}

void CFillGapDlg::UpdateGapList() {
  pending_update_.stop();
  QStringList gaps;
  for (const std::string& gap : ListGaps()) gaps << ToQt(gap);
  chosen_gap_ = std::max(std::min(chosen_gap_, static_cast<int>(gaps.size()) - 1), 0);
  SetItemChoices(kGapList, gaps);
  SetItemText(kGapCount, QString("%1 Gaps").arg(gaps.size()));
}
