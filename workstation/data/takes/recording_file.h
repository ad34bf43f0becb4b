#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/base/archive.h"

// One recording in a temporary file of its own, from the first captured frame until the take is
// saved. The file holds all that makes a take: a title, the head (cameras, rate, calibration) and
// the records. It is the only copy, so it outlives this object, and the program, until somebody
// calls Discard. As long as the object lives the file is locked, by which other programs know that
// it wasn't left behind.
//
// The file only grows, entry by entry and each with its checksum, so that it can be read up to the
// last whole one wherever it was cut. Of several titles or heads the last one counts.
//
// One thread writes (see CFileStream). Everything else may be asked at any time, but title, head
// and records are there to be read only after the writing has ended. Whatever can't be done throws
// an ArchiveError.
class CRecordingFile {
 public:
  using Bytes = std::span<const uint8_t>;

  // Bytes that may wait in memory for a slow disk.
  static uint64_t GetMostWaiting();

  // Makes the file in the user's folder for recordings; "temppt2.bin" is called "temppt2-", six
  // random letters, ".bin". All that is recorded for one take has the same beginning.
  CRecordingFile(std::string_view name, std::string title,
                 std::time_t beginning = std::time(nullptr));
  // Deletes a file in which nothing was recorded.
  ~CRecordingFile();
  CRecordingFile(const CRecordingFile&) = delete;
  CRecordingFile& operator=(const CRecordingFile&) = delete;

  // The paths of all recordings that were made with this name, by whichever program.
  static std::vector<std::string> List(std::string_view name);
  // Takes over a file that a program has left behind. Null when a running one has it. Reads all of
  // it and tells the share that is read.
  static std::shared_ptr<CRecordingFile> Adopt(
      const std::string& path, const std::function<void(double)>& progress = [](double) {});

  const std::string& GetPath() const { return path_; }
  const std::string& GetTitle() const { return title_; }
  std::time_t GetBeginning() const { return beginning_; }
  // See DocumentAccess::GetProjectFile. Files from before that know none.
  const std::optional<std::string>& GetProject() const { return project_; }
  // Complete records in the file. Counts up while they are written.
  int GetRecordCount() const { return record_count_; }
  // Of these, how many the latest ForEachRecord or CopyTo has gone through.
  int GetReadCount() const { return read_count_; }
  // Bytes that so many more records will take, going by those that are there; 0 before the first.
  uint64_t EstimateSize(uint64_t record_count) const;
  // Why the recording broke off before its end, as one sentence; empty when it didn't.
  std::string GetError() const { return broken_off_ ? error_ : std::string(); }
  // An adopted file holds something that can't be read, other than an entry cut off at its end.
  bool IsDamaged() const { return damaged_; }

  // Empty when there is none.
  Bytes GetHead() const { return head_; }
  std::vector<uint8_t> ReadLastRecord() const;
  // In their order. Throws, after the last that it finds, when some have been lost since.
  void ForEachRecord(const std::function<void(Bytes record)>& use) const;
  // Appends all records, byte for byte, to a storing archive.
  void CopyTo(CArchive& archive) const;

  // Deletes the file: its take is saved, or the user has given it up.
  void Discard();
  // Keeps the file under a name by which it isn't listed any more.
  void PutAside();

  // For the writing thread. A title or head is written only when it differs from the last one.
  void WriteTitle(const std::string& title);
  void WriteHead(Bytes head);
  void WriteRecord(Bytes record);
  // What was written until now lasts through a power cut.
  void Sync();
  // Ends the writing after an error. The whole records stay.
  void BreakOff(const std::string& error);

 private:
  enum class Kind : uint32_t;
  struct Entry;

  CRecordingFile(int descriptor, std::string path);

  void Survey(const std::function<void(double)>& progress);
  void Append(Kind kind, Bytes content);
  void WriteLabel();
  void CountRecord(uint64_t position, size_t size);
  void ReadEntry(uint64_t position, Entry& entry) const;
  void Read(uint64_t position, void* buffer, size_t length) const;
  [[noreturn]] void ThrowFileError(const char* what, int error) const;

  std::string path_;
  int descriptor_ = -1;
  std::string title_;
  std::optional<std::string> project_;
  std::time_t beginning_ = 0;
  std::vector<uint8_t> head_;

  uint64_t end_ = 0;          // bytes in the file
  uint64_t synced_end_ = 0;   // of which so many are on the disk for certain
  uint64_t last_record_ = 0;  // where its entry begins, bytes
  std::atomic<int> record_count_{0};
  mutable std::atomic<int> read_count_{0};
  std::atomic<uint64_t> record_bytes_{0};  // of all records

  bool is_empty_ = true;  // known to hold no record, not even a damaged one
  bool damaged_ = false;
  bool discarded_ = false;
  std::string error_;  // written once, before broken_off_ is set
  std::atomic<bool> broken_off_{false};
};
