/*
 * Turns recordings that never became saved takes into files, both while the program runs and at
 * its next start. RescueRecordings saves the takes of a document through their managers, while
 * RecoverAndListRecordings goes through the files left on the disk: first the kinds in
 * kRecordingKinds, then videos, then notes of lost changes. The order matters, because a video
 * asks the shared RecoveryReport which take its recording has become. Recordings and changed files
 * pass through SaveLeftFile, and are discarded only after it has returned. An ArchiveError leaves
 * the one recording where it is and becomes a remark in the report's sentence.
 */
#include "workstation/document/recording_rescue.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "av-library/files/avi_repair.h"
#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/take_folder.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/project_notes.h"
#include "workstation/doors/doc.h"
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
    // Only the name is taken from the take's file. The folder is the user's folder of takes, as
    // the take's own one may be gone.
    std::string name = std::filesystem::path(takes.GetTakeFilePath(i)).filename();
    if (name.empty()) name = DatedTakeFileName(kTitleOfNamelessRecording, extension);
    try {
      const std::string path = MakeUniqueFileName(TakeFolder(), name);
      takes.SetTakeFilePath(i, path);  // and under its own name it replaces nothing
      if (takes.SaveTake(i, path)) {
        GetHost().ShowMessage("A recording that wasn't saved yet is now in " +
                              takes.GetTakeFilePath(i) + ".");
      }
    } catch (const ArchiveError& error) {
      GetHost().ShowMessage(std::string(error.what()) + " The recording stays in " + recording +
                            " and becomes a take at the next start.");
    }
  }
}

// ---- At the next start ----

using LeftRecording = std::shared_ptr<CRecordingFile>;

// The recording's head says what it holds.
constexpr std::string_view kChangedFileName = "tempedt.bin";
// Holds nothing; its title is what was lost.
constexpr std::string_view kLostChangesName = "templost.bin";

// Reads what KeepChangedFile has written, so the order of the two strings must be the same in
// both. A name with a folder in it, such as "a/b.cal", is cut to "b.cal", since SaveLeftFile puts
// its own folder before it.
ChangedFile ReadChangedFile(const CRecordingFile& recording) {
  CArchive head(recording.GetHead(), recording.GetPath());
  std::string name = std::filesystem::path(head.ReadString()).filename();
  return {std::move(name), head.ReadString()};
}

// The date is that of the recording's beginning and not of its rescue. So a second try at the same
// recording wants the same name again, which SaveLeftFile needs to recognise a take that was saved
// already.
std::string NameOfTake(const CRecordingFile& recording, const char* extension) {
  const std::string& title = recording.GetTitle();
  return DatedTakeFileName(title.empty() ? kTitleOfNamelessRecording : title, extension,
                           recording.GetBeginning());
}

// What RecoverRecording must know about a kind: the name that its files are listed by, how to find
// the name of the new file, and how to write its content. Plain function pointers allow a
// constexpr table; the lambdas in it therefore capture nothing.
struct RecordingKind {
  std::string_view name;
  ChangedFile (*get_file)(const CRecordingFile& recording);
  void (*store)(const LeftRecording& recording, CMoCapArchive& archive);
};

// The first two kinds have no file of their own, so own_file stays empty and their takes go beside
// the project. The last one holds the bytes of a finished file, cut into records, and is copied as
// it is.
constexpr RecordingKind kRecordingKinds[] = {
    {C2DPointSetArrayStream::kRecordingName,
     [](const CRecordingFile& recording) -> ChangedFile {
       return {NameOfTake(recording, "pt2"), {}};
     },
     [](const LeftRecording& recording, CMoCapArchive& archive) {
       C2DRecordedTake::Of(recording).StoreFile(archive, recording->GetTitle(), "");
     }},
    {CGrayscaleFrameStream::kRecordingName,
     [](const CRecordingFile& recording) -> ChangedFile {
       return {NameOfTake(recording, "grs"), {}};
     },
     [](const LeftRecording& recording, CMoCapArchive& archive) {
       WriteGrayscaleTakeHeader(archive, {recording->GetTitle(), ""});
       GrayscaleTakeBody::Of(recording).Store(archive);
     }},
    {kChangedFileName, ReadChangedFile,
     [](const LeftRecording& recording, CMoCapArchive& archive) { recording->CopyTo(archive); }},
};

// Trying it out would fill the disk for a moment, and end a recording that is running there.
bool HasRoom(const std::string& folder, uintmax_t bytes) {
  std::error_code unknown;
  const uintmax_t room = std::filesystem::space(folder, unknown).available;
  // A disk that doesn't tell its free space counts as one with room; writing will show it.
  return unknown || room >= bytes;
}

// Where its user would look for it: beside the file that it was loaded from, or else beside its
// project. In the user's folder of takes when both are away, full or can't be written.
std::string FolderForLeftFile(const std::string& own_file, const std::string& project,
                              uintmax_t bytes) {
  // An empty path has an empty parent folder and is passed over. With no own file and the project
  // "/p/a.mcp", the result is "/p" if it can be written and has room.
  for (const std::string& neighbour : {own_file, project}) {
    const std::string folder = std::filesystem::path(neighbour).parent_path();
    if (!folder.empty() && access(folder.c_str(), W_OK) == 0 && HasRoom(folder, bytes)) {
      return folder;
    }
  }
  return TakeFolder();
}

// Returns the new file's path.
std::string SaveLeftFile(const ChangedFile& changed, const std::string& project, uint64_t size,
                         const std::function<void(CMoCapArchive&)>& store) {
  const std::string folder = FolderForLeftFile(changed.own_file, project, size);
  // Asked again for the sake of the user's folder of takes, which FolderForLeftFile returns
  // unchecked as its last choice.
  if (!HasRoom(folder, size)) {
    throw ArchiveFileError("There is no room for its take in " + folder + ".");
  }
  SafeFile file(MakeUniqueFileName(folder, changed.name));
  CMoCapArchive archive(file);
  store(archive);
  // Closed before the comparison and the commit, which both need the whole content in the
  // temporary file.
  archive.Close();
  // Perhaps the program died when it had saved the take and not yet deleted its recording.
  const std::string own_name = folder + "/" + changed.name;
  // Only the name without a counter is compared. If its file is equal byte by byte, the temporary
  // one is never committed, and the caller goes on to discard the recording as if it had just been
  // saved.
  if (!IsNameFree(own_name) && HaveSameContent(own_name, file.GetTemporaryPath())) return own_name;
  return file.CommitAsNew();
}

// What became of the files that were left behind.
class RecoveryReport {
 public:
  // Whatever else was recorded with this one belongs to the same take and project.
  void AddRecording(const CRecordingFile& recording) {
    AddProject(recording.GetPath(), recording.GetProject());
  }
  void AddProject(const std::string& recording, const std::optional<std::string>& project) {
    projects_of_recordings_[recording] = project;
  }
  // Also remembers the path for FindTake, so that a video can be put beside the take. The
  // recording must have been added before, or AddFile finds no project to note the file in.
  void AddTake(const std::string& recording, const ProjectNotes::NewFile& file) {
    AddFile(recording, file);
    takes_of_recordings_[recording] = file.path;
  }
  void AddFile(const std::string& recording, const ProjectNotes::NewFile& file) {
    files_.push_back(file.path);
    if (const auto project = FindProject(recording)) notes_.Add(*project, file);
  }
  // Gives nullopt both for a recording that was never added and for one that belongs to no
  // project.
  std::optional<std::string> FindProject(const std::string& recording) const {
    const auto project = projects_of_recordings_.find(recording);
    return project != projects_of_recordings_.end() ? project->second : std::nullopt;
  }
  // Empty when it has become none.
  std::string FindTake(const std::string& recording) const {
    const auto take = takes_of_recordings_.find(recording);
    return take != takes_of_recordings_.end() ? take->second : std::string();
  }
  void AddLost(const std::string& name) {
    remarks_.push_back("the last changes to " + name +
                       " are lost, because no disk had room for them");
  }
  void AddDamaged(const std::string& path) {
    remarks_.push_back("a damaged recording was put aside as " + path);
  }
  void AddWaiting(const std::string& path, std::string why) {
    // Makes a message fit into brackets: "There is no room." becomes "there is no room".
    if (why.ends_with('.')) why.pop_back();
    why[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(why[0])));
    remarks_.push_back("the unsaved recording " + path + " stays for the next start (" + why + ")");
  }

  const std::vector<std::string>& GetFiles() const { return files_; }
  std::string AsSentence() const {
    std::string sentence;
    // Three files a, b and c give "what an earlier run left unsaved is now in a, b and c": a comma
    // comes before each middle one and "and" before the last.
    for (size_t i = 0; i < files_.size(); ++i) {
      sentence += i == 0                  ? "what an earlier run left unsaved is now in "
                  : i + 1 < files_.size() ? ", "
                                          : " and ";
      sentence += files_[i];
    }
    // Without files the first remark begins the sentence, so it gets no semicolon.
    for (const std::string& remark : remarks_) sentence += (sentence.empty() ? "" : "; ") + remark;
    if (sentence.empty()) return sentence;
    sentence[0] = static_cast<char>(std::toupper(sentence[0]));
    return sentence + ".";
  }

 private:
  ProjectNotes notes_;
  std::vector<std::string> files_;
  std::map<std::string, std::string> takes_of_recordings_;
  std::map<std::string, std::optional<std::string>> projects_of_recordings_;
  std::vector<std::string> remarks_;
};

// Null means that there is nothing to take over, and callers pass it by without a remark. The
// share is atomic so that it can be asked for while the reading goes on, even from another thread.
LeftRecording AdoptRecording(const std::string& path) {
  LeftRecording recording;
  std::atomic<double> share = 0;
  GetHost().WaitForDisk(
      "What an earlier run has left unsaved is being read.",
      [&] { recording = CRecordingFile::Adopt(path, [&](double done) { share = done; }); },
      [&] { return share.load(); });
  return recording;
}

// The file goes only when its take is on the disk, so that a start that is cut short in its turn
// loses nothing.
void RecoverRecording(const RecordingKind& kind, const std::string& path, RecoveryReport& report) {
  try {
    const LeftRecording recording = AdoptRecording(path);
    if (recording == nullptr) return;
    // Comes before the saving, because AddTake looks up the project under this path. It also holds
    // for a recording that gives no take, whose video can still find the project.
    report.AddRecording(*recording);
    // Without a head or a single whole record there is nothing to make a take of. The file is
    // still discarded or put aside below.
    if (recording->GetRecordCount() > 0 && !recording->GetHead().empty()) {
      const ChangedFile file = kind.get_file(*recording);
      std::string saved_path;
      GetHost().WaitForDisk(
          "What an earlier run has left unsaved is being saved as " + file.name + ".",
          [&] {
            saved_path = SaveLeftFile(file, recording->GetProject().value_or(""),
                                      recording->EstimateSize(recording->GetRecordCount()),
                                      [&](CMoCapArchive& take) { kind.store(recording, take); });
          },
          [&] {
            // Never divides by zero, as the condition above demands at least one record.
            return static_cast<double>(recording->GetReadCount()) / recording->GetRecordCount();
          });
      report.AddTake(path, {saved_path, file.own_file});
    }
    if (recording->IsDamaged()) {
      recording->PutAside();
      // The path is asked for after PutAside, so that the user reads where the file is now.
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
    const std::string recording = video.GetTakeRecording();
    // If the recording became a take in this run, the video gets its name and folder from that
    // take. Otherwise the destination noted with the video decides, and without one a dated name.
    const std::string take = report.FindTake(recording);
    std::string wanted = TakeVideoPath(take, video.GetSourceId());
    if (take.empty()) {
      wanted =
          TakeVideoPath(DatedTakeFileName(kTitleOfNamelessRecording, "pt2"), video.GetSourceId());
      // Its take was saved already.
      if (const auto destination = video.GetDestination()) {
        wanted = destination->path;
        report.AddProject(recording, destination->project);
      }
      // The wanted path serves as the own file here, so its folder is tried first, then the
      // project's, then the user's folder of takes. Only the folder can change; the file name is
      // kept.
      const std::string folder =
          FolderForLeftFile(wanted, report.FindProject(recording).value_or(""),
                            std::filesystem::file_size(path, error));
      wanted = folder + "/" + std::filesystem::path(wanted).filename().string();
    }
    GetHost().WaitForDisk(
        "A video that an earlier run has left is being saved.",
        [&] {
          // Other players would see no length of a film whose program was killed.
          if (!mediaweave::FinishAviFile(path)) LogWarning("%s isn't finished.", path.c_str());
          // The path that MoveTo returns replaces the wanted one, as the report must name the
          // place where the video really is. A film that couldn't be finished is moved all the
          // same.
          wanted = video.MoveTo(wanted);
        },
        [] { return 0.0; });
    report.AddFile(recording, {wanted});
  } catch (const ArchiveError& problem) {
    report.AddWaiting(path, problem.what());
  }
}

}  // namespace

bool HaveSameContent(const std::string& path, const std::string& other_path) {
  std::error_code error, other_error;
  const uintmax_t size = std::filesystem::file_size(path, error);
  // When neither file can be read, both sizes are the same error value and compare as equal, so
  // the error codes must be looked at as well. There are two of them because a call that succeeds
  // clears its own.
  if (size != std::filesystem::file_size(other_path, other_error) || error || other_error) {
    return false;
  }
  std::ifstream file(path, std::ios::binary), other(other_path, std::ios::binary);
  const std::istreambuf_iterator<char> end;
  // With both ends given, std::equal also stops when one file ends before the other.
  return std::equal(std::istreambuf_iterator(file), end, std::istreambuf_iterator(other), end);
}

void RescueRecordings(C2DStreamManager& takes, CGrayscaleStreamManager& images) {
  RescueRecordingsOf(takes, "pt2");
  RescueRecordingsOf(images, "grs");
}

std::shared_ptr<CRecordingFile> KeepChangedFile(const ChangedFile& file,
                                                std::span<const uint8_t> content) {
  // The head carries both names for ReadChangedFile, and the records carry the content. The
  // returned pointer lets the caller discard the recording once the changes are saved elsewhere.
  auto recording = std::make_shared<CRecordingFile>(kChangedFileName, file.name);
  std::vector<uint8_t> head;
  CArchive archive(&head);
  archive.WriteString(file.name);
  archive.WriteString(file.own_file);
  try {
    recording->WriteHead(head);
    constexpr size_t kMostInRecord = 1 << 20;  // bytes; each has a checksum of its own
    while (!content.empty()) {
      // 2.5 MiB become records of 1, 1 and 0.5 MiB. Should one be damaged, the checksums of the
      // others still hold.
      const auto part = content.first(std::min(content.size(), kMostInRecord));
      recording->WriteRecord(part);
      content = content.subspan(part.size());
    }
    recording->Sync();
  } catch (const ArchiveError&) {
    recording->Discard();  // half of it would become a file at the next start
    throw;
  }
  return recording;
}

std::string SaveChangedFile(const ChangedFile& file, const std::string& project,
                            std::span<const uint8_t> content) {
  // Takes the same way as a recovered recording, with the same search for a folder and the same
  // unique name. The size is exact here and not an estimate.
  return SaveLeftFile(file, project, content.size(), [&](CMoCapArchive& archive) {
    archive.WriteBytes(content.data(), content.size());
  });
}

void NoteLostChanges(const ChangedFile& file) {
  // The title is all that RecoverAndListRecordings reads from the note, so it holds the full path
  // where there is one, and the bare name otherwise.
  CRecordingFile note(kLostChangesName, file.own_file.empty() ? file.name : file.own_file);
  note.WriteRecord({});  // or nothing would stay
  note.Sync();
}

std::string RecoverRecordings() {
  std::vector<std::string> files;
  return RecoverAndListRecordings(files);
}

std::string RecoverAndListRecordings(std::vector<std::string>& files) {
  RecoveryReport report;
  // Troubles with a single recording or video are caught in RecoverRecording and RecoverVideo. An
  // error that arrives here ends the search, but what was recovered until then is still returned
  // below.
  try {
    for (const RecordingKind& kind : kRecordingKinds) {
      for (const std::string& path : CRecordingFile::List(kind.name)) {
        RecoverRecording(kind, path, report);
      }
    }
    for (const auto& video : VideoRecording::AdoptAll()) RecoverVideo(*video, report);
    for (const std::string& path : CRecordingFile::List(kLostChangesName)) {
      if (const LeftRecording note = CRecordingFile::Adopt(path)) {
        report.AddLost(note->GetTitle());
        // The title has been read by now, and with the note gone the user is told only once.
        note->Discard();
      }
    }
  } catch (const ArchiveError& error) {
    // Without a folder for recordings there are none; whoever wants to record is told then.
    LogWarning("%s", error.what());
  }
  files = report.GetFiles();
  return report.AsSentence();
}
