#include "workstation/document/project_loading.h"

#include <algorithm>
#include <utility>

#include "workstation/base/file_version.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/text.h"
#include "workstation/document/file_kinds.h"

namespace {

std::optional<DataKind> KindAmong(const std::string& path, const std::vector<DataKind>& kinds) {
  const std::string extension = std::filesystem::path(path).extension();
  for (const DataKind kind : kinds) {
    if (CaselessStringEqual(DataFileExtension(kind), extension)) return kind;
  }
  return {};
}

constexpr const char* kOtherKind = "It is another kind of file than the project expects.";

}  // namespace

ProjectLoading::ProjectLoading(ProjectFile& project, std::string folder)
    : project_(project), folder_(std::move(folder)) {
  std::set<std::string> paths;
  for (const ProjectFile::List list : ProjectFile::kLists) {
    paths.insert((project.*list).begin(), (project.*list).end());
  }
  std::set<std::string> found_files;
  for (const std::string& path : paths) {
    const auto found = FindStoredFile(path, folder_);
    if (found && !found_files.insert(*found).second) claimed_files_.insert(*found);
  }
}

std::optional<std::string> ProjectLoading::Find(const std::string& stored, DataKind kind) const {
  const std::optional<std::string> found = LocateStoredFile(kind, stored, folder_);
  std::error_code error;
  // Beside the project there can be only one of several files with the same name.
  if (found && claimed_files_.contains(*found) && std::filesystem::path(stored).is_absolute() &&
      std::filesystem::is_regular_file(stored, error)) {
    return stored;
  }
  return found && std::filesystem::is_regular_file(*found, error) ? found : std::nullopt;
}

void ProjectLoading::Locate(ProjectFile::List list, const std::vector<DataKind>& kinds) {
  for (std::string& path : project_.*list) {
    const std::string stored = std::exchange(path, "");
    const std::optional<DataKind> kind = KindAmong(stored, kinds);
    if (!kind) {
      left_out_.Add(Format("\"%s\": %s", stored.c_str(), kOtherKind));
    } else if (const auto found = Find(stored, *kind); !found) {
      LeaveOut(list, PathFromStored(stored), "It wasn't found.");
    } else if (!KindAmong(*found, kinds)) {
      LeaveOut(list, PathFromStored(stored), kOtherKind);
    } else {
      path = *found;
      has_found_moved_files_ |= !FindStoredFile(stored, folder_);  // The user has led to it.
    }
  }
  std::erase(project_.*list, "");
}

void ProjectLoading::Load(ProjectFile::List list, const std::function<void(CMoCapArchive&)>& load) {
  for (int loaded = 0; const std::string& path : project_.*list) {
    try {
      CMoCapArchive archive(path, CArchive::load);
      NoteFileVersion(path);
      archive.take_index = loaded;
      archive.make_current = loaded == 0;
      load(archive);
      ++loaded;
    } catch (const ArchiveError& error) {
      LeaveOut(list, path, error.what());
    }
  }
}

void ProjectLoading::LeaveOut(ProjectFile::List list, const std::string& path,
                              const std::string& why) {
  (missing_.*list).push_back(path);
  left_out_.Add(Format("\"%s\": %s", path.c_str(), why.c_str()));
}

ProjectFile ProjectLoading::TellWhatIsMissing() const {
  if (left_out_.IsEmpty()) return {};
  const Answer answer = GetHost().AskYesNoCancel(
      "The project was opened without:" + left_out_.GetLines() +
      "\n\nDo these files stay part of the project, for when they can be opened again?");
  return answer == Answer::kNo ? ProjectFile() : missing_;
}
