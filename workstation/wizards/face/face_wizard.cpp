/*
 * Defines the pages of the facial wizard that need little code of their own, and puts its page
 * list together. Pages are joined by ids: a page names the one that follows, and the template type
 * page rewrites some of those links when the source or the layout changes. The face travels from
 * page to page in the frame's kFaceTemplate slot. Beside it, one FaceRun carries the chosen layout
 * from the template type page to the create page.
 */
#include "workstation/wizards/face/face_wizard.h"

#include "workstation/reconstruction/capture_space.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/views/view.h"
#include "workstation/wizards/face/face_run.h"
#include "workstation/wizards/face/route_pages.h"
#include "workstation/wizards/face/template_pages.h"
#include "workstation/wizards/frame/launch.h"
#include "workstation/wizards/shared/capture_page.h"
#include "workstation/wizards/shared/origin_page.h"
#include "workstation/wizards/shared/placement_page.h"
#include "workstation/wizards/shared/polygon_page.h"
#include "workstation/wizards/shared/save_page.h"

namespace {

class CFaceWizWelcomeDlg : public WelcomePage {
 public:
  explicit CFaceWizWelcomeDlg(CWizardMainDlg& frame)
      : WelcomePage(
            FacePage::kWelcome, frame,
            {.next_id = FacePage::kDataSource,
             .step = "Welcome",
             .title = "Welcome to Facial Capture Wizard",
             .subtitle = "This wizard makes a template of one face, so that it can be tracked.",
             .header_picture = HeaderPicture::kFace},
            {"You choose a marker layout and are shown where each marker goes. The performer then "
             "holds the face at rest for a moment, and the template is made from that.",
             "You need calibrated cameras close to the face, small markers for the skin, and a cap "
             "or headband with four more. A take that was recorded earlier will do in place of the "
             "cameras."}) {}

  void OnEnterPage(bool) override {
    // The direction is ignored, so coming back to this page sets the capture space and the view
    // again.
    SetCaptureSpace(CaptureSpace::kFacial);
    frame_.ConfigureView(0, C3DView::kUser, true);
  }
};

// A run gets here when a new take is wanted; for a take that exists already, PlanRoute links
// straight to the create page. Both ways meet there, so the link given here stays fixed.
class CFaceWizCaptureDlg : public CapturePage {
 public:
  explicit CFaceWizCaptureDlg(CWizardMainDlg& frame)
      : CapturePage(FacePage::kCapture, frame, Slot::kFaceTemplate,
                    {.next_id = FacePage::kCreate,
                     .step = "Capture",
                     .title = "New Facial Capture",
                     .subtitle = "Start the cameras and record the face at rest, then in motion."},
                    "Capture a face with all markers attached.\n\nAttaching 3 or more markers (4 "
                    "recommended) on head in asymmetrical pattern will yield better tracking.") {}
};

class CFaceWizOriginDlg : public OriginPage {
 public:
  explicit CFaceWizOriginDlg(CWizardMainDlg& frame)
      : OriginPage(FacePage::kOrigin, frame, Slot::kFaceTemplate, FacePage::kPolygon, "Head Origin",
                   "Adjust head origin") {}

  void OnEnterPage(bool forward) override {
    // The base page goes first, then the head becomes the sole selection. The slot must hold a
    // face with a root bone by now, since both are dereferenced.
    OriginPage::OnEnterPage(forward);
    GetSelectList().RemoveAll();
    GetSelectList().AddNew(*GetModel()->GetRootBone());
  }

  void OnLeavePage(bool forward) override {
    OriginPage::OnLeavePage(forward);
    // This happens in both directions, so the head is not left selected for the neighbouring page.
    GetSelectList().RemoveAll();
  }
};

class CFaceWizPolygonDlg : public PolygonPage {
 public:
  explicit CFaceWizPolygonDlg(CWizardMainDlg& frame)
      : PolygonPage(FacePage::kPolygon, frame, Slot::kFaceTemplate, FacePage::kReview,
                    "Attach 3D polygon to template(optional)", {{"Face", 365, "face"}}) {}
};

class CFaceWizReviewDlg : public ReviewPage {
 public:
  explicit CFaceWizReviewDlg(CWizardMainDlg& frame)
      : ReviewPage(FacePage::kReview, frame, Slot::kFaceTemplate, FacePage::kSave) {}
};

class CFaceWizSaveDlg : public SavePage {
 public:
  // With needs_free_name off, a face can be stored although the project already has one of the
  // same name.
  explicit CFaceWizSaveDlg(CWizardMainDlg& frame)
      : SavePage(FacePage::kSave, frame, Slot::kFaceTemplate, "Facial Capture Wizard Complete",
                 "Facial Capture Wizard is complete. ",
                 {.kind = DataKind::kFaceTemplate,
                  .name_field = 1550,
                  .comment_field = 1551,
                  .save_box = 1552,
                  .save_text = "Save Template",
                  .needs_free_name = false}) {}
};

}  // namespace

void AddFacePages(CWizardMainDlg& frame, WizardPages& pages) {
  const auto run = std::make_shared<FaceRun>();
  pages.push_back(std::make_unique<CFaceWizWelcomeDlg>(frame));
  // This page and the template type page look each other up by id to plan the route, so the frame
  // needs both of them.
  pages.push_back(std::make_unique<CFaceWizDataSourceDlg>(frame));
  pages.push_back(std::make_unique<CFaceWizTemplateTypeDlg>(frame, run));
  for (const FaceLayout& layout : kFaceLayouts) {
    // A layout without a placement page has 0 here. The others need a preview too, because the
    // optional from FacePreview is dereferenced unchecked. Capture is just the first link:
    // PlanRoute replaces it, so that with the current take page 403 leads to 356 and not to 357.
    if (layout.placement_page == 0) continue;
    pages.push_back(std::make_unique<PlacementPage>(layout.placement_page, frame,
                                                    FacePage::kCapture, *FacePreview(layout.kind)));
  }
  pages.push_back(std::make_unique<CFaceWizCaptureDlg>(frame));
  pages.push_back(std::make_unique<CFaceWizCreateDlg>(frame, run));
  pages.push_back(std::make_unique<CFaceWizMarkersDlg>(frame));
  pages.push_back(std::make_unique<CFaceWizDOFDlg>(frame));
  pages.push_back(std::make_unique<CFaceWizOriginDlg>(frame));
  pages.push_back(std::make_unique<CFaceWizPolygonDlg>(frame));
  pages.push_back(std::make_unique<CFaceWizReviewDlg>(frame));
  pages.push_back(std::make_unique<CFaceWizSaveDlg>(frame));
}

void HandleFaceCommands(CWizardMainDlg& frame, CommandHub& commands) {
  // Either command opens the wizard on its welcome page.
  HandleWizardCommands(frame, commands, {Command::kFaceWizard, Command::kFaceWizardButton},
                       FacePage::kWelcome, "Facial Capture Wizard");
}
