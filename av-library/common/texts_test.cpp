/*
 * Checks the two text helpers with surprising edges: cuts inside a UTF-8 character, and
 * milliseconds written without padding.
 */
#include "av-library/common/texts.h"

#include <gmock/gmock.h>

namespace mediaweave {
namespace {

TEST(CutText, NeverSplitsACharacter) {
  EXPECT_EQ(CutText("Größe", 3), "Gr");
  EXPECT_EQ(CutText("Größe", 4), "Grö");
}

TEST(GetWallClockText, WritesMillisecondsWithoutLeadingZeros) {
  // Hours and minutes depend on the time zone, so the pattern fixes just the seconds and
  // milliseconds.
  const std::chrono::system_clock::time_point time(std::chrono::milliseconds(1'700'000'047'009));
  EXPECT_THAT(GetWallClockText(time), testing::MatchesRegex("[0-9][0-9]:[0-9][0-9]:07\\.9"));
}

}  // namespace
}  // namespace mediaweave
