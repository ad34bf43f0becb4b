#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "workstation/base/file_version.h"

class SafeFile;

// What reading or storing a file throws when it can't go on. The text is one sentence that can be
// shown as it is.
class ArchiveError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// A loading archive was written to or a storing one read.
class ArchiveModeError : public ArchiveError {
 public:
  using ArchiveError::ArchiveError;
};

// The file ends before everything was read.
class ArchiveEndError : public ArchiveError {
 public:
  using ArchiveError::ArchiveError;
};

// The system refused: no such file, no rights, a full disk, another writer.
class ArchiveFileError : public ArchiveError {
 public:
  using ArchiveError::ArchiveError;
};

// The file says something that can't be true.
class ArchiveDataError : public ArchiveError {
 public:
  using ArchiveError::ArchiveError;
};

template <typename T>
concept ArchiveValue =
    (std::is_integral_v<T> && !std::is_same_v<T, bool>) || std::is_floating_point_v<T>;

// The binary form in which the workstation stores everything: little-endian values one after
// another, read back in the order written. It loads or stores, never both; most classes have one
// Serialize(archive) that asks IsStoring(). One thread at a time.
//
// Everything throws an ArchiveError when it can't be done.
class CArchive {
 public:
  enum Mode { load, store };
  static constexpr size_t kDefaultBufferSize = FileVersionReader::kBlock;

  // Over a file. Storing writes straight into it, which suits temporary recordings; what a user
  // saves goes through a SafeFile. A file is loaded by any number of archives or stored by one.
  CArchive(const std::string& path, Mode mode, size_t buffer_size = kDefaultBufferSize);
  // Stores into a file that replaces its predecessor only at SafeFile::Commit, and carries the
  // name that it will have then. The SafeFile must outlive the archive.
  explicit CArchive(SafeFile& file, size_t buffer_size = kDefaultBufferSize);
  // Loads from memory that outlives the archive, or stores at the end of a vector. With a file path
  // the archive passes for that file, so that code that looks at the name or extension works.
  explicit CArchive(std::span<const uint8_t> bytes, std::string file_path = {});
  explicit CArchive(std::vector<uint8_t>* bytes, std::string file_path = {});
  // Closes, but has to keep errors to itself (they reach the log, and a SafeFile refuses to
  // commit): call Close to learn whether everything was stored.
  virtual ~CArchive();
  CArchive(const CArchive&) = delete;
  CArchive& operator=(const CArchive&) = delete;

  bool IsLoading() const { return mode_ == load; }
  bool IsStoring() const { return mode_ == store; }
  // Empty for an archive over memory that was given none.
  const std::string& GetFilePath() const { return file_path_; }

  // The type is always written out, because it is what the file holds:
  //   archive.Write<int32_t>(id);  id = archive.Read<int32_t>();
  template <ArchiveValue T>
  void Write(std::type_identity_t<T> value) {
    WriteBytes(&value, sizeof(T));
  }
  template <ArchiveValue T>
  T Read() {
    T value;
    ReadBytes(&value, sizeof(T));
    return value;
  }

  void WriteBytes(const void* bytes, size_t length) {
    if (length != 0 && length <= room_.size()) {
      std::memcpy(room_.data(), bytes, length);
      room_ = room_.subspan(length);
    } else {
      WriteBeyondBuffer(static_cast<const uint8_t*>(bytes), length);
    }
  }
  // All of them, or an ArchiveEndError.
  void ReadBytes(void* buffer, size_t length) {
    if (length != 0 && length <= ahead_.size()) {
      std::memcpy(buffer, ahead_.data(), length);
      ahead_ = ahead_.subspan(length);
    } else {
      ReadBeyondBuffer(static_cast<uint8_t*>(buffer), length);
    }
  }
  // As many as there are, up to length; returns the number read.
  size_t ReadUpTo(void* buffer, size_t length);

  // UTF-8 here, UTF-16 in the file with its length in front. Reads also the 8-bit texts
  // (Windows-1252) of older files.
  void WriteString(std::string_view text);
  std::string ReadString();

  // A number of entries as int32. Reading refuses a count whose entries can't fit into the bytes
  // left, so that nobody allocates room for a forged one: bytes_each is the least that one entry
  // takes in the file, at least 1.
  void WriteCount(size_t count);
  size_t ReadCount(size_t bytes_each);
  // The same check for counts that are stored otherwise. Returns the count.
  size_t CheckCount(int64_t count, size_t bytes_each) const;

  // Bytes from the start of the file that were read or written.
  uint64_t Position() const;
  // Of the whole file; while storing, what was written so far.
  uint64_t Size() const;
  // Loading only: bytes not yet read, whether the archive has buffered them or not.
  uint64_t BytesLeft() const;
  // Loading only: passes over bytes that must be there.
  void Skip(uint64_t length);
  // Loading only: reads again from the first byte.
  void Rewind();
  // Loading only: from now on the program knows the file as it was read here, see file_version.h.
  // To be called by whoever has taken over what it holds, not by those who only look.
  void NoteFileVersion();

  // Hands everything to the system and lets go of the file. Nothing can be read or written
  // afterwards; closing twice is harmless.
  void Close();

 private:
  static_assert(std::endian::native == std::endian::little, "values are copied as they are");
  friend class SafeFile;

  void OpenForLoading();
  void OpenForStoring();
  void LockFile();
  void Require(Mode mode) const;

  bool FillBuffer();
  void ReadBeyondBuffer(uint8_t* buffer, size_t length);
  void FlushBuffer();
  void WriteBeyondBuffer(const uint8_t* bytes, size_t length);
  void WriteToFile(std::span<const uint8_t> bytes);
  void ReleaseFile();
  size_t ReadStringLength(bool& wide);

  std::string Name() const;
  [[noreturn]] void ThrowFileError(const char* what, const std::string& why);

  const Mode mode_;
  std::string file_path_;
  bool closed_ = false;
  std::string failure_;                   // storing: why nothing more can be written
  int descriptor_ = -1;                   // none over memory
  SafeFile* safe_file_ = nullptr;         // owns the descriptor when there is one
  std::vector<uint8_t>* sink_ = nullptr;  // storing into memory
  std::vector<uint8_t> buffer_;           // for a file

  // Loading.
  std::span<const uint8_t> memory_;  // all of it, when there is no file
  std::span<const uint8_t> ahead_;   // fetched and not yet read; empty while storing
  uint64_t fetched_ = 0;             // bytes of the file up to the end of `ahead_`
  uint64_t size_ = 0;                // of the whole file
  FileVersionReader version_reader_;

  // Storing.
  std::span<uint8_t> room_;  // the free end of the buffer; empty while loading
  uint64_t stored_ = 0;      // bytes that have left the buffer
};
