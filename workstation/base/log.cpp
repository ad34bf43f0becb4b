/*
 * Turns each message into one line and writes it to stderr and, when one is open, to the log file.
 * The public functions only gather their arguments; Log drops messages below the level, builds the
 * line and picks up the current file under the mutex. OpenLogFile opens the new file before it
 * swaps it in, so a failed attempt leaves the former log in use.
 */
#include "workstation/base/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>

#include "workstation/base/archive.h"
#include "workstation/base/file_problem.h"
#include "workstation/base/folders.h"
#include "workstation/base/text.h"

namespace {

constexpr off_t kLargeLog = 4 << 20;  // bytes

std::atomic<LogLevel> lowest_level = LogLevel::kInfo;

// Open as long as somebody writes to it.
class LogFile {
 public:
  explicit LogFile(int descriptor) : descriptor_(descriptor) {}
  ~LogFile() { close(descriptor_); }
  LogFile(const LogFile&) = delete;
  LogFile& operator=(const LogFile&) = delete;

  int descriptor() const { return descriptor_; }

 private:
  const int descriptor_;
};

struct CurrentFile {
  std::mutex mutex;
  std::shared_ptr<LogFile> file;
};

// Never destroyed: others may still have something to say while the program ends.
CurrentFile& Current() {
  static CurrentFile& current = *new CurrentFile;
  return current;
}

std::string Prefix(LogLevel level) {
  // The value of the LogLevel is the index, so the names must keep the order of the enum.
  static constexpr const char* kNames[] = {"debug", "info", "warning", "error"};
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  tm local{};
  localtime_r(&now.tv_sec, &local);
  return Format("%04d-%02d-%02d %02d:%02d:%02d.%03d %-7s ", local.tm_year + 1900, local.tm_mon + 1,
                local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
                static_cast<int>(now.tv_nsec / 1'000'000), kNames[static_cast<int>(level)]);
}

void Log(LogLevel level, const char* format, va_list arguments) {
  if (level < lowest_level) return;
  std::string line = Prefix(level) + FormatList(format, arguments);
  if (!line.ends_with('\n')) line += '\n';
  // This share keeps the descriptor open through the write, even if OpenLogFile puts another file
  // in place meanwhile. The mutex is thus held only for the copy, not for the write.
  std::shared_ptr<LogFile> file;
  {
    const std::lock_guard lock(Current().mutex);
    file = Current().file;
  }
  // One call each, so that lines of several threads don't mix. A log that can't be written has
  // nobody to tell.
  [[maybe_unused]] ssize_t written = write(STDERR_FILENO, line.data(), line.size());
  if (file) written = write(file->descriptor(), line.data(), line.size());
}

}  // namespace

#define DEFINE_LOG(Name, level)        \
  void Name(const char* format, ...) { \
    va_list arguments;                 \
    va_start(arguments, format);       \
    Log(level, format, arguments);     \
    va_end(arguments);                 \
  }
DEFINE_LOG(LogDebug, LogLevel::kDebug)
DEFINE_LOG(LogInfo, LogLevel::kInfo)
DEFINE_LOG(LogWarning, LogLevel::kWarning)
DEFINE_LOG(LogError, LogLevel::kError)
#undef DEFINE_LOG

void SetLogLevel(LogLevel level) { lowest_level = level; }

bool OpenLogFile(const std::string& wanted_path) {
  std::string path = wanted_path;
  try {
    if (path.empty()) path = StateFolder() + "/kinetra.log";
  } catch (const ArchiveError& error) {
    LogError("%s", error.what());
    return false;
  }
  struct stat status {};
  // A log of exactly 4,194,304 bytes stays; with one byte more it is renamed, which replaces an
  // earlier ".old".
  if (stat(path.c_str(), &status) == 0 && status.st_size > kLargeLog) {
    rename(path.c_str(), (path + ".old").c_str());
  }
  const int descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  if (descriptor < 0) {
    LogError("The log \"%s\" can't be written: %s.", path.c_str(), FileProblem(errno).c_str());
    return false;
  }
  auto file = std::make_shared<LogFile>(descriptor);
  const std::lock_guard lock(Current().mutex);
  // Afterwards the local pointer holds the former log. The lock was declared later and so is
  // released first: the old descriptor closes outside the mutex, or later still if a writer shares
  // it.
  Current().file.swap(file);
  return true;
}
