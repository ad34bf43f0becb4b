#include "tools/monitor/options.h"

#include <cstdlib>
#include <string_view>

const char* const kUsage =
    "Starts all cameras and shows what they deliver.\n"
    "  --seconds N  end N seconds after the first frame group\n"
    "  --json       print a line for each frame group instead of figures\n"
    "  --help       show this text\n";

std::optional<Options> ParseOptions(int argc, const char* const* argv, std::string& error) {
  Options options;
  for (int i = 1; i < argc; ++i) {
    const std::string_view option = argv[i];
    if (option == "--json") {
      options.json = true;
    } else if (option == "--help") {
      options.help = true;
    } else if (option == "--seconds") {
      char* end = nullptr;
      options.seconds = i + 1 < argc ? std::strtod(argv[++i], &end) : 0;
      if (end == nullptr || *end != 0 || !(options.seconds > 0)) {
        error = "--seconds needs a number above 0";
        return std::nullopt;
      }
    } else {
      error = "unknown option " + std::string(option);
      return std::nullopt;
    }
  }
  return options;
}
