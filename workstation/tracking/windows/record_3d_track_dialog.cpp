/*
 * Builds a form whose rows write straight into the options that the caller reads afterwards. Only
 * the distance goes through a conversion, since it is kept in metres and shown in millimetres. The
 * title names the one take in question, or the number of takes.
 */
#include "workstation/tracking/windows/record_3d_track_dialog.h"

#include <QLabel>
#include <QSpinBox>
#include <cmath>

#include "workstation/doors/doc.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/ui/widgets.h"

CRecord3DTrackDlg::CRecord3DTrackDlg(std::optional<int> take)
    : Form(289, "Trajectorize"), take_(take) {}

void CRecord3DTrackDlg::Build(FormRows& rows) {
  constexpr int kLeastWidth = 340;
  // A document with a single take is named by that take's title too, with index 0 when no take was
  // given.
  const int count = take_ ? 1 : DocGet2DTakeCount();
  const QString what =
      count == 1 ? ToQt(DocGet2DTakeTitle(take_.value_or(0))) : QString("All %1 takes").arg(count);
  QLabel* const title = rows.Add(kWhat, {}, MakeLabel(what, Theme::Role::kTitle));
  title->setWordWrap(true);
  title->setMinimumWidth(kLeastWidth);
  rows.Note(0, "Trajectories are saved beside their recording.");

  QSpinBox* const rate =
      rows.Number(kFrameRate, "Frame Rate", {0, 250, "fps"}, &options_.frame_rate);
  // Shown in place of the lowest value, 0, which stands for the take's own rate.
  rate->setSpecialValueText("Take's own");
  rate->setToolTip("A take is never trajectorized at a higher rate than it was recorded at.");
  rows.Check(kFillGaps, "Fill Gaps", &options_.fill_gaps);
  rows.Number(kMaximumGap, "Maximum Gap", {1, 10'000, "frames"}, &options_.maximum_gap)
      ->setToolTip("Longer gaps stay open.");

  rows.Heading("Unlabeled Markers");
  rows.Number(kShortestRun, "Shortest Run", {0, 1'000, "frames"}, &options_.shortest_run)
      ->setToolTip("A marker that is seen for no longer than this is dropped.");
  // 0.03 m shows as 30 mm, and an entry of 45 is kept as 0.045 m. Rounding keeps a float that lies
  // just below a whole millimetre from showing one too few.
  const Binding<int> millimetres(
      [this] { return static_cast<int>(std::lround(options_.distance * 1000)); },
      [this](int value) { options_.distance = static_cast<float>(value) / 1000; });
  rows.Number(kDistance, "Distance", {1, 1'000, "mm"}, millimetres)
      ->setToolTip("How far a marker may move from one frame to the next.");

  for (const int id : {kFrameRate, kShortestRun, kDistance}) {
    Item(id)->setMinimumWidth(Item(kMaximumGap)->sizeHint().width());  // the widest
  }
}

// The longest gap matters only while gaps are filled.
void CRecord3DTrackDlg::OnLoad() { EnableItem(kMaximumGap, options_.fill_gaps); }
