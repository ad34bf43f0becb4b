#include "tools/calibrate/options.h"

#include "tools/common/command_line.h"

const char* const kUsage =
    "usage: ./run --calibrate TAKE.pt2 --out FILE.cal\n"
    "Calibrates the cameras of a take in which one marker is waved through the whole volume.\n"
    "  --out FILE         where the calibration goes (.cal)\n"
    "  --samples N        use at most N instants of the take, 80 to 500 (500)\n"
    "  --min-cameras N    use only instants at which N cameras see the marker (all but one)\n"
    "  --json             print the cameras as a scene of simulated cameras\n"
    "  --help             show this text\n";

Options ReadOptions(CommandLine& line) {
  constexpr int kFewestCameras = 3;  // the engine can't do with less
  Options options;
  options.json = line.Flag("--json");
  options.samples =
      line.Integer("--samples", WandSampleOptions::kFewestSamples, WandSampleOptions::kMostSamples)
          .value_or(options.samples);
  options.minimum_cameras = line.Integer("--min-cameras", kFewestCameras);
  options.out = line.RequiredFile("--out", ".cal");
  options.take = line.Operand(".pt2");
  return options;
}
