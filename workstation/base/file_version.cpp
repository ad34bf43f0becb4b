#include "workstation/base/file_version.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "workstation/base/text.h"

namespace {

std::mutex files_lock;
std::map<std::string, FileVersion> files;  // by path, under the lock

// No inode: network and memory sticks may give others every time.
FileVersion VersionBeforeReading(const struct stat& status) {
  return {.size = static_cast<uint64_t>(status.st_size),
          .written = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

bool IsRecording(const std::string& path) {
  const std::string extension = std::filesystem::path(path).extension();
  return CaselessStringEqual(extension, ".pt2") || CaselessStringEqual(extension, ".grs") ||
         CaselessStringEqual(extension, ".avi");
}

// The hash of what came before and of these bytes. std::hash alone would take as long as reading
// them; here four lanes don't wait for each other.
FileVersion::Hash HashOn(FileVersion::Hash hash, std::span<const uint8_t> bytes) {
  FileVersion::Hash words;
  for (; bytes.size() >= sizeof(words); bytes = bytes.subspan(sizeof(words))) {
    std::memcpy(words.data(), bytes.data(), sizeof(words));
    for (size_t i = 0; i < hash.size(); ++i) {
      hash[i] = (hash[i] ^ words[i]) * 0x9E3779B97F4A7C15;  // odd, so that no bit gets lost
      hash[i] ^= hash[i] >> 32;
    }
  }
  const std::string_view rest(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  hash[0] = 31 * hash[0] + std::hash<std::string_view>()(rest);
  return hash;
}

FileVersion ReadVersion(const std::string& path, const struct stat& status) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  const FileVersion version = FileVersionReader(path, status).Complete(descriptor);
  if (descriptor >= 0) close(descriptor);
  return version;
}

// The same for every way that leads to the file.
std::string KeyOf(const std::string& path) {
  std::error_code error;
  const std::filesystem::path whole = std::filesystem::weakly_canonical(path, error);
  return error ? path : whole.string();
}

std::optional<FileVersion> FindKnown(const std::string& path) {
  const std::string whole_path = KeyOf(path);
  const std::lock_guard guard(files_lock);
  for (const std::string& key : {whole_path, path}) {
    if (const auto known = files.find(key); known != files.end()) return known->second;
  }
  return {};
}

}  // namespace

FileVersionReader::FileVersionReader(const std::string& path, const struct stat& status)
    : version_(VersionBeforeReading(status)), is_recording_(IsRecording(path)) {}

size_t FileVersionReader::GetNextLength() const {
  return static_cast<size_t>(std::min<uint64_t>(kBlock, version_.size - next_));
}

void FileVersionReader::Add(uint64_t place, std::span<const uint8_t> bytes) {
  if (place != next_ || bytes.empty() || bytes.size() != GetNextLength()) return;
  version_.content = HashOn(version_.content, bytes);
  next_ += bytes.size();
  // Recordings are the largest files and never change between their ends, so these are enough.
  if (is_recording_ && place == 0) next_ = std::max(next_, version_.size - bytes.size());
}

FileVersion FileVersionReader::Complete(int descriptor) {
  std::vector<uint8_t> block;
  while (next_ < version_.size) {
    block.resize(GetNextLength());
    const ssize_t count = pread(descriptor, block.data(), block.size(), static_cast<off_t>(next_));
    if (count != std::ssize(block)) break;  // It can't be read, or has just become shorter.
    Add(next_, block);
  }
  return version_;
}

void NoteFileVersion(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) == 0) NoteFileVersion(path, ReadVersion(path, status));
}

void NoteFileVersion(const std::string& path, const FileVersion& version) {
  const std::string whole_path = KeyOf(path);
  const std::lock_guard guard(files_lock);
  files[whole_path] = version;
  files[path] = version;  // for when a link on the way there has gone
}

bool IsFileChangedByOthers(const std::string& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) return false;
  const std::optional<FileVersion> known = FindKnown(path);
  const FileVersion present = VersionBeforeReading(status);
  const bool is_untouched =
      !known || (known->size == present.size && known->written == present.written);
  return !is_untouched && !HasFileComeFrom(path, path);
}

std::string DescribeChangeByOthers(const std::string& path) {
  return IsFileChangedByOthers(path) ? "\"" + path + "\" holds something else now." : "";
}

bool IsFileGone(const std::string& path) {
  std::error_code error;
  return !std::filesystem::exists(path, error) || IsFileChangedByOthers(path);
}

bool HasFileComeFrom(const std::string& former, const std::string& path) {
  struct stat status {};
  const std::optional<FileVersion> known = FindKnown(former);
  return known && stat(path.c_str(), &status) == 0 &&
         known->size == VersionBeforeReading(status).size &&
         known->content == ReadVersion(path, status).content;
}
