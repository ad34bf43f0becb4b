/*
 * Checks CountUpTakeTitle with pairs of titles: a carry into a new digit, no number, digits alone,
 * an empty title and more digits than are counted.
 */
#include "workstation/data/takes/take_titles.h"

#include <gtest/gtest.h>

#include <utility>

namespace {

TEST(TakeTitles, CountUp) {
  const std::pair<const char*, const char*> cases[] = {
      {"Take_t01", "Take_t02"},
      {"Take_t09", "Take_t10"},
      {"Take_t99", "Take_t100"},
      {"Run9", "Run10"},
      {"Walk", "Walk01"},
      {"12", "13"},
      {"", "01"},
      {"x12345678901", "x12345678902"},
  };
  for (const auto& [title, next] : cases) EXPECT_EQ(CountUpTakeTitle(title), next);
}

}  // namespace
