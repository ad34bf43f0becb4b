#include "tools/calibrate/options.h"

#include <string_view>

#include "workstation/base/text.h"

const char* const kUsage =
    "usage: ./run --calibrate TAKE.pt2 --out FILE.cal\n"
    "Calibrates the cameras of a take in which one marker is waved through the whole volume.\n"
    "  --out FILE         where the calibration goes (.cal)\n"
    "  --samples N        use at most N instants of the take, 80 to 500 (500)\n"
    "  --min-cameras N    use only instants at which N cameras see the marker (all but one)\n"
    "  --json             print the cameras as a scene of simulated cameras\n"
    "  --help             show this text\n";

std::optional<Options> ParseOptions(int argc, const char* const* argv, std::string& error) {
  constexpr int kFewestCameras = 3;  // the engine can't do with less
  Options options;
  const auto fail = [&](const std::string& why) {
    error = why;
    return std::nullopt;
  };
  for (int i = 1; i < argc; ++i) {
    const std::string option = argv[i];
    const auto value = [&] { return i + 1 < argc ? std::string(argv[++i]) : std::string(); };
    if (option == "--json") {
      options.json = true;
    } else if (option == "--help") {
      options.help = true;
      return options;
    } else if (option == "--out") {
      options.out = value();
    } else if (option == "--samples") {
      options.samples = ParseInt(value()).value_or(0);
      if (options.samples < WandSampleOptions::kFewestSamples ||
          options.samples > WandSampleOptions::kMostSamples) {
        return fail("--samples needs a number from 80 to 500");
      }
    } else if (option == "--min-cameras") {
      options.minimum_cameras = ParseInt(value());
      if (options.minimum_cameras.value_or(0) < kFewestCameras) {
        return fail("--min-cameras needs a number from 3 on");
      }
    } else if (option.starts_with("-")) {
      return fail("unknown option " + option);
    } else if (!options.take.empty()) {
      return fail("there can be only one take");
    } else {
      options.take = option;
    }
  }
  if (!options.take.ends_with(".pt2")) return fail("the name of a .pt2 file is missing");
  if (!options.out.ends_with(".cal")) return fail("--out needs the name of a .cal file");
  return options;
}
