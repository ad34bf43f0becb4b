#include "workstation/base/file_version.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <optional>

namespace {

constexpr int64_t kSecond = 1'000'000'000;  // in nanoseconds

// No inode: network and memory sticks may give others every time.
struct Version {
  off_t size = 0;
  int64_t written = 0;  // nanoseconds

  bool operator==(const Version&) const = default;
};

// Of a folder. Its inode alone may soon be another's.
struct FolderId {
  uint64_t inode = 0;
  int64_t made = 0;  // nanoseconds

  bool operator==(const FolderId&) const = default;
};

struct KnownFile {
  Version version;
  size_t ends = 0;  // see HashOfEnds
  FolderId folder;
};

std::mutex files_lock;
std::map<std::string, KnownFile> files;  // by path, under the lock

std::optional<Version> VersionOf(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) return {};
  return Version{status.st_size, status.st_mtim.tv_sec * kSecond + status.st_mtim.tv_nsec};
}

FolderId IdOfFolder(const std::string& path) {
  const std::string folder = std::filesystem::path(path).parent_path() / ".";
  struct statx status {};
  statx(AT_FDCWD, folder.c_str(), 0, STATX_INO | STATX_BTIME, &status);
  return {status.stx_ino, status.stx_btime.tv_sec * kSecond + status.stx_btime.tv_nsec};
}

// Of all but large takes they are the whole file.
constexpr off_t kEnd = 1 << 16;  // bytes

size_t HashOfEnds(const std::string& path, off_t size) {
  std::string ends(std::min(size, 2 * kEnd), '\0');
  std::ifstream file(path, std::ios::binary);
  const std::streamsize half = std::ssize(ends) / 2;
  file.read(ends.data(), half);
  file.seekg(half - std::ssize(ends), std::ios::end);
  file.read(ends.data() + half, std::ssize(ends) - half);
  return std::hash<std::string>()(ends);
}

// The same for every way that leads to the file.
std::string KeyOf(const std::string& path) {
  std::error_code error;
  const std::filesystem::path whole = std::filesystem::weakly_canonical(path, error);
  return error ? path : whole.string();
}

std::optional<KnownFile> FindKnown(const std::string& path) {
  const std::string whole_path = KeyOf(path);
  const std::lock_guard guard(files_lock);
  for (const std::string& key : {whole_path, path}) {
    if (const auto known = files.find(key); known != files.end()) return known->second;
  }
  return {};
}

// Some disks round to two seconds.
bool IsOlder(const Version& version, const Version& other) {
  const bool is_rounded = version.written % (kSecond / 100) == 0;
  return version.written + (is_rounded ? 2 * kSecond : 0) < other.written;
}

}  // namespace

void NoteFileVersion(const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  if (!version) return;
  const KnownFile file{*version, HashOfEnds(path, version->size), IdOfFolder(path)};
  const std::string whole_path = KeyOf(path);
  const std::lock_guard guard(files_lock);
  files[whole_path] = file;
  files[path] = file;  // for when a link on the way there has gone
}

bool IsFileChangedByOthers(const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  const std::optional<KnownFile> known = FindKnown(path);
  return version && known && known->version != *version;
}

bool IsFileGone(const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  if (!version) return true;
  const std::optional<KnownFile> known = FindKnown(path);
  return known && known->version != *version && known->folder != IdOfFolder(path);
}

bool HasFileComeFrom(const std::string& former, const std::string& path, Likeness likeness) {
  const std::optional<Version> version = VersionOf(path);
  const std::optional<KnownFile> known = FindKnown(former);
  if (!version || !known || version->size != known->version.size) return false;
  if (version->size > 2 * kEnd) {
    if (likeness == Likeness::kNotOlder && IsOlder(*version, known->version)) return false;
    if (likeness == Likeness::kSameTime && *version != known->version) return false;
  }
  return HashOfEnds(path, version->size) == known->ends;
}
