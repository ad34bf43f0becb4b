#include "workstation/data/takes/recording_file.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <system_error>

#include "workstation/base/file_problem.h"
#include "workstation/base/folders.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t kBufferSize = 1 << 18;  // bytes; a few frames, so that the disk is rarely asked

// An empty file that nobody else has, open to the user alone.
std::string MakeFile(const std::string& name) {
  const fs::path wanted(name);
  const std::string extension = wanted.extension().string();
  std::string path = RecordingFolder() + "/" + wanted.stem().string() + "-XXXXXX" + extension;
  const int descriptor = mkstemps(path.data(), static_cast<int>(extension.size()));
  if (descriptor < 0) {
    throw ArchiveFileError("Nothing can be recorded in \"" + RecordingFolder() +
                           "\": " + FileProblem(errno) + ".");
  }
  close(descriptor);
  return path;
}

}  // namespace

uint64_t CRecordingFile::GetMostWaiting() {
  const auto memory =
      static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
  return memory / 4;  // images may be recorded at the same time
}

CRecordingFile::CRecordingFile(const std::string& name) : path_(MakeFile(name)) {
  try {
    archive_.emplace(path_, CArchive::store, kBufferSize);
  } catch (...) {
    unlink(path_.c_str());
    throw;
  }
}

CRecordingFile::~CRecordingFile() {
  archive_.reset();
  unlink(path_.c_str());
}

void CRecordingFile::CountRecord() {
  const uint64_t end = archive_->Position();
  ends_.push_back(end);
  while (ends_[1] + kBufferSize <= end) ends_.pop_front();
  size_ = end;
  ++record_count_;
}

uint64_t CRecordingFile::EstimateSize(uint64_t record_count) const {
  const int known = record_count_;
  return known > 0 ? size_ / known * record_count : 0;
}

void CRecordingFile::Close() { archive_->Close(); }

void CRecordingFile::BreakOff(const std::string& error) {
  try {
    archive_->Close();
  } catch (const ArchiveError&) {
    // Most likely the same error once more.
  }
  archive_.reset();
  std::error_code unreadable;
  const uintmax_t stored = fs::file_size(path_, unreadable);
  while (ends_.size() > 1 && (unreadable || ends_.back() > stored)) {
    ends_.pop_back();
    --record_count_;
  }
  error_ = error;
  broken_off_ = true;
}

void CRecordingFile::CopyTo(CArchive& archive) const {
  CArchive source(path_, CArchive::load);
  std::array<uint8_t, CArchive::kDefaultBufferSize> chunk;
  for (uint64_t left = ends_.back(); left > 0;) {
    const auto count = static_cast<size_t>(std::min<uint64_t>(left, chunk.size()));
    source.ReadBytes(chunk.data(), count);
    archive.WriteBytes(chunk.data(), count);
    left -= count;
  }
}
