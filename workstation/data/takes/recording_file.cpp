#include "workstation/data/takes/recording_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <filesystem>
#include <system_error>
#include <thread>
#include <utility>

#include "workstation/base/file_problem.h"
#include "workstation/base/folders.h"
#include "workstation/base/log.h"
#include "workstation/base/safe_file.h"
#include "workstation/doors/doc.h"

namespace fs = std::filesystem;

// An entry of another form gets another number.
enum class CRecordingFile::Kind : uint32_t {
  kLabel = 1,  // when the recording began, and its title
  kHead = 2,
  kRecord = 3,
};

struct CRecordingFile::Entry {
  enum State {
    kWhole,
    kSpoilt,      // its content is damaged, but the next entry can be found
    kCutOff,      // the file ends in it
    kUnreadable,  // nothing from here on can be found
  };
  State state = kUnreadable;
  Kind kind{};
  std::vector<uint8_t> content;
  uint64_t end = 0;  // bytes from the start of the file
};

namespace {

// What stands in front of an entry's content. Its own checksum tells a damaged size from a file
// that was cut off.
struct RecordingEntryFront {
  uint32_t kind;
  uint32_t size;  // of the content, bytes
  uint32_t content_checksum;
  uint32_t checksum;  // of the three above
};

uint32_t ChecksumOf(CRecordingFile::Bytes bytes) {
  return static_cast<uint32_t>(crc32_z(0, bytes.data(), bytes.size()));
}

CRecordingFile::Bytes BytesOf(const RecordingEntryFront& front) {
  return {reinterpret_cast<const uint8_t*>(&front), sizeof(front)};
}

uint32_t ChecksumOf(const RecordingEntryFront& front) {
  return ChecksumOf(BytesOf(front).first(offsetof(RecordingEntryFront, checksum)));
}

// Whoever had the lock before us may have deleted the file or put it aside.
bool IsStillAt(int descriptor, const std::string& path) {
  struct stat opened {};
  struct stat named {};
  return fstat(descriptor, &opened) == 0 && lstat(path.c_str(), &named) == 0 &&
         S_ISREG(named.st_mode) && opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

// An empty file that nobody else has, locked and open to the user alone.
int MakeRecordingFile(const fs::path& name, std::string& path) {
  const std::string folder = RecordingFolder();
  const std::string extension = name.extension().string();
  for (;;) {
    path = folder + "/" + name.stem().string() + "-XXXXXX" + extension;
    const int descriptor = mkostemps(path.data(), static_cast<int>(extension.size()), O_CLOEXEC);
    if (descriptor < 0) {
      throw ArchiveFileError("Nothing can be recorded in \"" + folder +
                             "\": " + FileProblem(errno) + ".");
    }
    // A program that starts just now may take it for an empty one that was left behind, and delete
    // it. Where the file system knows no locks, nobody adopts it either.
    const bool is_taken = flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (!is_taken && access(path.c_str(), F_OK) == 0) return descriptor;
    close(descriptor);
  }
}

// With the last descriptor of a deleted file goes its content, and for large ones that takes any
// disk a while: half a second for two gigabytes. Nobody has to wait for it, nor for the thread.
void CloseDeletedFile(int descriptor) {
  try {
    std::thread([descriptor] { close(descriptor); }).detach();
  } catch (const std::system_error&) {
    close(descriptor);
  }
}

}  // namespace

uint64_t CRecordingFile::GetMostWaiting() {
  const auto memory =
      static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
  return memory / 4;  // images may be recorded at the same time
}

// ---- The file's life ----

CRecordingFile::CRecordingFile(std::string_view name, std::string title, std::time_t beginning)
    : title_(std::move(title)),
      project_(CurrentDocument().GetProjectFile()),
      beginning_(beginning) {
  descriptor_ = MakeRecordingFile(name, path_);
  try {
    WriteLabel();
  } catch (...) {
    Discard();
    close(descriptor_);
    throw;
  }
}

CRecordingFile::CRecordingFile(int descriptor, std::string path)
    : path_(std::move(path)), descriptor_(descriptor), is_empty_(false) {}

CRecordingFile::~CRecordingFile() {
  if (is_empty_) Discard();
  if (discarded_ && !is_empty_) {
    CloseDeletedFile(descriptor_);
  } else {
    close(descriptor_);
  }
}

std::vector<std::string> CRecordingFile::List(std::string_view name) {
  const fs::path wanted(name);
  std::vector<std::string> paths;
  std::error_code error;
  for (fs::directory_iterator file(RecordingFolder(), error), end; file != end;
       file.increment(error)) {
    const fs::path& path = file->path();
    if (path.stem().string().starts_with(wanted.stem().string() + "-") &&
        path.extension() == wanted.extension()) {
      paths.push_back(path);
    }
  }
  std::ranges::sort(paths);
  return paths;
}

std::shared_ptr<CRecordingFile> CRecordingFile::Adopt(const std::string& path,
                                                      const std::function<void(double)>& progress) {
  // For writing, because network file systems give the lock only then.
  const int descriptor = open(path.c_str(), O_RDWR | O_CLOEXEC);
  if (descriptor < 0 && errno == ENOENT) return nullptr;  // another program was quicker
  if (descriptor < 0) {
    throw ArchiveFileError("\"" + path + "\" can't be opened: " + FileProblem(errno) + ".");
  }
  std::shared_ptr<CRecordingFile> recording(new CRecordingFile(descriptor, path));
  if (flock(descriptor, LOCK_EX | LOCK_NB) != 0 || !IsStillAt(descriptor, path)) return nullptr;
  recording->Survey(progress);
  return recording;
}

// Finds out what an adopted file holds.
void CRecordingFile::Survey(const std::function<void(double)>& progress) {
  struct stat status {};
  if (fstat(descriptor_, &status) != 0) ThrowFileError("can't be read", errno);
  end_ = static_cast<uint64_t>(status.st_size);
  beginning_ = status.st_mtime;  // should the label be damaged
  Entry entry;
  for (uint64_t position = 0; position < end_; position = entry.end) {
    progress(static_cast<double>(position) / static_cast<double>(end_));
    ReadEntry(position, entry);
    damaged_ |= entry.state == Entry::kSpoilt || entry.state == Entry::kUnreadable;
    if (entry.state != Entry::kWhole) continue;
    if (entry.kind == Kind::kRecord) {
      CountRecord(position, entry.content.size());
    } else if (entry.kind == Kind::kHead) {
      head_ = entry.content;
    } else if (entry.kind == Kind::kLabel) {
      CArchive label(entry.content, path_);
      beginning_ = label.Read<int64_t>();
      title_ = label.ReadString();
      if (label.BytesLeft() > 0) project_ = label.ReadString();
    } else {
      damaged_ = true;
    }
  }
  damaged_ |= record_count_ > 0 && head_.empty();
  is_empty_ = record_count_ == 0 && !damaged_;
}

void CRecordingFile::Discard() {
  if (std::exchange(discarded_, true)) return;
  if (unlink(path_.c_str()) != 0 && errno != ENOENT) {
    LogWarning("\"%s\" can't be deleted: %s.", path_.c_str(), FileProblem(errno).c_str());
  }
}

void CRecordingFile::PutAside() { path_ = MoveToFreeName(path_, path_ + ".damaged"); }

// ---- Writing ----

void CRecordingFile::Append(Kind kind, Bytes content) {
  RecordingEntryFront front{static_cast<uint32_t>(kind), static_cast<uint32_t>(content.size()),
                            ChecksumOf(content), 0};
  front.checksum = ChecksumOf(front);
  for (Bytes left : {BytesOf(front), content}) {
    while (!left.empty()) {
      const ssize_t count = write(descriptor_, left.data(), left.size());
      if (count < 0 && errno == EINTR) continue;
      if (count < 0) ThrowFileError("can't be written", errno);
      left = left.subspan(static_cast<size_t>(count));
    }
  }
  end_ += sizeof(front) + content.size();
}

void CRecordingFile::WriteLabel() {
  std::vector<uint8_t> label;
  CArchive archive(&label);
  archive.Write<int64_t>(beginning_);
  archive.WriteString(title_);
  if (project_) archive.WriteString(*project_);
  Append(Kind::kLabel, label);
}

void CRecordingFile::WriteTitle(const std::string& title) {
  if (title == title_) return;
  title_ = title;
  WriteLabel();
}

void CRecordingFile::WriteHead(Bytes head) {
  if (std::ranges::equal(head, head_)) return;
  Append(Kind::kHead, head);
  head_.assign(head.begin(), head.end());
}

void CRecordingFile::WriteRecord(Bytes record) {
  const uint64_t position = end_;
  Append(Kind::kRecord, record);
  CountRecord(position, record.size());
}

void CRecordingFile::CountRecord(uint64_t position, size_t size) {
  last_record_ = position;
  is_empty_ = false;
  record_bytes_ += size;
  ++record_count_;
}

uint64_t CRecordingFile::EstimateSize(uint64_t record_count) const {
  const int known = record_count_;
  return known > 0 ? record_bytes_ / known * record_count : 0;
}

void CRecordingFile::Sync() {
  if (synced_end_ == end_) return;
  if (fdatasync(descriptor_) != 0) ThrowFileError("can't be written", errno);
  if (synced_end_ == 0) SyncFolderOf(path_);
  synced_end_ = end_;
}

void CRecordingFile::BreakOff(const std::string& error) {
  fdatasync(descriptor_);  // as far as the disk still can
  error_ = error;
  broken_off_ = true;
}

// ---- Reading ----

// After an entry behind which there is nothing to be found, its end is that of the file.
void CRecordingFile::ReadEntry(uint64_t position, Entry& entry) const {
  entry.end = end_;
  entry.state = Entry::kCutOff;
  RecordingEntryFront front{};
  if (end_ - position < sizeof(front)) return;
  Read(position, &front, sizeof(front));
  position += sizeof(front);
  if (front.checksum != ChecksumOf(front)) {
    entry.state = Entry::kUnreadable;
    return;
  }
  if (end_ - position < front.size) return;
  entry.kind = static_cast<Kind>(front.kind);
  entry.content.resize(front.size);
  Read(position, entry.content.data(), entry.content.size());
  entry.end = position + front.size;
  entry.state =
      front.content_checksum == ChecksumOf(entry.content) ? Entry::kWhole : Entry::kSpoilt;
}

void CRecordingFile::Read(uint64_t position, void* buffer, size_t length) const {
  for (size_t done = 0; done < length;) {
    const ssize_t count = pread(descriptor_, static_cast<uint8_t*>(buffer) + done, length - done,
                                static_cast<off_t>(position + done));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) ThrowFileError("can't be read", errno);
    if (count == 0) throw ArchiveEndError("\"" + path_ + "\" is damaged: it ends too early.");
    done += static_cast<size_t>(count);
  }
}

std::vector<uint8_t> CRecordingFile::ReadLastRecord() const {
  Entry entry;
  if (record_count_ > 0) ReadEntry(last_record_, entry);
  if (entry.state != Entry::kWhole) {
    throw ArchiveDataError("\"" + path_ + "\" is damaged: its last frame can't be read.");
  }
  return std::move(entry.content);
}

void CRecordingFile::ForEachRecord(const std::function<void(Bytes record)>& use) const {
  read_count_ = 0;
  Entry entry;
  for (uint64_t position = 0; position < end_; position = entry.end) {
    ReadEntry(position, entry);
    if (entry.state != Entry::kWhole || entry.kind != Kind::kRecord) continue;
    use(entry.content);
    ++read_count_;
  }
  if (read_count_ != record_count_) {
    throw ArchiveDataError("\"" + path_ + "\" is damaged: some of its frames can't be read.");
  }
}

void CRecordingFile::CopyTo(CArchive& archive) const {
  ForEachRecord([&](Bytes record) { archive.WriteBytes(record.data(), record.size()); });
}

void CRecordingFile::ThrowFileError(const char* what, int error) const {
  throw ArchiveFileError("\"" + path_ + "\" " + what + ": " + FileProblem(error) + ".");
}
