#pragma once

#include <algorithm>
#include <limits>

namespace Core {

// Hands out marker identities, counting up from the minimum.
class IdentityCounter {
 public:
  explicit IdentityCounter(int minimum) : minimum_(minimum), last_(minimum - 1) {}

  // Only raises what comes next; identities that were handed out before aren't handed out again.
  void SetMinimum(int minimum) { minimum_ = minimum; }

  int Next() {
    // A noisy scene can use up all numbers within a day.
    const bool used_up = last_ == std::numeric_limits<int>::max();
    last_ = used_up ? minimum_ : std::max(last_ + 1, minimum_);
    return last_;
  }

 private:
  int minimum_;
  int last_;
};

}  // namespace Core
