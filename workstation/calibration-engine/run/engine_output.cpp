/*
 * Builds each line in a buffer on the calling thread's stack, a time stamp first and the formatted
 * text behind it, and delivers it before returning. The callback and the two log switches are
 * atomics, so another thread may change them while lines are being written. With no destination
 * switched on, a call returns before it reads the clock or formats anything.
 */
#include "workstation/calibration-engine/run/engine_output.h"

#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <ctime>

namespace {

constexpr size_t kLineBufferSize = 1024;

std::atomic<CalibrationOutputCallback> output_callback = nullptr;

struct LocalTime {
  std::tm fields;
  int milliseconds;
};

LocalTime Now() {
  const auto now = std::chrono::system_clock::now();
  const std::time_t seconds = std::chrono::system_clock::to_time_t(now);
  LocalTime time{};
  localtime_r(&seconds, &time.fields);
  const auto since_epoch = now.time_since_epoch();
  time.milliseconds = static_cast<int>(
      std::chrono::duration_cast<std::chrono::milliseconds>(since_epoch).count() % 1000);
  return time;
}

// Appends the formatted text to a line of which `used` characters are taken, cutting what exceeds
// the buffer.
void AppendFormatted(char* line, int used, const char* format, va_list arguments) {
  // vsnprintf ends the text with a 0 within the given size, so a line has at most 1,023
  // characters, stamp included.
  std::vsnprintf(line + used, kLineBufferSize - static_cast<size_t>(used), format, arguments);
}

}  // namespace

void SetOutputCallback(CalibrationOutputCallback callback) { output_callback = callback; }

void ReportLine(const char* format, ...) {
  // One load serves both the test and the call, so a callback set to null in between isn't called
  // as null.
  const CalibrationOutputCallback callback = output_callback;
  if (!callback) return;
  const LocalTime now = Now();
  char line[kLineBufferSize];
  const int used = std::snprintf(line, sizeof(line), "%02i:%02i:%02i:%02d ", now.fields.tm_hour,
                                 now.fields.tm_min, now.fields.tm_sec, now.milliseconds / 10);
  va_list arguments;
  va_start(arguments, format);
  AppendFormatted(line, used, format, arguments);
  va_end(arguments);
  callback(0, line);
}

void LogLine(const char* format, ...) {
  const bool to_file = diagnostic_log_switches.file;
  const bool to_debugger = diagnostic_log_switches.debugger;
  if (!to_file && !to_debugger) return;
  const LocalTime now = Now();
  char line[kLineBufferSize];
  const int used =
      std::snprintf(line, sizeof(line), "%02i/%02i/%02i %02i:%02i:%02i:%03i ",
                    now.fields.tm_mon + 1, now.fields.tm_mday, now.fields.tm_year % 100,
                    now.fields.tm_hour, now.fields.tm_min, now.fields.tm_sec, now.milliseconds);
  va_list arguments;
  va_start(arguments, format);
  AppendFormatted(line, used, format, arguments);
  va_end(arguments);
  // fputs adds no line break, so the format has to bring its own.
  if (to_debugger) std::fputs(line, stderr);
  if (to_file) {
    // Opening and closing the file for each line hands the text over at once; if it can't be
    // opened, the line is dropped.
    if (std::FILE* log = std::fopen("Pelgrim.log", "a+")) {
      std::fputs(line, log);
      std::fclose(log);
    }
  }
}
