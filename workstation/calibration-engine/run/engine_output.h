#pragma once

#include <atomic>

// The engine tells its steps twice: a short line for the user through the output callback
// (SetOutputCallback) and a detailed one for the diagnostic log.

extern "C" {
using CalibrationOutputCallback = void (*)(int reserved, const char* text);

// Every progress and result line of all calibrations goes to the callback, on the calibrating
// thread. Null switches the output off.
void SetOutputCallback(CalibrationOutputCallback callback);
}

// Sends one line, headed by the time of day, to the output callback. printf format.
[[gnu::format(printf, 1, 2)]] void ReportLine(const char* format, ...);

// Writes one line, headed by date and time, to the places that are switched on. printf format.
[[gnu::format(printf, 1, 2)]] void LogLine(const char* format, ...);

struct DiagnosticLogSwitches {
  std::atomic<bool> debugger = false;  // the error stream
  std::atomic<bool> file = false;      // "Pelgrim.log" in the working directory
};
inline DiagnosticLogSwitches diagnostic_log_switches;
