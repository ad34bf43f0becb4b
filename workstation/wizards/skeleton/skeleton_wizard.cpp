/*
 * Builds the pages of the skeleton wizard and opens it in two ways. AddSkeletonPages makes one
 * page of each type, links them by ids and gives those that accept it one common SkeletonRun. The
 * commands start at the welcome page, and the layout page then settles the route.
 * EditSkeletonInWizard starts at the height page with a copy of a project skeleton and sets the
 * one link it needs itself.
 */
#include "workstation/wizards/skeleton/skeleton_wizard.h"

#include <QLabel>
#include <type_traits>

#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/preview/helper_window.h"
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
             .header_picture = HeaderPicture::kPerformer},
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
    // The layout page has loaded the preview by now, so the preview tells which cap is meant; this
    // page isn't given the run. The text is set at each entry, because the user may go back and
    // choose another layout.
    const bool has_36 =
        frame_.GetTemplatePreview().GetTemplate() == SkeletonTemplate::kBody36Markers;
    SetItemText(kInstructions,
                QString("Rotate the 3D view with the right mouse button to see markers from "
                        "different angles.\n\nPlace 3 markers on a cap similar to the left "
                        "image.\n\n") +
                    (has_36 ? "- One marker on top of head.\n\n- One marker on brim at "
                              "center.\n\n- One marker on either side."
                            : "- Two side markers should be above the ears.\n\n- Place the front "
                              "marker above either eye."));
  }

 private:
  void ListLandmarks(FormRows& rows) override {
    // Empty until OnEnterPage fills it, as the layout may not be settled when the page is built.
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
    // Decided anew at each entry: with a scratch take the choice starts as yes, without one it is
    // hidden and false, so that SaveOtherFiles skips the take. A tick that the user cleared
    // doesn't outlast a detour to an earlier page.
    saves_t_pose_ = HasScratchTake();
    ShowItem(kSaveTPose, saves_t_pose_);
  }

  void OnLeavePage(bool forward) override {
    // Dropped only on the way forward. On the way back editing can go on, so the undo entries
    // stay.
    if (forward) {
      DocClearUndoEntries(UndoType::kBoneMarkers);
      DocClearUndoEntries(UndoType::kLastingEdit);
    }
    SavePage::OnLeavePage(forward);
  }

 private:
  static constexpr int kSaveTPose = 1323;

  void BuildPage(FormRows& rows) override {
    SavePage::BuildPage(rows);
    rows.Check(kSaveTPose, "Save T-Pose data", &saves_t_pose_);
  }

  bool SaveOtherFiles() override {
    // Nothing to save counts as success. With the box ticked, the result of saving the take is
    // passed on.
    return !saves_t_pose_ || SaveScratchTake("Save T-Pose Data", ProposeFile("TPoseData", "pt2"));
  }

  bool saves_t_pose_ = false;
};

struct CSkelWizReviewDlg : ReviewPage {
  explicit CSkelWizReviewDlg(CWizardMainDlg& frame)
      : ReviewPage(SkeletonPage::kReview, frame, Slot::kSkeleton, SkeletonPage::kSave) {}
};

// A page of the joint-centre calibration, which the wizard doesn't have.
template <int Id, int NextId>
struct UnreachedPage : CWizardPageDlg {
  explicit UnreachedPage(CWizardMainDlg& frame) : CWizardPageDlg(Id, frame, {.next_id = NextId}) {}
  void BuildPage(FormRows&) override {}
};

// With one of the templates that it is shown for.
template <int Id, int NextId, SkeletonTemplate Preview>
struct BodyPartPage : PlacementPage {
  explicit BodyPartPage(CWizardMainDlg& frame) : PlacementPage(Id, frame, NextId, Preview) {}
};

// Chooses the constructor when compiling: a page that takes the run gets it, another gets just the
// frame. It must be `if constexpr`, as the branch not taken wouldn't compile. A page starts
// sharing the run as soon as its constructor accepts it.
template <typename Page>
std::unique_ptr<Page> MakePage(CWizardMainDlg& frame, const SharedSkeletonRun& run) {
  if constexpr (std::is_constructible_v<Page, CWizardMainDlg&, SharedSkeletonRun>) {
    return std::make_unique<Page>(frame, run);
  } else {
    return std::make_unique<Page>(frame);
  }
}

template <typename... Page>
void AddPagesOfTypes(CWizardMainDlg& frame, WizardPages& pages) {
  // One run for each call, made before the pages, so that what the layout page writes reaches the
  // others that hold it. They share its ownership, so it lives as long as the last of them. The
  // pages are added in the order of the type list.
  const auto run = std::make_shared<SkeletonRun>();
  (pages.push_back(MakePage<Page>(frame, run)), ...);
}

}  // namespace

// The successors given here make up the route for 34 markers: kHead3, kBack3, kHip4, kArms3,
// kHands3, kThighs2, kShins2, kFeet2, kTPoseSource. The layout page then sets those of kBack3,
// kHip4, kHands3 and kShins2. For 36 markers it sends kHip4 to kShoulders2, and the fixed links
// lead on over kArms2 back to kHands3.
void AddSkeletonPages(CWizardMainDlg& frame, WizardPages& pages) {
  using enum SkeletonPage::Id;
  using enum SkeletonTemplate;
  using CSkelWizHead4MarkersDlg = BodyPartPage<kHead4, kBack3, kBody45Markers>;
  using CSkelWizBack3MarkersDlg = BodyPartPage<kBack3, kHip4, kBody34Markers>;
  using CSkelWizChest3MarkersDlg = BodyPartPage<kChest3, kHip5, kBody45Markers>;
  using CSkelWizHip4MarkersDlg = BodyPartPage<kHip4, kArms3, kBody34Markers>;
  using CSkelWizHip5MarkersDlg = BodyPartPage<kHip5, kArms3, kBody45Markers>;
  using CSkelWizShoulders2MarkersDlg = BodyPartPage<kShoulders2, kArms2, kBody36Markers>;
  using CSkelWizArms3MarkersDlg = BodyPartPage<kArms3, kHands3, kBody34Markers>;
  using CSkelWizArms2MarkersDlg = BodyPartPage<kArms2, kHands3, kBody36Markers>;
  using CSkelWizHands3MarkersDlg = BodyPartPage<kHands3, kThighs2, kBody34Markers>;
  using CSkelWizThighs2MarkersDlg = BodyPartPage<kThighs2, kShins2, kBody34Markers>;
  using CSkelWizThighs3MarkersDlg = BodyPartPage<kThighs3, kShins3, kBody45Markers>;
  using CSkelWizShins2MarkersDlg = BodyPartPage<kShins2, kFeet2, kBody34Markers>;
  using CSkelWizShins3MarkersDlg = BodyPartPage<kShins3, kFeet3, kBody45Markers>;
  using CSkelWizFeet2MarkersDlg = BodyPartPage<kFeet2, kTPoseSource, kBody34Markers>;
  using CSkelWizFeet3MarkersDlg = BodyPartPage<kFeet3, kTPoseSource, kBody45Markers>;
  using CSkelWizFeet4MarkersDlg = BodyPartPage<kFeet4, kTPoseSource, kBody38Markers>;
  using CSkelWizJCRecordDlg = UnreachedPage<kJointCentreRecord, kJointCentre>;
  using CSkelWizJCSourceDlg = UnreachedPage<kJointCentreSource, kJointCentre>;
  using CSkelWizJointCenterDlg = UnreachedPage<kJointCentre, kReview>;

  // Next follows the ids, not this order: the bone page stands near the end but follows kHeight
  // when a skeleton is edited. A new page needs its type here and a link that leads to it.
  AddPagesOfTypes<CSkelWizWelcomeDlg, CSkelWizSelTypeDlg, CSkelWizHead3MarkersDlg,
                  CSkelWizHead4MarkersDlg, CSkelWizBack3MarkersDlg, CSkelWizChest3MarkersDlg,
                  CSkelWizHip4MarkersDlg, CSkelWizHip5MarkersDlg, CSkelWizShoulders2MarkersDlg,
                  CSkelWizArms3MarkersDlg, CSkelWizArms2MarkersDlg, CSkelWizHands3MarkersDlg,
                  CSkelWizThighs2MarkersDlg, CSkelWizThighs3MarkersDlg, CSkelWizShins2MarkersDlg,
                  CSkelWizShins3MarkersDlg, CSkelWizFeet2MarkersDlg, CSkelWizFeet3MarkersDlg,
                  CSkelWizFeet4MarkersDlg, CSkelWizTPoseSourceDlg, CSkelWizTPoseDlg,
                  CSkelWizHeightDlg, CSkelWizFitDlg, CSkelWizAssignDlg, CSkelWizJCRecordDlg,
                  CSkelWizJCSourceDlg, CSkelWizJointCenterDlg, CSkelWizReviewDlg, CSkelWizSaveDlg,
                  CSkelWizBoneEditDlg, CSkelWizMarkerEditDlg>(frame, pages);
}

void HandleSkeletonCommands(CWizardMainDlg& frame, CommandHub& commands) {
  HandleWizardCommands(frame, commands, {Command::kSkeletonWizard, Command::kSkeletonWizardButton},
                       SkeletonPage::kWelcome, kSkeletonWizardTitle);
}

void EditSkeletonInWizard(CWizardMainDlg& frame, int index) {
  const std::shared_ptr<CSkeleton2> original = DocHoldSkeleton(index);
  // An open wizard keeps the skeleton that it is working on. An index without a skeleton does
  // nothing either.
  if (frame.GetWindow() != nullptr || original == nullptr) return;
  // The pages change the copy, so the project's skeleton keeps its state until then; SetOriginal
  // tells the frame below where the copy came from.
  const std::shared_ptr<CSkeleton2> copy = original->Clone();
  copy->SetId(CSkeleton2::kWizardId);
  copy->SetEnabled(true);
  copy->SetTrackCount(1);
  copy->loaded_scale = copy->GetScaleRef();
  copy->ResetToReference();  // so that it stands before the front view
  // Must come before Create, because the height page reads the skeleton as soon as it is entered.
  frame.SetWizardSkeleton(copy);
  if (!frame.Create(SkeletonPage::kHeight, kSkeletonWizardTitle)) {
    // Without a window nothing would use the copy, so the frame lets go of it.
    return frame.SetWizardSkeleton(nullptr);
  }
  // This skeleton isn't fitted to a T-pose, so the link to kFit is replaced, as it is for a file.
  // A later UpdateFlow of the layout page with a new template chosen would set kFit again.
  frame.SetPageNextId(SkeletonPage::kHeight, SkeletonPage::kBoneEdit);
  frame.SetOriginal(original);
  frame.SetWizardSkeletonView();
}
