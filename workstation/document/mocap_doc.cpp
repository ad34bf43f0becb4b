#include "workstation/document/mocap_doc.h"

#include <algorithm>
#include <filesystem>

#include "camera-library/core/modules/frame_group.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/folders.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"

namespace {

constexpr const char* kUntitled = "Untitled";
constexpr const char* kProjectExtension = ".mcp";

// A capture can't be repeated: recordings that couldn't be saved where they belong are saved in the
// user's folder of takes before they are dropped.
template <typename Manager>
void RescueRecordings(Manager& takes, const char* extension) {
  for (int i = 0; i < takes.GetTakeCount(); ++i) {
    if (!takes.HasUnsavedRecording(i)) continue;
    std::string name = std::filesystem::path(takes.GetTakeFilePath(i)).filename();
    if (name.empty()) name = std::string("Recovered") + extension;
    try {
      const std::string path = MakeUniqueFileName(TakeFolder(), name);
      if (takes.SaveTake(i, path)) {
        GetHost().ShowMessage("A recording that wasn't saved yet is now in " + path + ".");
      }
    } catch (const ArchiveError& error) {
      GetHost().ShowMessage(std::string("A recording is lost. ") + error.what());
    }
  }
}

}  // namespace

CMoCapDoc::CMoCapDoc() : title_(kUntitled) {
  SetCurrentDocument(this);
  ShowAsCurrent();
}

CMoCapDoc::~CMoCapDoc() {
  DeleteContents();
  const FrameGroupPause pause;  // no group is on its way any more
  SetCurrentDocument(nullptr);
}

void CMoCapDoc::ShowAsCurrent() {
  Host& host = GetHost();
  host.RefreshViews(CurrentAppMode);
  CReconstruct3D::Stop();
  host.RefreshSettings(SettingsPage::kDisplay);
  host.RefreshAssets(AssetGroup::kProject);
  host.RefreshCameraButtons(false);
  host.RefreshTimeline();
  host.RefreshCameraViews();
}

// --- The project ---

void CMoCapDoc::DeleteContents() {
  // A take that is being recorded is saved, because it can't be repeated.
  if (CamerasRunning) StartStopAllCameras(false);
  const FrameGroupPause pause;
  CReconstruct3D::Stop();
  Host& host = GetHost();
  host.ReleaseScene();

  RescueRecordings(takes_2d_, ".pt2");  // while the cameras' calibration is there
  RescueRecordings(grayscale_takes_, ".grs");
  RemoveAllCameras();
  takes_2d_.RemoveAllTakes();
  frames_3d_.RemoveAllFrames();
  takes_3d_.RemoveAll();
  grayscale_takes_.RemoveAllTakes();
  path_markers_.RemoveAll();
  {
    std::lock_guard guard(periods_lock_);
    sync_input_periods_.reset();
  }
  hardware_synchronized_ = true;

  ResetNextTakeTitle();
  host.ResetStatus();
  host.RefreshTimeline();
  host.RefreshCameraViews();
  host.RefreshAssets(AssetGroup::kProject);
  host.RefreshSettings(SettingsPage::kAll);
}

void CMoCapDoc::OnNewDocument() {
  DeleteContents();
  path_.clear();
  title_ = kUntitled;
  project_title = title_;
  project_comments.clear();
  Host& host = GetHost();
  host.CreateScene();
  host.RefreshAssets(AssetGroup::kProject);
  host.RefreshCameraButtons(false);
  SetModifiedFlag(false);
}

void CMoCapDoc::SetPathName(const std::string& path, bool add_to_recent_files) {
  const std::filesystem::path file(path);
  if (!CaselessStringEqual(file.extension().string(), kProjectExtension)) return;
  path_ = std::filesystem::absolute(file).lexically_normal();
  title_ = file.stem();
  if (add_to_recent_files) GetHost().AddRecentFile(path_);
}

std::string CMoCapDoc::GetProjectFolder() { return std::filesystem::path(path_).parent_path(); }

// --- Frames ---

void CMoCapDoc::OnFrameGroup(const Vistrel::FrameGroup& group) {
  switch (takes_2d_.AddFrameGroup(group)) {
    case C2DStreamManager::kNotRecording:
      return;
    case C2DStreamManager::kRecordingEnded:
      GetHost().PostMessage(HostMessage::kDeviceRecording, 0, 1);
      break;
    case C2DStreamManager::kRecordingBegun: {
      const auto start = static_cast<float>(group.TimeStamp());
      takes_2d_.GetTakeStream().SetStartTime(start);
      grayscale_takes_.GetTakeStream().SetStartTime(start);
      break;
    }
    case C2DStreamManager::kNothingSpecial:
      break;
  }
  grayscale_takes_.AddFrameGroup(group);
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
