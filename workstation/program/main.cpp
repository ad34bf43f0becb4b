/*
 * Starts the workstation: it connects to the display and reads the command line, leaves at once
 * with success if another instance is running, or with failure if OpenGL 3.3 is missing, and
 * otherwise sets up the application with its window parts and runs it.
 */
#include <cstdio>
#include <cstdlib>

#include "workstation/base/log.h"
#include "workstation/program/window_parts.h"
#include "workstation/shell/desktop.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"

int main(int argc, char** argv) {
  const std::unique_ptr<QApplication> qt = ConnectToDisplay(argc, argv);
  QApplication::setApplicationName("Kinetra");
  CMoCapCommandLineInfo command_line;
  for (int i = 1; i < argc; ++i) command_line.ParseParam(argv[i]);

  CMoCapApp application;
  if (!application.IsOnlyInstance()) {
    Theme::Apply();
    GetPrompt().Tell("Kinetra is running already.");
    return EXIT_SUCCESS;
  }
  OpenLogFile();
  if (!HasOpenGL33()) {
    std::fputs("Kinetra needs OpenGL 3.3, which this display doesn't offer.\n", stderr);
    return EXIT_FAILURE;
  }

  Theme::Apply();
  WindowParts parts = MakeWindowParts();
  // Stays false if InitInstance doesn't get as far as returning, so Run is skipped and the exit
  // code tells of a failure; ExitInstance is called either way.
  bool has_started = false;
  RunGuarded([&] { has_started = application.InitInstance(parts, command_line); });
  if (has_started) application.Run();
  application.ExitInstance();
  return has_started ? EXIT_SUCCESS : EXIT_FAILURE;
}
