/*
 * Writes down which files join a project between two saves, and finds these notes again in a later
 * run. Add appends to a recording's file that has the project's path as its title. TakeUp adopts
 * what ended runs have left, compares titles and noted paths with the opened project, and
 * translates the paths if its folder has moved. The lists of files are shared between threads and
 * change only under the lock. Archive errors while notes are read or written end up in the log.
 */
#include "workstation/document/project_notes.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <optional>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/folders.h"
#include "workstation/base/log.h"
#include "workstation/data/takes/recording_file.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/doors/stored_files.h"

namespace {

constexpr std::string_view kNotesName = "tempprj.bin";

// Without a place for recordings there are no notes, and whoever records is told of that.
void WithoutFail(const std::function<void()>& work) {
  try {
    work();
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());
  }
}

using NewFiles = std::vector<ProjectNotes::NewFile>;

// The list lives outside the guarded work, so when a record can't be read, those before it are
// still returned. The strings are read in the order in which Add writes them.
NewFiles ReadNotes(const CRecordingFile& notes) {
  NewFiles files;
  WithoutFail([&] {
    notes.ForEachRecord([&](CRecordingFile::Bytes note) {
      CArchive archive(note);
      std::string new_path = archive.ReadString();
      files.push_back({std::move(new_path), archive.ReadString()});
    });
  });
  return files;
}

// Where a file of the noted project lies that belongs to a project in this folder.
std::optional<std::string> FindNotedFile(const std::string& path, const std::string& noted,
                                         const std::string& folder) {
  const std::string old_folder = std::filesystem::path(noted).parent_path();
  return FindStoredFile(MarkOwnPath(path, old_folder), folder);
}

// What the notes of one project are to another.
enum class Kinship {
  kNone,
  kSame,   // perhaps by way of a link
  kMoved,  // it isn't at its old place any more, and what it has recorded lies beside this one
  kCopy,   // that hasn't been saved yet
};

// The cheap and certain answers come first, and the noted files decide only when the old project
// file is gone. Say /a/show.mcp had noted /a/run.pt2 and /a is now /b: for /b/show.mcp the file
// lay under "/a/" and is found under "/b/", which gives kMoved.
Kinship KinshipOf(const std::string& noted, const NewFiles& files, const std::string& project) {
  if (noted == project) return Kinship::kSame;
  std::error_code error;
  // Notes of a project without a file have an empty title. They match only another project without
  // one, by the comparison above.
  if (noted.empty() || !std::filesystem::is_regular_file(project, error)) return Kinship::kNone;
  if (IsSameFile(noted, project)) return Kinship::kSame;
  if (std::filesystem::exists(noted, error)) {
    return HaveSameContent(noted, project) ? Kinship::kCopy : Kinship::kNone;
  }
  const std::string folder = std::filesystem::path(project).parent_path();
  // Files that lay elsewhere tell nothing: any project may stand beside them.
  const std::string old_folder = std::filesystem::path(noted).parent_path();
  const bool came_along = std::ranges::any_of(files, [&](const ProjectNotes::NewFile& file) {
    return file.path.starts_with(old_folder + "/") &&
           FindNotedFile(file.path, noted, folder).value_or("").starts_with(folder + "/");
  });
  return came_along ? Kinship::kMoved : Kinship::kNone;
}

}  // namespace

ProjectNotes::ProjectNotes() {
  constexpr off_t kReserve = 1 << 18;  // bytes
  WithoutFail([&] {
    // The file has no name in the folder, so its room is given back when the descriptor is closed,
    // also when the process just ends. If the 262144 bytes can't all be had, the descriptor is
    // closed at once.
    reserve_ = open(RecordingFolder().c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (reserve_ >= 0 && posix_fallocate(reserve_, 0, kReserve) != 0) UseReserve();
  });
}

ProjectNotes::~ProjectNotes() { UseReserve(); }

void ProjectNotes::UseReserve() {
  // The exchange leaves -1 behind, so the destructor does nothing after an earlier call.
  if (reserve_ >= 0) close(std::exchange(reserve_, -1));
}

void ProjectNotes::Add(const std::string& project, const NewFile& file) {
  std::lock_guard guard(lock_);
  WithoutFail([&] {
    // Another project, or the reset in Discard, starts a new file. Files adopted by TakeUp never
    // become last_, so nothing is appended to them.
    if (last_ == nullptr || last_->GetTitle() != project) {
      last_ = files_.emplace_back(std::make_shared<CRecordingFile>(kNotesName, project));
    }
    std::vector<uint8_t> note;
    CArchive archive(&note);
    archive.WriteString(file.path);
    archive.WriteString(file.replaced);
    last_->WriteRecord(note);
    last_->Sync();
  });
}

std::vector<ProjectNotes::NewFile> ProjectNotes::TakeUp(const std::string& project) {
  struct Found {
    std::shared_ptr<CRecordingFile> notes;
    NewFiles files;
  };
  std::vector<Found> found;
  std::map<std::string, NewFiles> files_of_projects;  // as some notes only know files elsewhere
  std::vector<std::string> left;
  WithoutFail([&] { left = CRecordingFile::List(kNotesName); });
  for (const std::string& path : left) {
    WithoutFail([&] {
      const auto notes = CRecordingFile::Adopt(path);
      if (notes == nullptr) return;
      found.push_back({notes, ReadNotes(*notes)});
      NewFiles& files = files_of_projects[notes->GetTitle()];
      files.insert(files.end(), found.back().files.begin(), found.back().files.end());
    });
  }
  // Oldest first, so that the result follows the order in which the files joined; the time of the
  // last write decides between runs that began in the same second.
  std::ranges::stable_sort(found, {}, [](const Found& one) {
    std::error_code error;  // Beginnings are whole seconds.
    const auto written = std::filesystem::last_write_time(one.notes->GetPath(), error);
    return std::pair(one.notes->GetBeginning(), written);
  });
  NewFiles result;
  const std::string folder = std::filesystem::path(project).parent_path();
  for (const auto& [notes, files] : found) {
    const std::string& noted = notes->GetTitle();
    const Kinship kinship = KinshipOf(noted, files_of_projects[noted], project);
    if (kinship == Kinship::kNone) continue;
    // The notes of a copy stay out of files_, or Discard would take them from the project that it
    // was copied from.
    if (kinship != Kinship::kCopy) {
      // Held for this one step only: the slow reading and searching around it doesn't block a
      // thread that calls Add.
      std::lock_guard guard(lock_);
      files_.push_back(notes);
    }
    const auto find = [&](const std::string& path) {
      return kinship == Kinship::kSame ? path : FindNotedFile(path, noted, folder).value_or(path);
    };
    for (const NewFile& file : files) result.push_back({find(file.path), find(file.replaced)});
  }
  // What takes another's place comes when that is there.
  std::ranges::stable_partition(result, [](const NewFile& file) { return file.replaced.empty(); });
  return result;
}

void ProjectNotes::Keep(const std::string& name, std::span<const uint8_t> content) {
  std::lock_guard guard(lock_);
  WithoutFail([&] {
    const auto former = kept_[name];
    // The new content is written before the former is discarded. If that throws, the map still has
    // the former file, and it stays on the disk. Empty content stores null and so just discards
    // the former one.
    kept_[name] = content.empty() ? nullptr : KeepChangedFile({name, ""}, content);
    if (former != nullptr) former->Discard();
  });
}

void ProjectNotes::Discard() {
  std::lock_guard guard(lock_);
  for (const auto& [name, file] : kept_) {
    if (file != nullptr) file->Discard();
  }
  kept_.clear();
  for (const auto& notes : files_) notes->Discard();
  files_.clear();
  last_.reset();
}
