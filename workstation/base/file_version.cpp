#include "workstation/base/file_version.h"

#include <sys/stat.h>

#include <ctime>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <tuple>

namespace {

// Its size and when it was written. No inode: network and memory sticks may give others every time.
using Version = std::tuple<off_t, std::time_t, long>;

std::mutex versions_lock;
std::map<std::string, Version> versions;  // by path, under the lock

std::optional<Version> VersionOf(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) return {};
  return Version(status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
}

// The same for every way that leads to the file.
std::string KeyOf(const std::string& path) {
  std::error_code error;
  const std::filesystem::path whole = std::filesystem::weakly_canonical(path, error);
  return error ? path : whole.string();
}

}  // namespace

void NoteFileVersion(const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  if (!version) return;
  const std::lock_guard guard(versions_lock);
  versions[KeyOf(path)] = *version;
}

bool IsFileChangedByOthers(const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  const std::lock_guard guard(versions_lock);
  const auto known = versions.find(KeyOf(path));
  return version && known != versions.end() && known->second != *version;
}
