#include "camera-library/devices/input.h"

#include <utility>

void KeepForGood(std::unique_ptr<cInputBase> input) {
  static std::mutex lock;
  static auto& kept = *new std::vector<std::unique_ptr<cInputBase>>;
  std::lock_guard guard(lock);
  kept.push_back(std::move(input));
}
