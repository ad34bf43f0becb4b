/*
 * Turns the stored paths of a project into paths of files that are there, then loads those list by
 * list. Locate rewrites a list in place and has to run before Load, which opens the paths as they
 * stand. What either leaves out is collected as lines for the user, and TellWhatIsMissing puts
 * them into a single question, so it belongs after the last Load.
 */
#include "workstation/document/project_loading.h"

#include <algorithm>
#include <utility>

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

// A damaged project may have paths that no screen has room for.
std::string NameForMessage(const std::string& path) {
  constexpr size_t kMostBytes = 300;
  if (path.size() <= kMostBytes) return path;
  // A path of 500 bytes is cut at byte 200, and the loop then moves on past UTF-8 continuation
  // bytes, so that the text never begins in the middle of a letter.
  size_t begin = path.size() - kMostBytes;
  while (begin < path.size() && (path[begin] & 0xC0) == 0x80) ++begin;  // within a letter
  return "..." + path.substr(begin);
}

constexpr const char* kOtherKind = "It is another kind of file than the project expects.";

}  // namespace

ProjectLoading::ProjectLoading(ProjectFile& project, std::string folder)
    : project_(project), folder_(std::move(folder)) {}

void ProjectLoading::Locate(ProjectFile::List list, const std::vector<DataKind>& kinds) {
  for (std::string& path : project_.*list) {
    // The entry is emptied first: a branch that gives up leaves "" behind for the erase at the
    // end, and only success writes a path back.
    const std::string stored = std::exchange(path, "");
    const std::optional<DataKind> kind = KindAmong(stored, kinds);
    std::error_code error;
    if (!kind) {
      // Only the line for the user is added, not the path to missing_, so an entry of a wrong kind
      // leaves the project whatever the answer is.
      left_out_.Add(
          Format("\"%s\": %s", NameForMessage(PathFromStored(stored)).c_str(), kOtherKind));
    } else if (const auto found = LocateStoredFile(*kind, stored, folder_);
               !found || !std::filesystem::is_regular_file(*found, error)) {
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
  // Counts successes, not entries: if the first of three files is damaged, the second gets index 0
  // and becomes current.
  for (int loaded = 0; const std::string& path : project_.*list) {
    try {
      CMoCapArchive archive(path, CArchive::load);
      archive.take_index = loaded;
      archive.make_current = loaded == 0;
      load(archive);
      archive.NoteFileVersion();
      ++loaded;
    } catch (const ArchiveError& error) {
      LeaveOut(list, path, error.what());
    }
  }
}

void ProjectLoading::LeaveOut(ProjectFile::List list, const std::string& path,
                              const std::string& why) {
  (missing_.*list).push_back(path);
  left_out_.Add(Format("\"%s\": %s", NameForMessage(path).c_str(), why.c_str()));
}

ProjectFile ProjectLoading::TellWhatIsMissing() const {
  if (left_out_.IsEmpty()) return {};
  const Answer answer = GetHost().AskYesNoCancel(
      "The project was opened without:" + left_out_.GetLines() +
      "\n\nDo these files stay part of the project, for when they can be opened again?");
  // Cancel counts as Yes, so only a clear No drops the paths.
  return answer == Answer::kNo ? ProjectFile() : missing_;
}
