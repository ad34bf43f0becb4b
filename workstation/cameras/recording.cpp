#include "workstation/cameras/recording.h"

#include <algorithm>
#include <cmath>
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
#include "workstation/cameras/time_base.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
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
    const auto measured = static_cast<int>(std::lround(DocGet2DMeasuredFrameRate()));
    if (measured > 0 && !DocGetSyncInputPeriods()) DocSet2DFrameRate(measured);
    return;
  }
  int rate = 0;
  for (int i = 0; const auto camera = GetPhysicalCamera(i); ++i) {
    const auto* const bound = dynamic_cast<const CLumoraCam*>(camera.get());
    if (bound != nullptr) rate = std::max(rate, GetCameraPace(*bound).frames_per_second);
  }
  if (rate > 0) DocSet2DFrameRate(rate);
}

void ForgetPreparedTake() {
  DocClear2DRecordingIndex();
  DocClearGrayscaleRecordingIndex();
}

// What is to be said when the take is kept: questions and messages let anything happen.
void Remark(std::vector<std::string>& remarks, const std::string& text) {
  if (!text.empty()) remarks.push_back(text);
}

void NoteFile(const std::string& path) {
  // A logout while the disk is waited for would keep nothing of a project that is as it was.
  CurrentDocument().SetModifiedFlag(true);
  CurrentDocument().NoteNewFile(path);
}

// A take that can't be saved stays in the document, and the user can try another place.
template <typename Takes>
DiskSteps SaveCurrentTake(Takes& takes, std::vector<std::string>& remarks) {
  const int take = takes.GetCurrentTake();
  std::string path = takes.GetTakeFilePath(take);
  const auto write = [&] {
    path = takes.WriteTake(take, path, [&](CMoCapArchive& archive) { takes.Serialize(archive); });
  };
  try {
    co_await OnDisk("The recording is being saved.", write,
                    [&] { return takes.GetSavedShare(take); });
    takes.MarkTakeSaved(take, path);
    NoteFile(TakeFilePath(path));
  } catch (const ArchiveError& error) {
    Remark(remarks, Format("%s The recording is kept in %s.", error.what(),
                           takes.GetRecordingPath(take).c_str()));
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
  TakeBeingRecorded = state == State::kRunning;
  state_ = state;
  state_.notify_all();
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
  has_broken_off_ = false;
  SetState(State::kPreparing);
  std::string problem;
  bool has_begun = false;
  try {
    const std::string title = GetNextTakeTitle();
    // All that waits for the disk comes first: whoever follows the live markers must not notice.
    if (!scratch) {
      std::string recording;
      co_await OnDisk("The take's files are being made.", [&] { recording = MakeFiles(title); });
      take_.room_for_markers.emplace(recording);
      if (has_video) co_await OnDisk({}, [&] { video_->StartRecording(recording); });
    }
    has_begun = AddTake(title);
    if (!has_begun && has_video) {
      co_await OnDisk({}, [this] {
        video_->StopRecording();
        video_->DropRecordings();
      });
    }
  } catch (const std::exception& error) {
    problem = error.what();
  }
  if (!has_begun) ForgetPreparedTake();
  SetState(has_begun ? State::kRunning : State::kKept);
  if (!has_begun) {
    FollowScenePreview();
  } else if (has_video) {
    const bool waits = !CurrentDocument().Get2DTakes()->GetRecordingStart();
    video_->FollowTake(waits ? std::nullopt : std::optional(0.0));
  }
  if (!problem.empty()) GetHost().ShowMessage(problem);
}

bool Recording::AddTake(const std::string& title) {
  SetTakeFrameRate();
  DocPrepare2DRecording();
  DocPrepareGrayscaleRecording();
  // The time begins anew when everything is ready, so that the take has all frames from the first.
  const FrameGroupPause pause;
  if (!DocAdd2DTake(take_.is_scratch)) return false;
  DocAddGrayscaleTake(take_.is_scratch);
  if (!take_.is_scratch) {  // the assets tree lists it meanwhile
    DocSet2DTakeTitle(-1, title, false);
    if (take_.has_images) DocSetGrayscaleTakeTitle(-1, title);
    NoteChange(Change::kTakes);
  }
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
  std::vector<std::string> remarks;
  try {
    const auto finish = [&] {
      static_cast<void>(points.GetTakeStream().StopWriter());
      static_cast<void>(images.GetTakeStream().StopWriter());
    };
    co_await OnDisk("The recording is being written to the disk.", finish,
                    [&] { return points.GetTakeStream().GetWrittenShare(); });
    if (take_.has_video) co_await OnDisk({}, [this] { video_->StopRecording(); });
    Remark(remarks, points.SettleRecording());
    Remark(remarks, images.SettleRecording());
    has_broken_off_ = !remarks.empty();
    FollowSyncSettings();  // which begins the time anew
    if (!take_.is_scratch) co_await Keep(title, trigger_came, remarks);
  } catch (const std::exception& error) {
    Remark(remarks, error.what());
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
  std::string path;
  co_await OnDisk("The take's name is being chosen.",
                  [&] { path = NewRecordingName(title, take_.beginning) + ".pt2"; });
  // Before the recording goes by which it would find its take.
  if (take_.has_video) co_await OnDisk({}, [&] { video_->NoteTake(TakeFilePath(path)); });
  const bool has_points = DocGet2DTakeFrameCount(-1) > 0;
  if (has_points) {
    DocSet2DTakeFilePath(-1, path);
    DocSet2DTakeTitle(-1, title, true);  // until it is saved
    co_await SaveCurrentTake(points, remarks);
    path = DocGet2DTakeFilePath(-1);  // by which the files of one recording find each other
  } else {
    DocDiscard2DRecordingTake();
  }
  std::vector<std::string> films;  // What was filmed stays also without points.
  co_await KeepImages(title, path, films, remarks);
  if (take_.has_video) {
    std::string film;
    co_await OnDisk({}, [&] { film = video_->KeepRecordings(TakeFilePath(path)); });
    Remark(remarks, video_->ListRecordings());
    if (!film.empty()) NoteFile(films.emplace_back(film));
  }
  if (has_points || !films.empty()) {
    CurrentDocument().SetModifiedFlag(true);  // The project's file doesn't know them yet.
    if (GetNextTakeTitle() == title) SetNextTakeTitle(CountUpTakeTitle(title));
  }
  if (!has_points) {
    if (!has_broken_off_) Remark(remarks, DescribeMissingPoints(trigger_came, films));
  } else if (!points.HasUnsavedRecording(-1)) {
    GetHost().TellDone("Recorded " + title);
  }
}

DiskSteps Recording::KeepImages(const std::string& title, const std::string& take_path,
                                std::vector<std::string>& films,
                                std::vector<std::string>& remarks) {
  CGrayscaleStreamManager& images = *CurrentDocument().GetGrayscaleTakes();
  if (!take_.has_images || !images.HasUnsavedRecording(-1)) {
    DocDiscardGrayscaleRecordingTake();
    co_return;
  }
  DocSetGrayscaleTakeFilePath(-1,
                              std::filesystem::path(take_path).replace_extension("grs").string());
  DocSetGrayscaleTakeTitle(-1, title);
  co_await SaveCurrentTake(images, remarks);
  if (!images.HasUnsavedRecording(-1)) films.push_back(TakeFilePath(images.GetTakeFilePath(-1)));
  if (take_.images_gave_way) {
    Remark(remarks, "The images of " + title +
                        " end before the take, to leave the markers room on the disk.");
  }
}

// ---- For everybody else ----

bool Recording::Settle() const {
  while (IsChanging()) {
    if (!HasDiskWorker()) return false;
    C2DStreamManager& takes = *CurrentDocument().Get2DTakes();
    GetHost().WaitForDisk(
        "The recording is being written to the disk.",
        [this, state = state_.load()] { state_.wait(state); },
        [&] { return takes.GetTakeStream().GetWrittenShare() + takes.GetSavedShare(-1); });
  }
  return true;
}

bool Recording::HasBrokenOff() const {
  const auto has_broken_off = [](const auto* takes) { return takes && takes->HasBrokenOff(); };
  return has_broken_off_ || has_broken_off(CurrentDocument().Get2DTakes()) ||
         has_broken_off(CurrentDocument().GetGrayscaleTakes());
}

void Recording::FollowTitle() const {
  if (!IsRunning() || take_.is_scratch) return;
  DocSet2DTakeTitle(-1, GetNextTakeTitle(), false);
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

void Recording::ShowPreview(bool on) const {
  if (video_ != nullptr && !IsChanging()) video_->Play(on);
}

void Recording::SetVideo(SceneVideo* video) {
  video_ = video;
  take_.has_video = false;
}

bool Recording::IsVideoAway() const { return IsRunning() && take_.has_video && video_->IsAway(); }

#pragma GCC diagnostic pop
