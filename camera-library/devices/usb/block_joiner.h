#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"

namespace Vistrel {

// Makes the blocks that a device sent of the reads of its pipe. A block ends with a short read, or
// when it has the largest size.
//
// Linux allows 16 MB of transfers in flight for all devices together, so a read can't be as large
// as a whole image.
class BlockJoiner {
 public:
  static constexpr std::size_t kLargestRead = 128 * 1024;  // bytes

  explicit BlockJoiner(std::size_t largest_block) : largest_block_(largest_block) {}

  std::size_t ReadSize() const { return std::min(largest_block_, kLargestRead); }

  // Calls `deliver(Bytes)` for each block that the read completes.
  template <typename Deliver>
  void Add(Bytes read, Deliver&& deliver) {
    const bool is_short = read.size() < ReadSize();
    if (block_.empty() && (is_short || read.size() == largest_block_)) {
      deliver(read);
      return;
    }
    block_.reserve(largest_block_);
    do {
      const Bytes part = read.first(std::min(read.size(), largest_block_ - block_.size()));
      block_.insert(block_.end(), part.begin(), part.end());
      read = read.subspan(part.size());
      if (is_short || block_.size() == largest_block_) {
        deliver(Bytes(block_));
        block_.clear();
      }
    } while (!read.empty());
  }

 private:
  std::size_t largest_block_;  // bytes
  std::vector<std::uint8_t> block_;
};

}  // namespace Vistrel
