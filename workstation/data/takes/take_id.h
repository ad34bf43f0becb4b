#pragma once

#include <atomic>

// Tells a take from all others for as long as the program runs, whichever place it gets in its
// list. Never 0.
inline int MakeTakeId() {
  static std::atomic<int> last = 0;
  return ++last;
}
