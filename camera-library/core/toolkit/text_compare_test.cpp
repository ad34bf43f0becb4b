/*
 * Pins down the caseless comparison at its edges: empty texts, unequal lengths and characters that
 * only look like a letter pair.
 */
#include "camera-library/core/toolkit/text_compare.h"

#include <gtest/gtest.h>

namespace {

TEST(TextCompare, FoldsAsciiLettersOnly) {
  EXPECT_TRUE(CaselessStringEqual("ABC", "abc"));
  EXPECT_TRUE(CaselessStringEqual("", ""));
  EXPECT_FALSE(CaselessStringEqual("abc", "abcd"));
  EXPECT_FALSE(CaselessStringEqual("[", "{")) << "32 apart, like letters";
}

TEST(TextCompare, FindsANeedleAnywhere) {
  // In "aab" the search has to start again at the second a after a partial match.
  const struct {
    const char *needle, *haystack;
    bool found;
  } cases[] = {{"ab", "xxAB", true}, {"ab", "aab", true}, {"", "x", true},
               {"", "", false},      {"ab", "a", false},  {"abc", "abx", false}};
  for (const auto& c : cases) {
    EXPECT_EQ(CaselessContains(c.needle, c.haystack), c.found) << c.needle << " in " << c.haystack;
  }
}

}  // namespace
