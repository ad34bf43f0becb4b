/*
 * Moves binary values between the program and a file, a span of bytes or a vector. Small reads and
 * writes are served inline from two spans, ahead_ and room_; when these don't suffice, the slow
 * paths here check the mode and then refill or flush the buffer. Both spans are empty in the wrong
 * mode and after closing, so such calls end up in the slow paths and are refused there. A failure
 * while storing is kept in failure_, stops further slow-path writes and is thrown again by Close.
 */
#include "workstation/base/archive.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "workstation/base/file_problem.h"
#include "workstation/base/log.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"

// The buffer has at least one byte, because a pread into an empty one would return 0 and look like
// the end of the file.
CArchive::CArchive(const std::string& path, Mode mode, size_t buffer_size)
    : mode_(mode), file_path_(path), buffer_(std::max<size_t>(buffer_size, 1)) {
  if (mode == load) {
    OpenForLoading();
  } else {
    OpenForStoring();
  }
}

CArchive::CArchive(SafeFile& file, size_t buffer_size)
    : mode_(store),
      file_path_(file.path_),
      descriptor_(file.descriptor_),
      safe_file_(&file),
      buffer_(std::max<size_t>(buffer_size, 1)),
      room_(buffer_) {
  // Throwing here skips the destructor, so the archive that already holds the SafeFile stays
  // attached to it.
  if (file.archive_ || file.descriptor_ < 0) {
    throw ArchiveModeError(Name() + " can't be saved: it is being saved already.");
  }
  file.archive_ = this;
}

// Everything counts as fetched and nothing as read, so Position starts at 0. Without a descriptor,
// FillBuffer reports the end once ahead_ is used up.
CArchive::CArchive(std::span<const uint8_t> bytes, std::string file_path)
    : mode_(load),
      file_path_(std::move(file_path)),
      memory_(bytes),
      ahead_(bytes),
      fetched_(bytes.size()),
      size_(bytes.size()) {}

// There is no buffer, so room_ stays empty and each write reaches the vector at once, without
// waiting for Close.
CArchive::CArchive(std::vector<uint8_t>* bytes, std::string file_path)
    : mode_(store), file_path_(std::move(file_path)), sink_(bytes) {}

CArchive::~CArchive() {
  const bool was_told = !failure_.empty();  // by the exception that ended the storing
  try {
    Close();
  } catch (const ArchiveError& error) {
    if (!was_told) LogError("%s", error.what());
  }
}

void CArchive::OpenForLoading() {
  // Without O_NONBLOCK a pipe that nobody writes to would hold us here.
  descriptor_ = open(file_path_.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor_ < 0) ThrowFileError("can't be opened", FileProblem(errno));
  try {
    struct stat status {};
    if (fstat(descriptor_, &status) != 0) ThrowFileError("can't be opened", FileProblem(errno));
    if (!S_ISREG(status.st_mode)) ThrowFileError("can't be opened", "it isn't a file");
    LockFile();
    size_ = static_cast<uint64_t>(status.st_size);
    version_reader_ = FileVersionReader(file_path_, status);
  } catch (...) {
    close(descriptor_);
    throw;
  }
}

void CArchive::OpenForStoring() {
  // Emptied only once it is locked, or we would destroy what another writer is storing.
  descriptor_ = open(file_path_.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
  if (descriptor_ < 0) ThrowFileError("can't be written", FileProblem(errno));
  try {
    LockFile();
    struct stat status {};
    // Devices and pipes have no content to cut off, so only a regular file is emptied.
    if (fstat(descriptor_, &status) == 0 && S_ISREG(status.st_mode) &&
        ftruncate(descriptor_, 0) != 0) {
      ThrowFileError("can't be written", FileProblem(errno));
    }
  } catch (...) {
    close(descriptor_);
    throw;
  }
  room_ = buffer_;
}

void CArchive::LockFile() {
  // Some network file systems know no locks; there we do without.
  if (flock(descriptor_, (mode_ == load ? LOCK_SH : LOCK_EX) | LOCK_NB) == 0) return;
  if (errno != EWOULDBLOCK) return;
  if (mode_ == load) ThrowFileError("can't be opened", "it is being written");
  ThrowFileError("can't be written", "it is in use");
}

void CArchive::Require(Mode mode) const {
  if (closed_) throw ArchiveModeError(Name() + " is closed already.");
  if (mode_ == mode) return;
  throw ArchiveModeError(Name() + (mode == load ? " is being stored and can't be read."
                                                : " is being loaded and can't be written."));
}

bool CArchive::FillBuffer() {
  if (descriptor_ < 0) return false;
  ssize_t count = 0;
  do {
    // The offset is passed explicitly, so Skip and Rewind only have to change fetched_ and never
    // move the descriptor.
    count = pread(descriptor_, buffer_.data(), buffer_.size(), static_cast<off_t>(fetched_));
  } while (count < 0 && errno == EINTR);
  if (count < 0) ThrowFileError("can't be read", FileProblem(errno));
  ahead_ = std::span<const uint8_t>(buffer_).first(static_cast<size_t>(count));
  // The block is reported under the offset where it began, so this has to come before fetched_
  // moves on.
  version_reader_.Add(fetched_, ahead_);
  fetched_ += ahead_.size();
  return count > 0;
}

size_t CArchive::ReadUpTo(void* buffer, size_t length) {
  Require(load);
  auto* target = static_cast<uint8_t*>(buffer);
  size_t done = 0;
  while (done < length && (!ahead_.empty() || FillBuffer())) {
    const size_t count = std::min(length - done, ahead_.size());
    std::memcpy(target + done, ahead_.data(), count);
    ahead_ = ahead_.subspan(count);
    done += count;
  }
  return done;
}

void CArchive::ReadBeyondBuffer(uint8_t* buffer, size_t length) {
  if (ReadUpTo(buffer, length) < length) {
    throw ArchiveEndError(Name() + " is damaged: it ends too early.");
  }
}

// Takes what doesn't fit into room_, and also empty writes, so that even those are refused in the
// wrong mode or after closing.
void CArchive::WriteBeyondBuffer(const uint8_t* bytes, size_t length) {
  Require(store);
  if (!failure_.empty()) throw ArchiveFileError(failure_);
  if (length == 0) return;
  if (sink_) {
    sink_->insert(sink_->end(), bytes, bytes + length);
    stored_ += length;
    return;
  }
  FlushBuffer();
  // After the flush a short piece surely fits, so WriteBytes takes its inline path and doesn't
  // come back here. With a buffer of 4096 bytes of which 10 are free, 50 bytes cause a flush of
  // 4086 and are then buffered, while 10,000 go straight to the file.
  if (length < buffer_.size()) {
    WriteBytes(bytes, length);
  } else {
    WriteToFile({bytes, length});
  }
}

void CArchive::FlushBuffer() {
  const size_t filled = buffer_.size() - room_.size();
  // The buffer counts as empty before the write is tried; `filled` was taken beforehand, because
  // it depends on room_.
  room_ = buffer_;
  WriteToFile(std::span<const uint8_t>(buffer_).first(filled));
}

void CArchive::WriteToFile(std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t count = write(descriptor_, bytes.data(), bytes.size());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) ThrowFileError("can't be saved", FileProblem(errno));
    // The system may accept only part of the bytes; the loop goes on with the rest, and stored_
    // counts just what was accepted.
    bytes = bytes.subspan(static_cast<size_t>(count));
    stored_ += static_cast<uint64_t>(count);
  }
}

void CArchive::WriteString(std::string_view text) {
  const std::u16string wide = Utf8ToUtf16(text);
  // The mark of a 16-bit text, then its length in 1, 1 + 2 or 1 + 2 + 4 bytes.
  Write<uint8_t>(0xFF);
  Write<uint16_t>(0xFFFE);
  // 0xFF announces a longer length, so 254 is the largest that fits into one byte. Likewise 0xFFFE
  // is the mark and 0xFFFF announces 32 bits, which leaves 0xFFFD as the largest 16-bit length. A
  // text of 300 units starts with FF FE FF FF 2C 01.
  if (wide.size() < 0xFF) {
    Write<uint8_t>(static_cast<uint8_t>(wide.size()));
  } else if (wide.size() < 0xFFFE) {
    Write<uint8_t>(0xFF);
    Write<uint16_t>(static_cast<uint16_t>(wide.size()));
  } else {
    if (wide.size() >= std::numeric_limits<uint32_t>::max()) {
      throw ArchiveDataError(Name() + " can't be saved: a text in it is too long.");
    }
    Write<uint8_t>(0xFF);
    Write<uint16_t>(0xFFFF);
    Write<uint32_t>(static_cast<uint32_t>(wide.size()));
  }
  WriteBytes(wide.data(), wide.size() * sizeof(char16_t));
}

std::string CArchive::ReadString() {
  bool wide = false;
  const size_t length = ReadStringLength(wide);
  if (wide) {
    // The length is checked against the bytes left before the string is allocated.
    std::u16string text(CheckCount(static_cast<int64_t>(length), sizeof(char16_t)), u'\0');
    ReadBytes(text.data(), length * sizeof(char16_t));
    return Utf16ToUtf8(text);
  }
  std::string text(CheckCount(static_cast<int64_t>(length), 1), '\0');
  ReadBytes(text.data(), length);
  return Windows1252ToUtf8(text);
}

size_t CArchive::ReadStringLength(bool& wide) {
  const auto short_length = Read<uint8_t>();
  if (short_length < 0xFF) return short_length;
  const auto length = Read<uint16_t>();
  // The mark counts only once, so the recursion is at most one level deep; after it, 0xFFFE is an
  // ordinary length. FF FE FF 02 gives a wide text of 2 units, FF 2C 01 an 8-bit text of 300
  // bytes.
  if (length == 0xFFFE && !wide) {
    wide = true;
    return ReadStringLength(wide);
  }
  return length < 0xFFFF ? length : Read<uint32_t>();
}

void CArchive::WriteCount(size_t count) {
  if (count > static_cast<size_t>(std::numeric_limits<int32_t>::max())) {
    throw ArchiveDataError(Name() + " can't be saved: there are too many entries.");
  }
  Write<int32_t>(static_cast<int32_t>(count));
}

size_t CArchive::ReadCount(size_t bytes_each) { return CheckCount(Read<int32_t>(), bytes_each); }

size_t CArchive::CheckCount(int64_t count, size_t bytes_each) const {
  // Dividing the bytes left avoids a product that could overflow. With 12 bytes left and 4 for
  // each entry, 3 entries pass and 4 don't.
  if (count < 0 || static_cast<uint64_t>(count) > BytesLeft() / std::max<size_t>(bytes_each, 1)) {
    throw ArchiveDataError(Name() + " is damaged: it announces more than it holds.");
  }
  return static_cast<size_t>(count);
}

uint64_t CArchive::Position() const {
  // Loading subtracts what is buffered but unread, storing adds what is buffered but unwritten: 16
  // bytes fetched with 11 still ahead give position 5.
  return mode_ == load ? fetched_ - ahead_.size() : stored_ + buffer_.size() - room_.size();
}

uint64_t CArchive::Size() const { return mode_ == load ? size_ : Position(); }

uint64_t CArchive::BytesLeft() const {
  Require(load);
  // Should the file have grown since it was opened, the position can pass size_; the minimum then
  // gives 0 instead of wrapping around.
  return size_ - std::min(size_, Position());
}

void CArchive::Skip(uint64_t length) {
  if (length > BytesLeft()) throw ArchiveEndError(Name() + " is damaged: it ends too early.");
  // Buffered bytes are dropped first, and the rest only moves the offset of the next pread. With
  // 16 bytes fetched and 11 ahead, skipping 100 leaves ahead_ empty and fetched_ at 105. Over
  // memory, ahead_ holds all that is left, so fetched_ stays.
  const auto buffered = static_cast<size_t>(std::min<uint64_t>(length, ahead_.size()));
  ahead_ = ahead_.subspan(buffered);
  fetched_ += length - buffered;
}

void CArchive::Rewind() {
  Require(load);
  // For a file memory_ is empty, so this drops the buffer and the next read fetches from offset 0;
  // over memory it brings all bytes back.
  ahead_ = memory_;
  fetched_ = memory_.size();
}

void CArchive::NoteFileVersion() {
  Require(load);
  // The leading :: reaches the free function, which this member would otherwise hide.
  if (descriptor_ >= 0) ::NoteFileVersion(file_path_, version_reader_.Complete(descriptor_));
}

void CArchive::Close() {
  if (closed_) return;
  if (mode_ == store && failure_.empty()) {
    try {
      FlushBuffer();
    } catch (const ArchiveFileError&) {
      // Kept in failure_; the file has to be let go first.
    }
  }
  // This sets closed_ before the throw below, so a failed Close is reported once and the
  // destructor's call does nothing.
  ReleaseFile();
  if (!failure_.empty()) throw ArchiveFileError(failure_);
}

void CArchive::ReleaseFile() {
  // Position is computed from the spans and the buffer, so it has to be saved before they are
  // emptied; that keeps it valid after closing.
  fetched_ = stored_ = Position();
  ahead_ = {};
  room_ = {};
  buffer_ = {};
  closed_ = true;
  if (safe_file_) {
    safe_file_->archive_ = nullptr;
  } else if (descriptor_ >= 0 && close(descriptor_) != 0 && mode_ == store && errno != EINTR &&
             failure_.empty()) {
    // Network file systems report a full disk only here.
    failure_ = Name() + " can't be saved: " + FileProblem(errno) + ".";
  }
}

std::string CArchive::Name() const {
  return file_path_.empty() ? "The data" : "\"" + file_path_ + "\"";
}

void CArchive::ThrowFileError(const char* what, const std::string& why) {
  const std::string message = Name() + " " + what + ": " + why + ".";
  // Only storing remembers the failure, since a gap in what was written can't be mended by later
  // writes. A SafeFile is told as well.
  if (mode_ == store) failure_ = message;
  if (safe_file_) safe_file_->Fail(message);
  throw ArchiveFileError(message);
}
