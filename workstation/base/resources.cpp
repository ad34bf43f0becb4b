/*
 * Finds a built-in file by exact name, trying each in turn.
 */
#include "workstation/base/resources.h"

std::string_view FindResource(std::string_view name) {
  for (const Resource& resource : AllResources()) {
    if (resource.name == name) return resource.bytes;
  }
  return {};
}
