#include "workstation/doors/stored_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <filesystem>
#include <string_view>
#include <utility>

namespace {

namespace fs = std::filesystem;

StoredFileSearch* outermost_search = nullptr;

// A search asks for thousands of paths, which the standard library would take apart each time.
bool IsFile(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

// It may come from a system that divides folders by backslashes.
fs::path WithSlashes(std::string path) {
  if (!IsFile(path)) std::ranges::replace(path, '\\', '/');
  return path;
}

// "/show/takes/walk.pt3" as "show/takes/walk.pt3", "takes/walk.pt3" and "walk.pt3".
std::optional<std::string> FindBelow(const fs::path& folder, std::string_view path) {
  const std::string begin = folder / "";
  while (!path.empty()) {
    if (path.front() != '/' && IsFile(begin + std::string(path))) {
      return fs::absolute(folder / path).lexically_normal();
    }
    path.remove_prefix(std::min(path.find('/'), path.size() - 1) + 1);
  }
  return {};
}

constexpr std::string_view kMark = "/./";  // for the system it means no more than "/"

// As what is recorded and made is called at first: a file of the same name elsewhere is the same.
bool TellsItsSecond(const fs::path& path) {
  constexpr std::string_view kForm = "0000-00-00_00-00-00_";
  std::string name = path.filename();
  for (char& letter : name) {
    if (letter >= '0' && letter <= '9') letter = '0';
  }
  return name.starts_with(kForm);
}

}  // namespace

std::optional<std::string> FindStoredFile(const std::string& stored, const std::string& folder) {
  if (stored.size() >= PATH_MAX) return {};  // the system has no such file
  const size_t mark = stored.find(kMark);
  const std::string path = WithSlashes(PathFromStored(stored));
  const bool is_there = path.starts_with('/') && IsFile(path);
  if (mark == 0 && !is_there) return {};
  const bool is_own = mark != std::string::npos && mark > 0;
  if (is_there && !is_own) return path;
  // There may be a backup of the whole folder in it.
  if (is_own) {
    const fs::path present = folder / WithSlashes(stored.substr(mark + kMark.size()));
    if (IsFile(present)) return fs::absolute(present).lexically_normal();
  }
  if (const auto found = FindBelow(folder, path)) return found;
  if (is_there) return path;
  // Older versions gave projects a folder of their own beside what was made before their first
  // save. Both may have been moved together.
  if (!TellsItsSecond(path)) return {};
  return FindBelow(fs::path(folder).parent_path(), path);
}

std::string PathToStore(const std::string& path, const std::string& folder) {
  const std::string whole_path = fs::path(path).lexically_normal();  // without a mark by chance
  const auto found = FindBelow(folder, whole_path);
  std::error_code error;
  const bool is_other =
      found && whole_path.starts_with('/') && !fs::equivalent(*found, whole_path, error);
  return is_other ? "/." + whole_path : whole_path;
}

std::string MarkOwnPath(const std::string& path, const std::string& folder) {
  const bool is_own = !path.starts_with(kMark) && !folder.empty() && path.starts_with(folder + "/");
  return is_own ? folder + std::string(kMark) + path.substr(folder.size() + 1) : path;
}

std::string PathFromStored(std::string stored) {
  if (const size_t mark = stored.find(kMark); mark != std::string::npos) stored.erase(mark, 2);
  return stored;
}

std::optional<std::string> LocateStoredFile(DataKind kind, const std::string& stored,
                                            const std::string& folder) {
  if (const auto found = FindStoredFile(stored, folder)) return found;
  StoredFileSearch* const search = outermost_search;
  if (search != nullptr) {
    for (const std::string& shown : search->shown_folders_) {
      if (const auto found = FindStoredFile(stored, shown)) return found;
    }
    if (search->is_given_up_) return {};
  }
  // There are too many of them, and nothing is lost without.
  if (kind == DataKind::kGrayscaleTake || kind == DataKind::kSceneVideo) return {};
  auto chosen = GetHost().LocateFile(kind, fs::path(folder) / WithSlashes(stored).filename());
  if (search != nullptr) {
    if (chosen) search->shown_folders_.push_back(fs::path(*chosen).parent_path());
    search->is_given_up_ = !chosen;
  }
  return chosen;
}

StoredFileSearch::StoredFileSearch() {
  if (outermost_search == nullptr) outermost_search = this;
}

StoredFileSearch::~StoredFileSearch() {
  if (outermost_search == this) outermost_search = nullptr;
}
