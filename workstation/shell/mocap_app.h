#pragma once

#include <memory>
#include <string>

#include "workstation/shell/command_line_info.h"
#include "workstation/shell/end_signals.h"
#include "workstation/shell/frame/window_parts.h"
#include "workstation/shell/frame_pacer.h"
#include "workstation/shell/instance_lock.h"
#include "workstation/ui/command_hub.h"

class CMainFrame;

// The workstation from its start to its end: one main window, one document, and the loop that draws
// a frame whenever one is due.
//
//   CMoCapApp application;
//   WindowParts parts = MakeWindowParts();
//   if (application.InitInstance(parts, command_line)) application.Run();
//   application.ExitInstance();
//
// SIGINT and SIGTERM end it without a question. However it ends, a running take is saved.
class CMoCapApp {
 public:
  CMoCapApp();
  // Shuts the cameras down.
  ~CMoCapApp();

  // False when the user has another copy running; this one must not be started then.
  bool IsOnlyInstance() const { return instance_lock_.MayRun(); }

  // Shows the main window with a new project or the one that is named. False, and the user was told
  // why, when that can't be opened. The parts must last until ExitInstance.
  bool InitInstance(WindowParts& parts, const CMoCapCommandLineInfo& command_line);
  // Until the window is closed or a signal comes.
  void Run();
  // Ends the document and the window.
  void ExitInstance();

 private:
  struct Project;

  void NewProject();
  void OpenProject(const std::string& path);
  bool Open(const std::string& path);  // asks for one when it is empty
  void HandleFileCommands();
  void ShowWindow();
  void OnIdle();
  void PaceFrame();
  void TellSettingsProblem();
  void OnEndSignal();
  static void OnDesktopLost();
  void End();

  const InstanceLock instance_lock_;
  EndSignals end_signals_;
  bool is_ending_ = false;
  bool is_project_settled_ = false;  // the user has closed the program, and saved what he wanted
  CommandHub commands_;
  std::unique_ptr<CMainFrame> frame_;
  std::unique_ptr<Project> project_;
  FramePacer pacer_;
  std::string last_frame_error_;
};
