#include "workstation/reference-video/scene_recorder.h"

#include <string>
#include <utility>
#include <vector>

#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/av_source.h"
#include "workstation/reference-video/video_recording.h"

namespace {

std::vector<std::shared_ptr<CAVCamera>> OpenSceneCameras() {
  std::vector<std::shared_ptr<CAVCamera>> cameras;
  for (int i = 0; const auto camera = DocGetSceneAVCamera(i); ++i) {
    if (camera->IsOpen()) cameras.push_back(camera);
  }
  return cameras;
}

class SceneRecorder : public SceneVideo {
 public:
  SceneRecorder() { ShowLibraryMessages(true); }

  void Play(bool on) override {
    for (const auto& camera : OpenSceneCameras()) {
      if (!camera->IsRecording()) on ? camera->Play() : camera->Stop();
    }
  }

  void StartRecording(const std::string& take_recording) override {
    recordings_.clear();
    for (const auto& camera : OpenSceneCameras()) {
      camera->Record(take_recording);
      recordings_.push_back({camera});
    }
  }

  void StopRecording() override {
    for (Recording& recording : recordings_) {
      recording.video = recording.camera->StopRecording(recording.is_whole);
    }
  }

  // The take has been saved, so whatever fails here is only told.
  void KeepRecordings(const std::string& take_path) override {
    std::string failures;
    for (const Recording& recording : std::exchange(recordings_, {})) {
      const std::string failure = Keep(recording, take_path);
      if (!failure.empty()) failures += (failures.empty() ? "" : " ") + failure;
    }
    if (!failures.empty()) GetHost().ShowMessage(failures);
  }

  void DropRecordings() override {
    for (const Recording& recording : std::exchange(recordings_, {})) {
      if (recording.video) recording.video->Discard();
    }
  }

 private:
  struct Recording {
    std::shared_ptr<CAVCamera> camera;
    std::unique_ptr<VideoRecording> video = nullptr;
    bool is_whole = false;
  };

  // Returns a sentence when something is missing.
  static std::string Keep(const Recording& recording, const std::string& take_path) {
    const char* const name = recording.camera->GetName().c_str();
    const std::string video = recording.video ? recording.video->Find() : std::string();
    if (video.empty()) return Format("The video of \"%s\" couldn't be recorded.", name);
    try {
      const std::string path =
          recording.video->MoveTo(TakeVideoPath(take_path, recording.video->GetSourceId()));
      DocAddSceneAVFile(path);
      if (recording.is_whole) return {};
      return Format(
          "The video of \"%s\" broke off before the take's end: what there is of it lies in %s.",
          name, path.c_str());
    } catch (const ArchiveError&) {
      return Format("The video of \"%s\" couldn't be put beside the take and lies in %s.", name,
                    video.c_str());
    }
  }

  std::vector<Recording> recordings_;
};

}  // namespace

void ShowLibraryMessages(bool on) {
  AVHelper::SetMessageBox([on](const std::string&, const std::string& text) {
    on ? GetHost().ShowMessage(text) : LogWarning("%s", text.c_str());
  });
}

std::unique_ptr<SceneVideo> MakeSceneRecorder() { return std::make_unique<SceneRecorder>(); }
