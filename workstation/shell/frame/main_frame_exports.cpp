// The commands that make trajectories of recordings, and files for other programs of those.
#include "workstation/base/timeline_values.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/document/scene_video_of_take.h"
#include "workstation/document/take_command.h"
#include "workstation/document/take_export.h"
#include "workstation/doors/doc.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/tracking/tracker.h"
#include "workstation/tracking/windows/record_3d_track_dialog.h"
#include "workstation/ui/dialogs/export_progress_dialog.h"
#include "workstation/ui/prompt.h"

namespace {

// Prepares the file dialog for one kind, or with kAny for all that can be exported. The index is
// that of a take or, for kSkeletonFbx, of a skeleton, and serves only to propose a path.
FileRequest MakeExportRequest(DataKind kind, int index, const ExportOptions& options) {
  const bool has_options = kind != DataKind::kSceneVideo && kind != DataKind::kTrc;
  FileRequest request{.purpose = FileRequest::Purpose::kSave,
                      .title = "Export",
                      .path = ProposeExportPath(options.type, index),
                      .panel = has_options ? FilePanel::kExport : FilePanel::kNone,
                      .options = {.exporting = options}};
  if (kind != DataKind::kAny) {
    // A skeleton's file borrows the filter of kFbx.
    request.filters = {*DataFileFilter(kind == DataKind::kSkeletonFbx ? DataKind::kFbx : kind)};
    if (IsFbx(kind)) request.filters.front().text = "MotionBuilder FBX (*.fbx)";
    return request;
  }
  request.name_decides_kind = true;
  // Filters and proposals both follow the order of ExportKinds(), on which ExportData relies when
  // it turns the index of the chosen filter back into a kind.
  for (const DataKind offered : ExportKinds()) {
    request.filters.push_back(*DataFileFilter(offered));
    request.proposals.push_back(ProposeExportPath(offered, index));
  }
  return request;
}

// Puts the models back where the playback is; the timeline begins anew with another take only.
void FollowExport(bool dropped_take) {
  dropped_take ? GetHost().RefreshTimeline() : Timeline::Get().SetCurrentFrame(CurrentFrame);
}

// Exported trajectories are played, and other frames than those of their recording leave memory.
bool MayPlayTrajectories(bool are_others) {
  const bool have_recording = DocIs3DDataActive() || IsMadeFrom(-1, -1);
  // The user is asked only if the first condition fails, so trajectories of the recording that is
  // in memory are exported without a question.
  return (have_recording && !are_others) || DataCommands::MayDropFrames();
}

bool CanTrajectorize() {
  return TakeCommand::IsAllowed() && DocGet2DTakeCount() > 0 && DocGetSkeletonCount() > 0;
}

}  // namespace

void CMainFrame::HandleExportCommands() {
  // To ExportData -1 means all takes, so a search that finds no trajectories falls back to index
  // 0.
  commands_.Handle(
      Command::kExport,
      [this] { ExportData(DataKind::kAny, std::max(FindPlayedTrajectories(), 0)); },
      [](CommandState& state) { state.enabled = TakeCommand::IsAllowed(); });
  commands_.Handle(
      Command::kTrajectorize, [this] { Trajectorize(-1); },
      [](CommandState& state) { state.enabled = CanTrajectorize(); });
}

void CMainFrame::ExportData(DataKind kind, int take) {
  TakeCommand command;
  // With no takes the bound is still 1, so take 0 passes and the message below gets shown; with
  // three takes, 3 is refused. A negative take passes as well and stands for all of them.
  if (!command.Begin() || take >= std::max(DocGet3DTakeCount(true), 1)) return;
  if (DocGet3DCurrentTakeIndex() < 0) {
    return ShowMessage("Data needs to be trajectorized before it can be exported.");
  }
  const bool chooses_format = kind == DataKind::kAny;
  // kAny is no format that could be written, so the first kind is proposed until the user has
  // chosen.
  FileRequest request = MakeExportRequest(
      kind, take, ProposeTakeExport(chooses_format ? ExportKinds().front() : kind, take));
  // A reference into the request, so what the user picks in the panel counts in the second check
  // and in the export.
  ExportOptions& options = request.options.exporting;
  bool drops_take = false;
  const auto may_go_on = [&] {
    drops_take = ExportDrops3DTake(take, options);
    return !drops_take || command.MayDrop3DTake();
  };
  // Once more afterwards, because the panel lets the user choose other takes.
  if (!may_go_on() || !GetPrompt().ChooseFile(request)) return;
  if (chooses_format) options.type = ExportKinds().at(request.filter);
  if (!may_go_on() || !MayPlayTrajectories(drops_take)) return;

  // The steps after this don't look at how the export went, since it may have switched takes
  // before it stopped.
  RunGuarded(
      [&] { Export3DTakes(take, options, request.path, ExportProgressDialog(this).GetWatcher()); });
  NoteChange(Change::kTakes);
  FollowExport(drops_take);
}

void CMainFrame::ExportSkeletonFbx(DataKind kind, int skeleton) {
  TakeCommand command;
  if (!command.Begin() || DocHoldSkeleton(skeleton) == nullptr) return;
  FileRequest request = MakeExportRequest(kind, skeleton, ProposeSkeletonExport(skeleton));
  const ExportOptions& options = request.options.exporting;
  if (!GetPrompt().ChooseFile(request)) return;
  // Asked after the panel, because the options chosen there decide whether the current
  // trajectories get dropped.
  const bool drops_take = ExportDrops3DTake(0, options);
  if (drops_take && !command.MayDrop3DTake()) return;
  // A model without tracks needs no trajectories played, so the frames in memory stay and there is
  // nothing to ask.
  if (options.fbx.tracks && !MayPlayTrajectories(drops_take)) return;
  RunGuarded([&] { ExportModels(options, request.path, ExportProgressDialog(this).GetWatcher()); });
  FollowExport(drops_take);
}

void CMainFrame::ExportGreyscaleAvi(DataKind kind, int take) {
  TakeCommand command;
  // Take -1 is compared as 0, so that it too is refused when there are no grayscale takes: 0 >= 0.
  if (!command.Begin() || std::max(take, 0) >= DocGetGrayscaleTakeCount()) return;
  FileRequest request = MakeExportRequest(kind, take, {.type = kind});
  if (!GetPrompt().ChooseFile(request)) return;
  const int shown_take = DocGetGrayscaleCurrentTakeIndex();
  if (take != shown_take && !DataCommands::MayDropFrames(DataKind::k2DTake)) return;
  RunGuarded(
      [&] { ExportGrayscaleTakes(take, request.path, ExportProgressDialog(this).GetWatcher()); });
  NoteChange(Change::kTakes);
  FollowExport(false);
  // FollowExport(false) only sets the frame again; when the export has left other images current,
  // their timeline must be refreshed too.
  if (DocGetGrayscaleCurrentTakeIndex() != shown_take) RefreshTimelineOfImages();
}

void CMainFrame::Trajectorize(int take) {
  if (take == -1) take = DocGet2DCurrentTakeIndex();
  if (const auto options = BeginTrajectorizing(take)) {
    GetTracker().StartTrajectorize(progress_, take, *options);
  }
}

void CMainFrame::TrajectorizeAll() {
  if (const auto options = BeginTrajectorizing({})) {
    GetTracker().StartTrajectorizeAll(progress_, *options);
  }
}

// Passes through every refusal and the dialog, and returns options only if the user accepted them.
// By then progress_ has begun, so the caller has to start the tracker. No take means all
// recordings.
std::optional<TrajectorizeOptions> CMainFrame::BeginTrajectorizing(std::optional<int> take) {
  TakeCommand command;
  // Checked before anything is asked, so the user answers no questions for a command that can't
  // start.
  if (!CanTrajectorize() || GetTracker().IsTrajectorizing()) return {};
  if (!command.Begin() || !DataCommands::MayDropFrames() || !command.MayDrop3DTake()) return {};
  CRecord3DTrackDlg dialog(take);
  if (!dialog.DoModal(this)) return {};
  progress_.Begin(this, take ? 1 : DocGet2DTakeCount());
  return dialog.GetOptions();
}
