#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <numeric>
#include <thread>
#include <vector>

#include "workstation/base/processors.h"

namespace {

using std::chrono::milliseconds;

// What one round writes, the next one reads on whichever processor.
TEST(Processors, DoEveryPartOnceAndShowTheResults) {
  Processors processors;
  std::vector<int> sums(64);
  for (int round = 0; round < 1000; ++round) {
    const int before = std::accumulate(sums.begin(), sums.end(), 0);
    ASSERT_EQ(before, round * 64);
    const std::vector<int> last = sums;
    processors.DoParts(64, [&](int part) { sums[part] = last[63 - part] + 1; });
  }
}

class HeldUpHelpers : public testing::Test {
 protected:
  void SetUp() override {
    if (std::thread::hardware_concurrency() < 4) GTEST_SKIP() << "There are no helpers.";
  }

  // How many of 16 parts the helpers did, each of which takes them so much longer.
  int CountHelp(milliseconds part, milliseconds interruption) {
    const std::thread::id asking = std::this_thread::get_id();
    std::atomic<int> count = 0;
    processors_.DoParts(16, [&](int) {
      const bool is_helper = std::this_thread::get_id() != asking;
      std::this_thread::sleep_for(is_helper ? part + interruption : part);
      count += is_helper;
    });
    return count;
  }

  Processors processors_;
};

TEST_F(HeldUpHelpers, GoOnHelpingAsLongAsThatIsFaster) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "The thread sanitizer holds them up by more than they save.";
#endif
  int helped = 0;  // rounds; on a busy machine they may come too late for some
  for (int round = 0; round < 20; ++round) {
    helped += CountHelp(milliseconds(10), milliseconds(30)) > 0;
  }
  EXPECT_GT(helped, 10);
}

TEST_F(HeldUpHelpers, AreLeftAloneForAWhileWhenTheyCostMoreThanTheySave) {
  int round = 0;
  // On a busy machine the thread itself may need a tenth of a second for all parts.
  while (CountHelp(milliseconds(1), milliseconds(400)) > 0) ASSERT_LT(++round, 10);
  // They get another chance.
  while (CountHelp(milliseconds(1), {}) == 0) ASSERT_LT(++round, 100);
}

}  // namespace
