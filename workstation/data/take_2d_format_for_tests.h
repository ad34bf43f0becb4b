#pragma once

#include <array>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <string>

// Runs take_2d_format_for_tests.py, which knows the .pt2 format by itself. Returns what it prints;
// throws when it fails.
inline std::string AskTakeFormat(const std::string& arguments) {
  const std::filesystem::path script =
      std::filesystem::path(__FILE__).parent_path() / "take_2d_format_for_tests.py";
  FILE* const pipe = popen(("python3 '" + script.string() + "' " + arguments).c_str(), "r");
  std::string output;
  std::array<char, 4096> buffer;
  while (const size_t count = fread(buffer.data(), 1, buffer.size(), pipe)) {
    output.append(buffer.data(), count);
  }
  if (pclose(pipe) != 0) throw std::runtime_error("The file isn't as the format has it.");
  return output;
}
