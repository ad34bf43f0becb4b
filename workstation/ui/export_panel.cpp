/*
 * Edits an ExportOptions in place through a form, using a snapshot of the document's models and
 * takes. Build makes the rows of all the formats once, each bound to its field of the options;
 * OnLoad then decides which of them the current format shows and enables. A change of format goes
 * through ShowOptions, which stores the fields, sets the type and loads again. The options are
 * held by reference and must outlive the panel.
 */
#include "workstation/ui/export_panel.h"

#include <QBoxLayout>
#include <algorithm>
#include <utility>

#include "workstation/document/fbx/fbx_actor.h"
#include "workstation/document/file_kinds.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/file_request.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

namespace {

enum ExportControl : int {
  kExportRate = 1441,
  kFirstFrame = 1443,
  kLastFrame = 1445,
  kExportScale = 1447,
  kSingleJointTorso = 1449,
  kHandsDownward = 1450,
  kUnlabeledTracks = 1451,
  kToes = 1452,
  kNoHeadMovement = 1453,
  kExportSkeleton = 1454,
  kExportTracks = 1455,
  kMarkerNulls = 1456,
  kSkeletonNulls = 1457,
  kAnkleMarkerOnFoot = 1459,
  kBvhSkeleton = 1585,
  kFbxSkeleton = 1586,
  kFbxTake = 1587,
  kFormatHeading = 1588,
  kNoMotion = 1589,
};

// The Toes row appears when some body has at least this many bones: 25 hide it, 26 show it.
constexpr int kBonesWithToes = 26;

// A list whose entries stand for numbers. The value becomes the first one's when it is none of
// them.
struct NumberedChoices {
  QStringList texts;
  std::vector<int> numbers;

  // Both lists grow together, so a text's position is also the index of its number.
  void Add(const QString& text, int number) {
    texts << text;
    numbers.push_back(number);
  }

  void AddRow(FormRows& rows, int id, const QString& label, int& value) const {
    // The callbacks outlive this list, which is local to BuildFormatOptions, so they take a copy
    // of the numbers. The value is taken by reference, as it lives in the options.
    const auto place = [numbers = numbers, &value] {
      return static_cast<int>(std::ranges::find(numbers, value) - numbers.begin());
    };
    // With numbers 0, 2, 5 and a value of 3, place() gives 3, the size, and the value becomes 0.
    // An empty list leaves the value alone, having no front.
    if (!numbers.empty() && place() == std::ssize(numbers)) value = numbers.front();
    rows.Choice(id, label, texts,
                {place, [numbers = numbers, &value](int chosen) { value = numbers.at(chosen); }});
  }
};

}  // namespace

ExportChoices ExportChoices::OfDocument() {
  ExportChoices choices;
  // The index also counts the models that are skipped, so a body keeps its number in the document.
  // If model 0 is disabled and 1 is a face, the first body has index 2.
  for (int index = 0; const auto model = DocHoldSkeleton(index); ++index) {
    if (!model->IsEnabled()) continue;
    if (model->IsFaceTemplate()) {
      choices.has_face = true;
    } else {
      // Suits is asked only of models of the skeleton type; a model of another type gets no actor.
      const bool is_tracked = model->GetTypeCode() == SceneItemType::kSkeleton;
      choices.bodies.push_back({index, ToQt(model->GetName()), model->GetBoneCount(),
                                is_tracked && FbxActor::Suits(*model)});
    }
  }
  // No take is skipped, so the position in takes is the take's number. FindExtent and the FBX take
  // list rely on that.
  for (int take = 0; take < DocGet3DTakeCount(true); ++take) {
    choices.takes.push_back({ToQt(DocGet3DTakeTitle(take)), GetTakeExtent(take)});
  }
  return choices;
}

ExportPanel::ExportPanel(ExportOptions& options, ExportChoices choices)
    : Form(static_cast<int>(FilePanel::kExport)), options_(options), choices_(std::move(choices)) {
  // Without a kind, OnLoad would show no format's rows.
  if (options_.type == DataKind::kAny) options_.type = DataKind::kBvh;
}

void ExportPanel::ShowOptions(DataKind type) {
  if (std::ranges::count(ExportKinds(), type) == 0) return;
  // What stands in the fields has to reach the options before Load fills the fields from them
  // again.
  Store();
  options_.type = type;
  Load();
}

const TakeExtent* ExportPanel::FindExtent(int take) const {
  return take >= 0 && take < std::ssize(choices_.takes) ? &choices_.takes[take].extent : nullptr;
}

void ExportPanel::FollowTake() {
  // FBX has a take of its own. When that is negative, or the format is another, the take of the
  // options counts.
  const int take =
      IsFbx(options_.type) && options_.fbx.take >= 0 ? options_.fbx.take : options_.take;
  const TakeExtent* const extent = FindExtent(take);
  if (extent == nullptr) return;
  // For the same take the frames stay as they are, so a reload doesn't undo the user's range. As
  // frames_take_ starts with the options' take, the range that the caller passed also survives the
  // first load of that take.
  if (const int former = std::exchange(frames_take_, take); take != former) {
    options_.span.first_frame = extent->first_frame;
    options_.span.end_frame = extent->end_frame;
    // A rate that the user has entered stays.
    const TakeExtent* const former_extent = FindExtent(former);
    // If the former take had 120 and the field still says 120, a take with 60 sets it to 60; an
    // entered 30 stays 30. If the former take isn't among the choices, the rate stays too.
    if (former_extent != nullptr && options_.span.frame_rate == former_extent->frame_rate) {
      options_.span.frame_rate = extent->frame_rate;
    }
  }
  // This is done on each load, since Build could only give the fields a range up to the current
  // end frame.
  for (const int id : {kFirstFrame, kLastFrame}) SetItemRange(id, 0, extent->frame_count);
}

void ExportPanel::Build(FormRows& rows) {
  auto* const halves = new QHBoxLayout(rows.Add(0, {}, new QWidget));
  halves->setContentsMargins({});
  halves->setSpacing(2 * Theme::kGroupGap);
  // Both halves add their rows to this same form, so their ids must differ. The common options
  // come first and stand on the left.
  for (const auto build : {&ExportPanel::BuildCommonOptions, &ExportPanel::BuildFormatOptions}) {
    auto* const half = new QWidget;
    halves->addWidget(half, 1);
    FormRows half_rows(*this, half);
    (this->*build)(half_rows);
  }
}

void ExportPanel::BuildCommonOptions(FormRows& rows) {
  rows.Heading("Export Options");
  rows.Number(kExportRate, "FPS", {1, 250}, &options_.span.frame_rate);
  rows.Number(kExportScale, "Scale(%)", {1, 10'000}, &options_.scale_percent);
  rows.Number(kFirstFrame, "Frames", {0, options_.span.end_frame}, &options_.span.first_frame);
  rows.Number(kLastFrame, "to", {0, options_.span.end_frame}, &options_.span.end_frame);
}

void ExportPanel::BuildFormatOptions(FormRows& rows) {
  NumberedChoices bvh_skeletons, fbx_skeletons, fbx_takes;
  // Being first, this entry is also what AddRow falls back on when the options name a skeleton
  // that isn't listed.
  fbx_skeletons.Add("All Skeletons", FbxOptions::kAll);
  for (const ExportChoices::Body& body : choices_.bodies) {
    bvh_skeletons.Add(body.name, body.index);
    if (body.has_fbx_actor) fbx_skeletons.Add(body.name, body.index);
  }
  // BVH starts with the first body, whatever the options named before.
  if (!choices_.bodies.empty()) options_.bvh.skeleton = choices_.bodies.front().index;
  // A fixed frame range belongs to one take, so "All Tracks" isn't offered with it. A stored
  // number that isn't in the list then becomes take 0, if there is one.
  if (!options_.fixed_frame_range) fbx_takes.Add("All Tracks", FbxOptions::kAll);
  for (int take = 0; take < std::ssize(choices_.takes); ++take) {
    fbx_takes.Add(choices_.takes[take].title, take);
  }

  rows.Heading({}, kFormatHeading);
  bvh_skeletons.AddRow(rows, kBvhSkeleton, "Skeleton:", options_.bvh.skeleton);
  rows.Check(kSingleJointTorso, "Single Joint Torso", &options_.bvh.single_joint_torso);
  rows.Check(kHandsDownward, "Hands Downward", &options_.bvh.hands_downward);
  rows.Check(kToes, "Toes", &options_.bvh.toes);

  rows.Check(kUnlabeledTracks, "Export Unlabeled Tracks", &options_.c3d.unlabeled_tracks);
  rows.Check(kNoHeadMovement, "No Head Movement", &options_.c3d.in_model_frame);

  rows.Check(kExportSkeleton, "Export Skeleton", &options_.fbx.skeletons);
  fbx_skeletons.AddRow(rows, kFbxSkeleton, {}, options_.fbx.skeleton);
  rows.Check(kAnkleMarkerOnFoot, "Ankle Marker On Foot", &options_.fbx.ankle_marker_on_foot);
  rows.Check(kExportTracks, "Export Tracks", &options_.fbx.tracks);
  fbx_takes.AddRow(rows, kFbxTake, {}, options_.fbx.take);
  rows.Check(kMarkerNulls, "Include Marker Nulls", &options_.fbx.marker_curves);
  rows.Check(kSkeletonNulls, "Include Skeleton Nulls", &options_.fbx.skeleton_nulls);
  rows.Note(kNoMotion, "Without tracks, skeletons stand still.");
}

void ExportPanel::OnLoad() {
  FollowTake();
  const bool bvh = options_.type == DataKind::kBvh;
  const bool c3d = options_.type == DataKind::kC3d;
  const bool fbx = IsFbx(options_.type);
  const bool any_has_toes = std::ranges::any_of(
      choices_.bodies, [](const auto& body) { return body.bone_count >= kBonesWithToes; });
  // A row gives the third value only where it depends on another option; otherwise it is enabled
  // whenever it is shown.
  const struct {
    int id;
    bool shown;
    bool enabled = true;
  } controls[] = {
      {kExportScale, true, !fbx},
      {kBvhSkeleton, bvh},
      {kSingleJointTorso, bvh},
      {kHandsDownward, bvh},
      {kToes, bvh && any_has_toes},
      {kUnlabeledTracks, c3d},
      {kNoHeadMovement, c3d && choices_.has_face},
      {kExportSkeleton, fbx},
      {kFbxSkeleton, fbx, options_.fbx.skeletons},
      {kAnkleMarkerOnFoot, fbx, options_.fbx.skeletons},
      {kExportTracks, fbx},
      {kFbxTake, fbx, options_.fbx.tracks && !options_.fixed_frame_range},
      {kMarkerNulls, fbx, options_.fbx.tracks},
      {kSkeletonNulls, fbx, options_.fbx.tracks},
      {kNoMotion, fbx && options_.fbx.skeletons && !options_.fbx.tracks},
  };
  for (const auto& control : controls) {
    ShowItem(control.id, control.shown);
    // A hidden row is disabled as well, whatever its third value says.
    EnableItem(control.id, control.shown && control.enabled);
  }
  SetItemText(kFormatHeading, bvh ? "BVH Options" : c3d ? "C3D Options" : "FBX Options");
  ShowItem(kFormatHeading, bvh || c3d || fbx);

  // One pair of frame numbers can't stand for all takes, so the fields are disabled while all are
  // chosen.
  const bool all_takes = fbx && options_.fbx.take == FbxOptions::kAll;
  for (const int id : {kFirstFrame, kLastFrame}) {
    EnableItem(id, !options_.fixed_frame_range && !all_takes);
  }
}
