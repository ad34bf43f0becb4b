#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "workstation/base/processors.h"

namespace {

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

}  // namespace
