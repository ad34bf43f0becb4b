#pragma once

#include <map>
#include <set>
#include <string>

// Notices which cameras go and which come up after the first look.
class CameraWatch {
 public:
  CameraWatch() : names_(NamesOfReadyCameras()) {}

  // A line for each camera that has gone or come up since the last call, and once for each device
  // that can't be opened.
  std::string Changes();

 private:
  using Names = std::map<int, std::string>;  // by UID: a camera that returns is a new one
  static Names NamesOfReadyCameras();

  Names names_;
  std::set<std::string> gone_;  // names of those that may come back
  std::set<std::string> told_problems_;
};
