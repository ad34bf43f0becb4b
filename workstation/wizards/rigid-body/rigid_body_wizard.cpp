/*
 * Defines the pages that lead from a take to a rigid body, most of them as settings for shared
 * page classes. Each page names its successor by id: welcome, data source, capture, create,
 * origin, polygon, review and save. The create page makes the body from the selected markers and
 * hands it to the frame under the rigid body slot; the pages after it work on that same model. The
 * two functions at the end build the pages for a frame and tie the wizard's commands to the first
 * of them.
 */
#include "workstation/wizards/rigid-body/rigid_body_wizard.h"

#include <QPushButton>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/model_placing.h"
#include "workstation/tracking/setup/model_setup.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/wizards/frame/launch.h"
#include "workstation/wizards/shared/capture_page.h"
#include "workstation/wizards/shared/current_markers.h"
#include "workstation/wizards/shared/data_source_page.h"
#include "workstation/wizards/shared/model_names.h"
#include "workstation/wizards/shared/origin_page.h"
#include "workstation/wizards/shared/polygon_page.h"
#include "workstation/wizards/shared/save_page.h"

namespace {

class CRBWizWelcomeDlg : public WelcomePage {
 public:
  explicit CRBWizWelcomeDlg(CWizardMainDlg& frame)
      : WelcomePage(
            RigidBodyPage::kWelcome, frame,
            {.next_id = RigidBodyPage::kDataSource,
             .step = "Welcome",
             .title = "Welcome to Rigid Body Wizard",
             .subtitle = "This wizard makes a rigid body, so that a prop or a tool can be tracked.",
             .header_picture = HeaderPicture::kProp},
            {"You record the object for a moment and select its markers. Then you can choose its "
             "origin, and a polygon to show it with.",
             "You need calibrated cameras and three or more markers that are firmly fixed to the "
             "object. A take that was recorded earlier will do in place of the cameras."}) {}
};

// The way forks here: a new recording leads over the capture page, while a take that exists
// already leads straight to the create page.
class CRBWizDataSourceDlg : public DataSourcePage {
 public:
  explicit CRBWizDataSourceDlg(CWizardMainDlg& frame)
      : DataSourcePage(RigidBodyPage::kDataSource, frame,
                       {.next_id = RigidBodyPage::kCapture,
                        .step = "Data",
                        .title = "Rigid Body Data",
                        .subtitle = "Choose the take that shows the object's markers."},
                       {.choices = PointDataChoices(1313, 1027, 1314),
                        .file_field = 1316,
                        .browse_button = 1317,
                        .next_id_without_capture = RigidBodyPage::kCreate}) {}
};

class CRBWizCaptureDlg : public CapturePage {
 public:
  explicit CRBWizCaptureDlg(CWizardMainDlg& frame)
      : CapturePage(RigidBodyPage::kCapture, frame, Slot::kRigidBody,
                    {.next_id = RigidBodyPage::kCreate,
                     .step = "Capture",
                     .title = "New Rigid Body Capture",
                     .subtitle = "Start the cameras and record the object for a few seconds."},
                    "Capture a rigid body with 3 or more markers attached (4 markers "
                    "recommended).\n\nFor best tracking result, place the markers in asymmetry "
                    "pattern with different distance between markers.") {}
};

// Makes the body, as often as the user likes: each successful press of Create puts a new one in
// place of the former. The name is held by the page until there is a body, and from then on the
// body's own name counts.
class CRBWizCreateDlg : public ModelPage {
 public:
  explicit CRBWizCreateDlg(CWizardMainDlg& frame)
      : ModelPage(RigidBodyPage::kCreate, frame, Slot::kRigidBody,
                  {.next_id = RigidBodyPage::kOrigin,
                   .step = "Create",
                   .title = "New Rigid Body",
                   .subtitle = "Drag a box round the object's markers, or click on each while you "
                               "hold Ctrl."}) {}

  void OnEnterPage(bool forward) override {
    ShowTake();
    ShowFrontView();
    // Coming back from a later page leaves the take, the framing of the view and the name as they
    // were.
    if (!forward) return;
    RunTakeIn();
    FrameMarkers();
    // Numbers the name if it is taken, whatever its case: with "rigid body" and "Rigid Body1" in
    // the project, "Rigid Body" becomes "Rigid Body2".
    name_ = MakeFreeModelName(name_);
  }

 private:
  static constexpr int kCreate = 1301;

  // The pages that follow use the model without asking whether there is one, so nobody may pass
  // without it.
  bool MayGoOn() const override { return GetModel() != nullptr; }
  QPushButton* GetNextButton() const override {
    // Create is the button to press until a body exists; null then says that this page has none
    // left to point out.
    return MayGoOn() ? nullptr : Item<QPushButton>(kCreate);
  }

  void BuildPage(FormRows& rows) override {
    AddHost(kViewHost);
    SetControlsWidth(224);
    rows.Heading("Rigid Body", 1470);
    rows.Note(1471, "Select 3 to 5 markers then click Create button to create a new rigid body.");
    rows.Text(1302, "Name",
              {[this] { return GetName(); },
               [this](const std::string& name) {
                 // Kept in the page as well, because a name typed before the first Create has no
                 // model to go to and is read from here when the body is made.
                 name_ = name;
                 if (GetModel() != nullptr) GetModel()->SetName(name);
               }});
    rows.Button(kCreate, "Create", [this] { Create(); });
    AddDoneLine(rows);
  }

  void OnTick() override {}

  void OnLoadPage() override {
    // Without a body the line is emptied.
    SetItemText(
        kDone, GetModel() == nullptr
                   ? QString()
                   : QString("Rigid body of %1 markers created").arg(GetModel()->GetMarkerCount()));
  }

  // The last page can change it, too.
  std::string GetName() const { return GetModel() != nullptr ? GetModel()->GetName() : name_; }

  // Makes a body from the selected markers of the current frame and gives it to the wizard.
  // Selected markers that belong to other frames don't count: two of this frame and one of another
  // are still too few.
  void Create() {
    Store();
    const std::shared_ptr<C3DMarkerSet> markers = GetSelectedMarkers(*GetCurrentMarkers());
    const auto body = CreateRigidBody(GetName(), *markers);
    // This comes before the slot is touched, so a failed attempt leaves an earlier body in place.
    if (body == nullptr) return GetPrompt().Tell("Not enough markers selected");
    body->SetId(CSkeleton2::kWizardId);
    // From here on GetModel gives the new body. The page keeps no pointer to the former one, so
    // that can be freed.
    frame_.SetWizardModel(slot_, body);
    CROSkeleton::Masks& masks = frame_.ShowWizardModel(slot_)->masks;
    masks.bones = masks.lines = MaskOf(0);
    masks.label = 0;  // it would cover the markers and axes that are to be selected
    // A warning and no refusal: the body is already in its slot and the user may go on, since its
    // position can be tracked even where its turn about the line can't.
    if (!LieOnOneLine(*markers)) return;
    GetPrompt().Tell(
        "The markers lie on one line, so it can't be seen how the object turns about it. Place one "
        "of them a few centimetres aside and record the object again.");
  }

  std::string name_ = "Rigid Body";
};

class CRBWizOriginDlg : public OriginPage {
 public:
  explicit CRBWizOriginDlg(CWizardMainDlg& frame)
      : OriginPage(RigidBodyPage::kOrigin, frame, Slot::kRigidBody, RigidBodyPage::kPolygon,
                   "Rigid Body Origin",
                   "The origin is the point whose position is tracked. It begins amid the "
                   "markers.") {}

  void OnEnterPage(bool forward) override {
    OriginPage::OnEnterPage(forward);
    ShowFrontView();
  }

 private:
  void BuildPage(FormRows& rows) override {
    OriginPage::BuildPage(rows);
    rows.Note(1475, "Or select one marker and put the origin there.");
    rows.Button(1497, "&Set Origin", [this] { SetOrigin(); });
  }

  // Moves the origin to the one selected marker while the body's markers stay where they are. Each
  // check returns before the offset is set, so a refused attempt keeps the former origin.
  void SetOrigin() {
    const std::shared_ptr<C3DMarkerSet> frame = GetCurrentMarkers();
    const auto selected = GetSelectedMarkers(*frame)->GetAll();
    if (selected.empty()) return GetPrompt().Tell("No marker selected");
    if (selected.size() > 1) return GetPrompt().Tell("More than one marker selected");
    // The body may still stand where another frame had it. It has to lie on this frame's markers
    // first, because the selected position is taken from this frame and would otherwise be some
    // other point of the object.
    if (!PutOntoMarkers(*GetModel(), *frame)) {
      return GetPrompt().Tell("This frame doesn't show the rigid body. Go to one that does.");
    }
    // Exactly one marker is left after the checks above, so front() is that one.
    GetModel()->GetRootBone()->SetOffset(selected.front()->position);
    GetModel()->BumpReaders();
  }
};

// The base class puts an entry of its own ahead of these four, so Triangle is row 1 and Ball row
// 3. The number beside a name is the mesh id that the body gets and that is saved with it, 298 for
// Ball.
class CRBWizPolygonDlg : public PolygonPage {
 public:
  explicit CRBWizPolygonDlg(CWizardMainDlg& frame)
      : PolygonPage(RigidBodyPage::kPolygon, frame, Slot::kRigidBody, RigidBodyPage::kReview,
                    "Attach a polygon if you like; the tools above the view then act on it.",
                    {{"Triangle", 244, "triangle"},
                     {"Stick", 245, "stick"},
                     {"Ball", 298, "ball"},
                     {"Gun", 299, "gun"}}) {}

  void OnEnterPage(bool forward) override {
    PolygonPage::OnEnterPage(forward);
    // Called after the base has entered the page, so that the front view is the one that remains.
    ShowFrontView();
  }
};

class CRBWizReviewDlg : public ReviewPage {
 public:
  explicit CRBWizReviewDlg(CWizardMainDlg& frame)
      : ReviewPage(RigidBodyPage::kReview, frame, Slot::kRigidBody, RigidBodyPage::kSave) {}
};

class CRBWizSaveDlg : public SavePage {
 public:
  explicit CRBWizSaveDlg(CWizardMainDlg& frame)
      : SavePage(RigidBodyPage::kSave, frame, Slot::kRigidBody, "Rigid Body Wizard Complete",
                 "Rigid Body Wizard is complete.",
                 {.kind = DataKind::kRigidBody,
                  .name_field = 1487,
                  .comment_field = 1488,
                  .save_box = 1305,
                  .save_text = "Save Rigid Body"}) {}
};

}  // namespace

// Adds the pages in the order in which they are walked through. Their ids don't ascend that way,
// as capture is 300 but stands between 237 and 238, so don't sort by them. The pages go on using
// the frame, which must outlive them.
void AddRigidBodyPages(CWizardMainDlg& frame, WizardPages& pages) {
  pages.push_back(std::make_unique<CRBWizWelcomeDlg>(frame));
  pages.push_back(std::make_unique<CRBWizDataSourceDlg>(frame));
  pages.push_back(std::make_unique<CRBWizCaptureDlg>(frame));
  pages.push_back(std::make_unique<CRBWizCreateDlg>(frame));
  pages.push_back(std::make_unique<CRBWizOriginDlg>(frame));
  pages.push_back(std::make_unique<CRBWizPolygonDlg>(frame));
  pages.push_back(std::make_unique<CRBWizReviewDlg>(frame));
  pages.push_back(std::make_unique<CRBWizSaveDlg>(frame));
}

// Both commands open the same wizard at its welcome page.
void HandleRigidBodyCommands(CWizardMainDlg& frame, CommandHub& commands) {
  HandleWizardCommands(frame, commands,
                       {Command::kRigidBodyWizard, Command::kRigidBodyWizardButton},
                       RigidBodyPage::kWelcome, "Rigid Body Wizard");
}
