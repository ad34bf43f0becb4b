/*
 * Checks the names built from times and titles, and the names derived from a take's path.
 */
#include "workstation/data/takes/take_file_name.h"

#include <gmock/gmock.h>

namespace {

TEST(TakeFileName, IsTheLocalTimeAndTheTitle) {
  std::tm moment{};
  moment.tm_year = 2009 - 1900;
  moment.tm_mon = 4;
  moment.tm_mday = 12;
  moment.tm_hour = 14;
  moment.tm_min = 3;
  moment.tm_sec = 22;
  // Lets mktime find out whether summer time applies. It uses the same time zone as localtime_r,
  // so the expected hour holds wherever the test runs.
  moment.tm_isdst = -1;
  const std::time_t time = std::mktime(&moment);
  EXPECT_EQ(DatedTakeFileName("Take_t01", "pt2", time), "2009-05-12_14-03-22_Take_t01.pt2");
  EXPECT_EQ(DatedTakeFileName("", "grs", time), "2009-05-12_14-03-22.grs");
  EXPECT_EQ(DatedTakeFileName("a/b", "pt2", time), "2009-05-12_14-03-22_a_b.pt2");
}

TEST(TakeFileName, TellsHowTheOtherFilesOfItsRecordingAreCalled) {
  using testing::ElementsAre;
  EXPECT_THAT(RecordingNamesOf("/v/walk.pt2"), ElementsAre("/v/walk"));
  // The order counts: the full name has to come before the one without its counter.
  EXPECT_THAT(RecordingNamesOf("/v/walk(1).pt3"), ElementsAre("/v/walk(1)", "/v/walk"));
  EXPECT_THAT(RecordingNamesOf("(1).pt3"), ElementsAre("(1)"));
  EXPECT_THAT(RecordingNamesOf(""), testing::IsEmpty());
  EXPECT_EQ(TakeVideoPath("/takes/Take_t01.pt2", 3), "/takes/Take_t01-3.avi");
}

}  // namespace
