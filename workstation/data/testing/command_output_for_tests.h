/*
 * Runs a command through the shell and collects its standard output until the pipe ends.
 */
#pragma once

#include <array>
#include <cstdio>
#include <stdexcept>
#include <string>

// What a shell command prints. Throws when it fails.
inline std::string CommandOutput(const std::string& command) {
  FILE* const pipe = popen(command.c_str(), "r");
  if (pipe == nullptr) throw std::runtime_error("no process for: " + command);
  std::string output;
  std::array<char, 4096> buffer;
  while (const size_t count = fread(buffer.data(), 1, buffer.size(), pipe)) {
    output.append(buffer.data(), count);
  }
  // The exit status is known only here. A command that the shell cannot find also ends up here,
  // not at the null check, since the shell itself did start.
  if (pclose(pipe) != 0) throw std::runtime_error("failed: " + command + "\n" + output);
  return output;
}
