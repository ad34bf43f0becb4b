#include "workstation/cameras/recording.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_pace.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/scene_video.h"
#include "workstation/cameras/time_base.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

// Where sources are compiled together, the compiler takes the lambdas that outlast a wait for those
// of a header.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wsubobject-linkage"

namespace {

// Tells the devices, which may show it on an output and then keep their fans still.
void TellDevicesOfRecording(bool on) {
  if (!Vistrel::CameraManager::IsActive()) return;
  try {
    Vistrel::CameraManager::X().UpdateRecordingBit(on);
  } catch (const Vistrel::Error& refusal) {
    LogWarning("A device refused to be told of the recording: %s", refusal.what());
  }
}

// The take's times in frames count by this rate. That of an external signal comes with the frames
// of a synchronisation device; a hub or bar doesn't tell it, so there it is the measured one.
void SetTakeFrameRate() {
  if (ExternalSignalSetsFrameRate()) {
    const std::optional<int> measured = GetRateOfExternalSignal();
    if (measured && !DocGetSyncInputPeriods()) DocSet2DFrameRate(*measured);
    return;
  }
  int rate = 0;
  for (const auto& camera : GetBoundCameras()) {
    rate = std::max(rate, GetCameraPace(*camera).frames_per_second);
  }
  if (rate > 0) DocSet2DFrameRate(rate);
}

void ForgetPreparedTake() {
  DocClear2DRecordingIndex();
  DocClearGrayscaleRecordingIndex();
}

// Saves what was recorded under this name. A take without frames goes; one that can't be saved
// stays in the document, and the user can try another place.
template <typename Takes>
DiskSteps KeepTake(Takes& takes, const std::string& name, std::vector<std::string>& files,
                   std::vector<std::string>& remarks) {
  if (!takes.HasUnsavedRecording(-1)) {
    takes.DiscardPendingTake();
    co_return;
  }
  takes.SetTakeFilePath(-1, name);
  try {
    bool is_saved = false;
    const auto store = [&](CMoCapArchive& archive) { takes.Serialize(archive); };
    co_await takes.Save(-1, name, store, is_saved);
    files.push_back(TakeFilePath(takes.GetTakeFilePath(-1)));
  } catch (const ArchiveError& error) {
    remarks.push_back(Format("%s The recording is kept in %s.", error.what(),
                             takes.GetRecordingPath(-1).c_str()));
  }
}

// What there is in place of the take.
std::string DescribeMissingPoints(bool trigger_came, const std::vector<std::string>& films) {
  std::string text = trigger_came
                         ? "No points were detected during capture"
                         : "Nothing was recorded: the take waited for the trigger that is chosen "
                           "under Cameras > Synchronization";
  for (size_t i = 0; i < films.size(); ++i) {
    text += (i == 0 ? ". What was filmed lies in " : " and ") + films[i];
  }
  return films.empty() ? text : text + ".";
}

}  // namespace

Recording& Recording::Get() {
  static Recording recording;
  return recording;
}

void Recording::SetState(State state) {
  state_ = state;
  ShowCameraStatus();
}

// ---- The beginning ----

// Returns the path of the one with the points.
std::string Recording::MakeFiles(const std::string& title) const {
  const auto make = [&](auto& takes) {
    takes.GetTakeStream().SetRecordedTake(title, take_.beginning);
    return takes.GetTakeStream().PrepareWriter();
  };
  const std::string path = make(*CurrentDocument().Get2DTakes());
  try {
    if (take_.has_images) make(*CurrentDocument().GetGrayscaleTakes());
  } catch (const ArchiveError&) {
    // The take has its points all the same, and the user is told when the images begin.
  }
  return path;
}

DiskSteps Recording::Begin(bool scratch) {
  const bool has_video = video_ != nullptr && SceneVideoRecordingEnabled && !scratch;
  if (IsKept() && CamerasRunning && has_video) video_->GetReady();
  if (!IsKept() || !CamerasRunning) co_return;
  take_ = {.beginning = std::time(nullptr),
           .is_scratch = scratch,
           .has_images = DocAnyGrayscaleRecordingEnabled(),
           .has_video = has_video};
  SetState(State::kPreparing);
  std::string problem;  // to be told when the window is free again
  bool has_begun = false;
  try {
    // All that waits for the disk comes first: whoever follows the live markers must not notice.
    const auto prepare = [this, title = GetNextTakeTitle()] {
      const std::string recording = MakeFiles(title);
      take_.room_for_markers.emplace(recording);
      if (take_.has_video) video_->StartRecording(recording);
    };
    if (!scratch) co_await OnDisk(prepare);
    has_begun = AddTake(problem);
    if (!has_begun && has_video) co_await OnDisk([this] { video_->DropRecordings(); });
  } catch (const std::exception& error) {
    problem = error.what();
  }
  if (!has_begun) ForgetPreparedTake();
  SetState(has_begun ? State::kRunning : State::kKept);
  SetTitle(GetNextTakeTitle());
  if (!has_begun) {
    FollowScenePreview();
  } else if (has_video) {
    const bool waits = !CurrentDocument().Get2DTakes()->GetRecordingStart();
    video_->FollowTake(waits ? std::nullopt : std::optional(0.0));
  }
  if (!problem.empty()) GetHost().ShowMessage(problem);
}

bool Recording::AddTake(std::string& problem) {
  SetTakeFrameRate();
  DocPrepare2DRecording();
  DocPrepareGrayscaleRecording();
  // The time begins anew when everything is ready, so that the take has all frames from the first.
  const FrameGroupPause pause;
  if (!DocAdd2DTake(take_.is_scratch, &problem)) return false;
  DocAddGrayscaleTake(take_.is_scratch, &problem);
  TellDevicesOfRecording(true);
  SetUpFrameTimes();
  ResetTimeBase();
  return true;
}

// ---- The end ----

DiskSteps Recording::End(bool preview_goes_on) {
  if (!IsRunning()) co_return;
  C2DStreamManager& points = *CurrentDocument().Get2DTakes();
  CGrayscaleStreamManager& images = *CurrentDocument().GetGrayscaleTakes();
  const std::string title = GetNextTakeTitle();
  const bool trigger_came = GetTimeInTake().has_value();
  SetState(State::kEnding);
  // Both at once, however long the disk has to be waited for.
  points.EndFrames();
  images.EndFrames();
  TellDevicesOfRecording(false);
  std::vector<std::string> remarks;  // to be told when it is kept
  try {
    co_await points.EndRecording(remarks);
    co_await images.EndRecording(remarks);
    take_.has_broken_off = !remarks.empty();
    if (take_.has_video) co_await OnDisk([this] { video_->StopRecording(); });
    FollowSyncSettings();  // which begins the time anew
    if (!take_.is_scratch) co_await Keep(title, trigger_came, remarks);
  } catch (const std::exception& error) {
    remarks.emplace_back(error.what());
  }
  ForgetPreparedTake();
  NoteChange(Change::kTakes);
  SetState(State::kKept);
  if (preview_goes_on) FollowScenePreview();
  for (const std::string& remark : remarks) GetHost().ShowMessage(remark);
}

DiskSteps Recording::Keep(const std::string& title, bool trigger_came,
                          std::vector<std::string>& remarks) {
  C2DStreamManager& points = *CurrentDocument().Get2DTakes();
  std::string path, film;
  co_await OnDisk([&] {
    path = NewRecordingName(title, take_.beginning) + ".pt2";
    // Before the recording goes by which it would find its take.
    if (take_.has_video) film = video_->NoteTake(TakeFilePath(path));
  });
  // Before it lies there, or the project would miss it should the program die then.
  if (!film.empty()) CurrentDocument().NoteNewFile(film);
  const bool has_points = points.HasUnsavedRecording(-1);
  std::vector<std::string> files;      // What was filmed stays also without points.
  DocSet2DTakeTitle(-1, title, true);  // until it is saved
  co_await KeepTake(points, path, files, remarks);
  // By the name that it has now the files of one recording find each other.
  if (has_points) path = DocGet2DTakeFilePath(-1);
  if (take_.has_images) {
    DocSetGrayscaleTakeTitle(-1, title);
    co_await KeepTake(*CurrentDocument().GetGrayscaleTakes(),
                      std::filesystem::path(path).replace_extension("grs"), files, remarks);
    if (take_.images_gave_way) {
      remarks.push_back("The images of " + title +
                        " end before the take, to leave the markers room on the disk.");
    }
  }
  if (take_.has_video) {
    co_await OnDisk([&] { film = video_->KeepRecordings(TakeFilePath(path)); });
    if (const std::string text = video_->ListRecordings(); !text.empty()) remarks.push_back(text);
    if (!film.empty()) CurrentDocument().NoteNewFile(files.emplace_back(film));
  }
  if (has_points || !files.empty()) {
    CurrentDocument().SetModifiedFlag(true);  // The project's file doesn't know them yet.
    if (GetNextTakeTitle() == title) SetNextTakeTitle(CountUpTakeTitle(title));
  }
  if (!has_points && !take_.has_broken_off) {
    remarks.push_back(DescribeMissingPoints(trigger_came, files));
  } else if (has_points && !points.HasUnsavedRecording(-1)) {
    GetHost().TellDone("Recorded " + title);
  }
}

// ---- For everybody else ----

bool Recording::Settle() const {
  C2DStreamManager* const takes = CurrentDocument().Get2DTakes();
  GetHost().WaitUntil(
      [this] { return !IsChanging(); }, "The recording is being written to the disk.",
      [=] { return takes->GetTakeStream().GetWrittenShare() + takes->GetSavedShare(-1); });
  return !IsChanging();
}

bool Recording::HasBrokenOff() const {
  return take_.has_broken_off || CurrentDocument().Get2DTakes()->HasBrokenOff() ||
         CurrentDocument().GetGrayscaleTakes()->HasBrokenOff();
}

void Recording::SetTitle(const std::string& title) const {
  SetNextTakeTitle(title);
  if (!IsRunning() || take_.is_scratch) return;
  // The assets tree lists the take while it runs, and after a bad end the next start recovers it.
  DocSet2DTakeTitle(-1, title, false);
  if (take_.has_images) DocSetGrayscaleTakeTitle(-1, title);
  CurrentDocument().Get2DTakes()->GetTakeStream().SetRecordedTake(title, take_.beginning);
  CurrentDocument().GetGrayscaleTakes()->GetTakeStream().SetRecordedTake(title, take_.beginning);
  NoteChange(Change::kTakes);
}

void Recording::KeepFilmsInStep() {
  if (!IsRunning()) return;
  if (take_.room_for_markers && !take_.room_for_markers->IsLeft()) {
    take_.room_for_markers.reset();
    take_.images_gave_way = take_.has_images;
    if (take_.has_images) CurrentDocument().GetGrayscaleTakes()->GetTakeStream().FinishWriter();
    if (take_.has_video) video_->GiveWay();
  }
  if (!take_.has_video) return;
  // The clock is read last, because whoever has the takes may hold this up.
  const std::optional<double> start = CurrentDocument().Get2DTakes()->GetRecordingStart();
  if (!start) return video_->FollowTake({});
  const std::optional<double> now = CCameraFrameListener::Get().GetTimeNow();
  if (now) video_->FollowTake(*now - *start);
}

void Recording::FollowScenePreview() const {
  if (video_ != nullptr && !IsChanging()) video_->Play(CamerasRunning && ScenePreviewEnabled);
}

void Recording::SetVideo(SceneVideo* video) {
  video_ = video;
  take_.has_video = false;
}

bool Recording::IsVideoAway() const { return IsRunning() && take_.has_video && video_->IsAway(); }

#pragma GCC diagnostic pop
