// Small texts: formatting, times, what a source text stands for, messages to the user, log files.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "av-library/api/av_window.h"

namespace mediaweave {

[[gnu::format(printf, 1, 2)]] std::string Format(const char* format, ...);
// With a decimal point, whatever the locale.
std::string WithTwoDecimals(double value);
// At most `bytes` bytes, ending with a whole character.
std::string CutText(std::string_view text, size_t bytes);

// "12:05:07.9" at 9 ms past the second.
std::string GetWallClockText(
    std::chrono::system_clock::time_point time = std::chrono::system_clock::now());

struct SplitTime {
  unsigned seconds;
  unsigned microseconds;
};
// Of a time in units of 100 ns.
SplitTime SplitReferenceTime(int64_t time);

// The position of `part`, or npos.
size_t FindTextNoCase(std::string_view text, std::string_view part);
bool IsFileSource(std::string_view text);
bool IsUrlSource(std::string_view text);

void SetMessageBox(AVMessageBox box);
// Returns when the user has closed it. Never on a streaming thread.
void ShowErrorBox(const std::string& text);

// A file in the library's folder of the user's state folder, which is made when needed.
std::filesystem::path StateFile(const std::string& name);

}  // namespace mediaweave
