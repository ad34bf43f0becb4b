#include "tools/monitor/options.h"

#include <cstdlib>
#include <string_view>

const char* const kUsage =
    "Starts all cameras and shows what they deliver.\n"
    "  --seconds N         end N seconds after the first frame group\n"
    "  --json              print a line for each frame group instead of figures\n"
    "  --record FILE       record what the cameras see as a take (.pt2)\n"
    "  --play FILE         show a take instead of the cameras\n"
    "  --calibration FILE  show 3D markers too, with the cameras of a calibration (.cal) or of a\n"
    "                      scene (JSON); a take has its own\n"
    "  --scene FILE        the scene in front of simulated cameras, which gives their calibration\n"
    "                      and says how far the markers are off\n"
    "  --help              show this text\n";

std::optional<Options> ParseOptions(int argc, const char* const* argv, std::string& error) {
  Options options;
  for (int i = 1; i < argc; ++i) {
    const std::string option = argv[i];
    const auto value = [&] { return i + 1 < argc ? std::string(argv[++i]) : std::string(); };
    if (option == "--json") {
      options.json = true;
    } else if (option == "--help") {
      options.help = true;
    } else if (option == "--seconds") {
      const std::string number = value();
      char* end = nullptr;
      options.seconds = std::strtod(number.c_str(), &end);
      if (*end != 0 || !(options.seconds > 0)) {
        error = "--seconds needs a number above 0";
        return std::nullopt;
      }
    } else if (option == "--calibration" || option == "--scene") {
      std::string& path = option == "--scene" ? options.scene : options.calibration;
      path = value();
      if (path.empty()) {
        error = option + " needs the name of a file";
        return std::nullopt;
      }
    } else if (option == "--record" || option == "--play") {
      std::string& path = option == "--record" ? options.record : options.play;
      path = value();
      if (!path.ends_with(".pt2")) {
        error = option + " needs the name of a .pt2 file";
        return std::nullopt;
      }
    } else {
      error = "unknown option " + option;
      return std::nullopt;
    }
  }
  if (!options.record.empty() && !options.play.empty()) {
    error = "--record and --play exclude each other";
    return std::nullopt;
  }
  return options;
}
