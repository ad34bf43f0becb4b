#pragma once

#include <string>
#include <string_view>

// What the program was started with: a file to open, and the switches "selectcameras" and
// "startcameras" behind a hyphen or a slash, in upper or lower case.
struct CMoCapCommandLineInfo {
  bool select_cameras = false;
  bool start_cameras = false;
  std::string file;  // the first that is named

  // Switches that it doesn't know are passed over.
  void ParseParam(std::string_view parameter);
};
