/*
 * Shows one marker placement as a preview beside a list of landmarks. The constructor looks the
 * placement up by page id and template, which fixes title and subtitle. BuildPage makes an empty
 * list and an empty note, and each entry fills them through ShowPlacement, after looking up again
 * which template the preview holds by then.
 */
#include "workstation/wizards/shared/placement_page.h"

#include <QBoxLayout>
#include <algorithm>
#include <optional>
#include <utility>

#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/preview/helper_window.h"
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

// Nothing when the template has no such page.
std::optional<MarkerPlacement> FindPlacement(int page, SkeletonTemplate preview) {
  // The list is local to this function, so the match is returned as a copy and not as a pointer
  // into it.
  const std::vector<MarkerPlacement> placements = GetMarkerPlacements(preview);
  const auto found = std::ranges::find(placements, page, &MarkerPlacement::page);
  return found != placements.end() ? std::optional(*found) : std::nullopt;
}

}  // namespace

// The template must have a placement with this page id; without one, value() throws and the page
// isn't made.
PlacementPage::PlacementPage(int id, CWizardMainDlg& frame, int next_id, SkeletonTemplate preview)
    : PlacementPage(frame, next_id, FindPlacement(id, preview).value(), IsFacePreview(preview)) {}

// The base class takes its texts from the placement before the member initialiser moves it away;
// bases are initialised first.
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

void PlacementPage::BuildPage(FormRows& rows) {
  AddHost(kPreviewHost);
  SetControlsWidth(320);
  ListLandmarks(rows);
  rows.Add(kNote, {}, MakeLabel({}))->setWordWrap(true);
  // The colours explained below belong to the body's landmarks; a face page gives all its dots one
  // dim colour.
  if (is_face_) return;
  rows.Note(1252,
            "Red markers must be placed exactly where they are shown. Blue markers may be moved as "
            "the capture requires. Other placements can make the automatic fitting fail.");
}

void PlacementPage::ListLandmarks(FormRows& rows) {
  rows.Note(kInstructions,
            "Rotate the 3D view with the right mouse button to see markers from different angles.");
  auto* const lines = new QVBoxLayout(rows.Add(kLandmarks, {}, new QWidget));
  lines->setContentsMargins({});
  lines->setSpacing(Theme::kControlGap);
}

// Suits share pages, and the user may have gone back to choose another one.
void PlacementPage::OnEnterPage(bool) {
  frame_.AttachTemplatePreview(Item(kPreviewHost));
  const std::optional<SkeletonTemplate> preview = frame_.GetTemplatePreview().GetTemplate();
  const auto placement = preview ? FindPlacement(GetId(), *preview) : std::nullopt;
  // The constructor's placement serves when the preview is empty or its template lacks this page.
  ShowPlacement(placement.value_or(placement_));
}

void PlacementPage::ShowPlacement(const MarkerPlacement& placement) {
  SetItemText(kNote, ToQt(placement.note));
  SetHelpFile(placement.help_file);
  QWidget* const list = Item(kLandmarks);
  // A derived page may override ListLandmarks and make no such list; note and help file are set by
  // then.
  if (list == nullptr) return;
  // Direct children are enough, as deleting a line deletes its dot and text too. A recursive
  // search would list those as well, and they would be deleted twice.
  qDeleteAll(list->findChildren<QWidget*>(Qt::FindDirectChildrenOnly));
  for (const MarkerLandmark& landmark : placement.landmarks) {
    // Red marks a landmark that must be met exactly, blue one that may be moved, as the note in
    // BuildPage says.
    const QColor on_a_body = landmark.exact ? Theme::kBad : Theme::kAccentLight;
    list->layout()->addWidget(MakeLandmarkLine(landmark.place, is_face_ ? Theme::kDim : on_a_body));
  }
}
