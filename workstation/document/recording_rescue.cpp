#include "workstation/document/recording_rescue.h"

#include <cctype>
#include <filesystem>
#include <map>
#include <memory>
#include <string_view>
#include <system_error>
#include <vector>

#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/take_folder.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/video_recording.h"

namespace {

constexpr const char* kTitleOfNamelessRecording = "Recovered";

// ---- While the program runs ----

template <typename Manager>
void RescueRecordingsOf(Manager& takes, const char* extension) {
  for (int i = 0; i < takes.GetTakeCount(); ++i) {
    const std::string recording = takes.GetRecordingPath(i);
    if (recording.empty()) continue;
    std::string name = std::filesystem::path(takes.GetTakeFilePath(i)).filename();
    if (name.empty()) name = DatedTakeFileName(kTitleOfNamelessRecording, extension);
    try {
      const std::string path = MakeUniqueFileName(TakeFolder(), name);
      if (takes.SaveTake(i, path)) {
        GetHost().ShowMessage("A recording that wasn't saved yet is now in " + path + ".");
      }
    } catch (const ArchiveError& error) {
      GetHost().ShowMessage(std::string(error.what()) + " The recording stays in " + recording +
                            " and becomes a take at the next start.");
    }
  }
}

// ---- At the next start ----

using LeftRecording = std::shared_ptr<CRecordingFile>;

struct RecordingKind {
  std::string_view name;
  const char* take_extension;
  void (*store_take)(const LeftRecording& recording, CMoCapArchive& archive);
};

constexpr RecordingKind kRecordingKinds[] = {
    {C2DPointSetArrayStream::kRecordingName, "pt2",
     [](const LeftRecording& recording, CMoCapArchive& archive) {
       C2DRecordedTake::Of(recording).StoreFile(archive, recording->GetTitle(), "");
     }},
    {CGrayscaleFrameStream::kRecordingName, "grs",
     [](const LeftRecording& recording, CMoCapArchive& archive) {
       WriteGrayscaleTakeHeader(archive, {recording->GetTitle(), ""});
       GrayscaleTakeBody::Of(recording).Store(archive);
     }},
};

// Trying it out would fill the disk for a moment, and end a recording that is running there.
void CheckRoomForTake(const std::string& folder, const CRecordingFile& recording) {
  std::error_code unknown;
  const uintmax_t room = std::filesystem::space(folder, unknown).available;
  if (!unknown && room < recording.EstimateSize(recording.GetRecordCount())) {
    throw ArchiveFileError("There is no room for its take in " + folder + ".");
  }
}

// Returns the take's path.
std::string SaveLeftRecording(const RecordingKind& kind, const LeftRecording& recording) {
  const std::string folder = TakeFolder();
  CheckRoomForTake(folder, *recording);
  const std::string& title = recording->GetTitle();
  const std::string name = DatedTakeFileName(title.empty() ? kTitleOfNamelessRecording : title,
                                             kind.take_extension, recording->GetBeginning());
  SafeFile file(MakeUniqueFileName(folder, name));
  CMoCapArchive archive(file);
  kind.store_take(recording, archive);
  return file.CommitAsNew();
}

// What became of the files that were left behind.
class RecoveryReport {
 public:
  void AddTake(const std::string& recording, const std::string& path) {
    AddFile(path);
    takes_of_recordings_[recording] = path;
  }
  void AddFile(const std::string& path) { files_.push_back(path); }
  // Empty when it has become none.
  std::string FindTake(const std::string& recording) const {
    const auto take = takes_of_recordings_.find(recording);
    return take != takes_of_recordings_.end() ? take->second : std::string();
  }
  void AddDamaged(const std::string& path) {
    remarks_.push_back("a damaged recording was put aside as " + path);
  }
  void AddWaiting(const std::string& path, std::string why) {
    if (why.ends_with('.')) why.pop_back();
    why[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(why[0])));
    remarks_.push_back("the unsaved recording " + path + " stays for the next start (" + why + ")");
  }

  std::string AsSentence() const {
    std::string sentence;
    for (size_t i = 0; i < files_.size(); ++i) {
      sentence += i == 0                  ? "what an earlier run left unsaved is now in "
                  : i + 1 < files_.size() ? ", "
                                          : " and ";
      sentence += files_[i];
    }
    for (const std::string& remark : remarks_) sentence += (sentence.empty() ? "" : "; ") + remark;
    if (sentence.empty()) return sentence;
    sentence[0] = static_cast<char>(std::toupper(sentence[0]));
    return sentence + ".";
  }

 private:
  std::vector<std::string> files_;
  std::map<std::string, std::string> takes_of_recordings_;
  std::vector<std::string> remarks_;
};

// The file goes only when its take is on the disk, so that a start that is cut short in its turn
// loses nothing.
void RecoverRecording(const RecordingKind& kind, const std::string& path, RecoveryReport& report) {
  try {
    const LeftRecording recording = CRecordingFile::Adopt(path);
    if (recording == nullptr) return;
    if (recording->GetRecordCount() > 0 && !recording->GetHead().empty()) {
      report.AddTake(path, SaveLeftRecording(kind, recording));
    }
    if (recording->IsDamaged()) {
      recording->PutAside();
      report.AddDamaged(recording->GetPath());
    } else {
      recording->Discard();
    }
  } catch (const ArchiveError& error) {
    report.AddWaiting(path, error.what());
  }
}

// A video waits as long as the recording of its take does.
void RecoverVideo(VideoRecording& video, RecoveryReport& report) {
  const std::string path = video.Find();
  std::error_code error;
  if (path.empty() || std::filesystem::exists(video.GetTakeRecording(), error)) return;
  try {
    std::string take = report.FindTake(video.GetTakeRecording());
    if (take.empty()) {
      take = TakeFolder() + "/" + DatedTakeFileName(kTitleOfNamelessRecording, "pt2");
    }
    report.AddFile(video.MoveTo(TakeVideoPath(take, video.GetSourceId())));
  } catch (const ArchiveError& problem) {
    report.AddWaiting(path, problem.what());
  }
}

}  // namespace

void RescueRecordings(C2DStreamManager& takes, CGrayscaleStreamManager& images) {
  RescueRecordingsOf(takes, "pt2");
  RescueRecordingsOf(images, "grs");
}

std::string RecoverRecordings() {
  RecoveryReport report;
  try {
    for (const RecordingKind& kind : kRecordingKinds) {
      for (const std::string& path : CRecordingFile::List(kind.name)) {
        RecoverRecording(kind, path, report);
      }
    }
    for (const auto& video : VideoRecording::AdoptAll()) RecoverVideo(*video, report);
  } catch (const ArchiveError& error) {
    // Without a folder for recordings there are none; whoever wants to record is told then.
    LogWarning("%s", error.what());
  }
  return report.AsSentence();
}
