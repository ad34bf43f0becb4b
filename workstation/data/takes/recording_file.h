#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>

#include "workstation/base/archive.h"

// The records of one recording in a temporary file of their own, from the first captured frame
// until the take is saved. Whoever keeps the take keeps this too; the file is deleted when the last
// of them lets go.
//
// One thread writes (see CFileStream). Everything else may be asked at any time, but the records
// themselves are there to be read only after the writing has ended.
class CRecordingFile {
 public:
  // Bytes that may wait in memory for a slow disk.
  static uint64_t GetMostWaiting();

  // Makes the file in the user's folder for recordings; "temppt2.bin" is called "temppt2-", six
  // random letters, ".bin". Throws an ArchiveFileError when that can't be done.
  explicit CRecordingFile(const std::string& name);
  ~CRecordingFile();
  CRecordingFile(const CRecordingFile&) = delete;
  CRecordingFile& operator=(const CRecordingFile&) = delete;

  const std::string& GetPath() const { return path_; }
  // Complete records in the file. Counts up while they are written.
  int GetRecordCount() const { return record_count_; }
  // Bytes that so many more records will take, going by those that are there; 0 before the first.
  uint64_t EstimateSize(uint64_t record_count) const;
  // Why the recording broke off before its end, as one sentence; empty when it didn't.
  std::string GetError() const { return broken_off_ ? error_ : std::string(); }

  // Appends all complete records, byte for byte, to a storing archive.
  void CopyTo(CArchive& archive) const;

  // For the writing thread: each record goes into the archive and is then counted.
  CArchive& GetArchive() { return *archive_; }
  void CountRecord();
  // Ends the writing; throws when what was written can't all be stored.
  void Close();
  // Ends the writing after an error. What reached the disk as a whole record stays.
  void BreakOff(const std::string& error);

 private:
  std::string path_;
  std::optional<CArchive> archive_;  // while writing
  std::atomic<int> record_count_{0};
  std::atomic<uint64_t> size_{0};  // of the complete records, bytes
  // Where the latest records end, in bytes from the start of the file. The first of them is on the
  // disk for certain, the others may still be on their way.
  std::deque<uint64_t> ends_{0};
  std::string error_;  // written once, before broken_off_ is set
  std::atomic<bool> broken_off_{false};
};
