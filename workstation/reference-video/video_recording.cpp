/*
 * Keeps each video in a locked folder of its own until it is moved beside its take. The folder's
 * name carries the source and the markers' recording, so a later run can read both back from it.
 * The lock belongs to the open descriptor and ends with the process, which is how AdoptAll tells
 * abandoned folders from those in use. A noted destination lies in the same folder. The destructor
 * deletes a folder without a video and leaves any other to be adopted.
 */
#include "workstation/reference-video/video_recording.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <system_error>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/file_problem.h"
#include "workstation/base/folders.h"
#include "workstation/base/log.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"

namespace {

// "video.2001.temppt2-a1b2c3.d4e5f6": the source, the markers' recording, and six random letters.
constexpr const char* kVideoFolderName = "video.";

// -1 when it can't be had, with the reason in errno: EWOULDBLOCK when another program has it,
// ENOENT when one has just deleted it. Where the file system knows no locks, only its maker gets
// it.
int LockFolder(const std::string& folder, bool is_maker) {
  const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (descriptor < 0) return -1;
  const bool is_ours =
      flock(descriptor, LOCK_EX | LOCK_NB) == 0 || (is_maker && errno != EWOULDBLOCK);
  // Another program may have deleted the folder between open and flock. The lock then holds a
  // folder without a name, so the path is looked up once more, which gives ENOENT.
  if (is_ours && access(folder.c_str(), F_OK) == 0) return descriptor;
  // Closing may change errno, and the constructor decides by it whether to try again.
  const int reason = errno;
  close(descriptor);
  errno = reason;
  return -1;
}

}  // namespace

VideoRecording::VideoRecording(int32_t source_id, const std::string& take_recording)
    : source_id_(source_id), take_recording_(std::filesystem::path(take_recording).stem()) {
  const std::string parent = RecordingFolder();
  while (descriptor_ < 0) {
    // The name is built anew in each round, since mkdtemp has replaced the X's of the last one.
    folder_ = Format("%s/%s%d.%s.XXXXXX", parent.c_str(), kVideoFolderName, source_id,
                     take_recording_.c_str());
    const bool is_made = mkdtemp(folder_.data()) != nullptr;
    if (is_made) descriptor_ = LockFolder(folder_, true);
    // A program that starts just now may take it for one that was left behind.
    const bool was_adopted = is_made && (errno == EWOULDBLOCK || errno == ENOENT);
    // A folder lost to another program leads to a new attempt; any other failure, such as too many
    // open files, would only repeat itself and is thrown.
    if (descriptor_ < 0 && !was_adopted) {
      throw ArchiveFileError("No video can be recorded in \"" + parent +
                             "\": " + FileProblem(errno) + ".");
    }
  }
}

VideoRecording::VideoRecording(std::string folder, int descriptor)
    : folder_(std::move(folder)), descriptor_(descriptor) {
  const std::string name = folder_.substr(folder_.rfind('/') + 1);
  const size_t id = name.find('.') + 1;
  // In "video.2001.temppt2-a1b2c3.d4e5f6" id is 6 and the next dot is at 10, so recording is 11
  // and the number is the 4 characters from 6. The last dot, at 25, ends the recording's name,
  // which may thus have dots itself. The limits keep the positions inside a name that lacks a dot.
  const size_t recording = std::min(name.find('.', id), name.size() - 1) + 1;
  source_id_ = ParseInt(name.substr(id, recording - id - 1)).value_or(0);
  take_recording_ = name.substr(recording, std::max(name.rfind('.'), recording) - recording);
}

VideoRecording::~VideoRecording() {
  // The folder is deleted while it is still locked, so no other program can adopt it halfway.
  if (Find().empty()) Discard();
  close(descriptor_);
}

std::vector<std::unique_ptr<VideoRecording>> VideoRecording::AdoptAll() {
  std::vector<std::string> folders;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(RecordingFolder(), error), end; entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename();
    if (name.starts_with(kVideoFolderName)) folders.push_back(entry->path());
  }
  // A directory is listed in no particular order; sorting makes the result the same each time.
  std::ranges::sort(folders);
  std::vector<std::unique_ptr<VideoRecording>> videos;
  for (std::string& folder : folders) {
    const int descriptor = LockFolder(folder, false);
    // Folders in use are passed over, also those of this process, because flock sets separately
    // opened descriptors against each other.
    if (descriptor < 0) continue;
    videos.push_back(
        std::unique_ptr<VideoRecording>(new VideoRecording(std::move(folder), descriptor)));
  }
  return videos;
}

std::string VideoRecording::GetTakeRecording() const {
  if (take_recording_.empty()) return {};
  return std::filesystem::path(folder_).parent_path() / (take_recording_ + ".bin");
}

std::string VideoRecording::Find() const {
  std::error_code error;
  // While it is written it has another name.
  for (std::filesystem::directory_iterator file(folder_, error), end; file != end;
       file.increment(error)) {
    std::error_code unknown;
    const bool is_video = file->path().extension() == ".avi" && file->is_regular_file(unknown);
    // On failure file_size returns the largest number there is, which would pass as a size, so the
    // error has to be looked at too.
    if (is_video && file->file_size(unknown) > 0 && !unknown) return file->path();
  }
  return {};
}

std::string VideoRecording::MoveTo(const std::string& wanted_path) {
  const std::string video = Find();
  if (video.empty()) throw ArchiveFileError("There is no video in \"" + folder_ + "\".");
  std::string path;
  try {
    path = MoveToFreeName(video, wanted_path);
  } catch (const ArchiveError&) {
    // That can't be done from one disk to another.
    if (!GetDestination()) NoteDestination(wanted_path);
    // The copy may take long, so the destination is noted before it starts. If it throws, Discard
    // isn't reached and the video stays in its folder.
    SafeFile copy(MakeUniqueFileName("", wanted_path));
    CArchive archive(copy);
    CopyFileInto(video, archive);
    path = copy.CommitAsNew();
  }
  Discard();
  return path;
}

void VideoRecording::NoteDestination(const std::string& path) {
  const std::optional<std::string> project = CurrentDocument().GetProjectFile();
  try {
    SafeFile file(DestinationFile());
    CArchive archive(file);
    archive.WriteString(path);
    if (project) archive.WriteString(*project);
    file.Commit();
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());  // it can be moved all the same
  }
}

std::optional<VideoRecording::Destination> VideoRecording::GetDestination() const {
  try {
    CArchive archive(DestinationFile(), CArchive::load);
    Destination destination{archive.ReadString(), {}};
    // The project is written only when there is one, so the bytes left after the path tell whether
    // it follows.
    if (archive.BytesLeft() > 0) destination.project = archive.ReadString();
    return destination;
  } catch (const ArchiveError&) {
    return {};
  }
}

void VideoRecording::Discard() {
  std::error_code error;
  std::filesystem::remove_all(folder_, error);
  if (error) LogWarning("\"%s\" can't be deleted: %s.", folder_.c_str(), error.message().c_str());
}
