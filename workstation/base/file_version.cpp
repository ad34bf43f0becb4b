#include "workstation/base/file_version.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>

#include "workstation/base/text.h"

namespace {

// No inode: network and memory sticks may give others every time.
struct Version {
  off_t size = 0;
  int64_t written = 0;  // nanoseconds

  bool operator==(const Version&) const = default;
};

struct KnownFile {
  Version version;
  size_t content = 0;  // see HashOfContent
};

std::mutex files_lock;
std::map<std::string, KnownFile> files;  // by path, under the lock

std::optional<Version> VersionOf(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) return {};
  return Version{status.st_size, status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

bool IsRecording(const std::string& path) {
  const std::string extension = std::filesystem::path(path).extension();
  return CaselessStringEqual(extension, ".pt2") || CaselessStringEqual(extension, ".grs") ||
         CaselessStringEqual(extension, ".avi");
}

// Recordings are the largest files and never change between their ends, so these are enough.
size_t HashOfContent(const std::string& path, off_t size) {
  constexpr off_t kBlock = 1 << 16;  // bytes
  const bool is_recording = IsRecording(path);
  std::ifstream file(path, std::ios::binary);
  std::string block(kBlock, '\0');
  size_t hash = 0;
  for (off_t place = 0; place < size; place += kBlock) {
    if (is_recording && place > 0) place = std::max(place, size - kBlock);
    file.seekg(place);
    file.read(block.data(), kBlock);
    const std::string_view content(block.data(), static_cast<size_t>(file.gcount()));
    hash = 31 * hash + std::hash<std::string_view>()(content);
  }
  return hash;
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

}  // namespace

void NoteFileVersion(const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  if (!version) return;
  const KnownFile file{*version, HashOfContent(path, version->size)};
  const std::string whole_path = KeyOf(path);
  const std::lock_guard guard(files_lock);
  files[whole_path] = file;
  files[path] = file;  // for when a link on the way there has gone
}

bool IsFileChangedByOthers(const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  const std::optional<KnownFile> known = FindKnown(path);
  return version && known && known->version != *version && !HasFileComeFrom(path, path);
}

std::string DescribeChangeByOthers(const std::string& path) {
  return IsFileChangedByOthers(path) ? "\"" + path + "\" holds something else now." : "";
}

bool IsFileGone(const std::string& path) { return !VersionOf(path) || IsFileChangedByOthers(path); }

bool HasFileComeFrom(const std::string& former, const std::string& path) {
  const std::optional<Version> version = VersionOf(path);
  const std::optional<KnownFile> known = FindKnown(former);
  return version && known && version->size == known->version.size &&
         HashOfContent(path, version->size) == known->content;
}
