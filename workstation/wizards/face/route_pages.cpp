/*
 * Settles which pages a run visits, from the take's source and the marker layout. PlanRoute works
 * out the links ahead of time, and Next merely follows them; it runs when the source changes on
 * one page or a layout is picked on the other. Leaving the template type page then fixes the
 * layout for the later pages and loads its preview.
 */
#include "workstation/wizards/face/route_pages.h"

#include <utility>

#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/preview/helper_window.h"
#include "workstation/wizards/frame/wizard_main.h"

CFaceWizDataSourceDlg::CFaceWizDataSourceDlg(CWizardMainDlg& frame)
    : DataSourcePage(FacePage::kDataSource, frame,
                     {.next_id = FacePage::kTemplateType,
                      .step = "Data",
                      .title = "Facial Template Data",
                      .subtitle = "Choose the take that shows the face with its markers."},
                     {.choices = PointDataChoices(1544, 1545, 1546),
                      .file_field = 1548,
                      .browse_button = 1549}) {}

void CFaceWizDataSourceDlg::OnSourceChanged() {
  frame_.FindPage<CFaceWizTemplateTypeDlg>(FacePage::kTemplateType)->PlanRoute();
}

CFaceWizTemplateTypeDlg::CFaceWizTemplateTypeDlg(CWizardMainDlg& frame, SharedFaceRun run)
    : CWizardPageDlg(FacePage::kTemplateType, frame,
                     {.next_id = FacePage::kPlace37Markers,
                      .step = "Markers",
                      .title = "Facial Template Type",
                      .subtitle = "Choose how many markers the performer wears on the face."}),
      run_(std::move(run)) {}

void CFaceWizTemplateTypeDlg::BuildPage(FormRows& rows) {
  std::vector<FormRows::Option> options;
  for (const FaceLayout& layout : kFaceLayouts) options.push_back({layout.radio, layout.text});
  rows.Heading("Template Type");
  rows.Radios(options, &layout_, [this] { PlanRoute(); });
  rows.Note(0,
            "With a standard layout the wizard finds and names the face's markers by itself. With "
            "\"Custom\" you place them as you like and group them by hand.");
  constexpr int kRadioOf50Markers = 1606;  // nothing identifies them
  EnableItem(kRadioOf50Markers, false);
  ShowItem(kRadioOf50Markers, false);
}

void CFaceWizTemplateTypeDlg::PlanRoute() {
  const int onward =
      frame_.FindPage<CFaceWizDataSourceDlg>(FacePage::kDataSource)->GetPageAfterPlacement();
  // The page after placement depends on the source alone, so the placement pages all get the same
  // link, whichever layout is chosen.
  for (const FaceLayout& layout : kFaceLayouts) frame_.SetPageNextId(layout.placement_page, onward);
  const FaceLayout& chosen = kFaceLayouts[layout_];
  const bool is_custom = chosen.kind == FaceKind::kCustom;
  // A custom face has no placement to show. With the current take it goes from here to 356 at
  // once, while 23 markers go to 403 first.
  if (is_custom) SetNextId(onward);
  if (chosen.placement_page != 0) SetNextId(chosen.placement_page);
  // Freedom, and Origin after it, are visited for custom faces alone.
  frame_.SetPageNextId(FacePage::kLabels, is_custom ? FacePage::kFreedom : FacePage::kPolygon);
}

void CFaceWizTemplateTypeDlg::OnLeavePage(bool forward) {
  run_->kind = kFaceLayouts[layout_].kind;
  constexpr auto kSlot = CWizardMainDlg::Slot::kFaceTemplate;
  // A face made for another layout is dropped, also on the way back, so this must come before the
  // early return below. The same layout keeps its face.
  if (const auto& face = frame_.GetWizardModel(kSlot); face && face->face_kind != run_->kind) {
    frame_.SetWizardModel(kSlot, nullptr);
  }
  const std::optional<SkeletonTemplate> preview = FacePreview(run_->kind);
  // A layout may have no preview, and going back needs none.
  if (!forward || !preview) return;
  frame_.GetTemplatePreview().LoadTemplate(*preview);
  frame_.GetTemplatePreview().GetTemplateObject()->GetModel()->face_kind = run_->kind;
}
