/*
 * Lets several threads ask for a singleton at once, then refreshes and destroys it, while counters
 * in the constructor and destructor show how many instances were made and freed.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "camera-library/core/toolkit/singleton.h"

namespace Vistrel {
namespace {

struct Counted : Singleton<Counted> {
  Counted() { ++made; }
  ~Counted() override { ++destroyed; }
  static inline std::atomic<int> made{0}, destroyed{0};
};

TEST(Singleton, IsMadeOnceHoweverManyThreadsAsk) {
  Counted::made = Counted::destroyed = 0;
  EXPECT_FALSE(Counted::IsActive());
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back([] { Counted::X(); });
  // Clearing the vector joins every jthread, so the count is read after all eight calls.
  threads.clear();
  EXPECT_EQ(Counted::made, 1);

  Counted::RefreshInstance();
  EXPECT_EQ(Counted::made, 2);
  EXPECT_EQ(Counted::destroyed, 1);
  Counted::DestroyInstance();
  // The second call finds a null pointer, and deleting null does nothing.
  Counted::DestroyInstance();
  EXPECT_EQ(Counted::destroyed, 2);
  EXPECT_FALSE(Counted::IsActive());
}

}  // namespace
}  // namespace Vistrel
