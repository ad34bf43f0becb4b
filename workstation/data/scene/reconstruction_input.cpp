/*
 * Guards the shared engine pointer with a mutex.
 */
#include "workstation/data/scene/reconstruction_input.h"

#include <mutex>

namespace {

std::mutex current_lock;
std::shared_ptr<ReconstructionInput> current_input;  // under the lock

}  // namespace

std::shared_ptr<ReconstructionInput> GetReconstructionInput() {
  std::lock_guard guard(current_lock);
  return current_input;
}

void SetReconstructionInput(std::shared_ptr<ReconstructionInput> input) {
  std::lock_guard guard(current_lock);
  // The previous engine is released with the parameter, after the guard, so its destructor can't
  // run under the lock.
  current_input.swap(input);
}
