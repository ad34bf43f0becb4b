/*
 * Takes all 52436 ports from 13100 to 65535 to see that the first one follows the last.
 */
#include "camera-library/devices/ethernet/port_authority.h"

#include <gtest/gtest.h>

namespace {

TEST(PortAuthority, CountsUpAndStaysAmongThePorts) {
  cPortAuthority authority;
  EXPECT_EQ(authority.TakePort(), 13100);
  EXPECT_EQ(authority.TakePort(), 13101);
  for (int port = 13102; port <= 65535; ++port) authority.TakePort();
  EXPECT_EQ(authority.TakePort(), 13100);
}

}  // namespace
