/*
 * Builds time-stamped text and sends it to the standard error output, to a log file or into a
 * fatal report. The debug and log calls share one line format and differ in where the line goes.
 * The two checks do nothing while all is well; otherwise they meet in one function that prints,
 * shows the box if one is set, and ends the process.
 */
#include "camera-library/core/toolkit/debug_system.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "camera-library/core/toolkit/text_format.h"

namespace {

constexpr std::size_t kLongestDebugMessage = 1024;

std::atomic<cDebugSystem::MessageBox> debug_message_box{nullptr};

std::string DebugTime() {
  const Core::LocalTime now = Core::LocalTime::Now();
  return Core::Format("%02i/%02i/%02i %02i:%02i:%02i:%03i", now.month, now.day, now.year, now.hour,
                      now.minute, now.second, now.millisecond);
}

// Only the caller's message is cut, so the prefix and the line feed survive any length. It uses up
// `arguments`, which the caller must not read again before va_end.
std::string DebugLine(int system, const char* separator, const char* format, va_list arguments) {
  return Core::Format("[%s] %s%s", cDebugSystem::SystemName(system), DebugTime().c_str(),
                      separator) +
         Core::FormatAtMost(kLongestDebugMessage, format, arguments) + "\n";
}

// By the XDG rules, in which a relative path doesn't count. Empty when the user has no home.
std::filesystem::path DebugLogFolder() {
  const auto is_absolute = [](const char* path) { return path != nullptr && path[0] == '/'; };
  const char* const state = std::getenv("XDG_STATE_HOME");
  if (is_absolute(state)) return std::filesystem::path(state) / "kinetra";
  const char* home = std::getenv("HOME");
  passwd entry{};
  passwd* user = nullptr;
  // Holds the text that `user->pw_dir` points to, so it has to live until the path is built.
  char buffer[4096];
  // The user database is asked only when HOME is missing or relative. A user without an entry
  // gives the result 0 but a null `user`.
  if (!is_absolute(home) && getpwuid_r(getuid(), &entry, buffer, sizeof(buffer), &user) == 0 &&
      user != nullptr) {
    home = user->pw_dir;
  }
  return is_absolute(home) ? std::filesystem::path(home) / ".local/state/kinetra" : "";
}

[[noreturn]] void EndWithReport(const char* title, const char* file, int line,
                                const std::string& message) {
  const std::string text =
      Core::Format("%s\n\nFile: %s\nLine: %d\n\n", DebugTime().c_str(), file, line) + message;
  std::fprintf(stderr, "\n\n%s\n\n%s", title, text.c_str());
  // Loaded once, so that the pointer tested is the one called even if another thread changes it
  // meanwhile.
  if (const cDebugSystem::MessageBox show = debug_message_box) show(title, text.c_str());
  // No destructors: other threads still use their objects, and this one may hold their locks.
  std::fflush(nullptr);
  std::_Exit(1);
}

}  // namespace

const char* cDebugSystem::SystemName(int system) {
  // In the order of eSystem, which indexes it.
  constexpr const char* kNames[] = {"Camera  ", "CamMan  ", "InputMan", "Input   ", "Frame   ",
                                    "Thread  ", "Network ", "Command ", "USB     ", "General "};
  return system >= 0 && system < std::ssize(kNames) ? kNames[system] : "Unknown ";
}

void cDebugSystem::ReportDebug(int system, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::fputs(DebugLine(system, "  ", format, arguments).c_str(), stderr);
  va_end(arguments);
}

void cDebugSystem::ReportLog(int system, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = DebugLine(system, ",  ", format, arguments);
  va_end(arguments);

  const std::filesystem::path folder = DebugLogFolder();
  if (folder.empty()) return;
  std::filesystem::path made;
  // Makes each folder on the way down: "/", "/home" and so on. Those that exist just make mkdir
  // fail, which is ignored, as is a real failure: then the file below doesn't open and the line is
  // lost.
  for (const std::filesystem::path& part : folder) mkdir((made /= part).c_str(), 0700);
  std::ofstream(folder / "DebugLog.log", std::ios::app) << line;
}

void cDebugSystem::Failure(bool failed, const char* file, int line, const char* format, ...) {
  if (!failed) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string message = Core::FormatAtMost(kLongestDebugMessage, format, arguments);
  va_end(arguments);
  EndWithReport("Critical Error", file, line, message + "\n\n");
}

void cDebugSystem::Assert(bool holds, const char* file, int line) {
  if (!holds) EndWithReport("Assertion", file, line, "");
}

void cDebugSystem::SetMessageBox(MessageBox show) { debug_message_box = show; }
