#pragma once

#include <span>
#include <string_view>

// The files of the project's folder "resources" and those that tools/artwork makes, compiled into
// the program.
struct Resource {
  std::string_view name;  // its path within that folder
  std::string_view bytes;
};

std::span<const Resource> AllResources();
// The bytes; empty when there is no such file.
std::string_view FindResource(std::string_view name);
