/*
 * Passes indices round between a stack of free ones and a ring of completed ones, each call
 * holding the one mutex throughout. A user takes an index, posts it, and whoever fetches it from
 * the ring releases it to the stack.
 */
#include "camera-library/core/modules/synchronizer.h"

#include <algorithm>
#include <numeric>

namespace Vistrel {

void Synchronizer::Flush() {
  std::lock_guard guard(mutex_);
  std::iota(available_.begin(), available_.end(), 0);
  available_count_ = kCapacity;
  read_index_ = write_index_ = completed_count_ = 0;
}

bool Synchronizer::GetAvailableFrame(int& index) {
  std::lock_guard guard(mutex_);
  if (available_count_ == 0) return false;
  // The index released last goes out first; after Flush that is 9, then 8.
  index = available_[--available_count_];
  return true;
}

void Synchronizer::PostFrame(int index) {
  std::lock_guard guard(mutex_);
  // Since no index is in the ring twice, the ten of them can't overrun it.
  for (int i = 0; i < completed_count_; ++i) {
    if (completed_[(read_index_ + i) % kCapacity] == index) return;
  }
  completed_[write_index_] = index;
  write_index_ = (write_index_ + 1) % kCapacity;
  ++completed_count_;
}

bool Synchronizer::GetCompletedFrame(int& index) {
  std::lock_guard guard(mutex_);
  if (completed_count_ == 0) return false;
  index = completed_[read_index_];
  read_index_ = (read_index_ + 1) % kCapacity;
  --completed_count_;
  return true;
}

void Synchronizer::ReleaseFrame(int index) {
  std::lock_guard guard(mutex_);
  const auto end = available_.begin() + available_count_;
  if (std::find(available_.begin(), end, index) != end) return;
  available_[available_count_++] = index;
}

int Synchronizer::AvailableCount() const {
  std::lock_guard guard(mutex_);
  return available_count_;
}

}  // namespace Vistrel
