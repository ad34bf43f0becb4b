#pragma once

#include <filesystem>
#include <string>

#include "workstation/data/testing/command_output_for_tests.h"

// Runs a Python script of this folder and returns what it prints; throws when it fails.
inline std::string RunScript(const std::string& name, const std::string& arguments) {
  const std::filesystem::path script = std::filesystem::path(__FILE__).parent_path() / name;
  return CommandOutput("python3 -B '" + script.string() + "' " + arguments);
}

// What tests/file_reader.py prints, which knows nothing but docs/file-formats.md.
inline std::string AskReaderOfThePage(const std::string& arguments) {
  return RunScript("../../../tests/file_reader.py", arguments);
}
