#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

struct stat;

// Tells whether a file is still the one that the program knows. Other programs may have it open,
// too, and whoever saves last must not undo their work without being asked. Any thread may call it.
//
// A file is known from when it was written or read to the end: SafeFile notes by itself what it
// writes, and whoever takes over what a file holds calls CArchive::NoteFileVersion.

struct FileVersion {
  using Hash = std::array<uint64_t, 4>;

  uint64_t size = 0;    // bytes
  int64_t written = 0;  // nanoseconds
  Hash content{};
};

// Finds out the version of a file that somebody reads anyhow, since reading a large one once more
// takes as long again.
class FileVersionReader {
 public:
  static constexpr size_t kBlock = 1 << 16;  // bytes; what comes otherwise is read once more

  FileVersionReader() = default;
  // Before anything is read.
  FileVersionReader(const std::string& path, const struct stat& status);

  // Takes in what was read at this place. What doesn't follow on the last is left to Complete.
  void Add(uint64_t place, std::span<const uint8_t> bytes);
  // Reads what is missing.
  FileVersion Complete(int descriptor);

 private:
  size_t GetNextLength() const;

  FileVersion version_;
  bool is_recording_ = false;
  uint64_t next_ = 0;  // the place of the next block
};

// What the file holds now is known.
void NoteFileVersion(const std::string& path);
void NoteFileVersion(const std::string& path, const FileVersion& version);
// It was noted, and holds something else since. False for a file that isn't there.
bool IsFileChangedByOthers(const std::string& path);
// The same as a sentence for the user. Empty when it isn't so.
std::string DescribeChangeByOthers(const std::string& path);
// There is none, or it holds something else: what was read or written there lies nowhere else than
// in memory, if at all.
bool IsFileGone(const std::string& path);
// The file holds what was noted of the former one, which may be gone: it was moved or copied here.
bool HasFileComeFrom(const std::string& former, const std::string& path);
