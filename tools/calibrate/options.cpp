/*
 * Turns the command line of the calibration tool into Options and refuses combinations that make
 * no sense. Each question takes its words out of the line, so the take, which has no option in
 * front of it, is read last from what remains. The first problem ends the reading with a
 * UsageError.
 */
#include "tools/calibrate/options.h"

#include "tools/common/command_line.h"

const char* const kUsage =
    "usage: ./run --calibrate TAKE.pt2 --out FILE.cal\n"
    "Calibrates the cameras of a take in which one marker is waved through the whole volume, or a\n"
    "wand with three markers in a line, which also gives the true scale.\n"
    "  --out FILE         where the calibration goes (.cal)\n"
    "  --wand MM          the take shows a wand of 500, 400 or 250 mm; not with the next two\n"
    "  --samples N        use at most N instants of the take, 80 to 500 (500)\n"
    "  --min-cameras N    use only instants at which N cameras see the marker (all but one)\n"
    "  --json             print the cameras as a scene of simulated cameras\n"
    "  --help             show this text\n";

namespace {

// Integer refuses 0 and anything that is no number. A size such as 300 gets past it and is refused
// here.
std::optional<CWandCalibrationSettings::WandType> ReadWand(CommandLine& line) {
  const std::optional<int> millimetres = line.Integer("--wand", 1);
  if (!millimetres) return {};
  if (millimetres == 500) return CWandCalibrationSettings::kLargeWand;
  if (millimetres == 400) return CWandCalibrationSettings::kMediumWand;
  if (millimetres == 250) return CWandCalibrationSettings::kSmallWand;
  throw UsageError("--wand needs 500, 400 or 250.");
}

}  // namespace

Options ReadOptions(CommandLine& line) {
  constexpr int kFewestCameras = 3;  // the engine can't do with less
  Options options;
  options.json = line.Flag("--json");
  const std::optional<int> samples =
      line.Integer("--samples", WandSampleOptions::kFewestSamples, WandSampleOptions::kMostSamples);
  // `samples` is kept apart from the default, so that "--samples 500" beside --wand is noticed
  // although it changes nothing.
  options.samples = samples.value_or(options.samples);
  // There is no upper limit, because the number of cameras isn't known until the take is loaded.
  options.minimum_cameras = line.Integer("--min-cameras", kFewestCameras);
  options.wand = ReadWand(line);
  if (options.wand && (samples || options.minimum_cameras)) {
    throw UsageError("--samples and --min-cameras don't go with --wand.");
  }
  options.out = line.RequiredFile("--out", ".cal");
  options.take = line.Operand(".pt2");
  return options;
}
