#pragma once

#include <optional>
#include <string>
#include <vector>

class CommandLine;

// What the monitor is asked to do on its command line.
struct Options {
  double seconds = 0;  // after the first group; 0: until interrupted
  bool json = false;
  std::string record;       // path of the take to record; empty: none
  std::string play;         // path of the take to play; empty: the cameras
  std::string calibration;  // path of the cameras' calibrations; empty: those of the take or scene
  std::string scene;        // path of the simulated cameras' scene; empty: none is known
  std::vector<std::string> models;    // their paths; none: those that come with the scene
  std::optional<std::string> stream;  // "multicast" or "unicast"
  // Models that aren't seen whole are left out of the stream, instead of standing still in it.
  bool pause_markers = false;
  bool pause_bodies = false;
};

extern const char* const kUsage;

// Throws a UsageError when the command line can't be understood.
Options ReadOptions(CommandLine& line);
