#include "workstation/cameras/capture_control.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <filesystem>
#include <optional>
#include <set>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_pace.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/room_for_markers.h"
#include "workstation/cameras/time_base.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

constexpr const char* kFirstTakeTitle = "Take_t01";

std::string next_take_title = kFirstTakeTitle;
std::string take_title;          // of the take that is being recorded
std::time_t take_beginning = 0;  // the same
bool take_is_scratch = false;
bool take_has_images = false;
bool take_has_video = false;
bool take_broke_off = false;                     // known at its end
bool trigger_never_came = false;                 // the same
std::optional<RoomForMarkers> room_for_markers;  // none once the others have given way
bool images_gave_way = false;
SceneVideo* scene_video = nullptr;

void LeaveRoomForMarkers() {
  room_for_markers.reset();
  if (take_has_images) {
    images_gave_way = true;
    CurrentDocument().GetGrayscaleTakes()->GetTakeStream().FinishWriter();
  }
  if (take_has_video) scene_video->GiveWay();
}

void EndTake();

}  // namespace

// ---- The frame rate ----

bool MayChangeFrameRate() { return !TakeBeingRecorded; }

bool ExternalSignalSetsFrameRate() {
  if (!Vistrel::CameraManager::IsActive()) return false;
  Vistrel::sSyncSettings settings;
  Vistrel::CameraManager::X().GetSyncSettings(settings);
  return settings.ExternalSignalSetsFrameRate();
}

void SetUpFrameTimes() {
  // With an external signal nobody knows how much time lies between two frame IDs.
  bool ids_tell_time = !ExternalSignalSetsFrameRate();
  // Nor when some kinds of cameras count faster than others. What one camera is set to says little:
  // those that follow the chosen rate are timed by the fastest.
  std::set<float> counts;  // IDs per second
  float chosen_count = 0;
  for (int i = 0; const auto camera = GetPhysicalCamera(i); ++i) {
    const auto* const bound = dynamic_cast<const CLumoraCam*>(camera.get());
    if (bound == nullptr) continue;
    FollowCameraPace(*bound);
    const CameraPace pace = GetCameraPace(*bound);
    ids_tell_time = ids_tell_time && pace.ids_tell_time;
    if (pace.counts_as_chosen) {
      chosen_count = std::max(chosen_count, pace.ids_per_second);
    } else {
      counts.insert(pace.ids_per_second);
    }
  }
  if (chosen_count > 0) counts.insert(chosen_count);
  ids_tell_time = ids_tell_time && counts.size() <= 1;
  CCameraFrameListener::Get().GetSynchroniser().SetTimeStampMode(
      ids_tell_time ? Vistrel::cModuleSync::kFromFrameID : Vistrel::cModuleSync::kFromFrames);
}

// ---- Running ----

bool MayInterruptTake() { return !TakeBeingRecorded || take_is_scratch || GetHost().MayEndTake(); }

bool MayMaskCameras() { return !TakeBeingRecorded || take_is_scratch; }

bool MayChangeCameras() {
  if (MayMaskCameras()) return true;
  GetHost().ShowMessage("The main window is recording a take. End it first.");
  return false;
}

bool StartStopAllCameras(bool start) {
  std::optional<FrameGroupPause> pause;
  if (start) {
    DocResumeLiveData();
    TakeBackReturnedCameras();
    CCameraFrameListener::Get().ExpectFrames();
  } else {
    if (!MayInterruptTake()) return false;
    if (TakeBeingRecorded) EndTake();
    // They stop one after the other, and what only some of them have seen would stay in sight.
    pause.emplace();
  }
  bool any = false;
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    auto& bound = static_cast<CLumoraCam&>(*camera);
    start ? bound.Start() : bound.Stop();
    any = true;
  }
  DocStartAllCameras(start);
  CamerasRunning = start && any;
  if (start) SetUpFrameTimes();
  ResetTimeBase();
  FollowScenePreview();

  GetHost().EnableFileButtons(!CamerasRunning);
  ShowCameraStatus();
  GetHost().PostMessage(HostMessage::kSynchronised, AreCamerasSynchronised());
  return true;
}

void FollowScenePreview() {
  if (scene_video != nullptr) scene_video->Play(CamerasRunning && ScenePreviewEnabled);
}

void KeepVideoInStep() {
  if (!TakeBeingRecorded || GetHost().IsWaitingForDisk()) return;
  if (room_for_markers && !room_for_markers->IsLeft()) LeaveRoomForMarkers();
  if (!take_has_video) return;
  // The clock is read last, because whoever has the takes may hold this up.
  const std::optional<double> start = CurrentDocument().Get2DTakes()->GetRecordingStart();
  if (!start) return scene_video->FollowTake({});
  const std::optional<double> now = CCameraFrameListener::Get().GetTimeNow();
  if (now) scene_video->FollowTake(*now - *start);
}

void FollowSyncSettings() {
  if (C2DStreamManager* const takes = CurrentDocument().Get2DTakes()) {
    takes->SetTriggered(TriggerTimesTakes());
  }
  if (!MayChangeFrameRate()) {
    CCameraFrameListener::Get().GetSynchroniser().SetTimeStampMode(
        Vistrel::cModuleSync::kFromFrames);
    return;
  }
  SetUpFrameTimes();
  ResetTimeBase();
}

// ---- Recording ----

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

// Returns its path.
template <typename Takes>
std::string MakeRecordingFile(Takes* takes) {
  if (takes == nullptr) return {};
  takes->GetTakeStream().SetRecordedTake(take_title, take_beginning);
  return takes->GetTakeStream().PrepareWriter();
}

// Makes the files that a take is recorded into. Returns the path of that with the points; empty,
// with a message, when nothing can be recorded.
std::string MakeRecordingFiles() {
  std::string path;
  const auto make = [&] {
    path = MakeRecordingFile(CurrentDocument().Get2DTakes());
    if (!take_has_images) return;
    try {
      MakeRecordingFile(CurrentDocument().GetGrayscaleTakes());
    } catch (const ArchiveError&) {
      // The take has its points all the same, and the user is told when the images begin.
    }
  };
  try {
    GetHost().WaitForDisk("The take's files are being made.", make, [] { return 0.0; });
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    return {};
  }
  return path;
}

void GiveUpPreparedTake() {
  if (take_has_video) {
    scene_video->StopRecording();
    scene_video->DropRecordings();
    FollowScenePreview();
  }
  DocClear2DRecordingIndex();
  DocClearGrayscaleRecordingIndex();
}

bool BeginTake(bool scratch) {
  take_broke_off = false;
  take_title = next_take_title;
  take_beginning = std::time(nullptr);
  take_has_images = DocAnyGrayscaleRecordingEnabled();
  take_has_video = false;
  room_for_markers.reset();
  images_gave_way = false;
  // All that waits for the disk comes first: whoever follows the live markers must not notice.
  if (!scratch) {
    const std::string recording = MakeRecordingFiles();
    if (recording.empty()) return false;
    room_for_markers.emplace(recording);
    take_has_video = scene_video != nullptr && SceneVideoRecordingEnabled;
    if (take_has_video) scene_video->StartRecording(recording);
  }
  SetTakeFrameRate();
  DocPrepare2DRecording();
  DocPrepareGrayscaleRecording();

  // The time begins anew when everything is ready, so that the take has all frames from the first.
  const FrameGroupPause pause;
  if (!DocAdd2DTake(scratch)) {
    GiveUpPreparedTake();
    return false;
  }
  DocAddGrayscaleTake(scratch);
  if (!scratch) {  // the assets tree lists it meanwhile
    DocSet2DTakeTitle(-1, take_title, false);
    if (take_has_images) DocSetGrayscaleTakeTitle(-1, take_title);
    NoteChange(Change::kTakes);
  }
  TellDevicesOfRecording(true);
  SetUpFrameTimes();
  ResetTimeBase();
  return true;
}

// A take that can't be saved stays in the document, and the user can try another place. Returns
// where it is saved, or nothing.
template <typename Takes>
std::string SaveCurrentTake(Takes* takes) {
  if (takes == nullptr) return {};
  try {
    takes->SaveTake(-1, takes->GetTakeFilePath(-1));
    std::string path = TakeFilePath(takes->GetTakeFilePath(-1));
    // A logout while the disk is waited for would keep nothing of a project that is as it was.
    CurrentDocument().SetModifiedFlag(true);
    CurrentDocument().NoteNewFile(path);
    return path;
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(Format("%s The recording is kept in %s.", error.what(),
                                 takes->GetRecordingPath(-1).c_str()));
    return {};
  }
}

// Returns the path by which the files of one recording find each other.
std::string KeepPoints(const std::string& path) {
  DocSet2DTakeFilePath(-1, path);
  DocSet2DTakeTitle(-1, take_title, true);  // until it is saved
  SaveCurrentTake(CurrentDocument().Get2DTakes());
  return DocGet2DTakeFilePath(-1);
}

// What was filmed stays also without markers. Returns the files' paths.
std::vector<std::string> KeepFilms(const std::string& take_path) {
  std::vector<std::string> films;
  CGrayscaleStreamManager* const images = CurrentDocument().GetGrayscaleTakes();
  if (take_has_images && images->HasUnsavedRecording(-1)) {
    DocSetGrayscaleTakeFilePath(-1,
                                std::filesystem::path(take_path).replace_extension("grs").string());
    DocSetGrayscaleTakeTitle(-1, take_title);
    films.push_back(SaveCurrentTake(images));
    if (images_gave_way) {
      GetHost().ShowMessage(
          Format("The images of %s end before the take, to leave the markers room on the disk.",
                 take_title.c_str()));
    }
  } else {
    DocDiscardGrayscaleRecordingTake();
  }
  if (take_has_video) {
    films.push_back(scene_video->KeepRecordings(TakeFilePath(take_path)));
    if (!films.back().empty()) CurrentDocument().NoteNewFile(films.back());
  }
  std::erase(films, "");
  return films;
}

// Tells the user what there is in place of the take.
void TellOfMissingPoints(const std::vector<std::string>& films) {
  std::string text = trigger_never_came
                         ? "Nothing was recorded: the take waited for the trigger that is chosen "
                           "under Cameras > Synchronization"
                         : "No points were detected during capture";
  for (size_t i = 0; i < films.size(); ++i) {
    text += (i == 0 ? ". What was filmed lies in " : " and ") + films[i];
  }
  GetHost().ShowMessage(films.empty() ? text : text + ".");
}

void KeepTake() {
  const bool has_points = DocGet2DTakeFrameCount(-1) > 0;
  std::string path;
  GetHost().WaitForDisk(
      "The take's name is being chosen.",
      [&] { path = NewRecordingName(take_title, take_beginning) + ".pt2"; }, [] { return 0.0; });
  // Before the recording goes by which it would find its take.
  if (take_has_video) scene_video->NoteTake(TakeFilePath(path));
  if (!has_points) DocDiscard2DRecordingTake();
  const std::vector<std::string> films = KeepFilms(has_points ? KeepPoints(path) : path);
  if (has_points || !films.empty()) {
    CurrentDocument().SetModifiedFlag(true);  // The project's file doesn't know them yet.
  } else if (next_take_title == CountUpTakeTitle(take_title)) {
    next_take_title = take_title;
  }
  DocClear2DRecordingIndex();
  DocClearGrayscaleRecordingIndex();
  if (!has_points) {
    if (!take_broke_off) TellOfMissingPoints(films);
  } else if (!CurrentDocument().Get2DTakes()->HasUnsavedRecording(-1)) {
    GetHost().TellDone("Recorded " + take_title);
  }
}

template <typename Takes>
void EndFrames(Takes* takes) {
  if (takes != nullptr) takes->EndFrames();
}

void EndTake() {
  trigger_never_came = !GetTimeInTake();
  TakeBeingRecorded = false;
  ShowCameraStatus();  // before the user is told anything about the take
  // Both at once, however long the disk has to be waited for.
  EndFrames(CurrentDocument().Get2DTakes());
  EndFrames(CurrentDocument().GetGrayscaleTakes());
  const bool has_all_points = DocStop2DRecording();
  const bool has_all_images = DocStopGrayscaleRecording();
  take_broke_off = !has_all_points || (take_has_images && !has_all_images);
  if (take_has_video) scene_video->StopRecording();
  TellDevicesOfRecording(false);
  FollowSyncSettings();  // which begins the time anew
  if (take_is_scratch) {
    DocClear2DRecordingIndex();
    DocClearGrayscaleRecordingIndex();
  } else {
    KeepTake();
  }
  NoteChange(Change::kTakes);
}

}  // namespace

bool SetRecordingState(bool on, bool scratch) {
  if (on == TakeBeingRecorded) return true;
  if (on) {
    if (!CamerasRunning || !BeginTake(scratch)) return false;
    take_is_scratch = scratch;
    if (!scratch) next_take_title = CountUpTakeTitle(take_title);
    TakeBeingRecorded = true;
    if (take_has_video) {
      const bool has_begun = CurrentDocument().Get2DTakes()->GetRecordingStart().has_value();
      scene_video->FollowTake(has_begun ? std::optional(0.0) : std::nullopt);
    }
    ShowCameraStatus();
  } else {
    EndTake();
    FollowScenePreview();
  }
  return true;
}

bool TriggerTimesTakes() {
  if (!Vistrel::CameraManager::IsActive()) return false;
  const Vistrel::sSyncSettings usual;
  Vistrel::sSyncSettings settings;
  Vistrel::CameraManager::X().GetSyncSettings(settings);
  // A device that can't trigger recordings is given the source 0.
  const int trigger = settings.recordTriggerSource;
  return trigger != 0 && trigger != usual.recordTriggerSource;
}

std::optional<double> GetTimeInTake() {
  const std::optional<double> start = CurrentDocument().Get2DTakes()->GetRecordingStart();
  if (start) return std::max(GetCaptureTime() - *start, 0.0);
  // Without a trigger, the device only has yet to say that it was told.
  return TriggerTimesTakes() ? std::nullopt : std::optional(0.0);
}

bool HasTakeBrokenOff() {
  const auto has_broken_off = [](const auto* takes) { return takes && takes->HasBrokenOff(); };
  return take_broke_off || has_broken_off(CurrentDocument().Get2DTakes()) ||
         has_broken_off(CurrentDocument().GetGrayscaleTakes());
}

// ---- Names ----

std::string GetNextTakeTitle() { return next_take_title; }
void SetNextTakeTitle(const std::string& title) { next_take_title = title; }
void ResetNextTakeTitle() { next_take_title = kFirstTakeTitle; }

namespace {

// "Take_t01" as "Take_t" and 1. A title without a number has 0.
std::pair<std::string, int> SplitTakeTitle(const std::string& title) {
  constexpr size_t kMostDigits = 9;  // what is longer is no number of a take
  const size_t digits_begin = title.find_last_not_of("0123456789") + 1;
  const size_t number_begin =
      std::max(digits_begin, title.size() - std::min(title.size(), kMostDigits));
  return {title.substr(0, number_begin), ParseInt(title.substr(number_begin)).value_or(0)};
}

}  // namespace

std::string CountUpTakeTitle(const std::string& title) {
  const auto [name, number] = SplitTakeTitle(title);
  return Format("%s%02d", name.c_str(), number + 1);
}

void CountOnFromTakes() {
  for (int take = 0; take < DocGet2DTakeCount(); ++take) {
    const auto [name, number] = SplitTakeTitle(DocGet2DTakeTitle(take));
    const auto [next_name, next_number] = SplitTakeTitle(next_take_title);
    if (name == next_name && number >= next_number) {
      next_take_title = CountUpTakeTitle(DocGet2DTakeTitle(take));
    }
  }
}

void SetSceneVideo(SceneVideo* video) {
  scene_video = video;
  take_has_video = false;
}

std::string TakeVideoPath(const std::string& take_path, int source_id) {
  return Format("%s-%d.avi", std::filesystem::path(take_path).replace_extension().c_str(),
                source_id);
}
