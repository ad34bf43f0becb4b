/*
 * Checks names with and without dashes, counters and extensions against their ids.
 */
#include "workstation/document/avi_source_id.h"

#include <gtest/gtest.h>

namespace {

TEST(ParseAviSourceId, ReadsTheEndOfTheName) {
  // In "Take-99999999999.avi" the number is too large for an int, so the last five digits count.
  const struct {
    const char* path;
    int id;
  } cases[] = {
      {"/takes/Take_t01-3.avi", 3},
      {"Take-12345.avi", 12345},
      {"Take-123456.avi", 123456},
      {"/a-9/wand12345.avi", 12345},
      {"wand-a-7b.avi", 0},
      {"Take-2001(12).avi", 2001},
      {"wand12345(2).avi", 12345},
      {").avi", 0},
      {"7.avi", 7},
      {".avi", 0},
      {"12", 12},
      {"", 0},
      {"Take-99999999999.avi", 99999},
  };
  for (const auto& c : cases) EXPECT_EQ(ParseAviSourceId(c.path), c.id) << c.path;
}

}  // namespace
