/*
 * Turns a tool's outcome into an exit status. "--help" is looked for before run is called, so it
 * works beside arguments that run would refuse. Other exceptions pass through.
 */
#include "tools/common/tool_main.h"

#include <cstdio>

#include "workstation/base/archive.h"

int RunTool(int argc, const char* const* argv, const char* usage,
            const std::function<bool(CommandLine&)>& run) {
  CommandLine line(std::vector<std::string>(argv + 1, argv + argc));
  if (line.Flag("--help")) {
    std::fputs(usage, stdout);
    return 0;
  }
  try {
    return run(line) ? 0 : 1;
  } catch (const UsageError& error) {
    std::fprintf(stderr, "%s\n%s", error.what(), usage);
    return 2;
  } catch (const ArchiveError& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
