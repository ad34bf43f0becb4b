/*
 * Records the current scene camera along with a take and puts the video beside the take's file.
 * GetReady chooses and opens the camera, StartRecording begins with it, and FollowTake is called
 * again and again to keep step and to bring back a camera that was unplugged. StopRecording or
 * GiveWay yields the finished video, which NoteTake needs, so NoteTake comes between them and
 * KeepRecordings. ListRecordings then adds the file to the document and hands out what is to be
 * told. DropRecordings ends everything without keeping it.
 */
#include "workstation/reference-video/scene_recorder.h"

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/cameras/scene_video.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/av_source.h"
#include "workstation/reference-video/video_recording.h"

namespace {

bool Start(CAVCamera& camera) {
  bool is_playing = false;
  // A device is only known to be free once its first picture has come.
  GetHost().WaitForDisk(
      Format("\"%s\" is being started.", camera.GetName().c_str()),
      [&] { is_playing = camera.Play(); }, [] { return 0.0; });
  // Written by the call above, which refers to this local variable, so it is read after the wait.
  return is_playing;
}

// One that was away when it should have been opened is tried again.
std::shared_ptr<CAVCamera> GetCameraInUse() {
  const auto camera = DocGetCurrentSceneAVCamera();
  if (camera == nullptr) return nullptr;
  // While the camera is tried, messages go to the log instead of the screen. They are switched
  // back on before returning.
  ShowLibraryMessages(false);
  // The system may have one that was unplugged in another place when it is back. Otherwise it stays
  // open, and its microphone with it.
  if (camera->HasFailed() && !camera->IsRecording() && !Start(*camera) &&
      CAVCamera::IsAvailable(camera->GetName())) {
    GetHost().CloseSceneVideo(*camera);
  }
  if (!camera->IsOpen()) GetHost().ShowSceneVideo(*camera);
  ShowLibraryMessages(true);
  return camera;
}

class SceneRecorder : public SceneVideo {
 public:
  SceneRecorder() { ShowLibraryMessages(true); }

  void Play(bool on) override {
    // Switching off takes the camera as it is, because GetCameraInUse would open a closed one
    // first.
    const auto camera = on ? GetCameraInUse() : DocGetCurrentSceneAVCamera();
    if (camera == nullptr || !camera->IsOpen() || camera->IsRecording()) return;
    on ? Start(*camera) : camera->Stop();
  }

  void GetReady() override { next_camera_ = GetCameraInUse(); }

  void StartRecording(const std::string& take_recording) override {
    recording_.reset();
    if (next_camera_ == nullptr) return;
    // The camera is used up here, so the next recording needs GetReady again. The Recording is
    // kept even when Record fails, so that KeepRecordings can tell why there is no video.
    recording_ = std::make_shared<Recording>(Recording{std::exchange(next_camera_, nullptr)});
    recording_->has_started = recording_->camera->Record(take_recording);
  }

  void FollowTake(std::optional<double> take_time) override {
    if (!recording_ || recording_->gave_way || recording_->is_starting_again) return;
    // The exchange marks it as told, so the user hears of it once although this is called
    // repeatedly.
    if (!recording_->has_started && !std::exchange(recording_->is_missed, true)) {
      const char* const name = recording_->camera->GetName().c_str();
      GetHost().TellDone(Format("Recording without \"%s\"", name));
    }
    recording_->has_take_begun = take_time.has_value();
    // While the camera is away, the take's time isn't passed on. ResumeRecording has to succeed
    // first.
    if (IsAway()) return TryAgain();
    recording_->camera->FollowTake(take_time);
  }

  bool IsAway() const override {
    return recording_ != nullptr && recording_->has_started && !recording_->gave_way &&
           (recording_->is_starting_again || recording_->camera->HasFailed());
  }

  void GiveWay() override {
    if (!recording_ || !recording_->has_started || recording_->gave_way) return;
    // Set before the work is handed over, so that FollowTake leaves the camera alone at once and
    // StopRecording doesn't finish the video a second time.
    recording_->gave_way = true;
    GetHost().DoOnDisk([this] { FinishVideo(); });
  }

  void StopRecording() override {
    if (recording_ && !recording_->gave_way) FinishVideo();
  }

  std::string NoteTake(const std::string& take_path) override {
    // The video is there once FinishVideo has run. Before that there is nothing to note.
    if (!recording_ || !recording_->video) return {};
    VideoRecording& video = *recording_->video;
    const std::string path = TakeVideoPath(take_path, video.GetSourceId());
    video.NoteDestination(path);
    return path;
  }

  // The take has been saved, so whatever fails here is only told.
  std::string KeepRecordings(const std::string& take_path) override {
    // Taken out of the member, so a second call finds no recording and clears what was kept.
    const auto recording = std::exchange(recording_, nullptr);
    kept_ = recording ? Keep(*recording, take_path) : Kept();
    return kept_.path;
  }

  std::string ListRecordings() override {
    // A video that couldn't be moved is not added to the document. The exchange below empties
    // `kept_`, so nothing is listed or told twice.
    if (kept_.lies_beside_take) DocAddSceneAVFile(kept_.path);
    return std::exchange(kept_, {}).failure;
  }

  void DropRecordings() override {
    // Ends a running recording first, because that is what fills `video`. One that gave way has
    // been ended already.
    StopRecording();
    const auto recording = std::exchange(recording_, nullptr);
    if (recording && recording->video) recording->video->Discard();
  }

 private:
  using Clock = std::chrono::steady_clock;

  // Shared with the tasks that bring the camera back, so it outlives `recording_` if one of them
  // is still running when the take ends.
  struct Recording {
    std::shared_ptr<CAVCamera> camera;
    std::unique_ptr<VideoRecording> video = nullptr;
    bool has_started = false;
    bool is_missed = false;  // of which the user was told
    bool has_take_begun = false;
    bool gave_way = false;  // ended before the take, to leave the markers room
    bool is_whole = false;  // up to where it ended
    bool was_away = false;  // and shows a still picture meanwhile
    bool is_starting_again = false;
    Clock::time_point next_try = {};
  };

  // The first reason that applies is told, from the earliest cause to the latest.
  static const char* TellWhyNothingWasFilmed(const Recording& recording) {
    if (!recording.has_started) return "it couldn't be started";
    if (recording.gave_way) return "the disk has only room for the markers";
    if (!recording.has_take_begun) return "the take never began";
    return "no picture came from it";
  }

  // The camera was unplugged, and may be back.
  void TryAgain() {
    static constexpr std::chrono::seconds kPause{1};
    // Begins at the clock's zero, so the first try isn't held back. Later ones wait a second from
    // the end of the try before.
    if (Clock::now() < recording_->next_try) return;
    // Until the second function below clears `is_starting_again`, IsAway stays true and FollowTake
    // returns early, so two tries don't overlap.
    recording_->was_away = recording_->is_starting_again = true;
    // Both functions hold shared pointers of their own instead of `this`, so they don't depend on
    // the recorder.
    GetHost().DoOnDisk([camera = recording_->camera] { camera->ResumeRecording(); },
                       [recording = recording_] {
                         recording->is_starting_again = false;
                         recording->next_try = Clock::now() + kPause;
                       });
  }

  void FinishVideo() {
    recording_->video = recording_->camera->StopRecording(recording_->is_whole);
  }

  struct Kept {
    std::string path;     // empty without a video
    std::string failure;  // a sentence when something is missing
    bool lies_beside_take = false;
  };

  // Empty for a video that shows all of the take.
  static std::string TellWhatIsMissing(const Recording& recording, const std::string& path) {
    const char* const name = recording.camera->GetName().c_str();
    // The gravest loss comes first and hides the others. A missing sound is told when the pictures
    // are complete.
    if (!recording.is_whole) {
      return Format(
          "The video of \"%s\" broke off before the take's end: what there is of it lies "
          "in %s.",
          name, path.c_str());
    }
    if (recording.gave_way) {
      return Format(
          "The video of \"%s\" ended before the take, to leave the markers room on the "
          "disk: what there is of it lies in %s.",
          name, path.c_str());
    }
    if (recording.was_away) {
      return Format(
          "The video of \"%s\" stands still for a part of the take, because the camera "
          "was away.",
          name);
    }
    return recording.camera->TellMissingSound();
  }

  static Kept Keep(const Recording& recording, const std::string& take_path) {
    const char* const name = recording.camera->GetName().c_str();
    // Without a video, or when Find returns no path, nothing was filmed that could be kept.
    const std::string video = recording.video ? recording.video->Find() : std::string();
    if (video.empty()) {
      return {{},
              Format("The video of \"%s\" couldn't be recorded: %s.", name,
                     TellWhyNothingWasFilmed(recording))};
    }
    try {
      const std::string path =
          recording.video->MoveTo(TakeVideoPath(take_path, recording.video->GetSourceId()));
      return {path, TellWhatIsMissing(recording, path), true};
    } catch (const ArchiveError&) {
      // The video stays where it was found and the user is told the place. `lies_beside_take`
      // keeps its initial false.
      return {video, Format("The video of \"%s\" couldn't be put beside the take and lies in %s.",
                            name, video.c_str())};
    }
  }

  std::shared_ptr<CAVCamera> next_camera_;
  std::shared_ptr<Recording> recording_;
  Kept kept_;  // until it is listed
};

}  // namespace

void ShowLibraryMessages(bool on) {
  // Replaces the library's handler as a whole. `on` is copied into it, because it is called long
  // after this function has returned.
  AVHelper::SetMessageBox([on](const std::string&, const std::string& text) {
    on ? GetHost().ShowMessage(text) : LogWarning("%s", text.c_str());
  });
}

std::unique_ptr<SceneVideo> MakeSceneRecorder() { return std::make_unique<SceneRecorder>(); }
