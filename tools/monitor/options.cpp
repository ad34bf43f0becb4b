/*
 * Turns the monitor's command line into an Options value and holds the help text for the same
 * switches. ReadOptions asks the CommandLine for each switch by its name, so a switch that is
 * renamed or added has to change both here and in kUsage.
 */
#include "tools/monitor/options.h"

#include "tools/common/command_line.h"

// Adjacent literals join into one string, so a printed line ends at its \n and not at a closing
// quote: the "in" after "(.fct), " still belongs to the line of --model.
const char* const kUsage =
    "Starts all cameras and shows what they deliver.\n"
    "  --seconds N         end N seconds after the first frame group\n"
    "  --json              print a line for each frame group instead of figures\n"
    "  --record FILE       record what the cameras see as a take (.pt2)\n"
    "  --play FILE         show a take instead of the cameras\n"
    "  --calibration FILE  show 3D markers too, with the cameras of a calibration (.cal) or of a\n"
    "                      scene (JSON); a take has its own\n"
    "  --scene FILE        the scene in front of simulated cameras, which gives their calibration\n"
    "                      and says how far the markers are off; the default scene brings models\n"
    "  --model FILE        follow a skeleton (.skl), rigid body (.rgb) or face template (.fct), "
    "in\n"
    "                      place of the scene's models; may be repeated\n"
    "  --stream [multicast|unicast]\n"
    "                      send markers and models to clients on this computer (127.0.0.1); a "
    "take\n"
    "                      is then played at its own pace\n"
    "  --pause-markers     don't stream the markers of a model while any of them is missing\n"
    "  --pause-bodies      don't stream the bones of a model while any of them isn't tracked\n"
    "  --help              show this text\n";

Options ReadOptions(CommandLine& line) {
  // The initialisers must stand in the order of the members of Options, and the switches are read
  // in that order. Without --seconds the value is 0, which means no end.
  const Options options{.seconds = line.PositiveNumber("--seconds").value_or(0),
                        .json = line.Flag("--json"),
                        .record = line.File("--record", ".pt2"),
                        .play = line.File("--play", ".pt2"),
                        .calibration = line.File("--calibration"),
                        .scene = line.File("--scene"),
                        .models = line.Files("--model"),
                        .stream = line.Choice("--stream", {"multicast", "unicast"}),
                        .pause_markers = line.Flag("--pause-markers"),
                        .pause_bodies = line.Flag("--pause-bodies")};
  // An absent file leaves an empty path, so this fails just when both are given.
  if (!options.record.empty() && !options.play.empty()) {
    throw UsageError("--record and --play exclude each other");
  }
  return options;
}
