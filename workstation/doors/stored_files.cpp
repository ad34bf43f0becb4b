#include "workstation/doors/stored_files.h"

#include <algorithm>
#include <filesystem>
#include <string_view>
#include <utility>

namespace {

namespace fs = std::filesystem;

StoredFileSearch* outermost_search = nullptr;

bool IsFile(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}

// It may come from a system that divides folders by backslashes.
fs::path WithSlashes(std::string path) {
  if (!IsFile(path)) std::ranges::replace(path, '\\', '/');
  return path;
}

// "/show/takes/walk.pt3" as "show/takes/walk.pt3", "takes/walk.pt3" and "walk.pt3".
std::optional<std::string> FindBelow(const fs::path& folder, const fs::path& path) {
  for (auto part = path.begin(); part != path.end(); ++part) {
    fs::path tail;
    for (auto rest = part; rest != path.end(); ++rest) tail /= *rest;
    if (tail.is_relative() && IsFile(folder / tail)) {
      return fs::absolute(folder / tail).lexically_normal();
    }
  }
  return {};
}

constexpr std::string_view kThisVeryFile = "/./";  // for the system it means no more than "/"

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
  if (stored.starts_with(kThisVeryFile)) {
    std::string path = PathFromStored(stored);
    return IsFile(path) ? std::optional(std::move(path)) : std::nullopt;
  }
  const fs::path path = WithSlashes(stored);
  if (const auto found = FindBelow(folder, path)) return found;
  if (path.is_absolute() && IsFile(path)) return path.string();
  // A project gets a folder of its own beside what was made before its first save, and may have
  // been moved together with that.
  if (!TellsItsSecond(path)) return {};
  return FindBelow(fs::path(folder).parent_path(), path);
}

std::string PathToStore(const std::string& path, const std::string& folder) {
  const auto found = FindStoredFile(path, folder);
  std::error_code error;
  const bool is_other = found && path.starts_with('/') && !fs::equivalent(*found, path, error);
  return is_other ? "/." + path : path;
}

std::string PathFromStored(std::string stored) {
  if (stored.starts_with(kThisVeryFile)) stored.erase(0, kThisVeryFile.size() - 1);
  return stored;
}

std::optional<std::string> LocateStoredFile(DataKind kind, const std::string& stored,
                                            const std::string& folder) {
  if (const auto found = FindStoredFile(stored, folder)) return found;
  // There are too many of them, and nothing is lost without.
  const bool may_ask = kind != DataKind::kGrayscaleTake && kind != DataKind::kSceneVideo;
  StoredFileSearch* const search = outermost_search;
  if (search != nullptr && (search->has_asked_ || !may_ask)) {
    return search->folder_.empty() ? std::nullopt : FindStoredFile(stored, search->folder_);
  }
  auto chosen = GetHost().LocateFile(kind, fs::path(folder) / WithSlashes(stored).filename());
  if (search != nullptr) {
    search->has_asked_ = true;
    if (chosen) search->folder_ = fs::path(*chosen).parent_path();
  }
  return chosen;
}

StoredFileSearch::StoredFileSearch() {
  if (outermost_search == nullptr) outermost_search = this;
}

StoredFileSearch::~StoredFileSearch() {
  if (outermost_search == this) outermost_search = nullptr;
}
