/*
 * Makes, names and empties the document of a capture project, and takes in the frame groups that
 * the cameras deliver. Its constructor makes it the current document and its destructor withdraws
 * it. DeleteContents is the common way to empty it: whatever runs is ended first, then frame
 * groups are held off, and only then are takes, cameras and models removed. In OnFrameGroup the 2D
 * takes see a group first, and their answer decides whether the greyscale takes and the wand
 * module get it. New calibration files and changed video cameras are passed on to the project's
 * notes, if it has any.
 */
#include "workstation/document/mocap_doc.h"

#include <algorithm>
#include <filesystem>

#include "camera-library/core/modules/frame_group.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/text.h"
#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/scene_video.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/reference-video/scene_recorder.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

namespace {

constexpr const char* kUntitled = "Untitled";
constexpr const char* kProjectExtension = ".mcp";

}  // namespace

CMoCapDoc::CMoCapDoc()
    : title_(kUntitled),
      wand_module_(std::make_unique<cModuleCorvCalibration>()),
      scene_recorder_(MakeSceneRecorder()) {
  // Recording gets a bare pointer while the document owns the recorder, so the destructor has to
  // take it back before the members go.
  Recording::Get().SetVideo(scene_recorder_.get());
  DocSetCurrent(*this);
}

CMoCapDoc::~CMoCapDoc() {
  // Done while this is still the current document, because the Doc functions called in it work on
  // that one.
  DeleteContents();
  const FrameGroupPause pause;  // no group is on its way any more
  Recording::Get().SetVideo(nullptr);
  SetCurrentDocument(nullptr);
}

// Also null when the current document is of another kind.
CMoCapDoc* GetDocument() { return dynamic_cast<CMoCapDoc*>(&CurrentDocument()); }

void DocSetCurrent(CMoCapDoc& document) {
  // Comes first, because the questions below are answered by the current document.
  SetCurrentDocument(&document);
  Host& host = GetHost();
  host.RefreshViews(CurrentAppMode);
  if (DocGet2DTakeCount() > 0) {
    CReconstruct3D::Start();
  } else {
    CReconstruct3D::Stop();
  }
  // One enabled skeleton is enough to keep the tracker going.
  if (std::ranges::any_of(DocHoldSkeletons(), &CSkeleton2::IsEnabled)) {
    GetTracker().Start();
  } else {
    GetTracker().Stop();
  }
  host.RefreshTimeline();
  NoteChange(Change::kProject);
}

// --- The project ---

void CMoCapDoc::DeleteContents() {
  GetHost().StopPlayback();
  GetTracker().CancelTrajectorize();
  // A take that is being recorded is saved, because it can't be repeated.
  SetRecordingState(false);
  if (CamerasRunning) StartStopAllCameras(false);
  DocRemoveAllSceneAVCameras();
  DocRemoveAllSceneAVFiles();
  scene_calibration_path_.clear();
  missing_files_ = {};
  has_found_moved_files_ = false;
  wand_module_->DiscardEngine();
  // Holds frame groups off until the end of the function, so that none arrives in takes that are
  // being emptied.
  const FrameGroupPause pause;
  CReconstruct3D::Stop();
  GetTracker().Stop();
  Host& host = GetHost();
  host.ReleaseScene();

  // Has to see the takes before they are removed just below.
  RescueRecordings(takes_2d_, grayscale_takes_);
  RemoveAllCameras();
  takes_2d_.RemoveAllTakes();
  frames_3d_.RemoveAllFrames();
  takes_3d_.RemoveAll();
  grayscale_takes_.RemoveAllTakes();
  paths_.Clear();
  path_markers_.RemoveAll();
  undo_stack_.Clear(UndoType::kAny);
  skeletons_.RemoveAll();
  {
    std::lock_guard guard(periods_lock_);
    sync_input_periods_.reset();
  }
  hardware_synchronized_ = true;

  if (project_notes) project_notes->Discard();
  ResetNextTakeTitle();
  host.ResetStatus();
  host.RefreshTimeline();
  SetCaptureSpace(CaptureSpace::kFullBody);  // whose settings the pages go back to
  host.ResetSettings();
  NoteChange(Change::kProject);
}

void CMoCapDoc::OnNewDocument() {
  DeleteContents();
  ForgetName();
  GetHost().CreateScene();
  // Comes last, because emptying can itself mark the document as modified, for instance when a
  // running recording is saved.
  SetModifiedFlag(false);
}

void CMoCapDoc::ForgetName() {
  path_.clear();
  title_ = kUntitled;
  project_title = title_;
  project_comments.clear();
}

void CMoCapDoc::SetPathName(const std::string& path, bool add_to_recent_files) {
  const std::filesystem::path file(path);
  // A file with another extension changes nothing here; upper and lower case are alike.
  if (!CaselessStringEqual(file.extension().string(), kProjectExtension)) return;
  // With /data as the current folder, "a/../walk.MCP" gives the path "/data/walk.MCP" and the
  // title "walk.MCP", extension included.
  path_ = std::filesystem::absolute(file).lexically_normal();
  title_ = file.filename();
  if (add_to_recent_files) GetHost().AddRecentFile(path_);
}

bool CMoCapDoc::IsModified() const {
  // While trajectories are made, they belong to another thread.
  return modified_ || (!GetTracker().IsTrajectorizing() && takes_3d_.IsModified() &&
                       !TakeCommand::AreEditsDeclined());
}

std::string CMoCapDoc::GetProjectFolder() { return std::filesystem::path(path_).parent_path(); }

std::optional<std::string> CMoCapDoc::GetProjectFile() {
  // With notes but no file yet the result is an empty string, which differs from no value.
  return project_notes ? std::optional(path_) : std::nullopt;
}

void CMoCapDoc::NoteNewFile(const std::string& path) {
  if (!project_notes) return;
  const bool has_calibration = DataKindOf(path) == DataKind::kCalibration;
  // Somebody is trying out calibrations. One that gets its own file meanwhile counts as wanted, so
  // it replaces the kept one, and SetCalibrationProvisional later compares with it.
  if (has_calibration && kept_calibration_) {
    kept_calibration_ = ContentOfLiveCalibration();
    SetModifiedFlag(true);
  }
  // Everything is captured by value, so the work on the disk doesn't depend on this document,
  // which may have another path or be gone by then.
  const auto add = [path, has_calibration, notes = project_notes, project = path_] {
    notes->Add(project, {path});
    // The calibration has its own file now, so empty content takes the place of what
    // SetCalibrationProvisional noted under this name.
    if (has_calibration) notes->Keep(kUntitledCalibration, {});
  };
  GetHost().DoOnDisk(add);
}

void CMoCapDoc::NoteSceneCameras() {
  if (!project_notes) return;
  const std::string name = "sceneav.cal";
  std::vector<uint8_t> content;
  // Without cameras the content stays empty, and is still passed on so that it replaces an earlier
  // note.
  if (!scene_av_.cameras.empty()) {
    CArchive archive(&content);
    scene_av_.cameras.Serialize(archive, true);
  }
  // The name and the content are captured by reference, so this work must be finished when the
  // call returns, unlike that given to DoOnDisk.
  GetHost().WaitForDisk(
      "The project's video cameras are being noted.",
      [&, notes = project_notes] { notes->Keep(name, content); }, [] { return 0.0; });
}

// --- Models ---

std::vector<std::shared_ptr<CModel>> CMoCapDoc::HoldModels() {
  const auto skeletons = skeletons_.GetAll();
  return {skeletons.begin(), skeletons.end()};
}

CModelSolver* CMoCapDoc::GetModelSolver() { return &GetTracker(); }

// --- Frames ---

void CMoCapDoc::OnFrameGroup(const Vistrel::FrameGroup& group) {
  const C2DStreamManager::GroupResult result = takes_2d_.AddFrameGroup(group);
  // Whoever is performing should hear of a break now and not at the end.
  const bool has_broken_off = takes_2d_.HasBrokenOff() || grayscale_takes_.HasBrokenOff();
  if (has_broken_off || result == C2DStreamManager::kRecordingEnded) {
    // When both happen with one group, the break is what gets reported.
    const RecordingEnd why = has_broken_off ? RecordingEnd::kBrokenOff : RecordingEnd::kByDevice;
    GetHost().PostMessage(HostMessage::kDeviceRecording, 0, static_cast<int>(why));
  }
  // From here on the group is dropped: the wand module doesn't see it and the synchronization
  // state stays as it was. A message about an end has already been posted.
  if (result == C2DStreamManager::kNotRecording) return;
  if (result == C2DStreamManager::kRecordingBegun) {
    // Set before the first group is added below, so that both takes count their time from the same
    // moment.
    grayscale_takes_.GetTakeStream().SetStartTime(takes_2d_.GetTakeStream().GetStartTime());
  }
  grayscale_takes_.AddFrameGroup(group);
  wand_module_->OnFrameGroup(0, group);
  hardware_synchronized_ = group.Mode() == Vistrel::FrameGroup::kHardware;
}

std::optional<std::array<uint32_t, 6>> CMoCapDoc::GetSyncInputPeriods() {
  std::lock_guard guard(periods_lock_);
  return sync_input_periods_;
}

void CMoCapDoc::SetSyncInputPeriods(const std::array<uint32_t, 6>& periods) {
  std::lock_guard guard(periods_lock_);
  sync_input_periods_ = periods;
}
