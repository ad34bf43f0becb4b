#pragma once

#include <optional>
#include <string>

#include "workstation/calibration-modules/wand-engine/wand_settings.h"
#include "workstation/calibration-modules/wand_samples.h"

class CommandLine;

// What the tool is asked to do on its command line.
struct Options {
  std::string take;  // path of the recorded wand
  std::string out;   // path of the calibration file
  int samples = WandSampleOptions::kMostSamples;
  std::optional<int> minimum_cameras;  // all but one when it isn't given
  // That which the take shows; none for a single marker.
  std::optional<CWandCalibrationSettings::WandType> wand;
  bool json = false;
};

extern const char* const kUsage;

// Throws a UsageError when the command line can't be understood.
Options ReadOptions(CommandLine& line);
