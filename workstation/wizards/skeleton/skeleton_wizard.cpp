#include "workstation/wizards/skeleton/skeleton_wizard.h"

#include <QLabel>

#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/wizards/frame/launch.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/shared/placement_page.h"
#include "workstation/wizards/shared/save_page.h"
#include "workstation/wizards/skeleton/edit_pages.h"
#include "workstation/wizards/skeleton/fitting_pages.h"
#include "workstation/wizards/skeleton/height_page.h"
#include "workstation/wizards/skeleton/layout_page.h"
#include "workstation/wizards/skeleton/skeleton_run.h"
#include "workstation/wizards/skeleton/t_pose_pages.h"

namespace {

constexpr char kSkeletonWizardTitle[] = "Skeleton Setup Wizard";

class CSkelWizWelcomeDlg : public WelcomePage {
 public:
  explicit CSkelWizWelcomeDlg(CWizardMainDlg& frame)
      : WelcomePage(
            SkeletonPage::kWelcome, frame,
            {.next_id = SkeletonPage::kLayout,
             .step = "Welcome",
             .title = "Welcome to Skeleton Setup Wizard",
             .subtitle = "This wizard fits a skeleton to one performer, so that the performer can "
                         "be tracked.",
             .header_picture = true},
            {"You choose a marker layout and are shown where each marker goes. The performer then "
             "stands in a T-pose for a few seconds, and the skeleton is fitted to that.",
             "You need calibrated cameras, a tight suit with 34, 36 or 38 markers, and the "
             "performer's height. A T-pose that was recorded earlier will do in place of the "
             "cameras.",
             "The wizard can also correct the bones and markers of a skeleton file."}) {}

  void OnEnterPage(bool) override { frame_.SelectTool(CWizardMainDlg::Tool::kSelect); }
};

// The cap of the 36-marker layout differs from that of the others.
class CSkelWizHead3MarkersDlg : public PlacementPage {
 public:
  explicit CSkelWizHead3MarkersDlg(CWizardMainDlg& frame)
      : PlacementPage(SkeletonPage::kHead3, frame, SkeletonPage::kBack3,
                      SkeletonTemplate::kBody34Markers) {}

  void OnEnterPage(bool forward) override {
    PlacementPage::OnEnterPage(forward);
    const bool has_36 = SkeletonTemplateType == 36;
    const MarkerPlacement placement = FindPlacement(
        GetId(), has_36 ? SkeletonTemplate::kBody36Markers : SkeletonTemplate::kBody34Markers);
    SetItemText(kInstructions,
                QString("Rotate the 3D view with the right mouse button to see markers from "
                        "different angles.\n\nPlace 3 markers on a cap similar to the left "
                        "image.\n\n") +
                    (has_36 ? "- One marker on top of head.\n\n- One marker on brim at "
                              "center.\n\n- One marker on either side."
                            : "- Two side markers should be above the ears.\n\n- Place the front "
                              "marker above either eye."));
    SetItemText(kNote, ToQt(placement.note));
    SetHelpFile(placement.help_file);
  }

 private:
  void ListLandmarks(FormRows& rows) override {
    rows.Add(kInstructions, {}, MakeLabel({}))->setWordWrap(true);
  }
};

class CSkelWizSaveDlg : public SavePage {
 public:
  explicit CSkelWizSaveDlg(CWizardMainDlg& frame)
      : SavePage(SkeletonPage::kSave, frame, Slot::kSkeleton, "End of Wizard",
                 "Skeleton setup is complete. Save the skeleton template file.",
                 {.kind = DataKind::kSkeleton,
                  .name_field = 1485,
                  .comment_field = 1486,
                  .save_box = 1322,
                  .save_text = "Save Skeleton"}) {}

  void OnEnterPage(bool forward) override {
    SavePage::OnEnterPage(forward);
    saves_t_pose_ = TPoseRecordedInWizard;
    ShowItem(kSaveTPose, TPoseRecordedInWizard);
  }

  void OnLeavePage(bool forward) override {
    if (forward) DocClearUndoEntries(UndoType::kBoneMarkers);
    SavePage::OnLeavePage(forward);
  }

 private:
  static constexpr int kSaveTPose = 1323;

  void BuildPage(FormRows& rows) override {
    SavePage::BuildPage(rows);
    rows.Check(kSaveTPose, "Save T-Pose data", &saves_t_pose_);
  }

  bool SaveOtherFiles() override {
    return !saves_t_pose_ || SaveScratchTake("Save T-Pose Data", ProposeFile("TPoseData", "pt2"));
  }

  bool saves_t_pose_ = false;
};

// A page of the joint-centre calibration, which the wizard doesn't have.
class UnreachedPage : public CWizardPageDlg {
 public:
  UnreachedPage(int id, CWizardMainDlg& frame, int next_id)
      : CWizardPageDlg(id, frame, {.next_id = next_id}) {}

 private:
  void BuildPage(FormRows&) override {}
};

void AddBodyPlacementPages(CWizardMainDlg& frame, WizardPages& pages) {
  using enum SkeletonPage::Id;
  using enum SkeletonTemplate;
  // With one of the templates that they are shown for.
  constexpr struct {
    int id;
    int next_id;
    SkeletonTemplate preview;
  } kPages[] = {
      {kHead4, kBack3, kBody45Markers},       {kBack3, kHip4, kBody34Markers},
      {kChest3, kHip5, kBody45Markers},       {kHip4, kArms3, kBody34Markers},
      {kHip5, kArms3, kBody45Markers},        {kShoulders2, kArms2, kBody36Markers},
      {kArms3, kHands3, kBody34Markers},      {kArms2, kHands3, kBody36Markers},
      {kHands3, kThighs2, kBody34Markers},    {kThighs2, kShins2, kBody34Markers},
      {kThighs3, kShins3, kBody45Markers},    {kShins2, kFeet2, kBody34Markers},
      {kShins3, kFeet3, kBody45Markers},      {kFeet2, kTPoseSource, kBody34Markers},
      {kFeet3, kTPoseSource, kBody45Markers}, {kFeet4, kTPoseSource, kBody38Markers},
  };
  pages.push_back(std::make_unique<CSkelWizHead3MarkersDlg>(frame));
  for (const auto& [id, next_id, preview] : kPages) {
    pages.push_back(std::make_unique<PlacementPage>(id, frame, next_id, preview));
  }
}

}  // namespace

void AddSkeletonPages(CWizardMainDlg& frame, WizardPages& pages) {
  using enum SkeletonPage::Id;
  pages.push_back(std::make_unique<CSkelWizWelcomeDlg>(frame));
  pages.push_back(std::make_unique<CSkelWizSelTypeDlg>(frame));
  AddBodyPlacementPages(frame, pages);
  pages.push_back(std::make_unique<CSkelWizTPoseSourceDlg>(frame));
  pages.push_back(std::make_unique<CSkelWizTPoseDlg>(frame));
  pages.push_back(std::make_unique<CSkelWizHeightDlg>(frame));
  pages.push_back(std::make_unique<CSkelWizFitDlg>(frame));
  pages.push_back(std::make_unique<CSkelWizAssignDlg>(frame));
  pages.push_back(std::make_unique<UnreachedPage>(kJointCentreRecord, frame, kJointCentre));
  pages.push_back(std::make_unique<UnreachedPage>(kJointCentreSource, frame, kJointCentre));
  pages.push_back(std::make_unique<UnreachedPage>(kJointCentre, frame, kReview));
  pages.push_back(std::make_unique<ReviewPage>(kReview, frame, ModelPage::Slot::kSkeleton, kSave));
  pages.push_back(std::make_unique<CSkelWizSaveDlg>(frame));
  pages.push_back(std::make_unique<CSkelWizBoneEditDlg>(frame));
  pages.push_back(std::make_unique<CSkelWizMarkerEditDlg>(frame));
}

void HandleSkeletonCommands(CWizardMainDlg& frame, CommandHub& commands) {
  HandleWizardCommands(frame, commands, {Command::kSkeletonWizard, Command::kSkeletonWizardButton},
                       SkeletonPage::kWelcome, kSkeletonWizardTitle);
}

void EditSkeletonInWizard(CWizardMainDlg& frame, int index) {
  const std::shared_ptr<CSkeleton2> original = DocHoldSkeleton(index);
  if (frame.GetWindow() != nullptr || original == nullptr) return;
  const std::shared_ptr<CSkeleton2> copy = original->Clone();
  copy->SetId(CSkeleton2::kWizardId);
  copy->SetEnabled(true);
  copy->SetTrackCount(1);
  copy->loaded_scale = copy->GetScaleRef();
  copy->ResetToReference();  // so that it stands before the front view
  frame.SetWizardSkeleton(copy);
  if (!frame.Create(SkeletonPage::kHeight, kSkeletonWizardTitle)) return;
  frame.SetPageNextId(SkeletonPage::kHeight, SkeletonPage::kBoneEdit);
  frame.SetWizardSkeletonView();
}
