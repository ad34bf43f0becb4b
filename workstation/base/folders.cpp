/*
 * Finds the base of each folder in an environment variable or else in the user's home, and makes
 * what is missing on the way there. BaseFolder picks the base and falls back on HomeFolder;
 * MakeFolder creates the path and hands it back, so that the public functions mostly add a name
 * and the rights. DocumentsFolder only looks for a folder that exists.
 */
#include "workstation/base/folders.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "workstation/base/archive.h"
#include "workstation/base/file_problem.h"
#include "workstation/base/text.h"

namespace fs = std::filesystem;

namespace {

constexpr mode_t kPrivate = 0700;
constexpr mode_t kShared = 0777;  // less what the user's umask takes away

std::string HomeFolder() {
  const char* home = std::getenv("HOME");
  if (home && home[0] == '/') return home;
  passwd entry{};
  passwd* found = nullptr;
  char buffer[4096];
  // The call also returns 0 when the user has no entry; only found tells, by staying null.
  if (getpwuid_r(getuid(), &entry, buffer, sizeof(buffer), &found) == 0 && found) {
    return found->pw_dir;
  }
  throw ArchiveFileError("There is no home folder to keep anything in.");
}

// A relative path in one of these variables doesn't count.
std::string BaseFolder(const char* variable, const char* default_in_home) {
  const char* folder = std::getenv(variable);
  return folder && folder[0] == '/' ? folder : HomeFolder() + "/" + default_in_home;
}

// Calls itself for a missing parent, so folders arise from the top down, all with the same mode.
// One that exists already keeps its rights.
std::string MakeFolder(const std::string& path, mode_t mode) {
  const fs::path parent = fs::path(path).parent_path();
  std::error_code error;
  if (!fs::exists(parent, error)) MakeFolder(parent.string(), mode);
  if (mkdir(path.c_str(), mode) != 0) {
    // Kept at once, since the look at the folder below may overwrite errno. A failed mkdir doesn't
    // matter if the folder is there, even if another process has just made it.
    const int reason = errno;
    if (!fs::is_directory(path, error)) {
      throw ArchiveFileError("The folder \"" + path + "\" can't be made: " + FileProblem(reason) +
                             ".");
    }
  }
  return path;
}

}  // namespace

std::string ConfigFolder() {
  return MakeFolder(BaseFolder("XDG_CONFIG_HOME", ".config") + "/kinetra", kPrivate);
}

std::string StateFolder() {
  return MakeFolder(BaseFolder("XDG_STATE_HOME", ".local/state") + "/kinetra", kPrivate);
}

std::string RecordingFolder() {
  std::string folder =
      MakeFolder(BaseFolder("XDG_CACHE_HOME", ".cache") + "/kinetra/recordings", kPrivate);
  // It may be there from elsewhere, open to all.
  if (chmod(folder.c_str(), kPrivate) != 0) {
    throw ArchiveFileError("The folder \"" + folder +
                           "\" can't be closed to others: " + FileProblem(errno) + ".");
  }
  return folder;
}

std::string MakeSharedFolder(const std::string& path) { return MakeFolder(path, kShared); }

std::string DocumentsFolder() {
  std::ifstream file(BaseFolder("XDG_CONFIG_HOME", ".config") + "/user-dirs.dirs");
  std::string documents;
  for (std::string line; std::getline(file, line);) {
    constexpr std::string_view kStart = "XDG_DOCUMENTS_DIR=\"";
    constexpr std::string_view kHome = "$HOME";
    const std::string_view trimmed = Trim(line);
    if (!trimmed.starts_with(kStart) || !trimmed.ends_with('"')) continue;
    // Leaves out the closing quote as well: XDG_DOCUMENTS_DIR="$HOME/Texts" gives $HOME/Texts, and
    // the next line puts the home folder in. If several lines fit, the last one counts.
    documents = trimmed.substr(kStart.size(), trimmed.size() - kStart.size() - 1);
    if (documents.starts_with(kHome)) documents.replace(0, kHome.size(), HomeFolder());
  }
  std::error_code error;
  // Without the file or a fitting line the path is still empty, which is no folder, so the home
  // folder is returned.
  return fs::is_directory(documents, error) ? documents : HomeFolder();
}
