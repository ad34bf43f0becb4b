#include "workstation/base/safe_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <random>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/file_problem.h"
#include "workstation/base/text.h"

namespace fs = std::filesystem;

namespace {

[[noreturn]] void ThrowCantSave(const std::string& path, const std::string& why) {
  throw ArchiveFileError("\"" + path + "\" can't be saved: " + why + ".");
}

std::string FolderOf(const std::string& path) {
  const std::string folder = fs::path(path).parent_path().string();
  return folder.empty() ? "." : folder;
}

// Renaming onto a symbolic link would replace the link and leave the file that people mean as it
// was, so we go where it leads, be there a file yet or not.
std::string FollowLinks(const std::string& path) {
  constexpr int kMostLinks = 40;  // the system's own limit
  fs::path target = path;
  for (int i = 0; i < kMostLinks; ++i) {
    std::error_code error;
    const fs::path next = fs::read_symlink(target, error);
    if (error) return target.string();
    target = target.parent_path() / next;
  }
  ThrowCantSave(path, FileProblem(ELOOP));
}

// Renaming would pass over all of this without a word.
void CheckOldFile(const std::string& path, const std::string& target, const struct stat& old_file) {
  if (S_ISDIR(old_file.st_mode)) ThrowCantSave(path, FileProblem(EISDIR));
  if (!S_ISREG(old_file.st_mode)) ThrowCantSave(path, "it isn't a file");
  if (euidaccess(target.c_str(), W_OK) != 0) ThrowCantSave(path, FileProblem(errno));
  const int descriptor = open(target.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return;
  const bool being_written = flock(descriptor, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
  close(descriptor);
  if (being_written) ThrowCantSave(path, "it is being written");
}

// The name doesn't grow with that of the target, which may be as long as names can be.
std::string RandomName() {
  std::random_device random;
  return Format(".kinetra-%08x%08x.tmp", random(), random());
}

// A rename lasts through a power cut only once the folder is on the disk too. Where that can't be
// had, the file is complete all the same, old or new.
void SyncFolder(const std::string& folder) {
  const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (descriptor < 0) return;
  fsync(descriptor);
  close(descriptor);
}

}  // namespace

SafeFile::SafeFile(const std::string& path) : path_(path), target_path_(FollowLinks(path)) {
  struct stat old_file {};
  const bool replaces = stat(target_path_.c_str(), &old_file) == 0;
  if (replaces) CheckOldFile(path_, target_path_, old_file);
  do {
    temporary_path_ = FolderOf(target_path_) + "/" + RandomName();
    descriptor_ = open(temporary_path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  } while (descriptor_ < 0 && errno == EEXIST);
  if (descriptor_ < 0) ThrowCantSave(path_, FileProblem(errno));
  // Who may read the file is not ours to change.
  if (replaces && fchmod(descriptor_, old_file.st_mode & 07777) != 0) {
    const int error = errno;
    Discard();
    ThrowCantSave(path_, FileProblem(error));
  }
}

SafeFile::~SafeFile() { Discard(); }

void SafeFile::Write(std::string_view bytes) {
  CArchive archive(*this, 1);
  archive.WriteBytes(bytes.data(), bytes.size());
  archive.Close();
}

void SafeFile::Commit() {
  try {
    if (archive_) archive_->Close();
    if (!failure_.empty()) throw ArchiveFileError(failure_);
    if (descriptor_ < 0) ThrowCantSave(path_, "it was saved already");
    if (fsync(descriptor_) != 0) ThrowCantSave(path_, FileProblem(errno));
    if (close(std::exchange(descriptor_, -1)) != 0) ThrowCantSave(path_, FileProblem(errno));
    if (rename(temporary_path_.c_str(), target_path_.c_str()) != 0) {
      ThrowCantSave(path_, FileProblem(errno));
    }
  } catch (const ArchiveError& error) {
    Fail(error.what());
    Discard();
    throw;
  }
  temporary_path_.clear();
  SyncFolder(FolderOf(target_path_));
}

void SafeFile::Fail(const std::string& why) {
  if (failure_.empty()) failure_ = why;
}

void SafeFile::Discard() noexcept {
  if (descriptor_ >= 0) close(std::exchange(descriptor_, -1));
  if (!temporary_path_.empty()) unlink(temporary_path_.c_str());
  temporary_path_.clear();
}

void CopyFileInto(const std::string& path, CArchive& archive) {
  CArchive source(path, CArchive::load);
  std::array<uint8_t, CArchive::kDefaultBufferSize> chunk;
  while (const size_t count = source.ReadUpTo(chunk.data(), chunk.size())) {
    archive.WriteBytes(chunk.data(), count);
  }
}

std::string FileNameFromTitle(std::string_view title) {
  // Leaves room for an extension and a counter in the 255 bytes that a name may have.
  constexpr size_t kLongestName = 200;
  // Takes are carried to other systems, so what those refuse goes as well.
  constexpr std::string_view kImpossible = "/\\:*?\"<>|";
  std::string name(Trim(title));
  for (char& letter : name) {
    const auto code = static_cast<unsigned char>(letter);
    if (code < 0x20 || code == 0x7F || kImpossible.find(letter) != std::string_view::npos) {
      letter = '_';
    }
  }
  if (!name.empty() && name[0] == '.') name[0] = '_';  // hidden, or even the folder itself
  if (name.size() > kLongestName) {
    size_t end = kLongestName;
    while (end > 0 && (static_cast<unsigned char>(name[end]) & 0xC0) == 0x80) --end;
    name.resize(end);
  }
  return name;
}

std::string MakeUniqueFileName(const std::string& folder, const std::string& name) {
  const fs::path wanted(name);
  const fs::path place = folder.empty() ? wanted.parent_path() : fs::path(folder);
  const std::string extension = wanted.extension().string();
  std::string stem = wanted.stem().string();
  fs::path path = place / wanted.filename();
  const auto is_taken = [](const fs::path& candidate) {
    std::error_code error;
    return fs::symlink_status(candidate, error).type() != fs::file_type::not_found;
  };
  if (name.empty() || !is_taken(path)) return name.empty() ? "" : path.string();

  int number = 1;
  const size_t bracket = stem.rfind('(');
  if (bracket != std::string::npos && stem.ends_with(')')) {
    if (const auto old = ParseInt(stem.substr(bracket + 1, stem.size() - bracket - 2))) {
      number = *old + 1;
      stem = stem.substr(0, bracket);
    }
  }
  do {
    path = place / (stem + Format("(%d)", number++) + extension);
  } while (is_taken(path));
  return path.string();
}
