#pragma once

#include <string>

#include "workstation/data/testing/scripts_for_tests.h"

// Runs take_2d_format_for_tests.py, which knows the .pt2 format by itself. Returns what it prints;
// throws when it fails.
inline std::string AskTakeFormat(const std::string& arguments) {
  return RunScript("take_2d_format_for_tests.py", arguments);
}
