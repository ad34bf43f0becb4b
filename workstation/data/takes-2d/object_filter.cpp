/*
 * Guards the program's one filter setting with a mutex and copies it whole, so no reader meets a
 * half-made change.
 */
#include "workstation/data/takes-2d/object_filter.h"

#include <mutex>

namespace {

std::mutex mutex;
ObjectFilterSettings current;

}  // namespace

ObjectFilterSettings GetObjectFilterSettings() {
  std::lock_guard guard(mutex);
  return current;
}

void SetObjectFilterSettings(const ObjectFilterSettings& settings) {
  std::lock_guard guard(mutex);
  current = settings;
}
