#include "workstation/wizards/shared/placement_page.h"

#include <QBoxLayout>
#include <algorithm>
#include <stdexcept>
#include <utility>

#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

bool IsFacePreview(SkeletonTemplate preview) {
  using enum SkeletonTemplate;
  return preview == kFace23Markers || preview == kFace33Markers || preview == kFace37Markers;
}

// A line of a list, whose dot has the colour of its markers in the preview.
QWidget* MakeLandmarkLine(const std::string& place, const QColor& colour) {
  auto* const dot = new QLabel("<font color=\"" + colour.name() + "\">●</font>");
  QLabel* const text = MakeLabel(ToQt(place));
  text->setWordWrap(true);
  auto* const line = new QWidget;
  auto* const layout = new QHBoxLayout(line);
  layout->setContentsMargins({});
  layout->setSpacing(Theme::kControlGap);
  layout->addWidget(dot, 0, Qt::AlignTop);
  layout->addWidget(text, 1);
  return line;
}

}  // namespace

PlacementPage::PlacementPage(int id, CWizardMainDlg& frame, int next_id, SkeletonTemplate preview)
    : PlacementPage(frame, next_id, FindPlacement(id, preview), IsFacePreview(preview)) {}

PlacementPage::PlacementPage(CWizardMainDlg& frame, int next_id, MarkerPlacement placement,
                             bool is_face)
    : CWizardPageDlg(placement.page, frame,
                     {.next_id = next_id,
                      .step = "Markers",
                      .title = ToQt(placement.title),
                      .subtitle = ToQt(placement.summary),
                      .help_file = placement.help_file}),
      placement_(std::move(placement)),
      is_face_(is_face) {}

MarkerPlacement PlacementPage::FindPlacement(int page, SkeletonTemplate preview) {
  const std::vector<MarkerPlacement> placements = GetMarkerPlacements(preview);
  const auto found = std::ranges::find(placements, page, &MarkerPlacement::page);
  if (found == placements.end()) throw std::logic_error("This page has no markers to place.");
  return *found;
}

void PlacementPage::BuildPage(FormRows& rows) {
  AddHost(kPreviewHost);
  SetControlsWidth(320);
  ListLandmarks(rows);
  rows.Add(kNote, {}, MakeLabel(ToQt(placement_.note)))->setWordWrap(true);
  if (is_face_) return;
  rows.Note(1252,
            "Red markers must be placed exactly where they are shown. Blue markers may be moved as "
            "the capture requires. Other placements can make the automatic fitting fail.");
}

void PlacementPage::ListLandmarks(FormRows& rows) {
  rows.Note(kInstructions,
            "Rotate the 3D view with the right mouse button to see markers from different angles.");
  for (const MarkerLandmark& landmark : placement_.landmarks) {
    const QColor on_a_body = landmark.exact ? Theme::kBad : Theme::kAccentLight;
    rows.Add(0, {}, MakeLandmarkLine(landmark.place, is_face_ ? Theme::kDim : on_a_body));
  }
}

void PlacementPage::OnEnterPage(bool) { frame_.AttachTemplatePreview(Item(kPreviewHost)); }
