#include "camera-library/core/modules/group_clock.h"

#include <gtest/gtest.h>

namespace Vistrel {
namespace {

// A late camera's frame makes its group's arrival later than that of a group without it.
TEST(GroupClockTest, RisesAlsoWhereArrivalsDoNot) {
  GroupClock clock;
  double last = clock.FromArrival(5);
  for (const double arrival : {5.0, 4.99, 5.0}) {
    const double time = clock.FromArrival(arrival);
    EXPECT_GT(time, last) << arrival;
    last = time;
  }
}

}  // namespace
}  // namespace Vistrel
