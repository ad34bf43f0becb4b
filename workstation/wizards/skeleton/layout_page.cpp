/*
 * Turns the choice of a marker layout or a skeleton file into the wizard's route and its skeleton.
 * The radio buttons and the check box run UpdateFlow, which stores the layout in the shared run
 * and relinks the pages that follow. On the way forward CanLeavePage makes the skeleton from that
 * stored layout, where a failure can still hold the user back, and OnLeavePage hands it to the
 * frame. UpdateFlow must therefore have run before either of them.
 */
#include "workstation/wizards/skeleton/layout_page.h"

#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <algorithm>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/meshes/mesh_reader.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/model_setup.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/preview/helper_window.h"
#include "workstation/wizards/frame/wizard_main.h"
#include "workstation/wizards/shared/model_names.h"
#include "workstation/wizards/skeleton/skeleton_run.h"

namespace {

struct LayoutChoice {
  int layout;
  bool offered;
  int radio;
  const char* text;
  int description_id;
  const char* description;
};

// Counts for limbs are for each side. The 34 markers are 4 + 3 + 3 on hip, head and chest and
// twice 3 + 3 + 2 + 2 + 2 on upper arms, hands, thighs, shins and feet. Rows that aren't offered
// still get their controls, which are hidden and disabled.
constexpr LayoutChoice kLayoutChoices[] = {
    {34, true, 1026, "Default skeleton with 34 markers", 1248,
     "Skeleton with 4 markers for hip, 3 markers for head, chest, upper arms, hands, and 2 markers "
     "for thighs, shins, and feet."},
    {36, true, 1032, "Default skeleton with 36 markers", 1254,
     "Skeleton with 4 markers for hip, 3 markers for head, chest, hands, 2 markers for shoulders, "
     "upper arms, thighs, shins and feet."},
    {38, true, 1029, "Default skeleton with 38 markers", 1251,
     "Skeleton with 4 markers for hip, 3 markers for head, chest, upper arms, hands, feet, and 2 "
     "markers for thighs, shins, 1 marker for toes."},
    {45, false, 1027, "Default skeleton with 45 markers", 1249,
     "Skeleton with 4 markers for head, 6 markers for chest, 5 markers for hip, 3 markers for "
     "upper arms, hands, thighs, shins and feet."},
    {28, false, 1030, "Skeleton with 28 markers and 8 setup markers", 1252,
     "Skeleton with 4 markers for waist, 3 markers for head, 7 markers for upper back, 1 marker at "
     "each elbow and wrist, 2 at each knee and 3 on each foot."},
    {40, false, 1031, "Default female skeleton with 40 markers", 1253,
     "Skeleton with the 34 markers and 3 more on either side of the chest."},
    {SkeletonRun::kCustomSkeleton, false, 1028, "Custom skeleton", 1250,
     "Skeleton whose markers are placed freely and assigned by hand."},
};

// What a layout shows, and where the placement pages lead on which the routes part.
struct LayoutRoute {
  int layout;
  SkeletonTemplate preview;
  int first_page;
  // These four belong to pages that several routes share. The other placement pages have one
  // successor, given where they are made.
  int after_back;
  int after_hip;
  int after_hands;
  int after_shins;
};

// Null for a custom or an existing skeleton, whose numbers 0 and -1 have no row. The table is
// static, so the returned pointer stays valid.
const LayoutRoute* FindLayoutRoute(int layout) {
  using enum SkeletonPage::Id;
  using enum SkeletonTemplate;
  // The route for 45 leaves kBack3 for kChest3 and kHands3 for kThighs3. It passes neither kHip4
  // nor kShins2, so its entries for those two don't matter.
  static constexpr LayoutRoute kRoutes[] = {
      {28, kBody34Markers, kHead3, kHip4, kArms3, kThighs2, kFeet4},
      {34, kBody34Markers, kHead3, kHip4, kArms3, kThighs2, kFeet2},
      {36, kBody36Markers, kHead3, kHip4, kShoulders2, kThighs2, kFeet2},
      {38, kBody38Markers, kHead3, kHip4, kArms3, kThighs2, kFeet4},
      {40, kBody34Markers, kHead3, kHip4, kArms3, kThighs2, kFeet2},
      {45, kBody45Markers, kHead4, kChest3, kArms3, kThighs3, kFeet3},
  };
  const auto found = std::ranges::find(kRoutes, layout, &LayoutRoute::layout);
  return found != std::end(kRoutes) ? found : nullptr;
}

std::shared_ptr<CSkeleton2> ReadSkeletonToEdit(const std::string& path) {
  std::shared_ptr<CSkeleton2> skeleton = ReadModelFile(path).model;
  // The type code isn't enough: rigid bodies and face templates are turned away too. The exception
  // passes through MakeSkeleton to the guard in CanLeavePage.
  if (skeleton->GetTypeCode() != SceneItemType::kSkeleton || skeleton->IsRigidBody() ||
      skeleton->IsFaceTemplate()) {
    throw ArchiveDataError("\"" + path + "\" holds no skeleton.");
  }
  if (std::string& mesh = skeleton->mesh_path; !mesh.empty()) {
    // A mesh that isn't found keeps the path from the file.
    mesh = FindMeshFile(mesh, path).value_or(mesh);
  }
  skeleton->SetId(CSkeleton2::kWizardId);
  skeleton->SetTrackCount(1);
  // Kept and put back, since changing the bone levels may replace it.
  const int32_t layout = skeleton->marker_layout;
  skeleton->SetBoneLevels(0);  // so that no bone is asked for markers
  skeleton->marker_layout = layout;
  return skeleton;
}

// Whom the project has from this file. Null for one that was changed since then: the file doesn't
// know the changes.
std::shared_ptr<CSkeleton2> FindModelOfFile(const std::string& path) {
  for (int i = 0; i < DocGetSkeletonCount(); ++i) {
    const bool is_same = IsSameFile(DocGetSkeletonFilePath(i), path);
    // A changed one is passed over, but the search goes on, as a later skeleton may come from the
    // same file unchanged.
    if (is_same && !CurrentDocument().GetSkeletons()->IsModified(i)) return DocHoldSkeleton(i);
  }
  return nullptr;
}

}  // namespace

CSkelWizSelTypeDlg::CSkelWizSelTypeDlg(CWizardMainDlg& frame, SharedSkeletonRun run)
    : CWizardPageDlg(SkeletonPage::kLayout, frame,
                     {.next_id = SkeletonPage::kHead3,
                      .step = "Layout",
                      .title = "Marker Layout",
                      .subtitle = "Select a type of marker layout."}),
      run_(std::move(run)) {}

void CSkelWizSelTypeDlg::BuildPage(FormRows& rows) {
  const auto add_choice = [&](int id, const char* text, bool edits) {
    auto* const radio = rows.Add(id, {}, new QRadioButton(text));
    radio->setChecked(edits == edits_existing_);
    QObject::connect(radio, &QRadioButton::clicked, rows.Edited([=, this] {
      edits_existing_ = edits;
      UpdateFlow();
    }));
  };

  add_choice(kCreateNew, "Create New Template", false);
  FormRows new_rows(*this, AddChoicePanel(rows));
  AddLayouts(new_rows);
  new_rows.Check(kSkipInstructions, "Skip Instruction Pages", &skips_instructions_,
                 [this] { UpdateFlow(); });

  add_choice(kEditExisting, "Edit Existing Template", true);
  FormRows file_rows(*this, AddChoicePanel(rows), Flow::kLine);
  file_rows.Text(kFileField, "File:", &path_)->setMinimumWidth(400);
  file_rows.Button(kBrowse, "&Browse", [this] { Browse(); });
}

void CSkelWizSelTypeDlg::AddLayouts(FormRows& rows) {
  for (const LayoutChoice& choice : kLayoutChoices) {
    auto* const radio = rows.Add(choice.radio, {}, new QRadioButton(choice.text));
    radio->setChecked(choice.layout == layout_);
    QObject::connect(radio, &QRadioButton::toggled, rows.Edited([=, this] {
      // Going from 36 to 38 toggles both buttons. Without this test the one switched off would
      // store its layout as well.
      if (!radio->isChecked()) return;
      layout_ = choice.layout;
      UpdateFlow();
    }));
    rows.Note(choice.description_id, choice.description)
        ->setContentsMargins(2 * Theme::kPanelMargin, 0, 0, Theme::kStep);
    for (const int id : {choice.radio, choice.description_id}) ShowItem(id, choice.offered);
  }
}

void CSkelWizSelTypeDlg::OnLoadPage() {
  for (const LayoutChoice& choice : kLayoutChoices) {
    for (const int id : {choice.radio, choice.description_id}) {
      EnableItem(id, choice.offered && !edits_existing_);
    }
  }
  EnableItem(kSkipInstructions, !edits_existing_);
  for (const int id : {kFileField, kBrowse}) EnableItem(id, edits_existing_);
}

void CSkelWizSelTypeDlg::UpdateFlow() {
  using enum SkeletonPage::Id;
  run_->layout = edits_existing_ ? SkeletonRun::kExistingSkeleton : layout_;
  if (edits_existing_) {
    // An existing skeleton needs no T-pose: the route is height, then bones.
    frame_.SetPageNextId(kHeight, kBoneEdit);
    SetNextId(kHeight);
  } else if (const LayoutRoute* const route = FindLayoutRoute(layout_)) {
    frame_.SetPageNextId(kBack3, route->after_back);
    frame_.SetPageNextId(kHip4, route->after_hip);
    frame_.SetPageNextId(kHands3, route->after_hands);
    frame_.SetPageNextId(kShins2, route->after_shins);
    // Undoes the link to kBoneEdit, which stays in the frame once the user has picked the other
    // choice.
    frame_.SetPageNextId(kHeight, kFit);
    SetNextId(skips_instructions_ ? kTPoseSource : route->first_page);
  }
}

void CSkelWizSelTypeDlg::Browse() {
  FileRequest request{.title = "Open",
                      .path = path_,
                      .filters = {*DataFileFilter(DataKind::kSkeleton)},
                      .panel = FilePanel::kTitleAndComments};
  // When no file is chosen, the former path stays.
  if (GetPrompt().ChooseFile(request)) path_ = request.path;
}

bool CSkelWizSelTypeDlg::CanLeavePage(bool forward) {
  if (!forward) return true;
  // Case counts here: "walk.skl" passes, "WALK.SKL" and an empty field don't.
  if (edits_existing_ && !path_.ends_with(".skl")) {
    GetPrompt().Tell("Invalid file name");
    return false;
  }
  // Made here and not in OnLeavePage, which has no result to refuse with.
  return RunGuarded([this] { skeleton_ = MakeSkeleton(); });
}

std::shared_ptr<CSkeleton2> CSkelWizSelTypeDlg::MakeSkeleton() const {
  // The comparison takes in 0 and -1, so a custom layout also reads the file when the path names
  // one.
  if (run_->layout <= SkeletonRun::kCustomSkeleton && path_.ends_with(".skl")) {
    return ReadSkeletonToEdit(path_);
  }
  std::shared_ptr<CSkeleton2> skeleton = CreateWizardSkeleton(run_->layout);
  skeleton->SetName(MakeFreeModelName(skeleton->GetName()));
  // The performer is as tall as before.
  const auto& former = frame_.GetWizardModel(CWizardMainDlg::Slot::kSkeleton);
  // At this point made_from_ still tells of the former skeleton, because OnLeavePage renews it
  // later. Only the scale of one made from a layout is taken over; one from a file may belong to
  // another performer.
  if (former != nullptr && made_from_.empty()) skeleton->SetScale(former->GetScale());
  return skeleton;
}

void CSkelWizSelTypeDlg::OnLeavePage(bool forward) {
  if (!forward) return;
  if (const LayoutRoute* const route = FindLayoutRoute(run_->layout)) {
    // The layouts 28, 34 and 40 share one preview, so the layout's number goes along with the
    // template. An edited skeleton has no route and leaves the preview as it is.
    frame_.GetTemplatePreview().SetTemplateSetting(route->layout);
    frame_.GetTemplatePreview().LoadTemplate(route->preview);
  }
  made_from_ = edits_existing_ ? path_ : "";
  // The move empties skeleton_, so the next pass has to make a new one before it gets here.
  frame_.SetWizardSkeleton(std::move(skeleton_));
  frame_.SetWizardSkeletonView()->masks.markers |= MaskOf(0);
  frame_.SetOriginal(FindModelOfFile(made_from_));
}
