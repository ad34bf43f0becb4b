#include "workstation/base/safe_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <random>
#include <utility>
#include <vector>

#include "workstation/base/archive.h"
#include "workstation/base/file_problem.h"
#include "workstation/base/file_version.h"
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

// The only way to give a nameless file a name.
std::string PathOfDescriptor(int descriptor) { return Format("/proc/self/fd/%d", descriptor); }

// The rights that a file gives to single users and groups. Without a list of its own, the new file
// must not have the one that it inherits from its folder.
void CopyAccessList(const std::string& old_path, int descriptor) {
  constexpr const char* kAccessList = "system.posix_acl_access";
  std::vector<char> list(std::max<ssize_t>(getxattr(old_path.c_str(), kAccessList, nullptr, 0), 0));
  if (!list.empty() && getxattr(old_path.c_str(), kAccessList, list.data(), list.size()) > 0) {
    fsetxattr(descriptor, kAccessList, list.data(), list.size(), 0);
  } else {
    fremovexattr(descriptor, kAccessList);
  }
}

// Who may read and write the file is not ours to change. Only root can give a file away, and others
// only to their own groups; that is no reason not to save it. False, with errno, when it fails.
bool CopyPermissions(const std::string& old_path, const struct stat& old_file, int descriptor) {
  for (const uid_t owner : {old_file.st_uid, static_cast<uid_t>(-1)}) {
    if (fchown(descriptor, owner, old_file.st_gid) == 0) break;
  }
  CopyAccessList(old_path, descriptor);
  struct stat file {};
  if (fstat(descriptor, &file) == 0 && file.st_mode == old_file.st_mode) return true;
  return fchmod(descriptor, old_file.st_mode & 07777) == 0;
}

}  // namespace

SafeFile::SafeFile(const std::string& path) : path_(path), target_path_(FollowLinks(path)) {
  struct stat old_file {};
  const bool replaces = stat(target_path_.c_str(), &old_file) == 0;
  if (replaces) CheckOldFile(path_, target_path_, old_file);
  OpenTemporaryFile();
  if (replaces && !CopyPermissions(target_path_, old_file, descriptor_)) {
    const int error = errno;
    Discard();
    ThrowCantSave(path_, FileProblem(error));
  }
}

void SafeFile::OpenTemporaryFile() {
  const std::string folder = FolderOf(target_path_);
  descriptor_ = open(folder.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, 0666);
  if (descriptor_ >= 0 && access(PathOfDescriptor(descriptor_).c_str(), F_OK) == 0) return;
  Discard();
  do {
    temporary_path_ = folder + "/" + RandomName();
    descriptor_ = open(temporary_path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  } while (descriptor_ < 0 && errno == EEXIST);
  if (descriptor_ < 0) ThrowCantSave(path_, FileProblem(errno));
}

const std::string& SafeFile::GetTemporaryPath() {
  while (temporary_path_.empty() && descriptor_ >= 0) {
    const std::string name = FolderOf(target_path_) + "/" + RandomName();
    const std::string file = PathOfDescriptor(descriptor_);
    if (linkat(AT_FDCWD, file.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0) {
      temporary_path_ = name;
    } else if (errno != EEXIST) {
      ThrowCantSave(path_, FileProblem(errno));
    }
  }
  return temporary_path_;
}

SafeFile::~SafeFile() { Discard(); }

void SafeFile::Write(std::string_view bytes) {
  CArchive archive(*this, 1);
  archive.WriteBytes(bytes.data(), bytes.size());
  archive.Close();
}

void SafeFile::Commit() { PutInPlace(true); }

std::string SafeFile::CommitAsNew() {
  PutInPlace(false);
  return target_path_;
}

void SafeFile::PutInPlace(bool replace) {
  try {
    if (archive_) archive_->Close();
    if (!failure_.empty()) throw ArchiveFileError(failure_);
    if (descriptor_ < 0) ThrowCantSave(path_, "it was saved already");
    if (fsync(descriptor_) != 0) ThrowCantSave(path_, FileProblem(errno));
    const std::string temporary_path = GetTemporaryPath();
    if (close(std::exchange(descriptor_, -1)) != 0) ThrowCantSave(path_, FileProblem(errno));
    if (!replace) {
      target_path_ = MoveToFreeName(temporary_path, target_path_);
    } else if (rename(temporary_path.c_str(), target_path_.c_str()) != 0) {
      ThrowCantSave(path_, FileProblem(errno));
    }
  } catch (const ArchiveError& error) {
    Fail(error.what());
    Discard();
    throw;
  }
  temporary_path_.clear();
  if (replace) SyncFolderOf(target_path_);
  NoteFileVersion(target_path_);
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
  CopyRestInto(source, archive);
}

void CopyRestInto(CArchive& source, CArchive& archive) {
  std::array<uint8_t, CArchive::kDefaultBufferSize> chunk;
  while (const size_t count = source.ReadUpTo(chunk.data(), chunk.size())) {
    archive.WriteBytes(chunk.data(), count);
  }
}

std::string MoveToFreeName(const std::string& path, const std::string& wanted_path) {
  for (;;) {
    std::string free_path = MakeUniqueFileName("", wanted_path);
    int result = renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, free_path.c_str(), RENAME_NOREPLACE);
    // Some file systems can't promise it; there the name was free a moment ago.
    if (result != 0 && errno == EINVAL) result = rename(path.c_str(), free_path.c_str());
    if (result == 0) {
      SyncFolderOf(free_path);
      return free_path;
    }
    if (errno != EEXIST) ThrowCantSave(wanted_path, FileProblem(errno));
  }
}

void SyncFolderOf(const std::string& path) {
  const int descriptor = open(FolderOf(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (descriptor < 0) return;
  fsync(descriptor);
  close(descriptor);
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

bool IsNameFree(const std::string& path) {
  std::error_code error;
  // In a folder that can't be looked into, whoever counts on to a free name would never end.
  return !fs::exists(fs::symlink_status(path, error));
}

std::string MakeUniqueFileName(const std::string& folder, const std::string& name,
                               const std::vector<std::string>& taken) {
  const auto is_free = [&taken](const fs::path& path) {
    return IsNameFree(path) && std::ranges::count(taken, path.string()) == 0;
  };
  const fs::path wanted(name);
  const fs::path place = folder.empty() ? wanted.parent_path() : fs::path(folder);
  const std::string extension = wanted.extension().string();
  std::string stem = wanted.stem().string();
  fs::path path = place / wanted.filename();
  if (name.empty() || is_free(path)) return name.empty() ? "" : path.string();

  int64_t number = 1;
  const size_t bracket = stem.rfind('(');
  if (bracket != std::string::npos && stem.ends_with(')')) {
    if (const auto old = ParseInt(stem.substr(bracket + 1, stem.size() - bracket - 2))) {
      number = int64_t{*old} + 1;
      stem = stem.substr(0, bracket);
    }
  }
  do {
    path = place / (stem + "(" + std::to_string(number++) + ")" + extension);
  } while (!is_free(path));
  return path.string();
}
