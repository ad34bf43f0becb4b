#pragma once

// Diagnostic lines and fatal reports for programs that use the library. Each line names its
// subsystem and the local time. Messages are cut after 1,024 characters. For any thread.
class cDebugSystem {
 public:
  enum eSystem : int {
    kCamera = 0,
    kCameraManager = 1,
    kInputManager = 2,
    kInput = 3,
    kFrame = 4,
    kThread = 5,
    kNetwork = 6,
    kCommand = 7,
    kUSB = 8,
    kGeneral = 9,
  };

  // Eight characters, also for a code that is none.
  static const char* SystemName(int system);

  // To the standard error output.
  [[gnu::format(printf, 2, 3)]] static void ReportDebug(int system, const char* format, ...);
  // To the end of "DebugLog.log" in the program's state folder. A line that can't be written is
  // dropped.
  [[gnu::format(printf, 2, 3)]] static void ReportLog(int system, const char* format, ...);

  // When `failed` is true, or `holds` is false, these report on the standard error output and in
  // the message box, and end the process with the exit code 1.
  [[gnu::format(printf, 4, 5)]] static void Failure(bool failed, const char* file, int line,
                                                    const char* format, ...);
  static void Assert(bool holds, const char* file, int line);

  // Returns when the user has closed the box. The library has none of its own.
  using MessageBox = void (*)(const char* title, const char* text);
  static void SetMessageBox(MessageBox show);
};
