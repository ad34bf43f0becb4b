#pragma once

#include <string>

// The workstation's log: one line per message with its time and level, on stderr and, once the
// program has opened it, in a file. Any thread may write. Formats are those of printf.
enum class LogLevel { kDebug, kInfo, kWarning, kError };

[[gnu::format(printf, 1, 2)]] void LogDebug(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void LogInfo(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void LogWarning(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void LogError(const char* format, ...);

// Messages below this level are dropped. At the start: kInfo.
void SetLogLevel(LogLevel level);

// Appends from now on to this file as well, "kinetra.log" in the user's state folder when none is
// given. A file that has grown large is put aside first, as the same name with ".old". Returns
// false, and says so on stderr, when the file can't be opened.
bool OpenLogFile(const std::string& path = {});
