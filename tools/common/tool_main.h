#pragma once

#include <functional>

#include "tools/common/command_line.h"

// Returns the exit status: 0 when `run` returns true or "--help" was asked for, 2 after a
// UsageError, which is shown with the usage, and 1 when `run` returns false or throws an
// ArchiveError, which is shown.
int RunTool(int argc, const char* const* argv, const char* usage,
            const std::function<bool(CommandLine&)>& run);

// The whole `main` of a tool. Nothing is run unless all of the command line was understood.
template <class Options>
int RunTool(int argc, const char* const* argv, const char* usage,
            Options (*read_options)(CommandLine&), bool (*run)(const Options&)) {
  return RunTool(argc, argv, usage, [&](CommandLine& line) {
    const Options options = read_options(line);
    line.RefuseTheRest();
    return run(options);
  });
}
