#include "camera-library/devices/ethernet/beacon_watch.h"

#include <gtest/gtest.h>

namespace {

constexpr Vistrel::Discovery::Identity kDevice{'H', 'R', '1'};
constexpr Vistrel::Discovery::Identity kOther{'H', 'R', '2'};

// The number of the beacon that asks for a reset; 0 when none does.
int ResetAt(const std::vector<double>& times) {
  BeaconWatch watch;
  for (std::size_t i = 0; i < times.size(); ++i) {
    if (watch.NeedsReset(kDevice, times[i])) return static_cast<int>(i) + 1;
  }
  return 0;
}

TEST(BeaconWatch, ResetsADeviceThatKeepsAsking) {
  const struct {
    const char* what;
    std::vector<double> times;  // seconds
    int reset_at;
  } cases[] = {
      {"steady", {0, 1, 2, 3, 4}, 4},
      {"too close together", {0, 0.2, 0.4, 0.6, 0.8, 1.0, 1.2}, 0},
      {"close ones don't count", {0, 1, 1.1, 2, 2.1, 3}, 6},
      {"a long pause starts again at one", {0, 1, 2, 8, 9, 10}, 6},
      {"always too far apart", {0, 6, 12, 18, 24, 30}, 0},
  };
  for (const auto& beacons : cases) {
    EXPECT_EQ(ResetAt(beacons.times), beacons.reset_at) << beacons.what;
  }
}

TEST(BeaconWatch, CountsEveryDeviceByItself) {
  BeaconWatch watch;
  for (const double time : {0.0, 1.0, 2.0}) {
    EXPECT_FALSE(watch.NeedsReset(kDevice, time));
    EXPECT_FALSE(watch.NeedsReset(kOther, time + 0.1));
  }
  EXPECT_TRUE(watch.NeedsReset(kDevice, 3.0));
  EXPECT_TRUE(watch.NeedsReset(kOther, 3.1));
  EXPECT_FALSE(watch.NeedsReset(kDevice, 4.0)) << "counting starts again after a reset";
}

}  // namespace
