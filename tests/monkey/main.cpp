// The whole program with a monkey in front of it.
#include <algorithm>
#include <filesystem>

#include "tests/monkey/browser.h"
#include "tests/monkey/confinement.h"
#include "tests/monkey/monkey.h"
#include "tests/monkey/monkey_prompt.h"
#include "tests/monkey/watchdog.h"
#include "tools/common/terminal_host.h"
#include "tools/common/tool_main.h"
#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/program/window_parts.h"
#include "workstation/shell/desktop.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/ui/theme.h"

namespace {

constexpr const char* kUsage = R"(usage: monkey --folder FOLDER [option...]
Starts the workstation and does things at random in its windows, until that is closed. It can change
no file outside of the folder, but has the whole X display to itself.
  --seed N       does other things than with seed 1
  --steps N      at most so many things, 1000 without it
  --scene FILE   puts it before the simulated cameras now and then; may be repeated
  --open         instead: opens every project and take in the folder and tells which fail
)";

struct Options {
  std::string folder;
  unsigned seed = 1;
  int steps = 1000;
  std::vector<std::string> scenes;
  bool open = false;
};

Options ReadOptions(CommandLine& line) {
  return {.folder = line.RequiredFile("--folder"),
          .seed = static_cast<unsigned>(line.Integer("--seed", 0).value_or(1)),
          .steps = line.Integer("--steps", 1).value_or(1000),
          .scenes = line.Files("--scene"),
          .open = line.Flag("--open")};
}

// Tries all files even after a failure. One counts as good if loading neither throws nor shows a
// message; both failures end at the same report below.
bool OpenAll(const std::string& folder) {
  bool are_good = true;
  for (const std::string& path : FindFiles(folder, {".mcp", ".pt2", ".pt3", ".grs"})) {
    // A new host for each file, so that messages about one aren't held against the next. It is
    // declared before the document and so outlives it.
    const TerminalHost host;
    CMoCapDoc document;
    try {
      document.LoadFile(path);
      if (!host.HasShownMessages()) continue;  // as of a take that is there in part
    } catch (const ArchiveError& error) {
      std::fprintf(stderr, "%s\n", error.what());
    }
    std::fprintf(stderr, "%s is damaged.\n", path.c_str());
    are_good = false;
  }
  return are_good;
}

// Points home and temporary files into the folder, since writing elsewhere is refused by now.
void SetUp(const std::string& folder) {
  setenv("HOME", folder.c_str(), 1);
  setenv("TMPDIR", folder.c_str(), 1);
  setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
  for (const char* name :
       {"XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "XDG_DATA_HOME"}) {
    // Without these variables the defaults below HOME apply, and thus the folder.
    unsetenv(name);
  }
  setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  setenv("MESA_SHADER_CACHE_DISABLE", "true", 1);
}

bool Play(const Options& options) {
  // QApplication keeps referring to argc and argv, so they have to live as long as it does.
  int argc = 1;
  char name[] = "monkey";
  char* argv[] = {name, nullptr};
  const std::unique_ptr<QApplication> qt = ConnectToDisplay(argc, argv);
  Theme::Apply();
  const Browser browser;

  Monkey monkey(options.seed, options.steps, options.scenes);
  // The prompt draws from the monkey's generator, so the seed decides its answers, too.
  const MonkeyPrompt prompt(options.folder, [&](int limit) { return monkey.Below(limit); });
  // Declared after the monkey and so destroyed before it, as it asks the monkey for its step
  // count.
  const Watchdog watchdog([&] { return monkey.GetStepCount(); });
  CMoCapApp application;
  OpenLogFile();
  WindowParts parts = MakeWindowParts();

  CMoCapCommandLineInfo command_line;
  command_line.select_cameras = monkey.Below(3) > 0;
  command_line.start_cameras = monkey.Below(2) > 0;
  const std::vector<std::string> projects = FindFiles(options.folder, {".mcp"});
  // One more choice than there are projects: with three, a 3 out of 0 to 3 means to start without
  // a file.
  const int choice = monkey.Below(static_cast<int>(projects.size()) + 1);
  if (choice < std::ssize(projects)) command_line.file = projects[choice];
  std::printf("Starts with %s%s%s\n", command_line.file.c_str(),
              command_line.select_cameras ? " -selectcameras" : "",
              command_line.start_cameras ? " -startcameras" : "");

  bool has_started = false;
  // has_started stays false if InitInstance is cut short; then Run is skipped, but ExitInstance
  // still cleans up.
  RunGuarded([&] { has_started = application.InitInstance(parts, command_line); });
  // Until here GiveCommand falls back to UseControl and CloseWindow spares the main window, as the
  // program is still starting.
  monkey.AllowCommands();
  if (has_started) application.Run();
  application.ExitInstance();
  return true;
}

bool Run(const Options& options) {
  const std::string folder = std::filesystem::canonical(options.folder);
  // Has to come before anything starts a thread, because the restriction holds for the calling
  // thread and those it starts later.
  if (!ConfineWritesTo(folder)) {
    std::fputs("This kernel can't keep the monkey from writing elsewhere.\n", stderr);
    return false;
  }
  SetUp(folder);
  return options.open ? OpenAll(folder) : Play(options);
}

}  // namespace

// With the stack of a thread that hangs.
extern "C" const char* __asan_default_options() { return "handle_abort=1"; }

int main(int argc, char** argv) { return RunTool(argc, argv, kUsage, ReadOptions, Run); }
