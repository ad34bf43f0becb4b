#include "tools/simulated-cameras/sync/sync_device.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>
#include <sstream>

namespace simulated_cameras {
namespace {

bool OrderSyncDevice(SyncDevice& device, const std::string& order) {
  std::istringstream words(order);
  std::string verb;
  words >> verb;
  return device.Obey(verb, words);
}

TEST(SyncDevice, RunsAtItsInputsRateTimesMultiplierAndEdgesOverDivider) {
  struct Case {
    std::uint32_t mode, input, trigger, divider, multiplier;
    std::optional<float> rate;
  };
  SyncDevice device;
  for (const char* order : {"input smpte 30", "input genlock 25", "input lo-z 50"}) {
    ASSERT_TRUE(OrderSyncDevice(device, order));
  }
  for (const Case& c : {Case{1, 2, 0, 1, 1, 50},
                        {1, 2, 2, 4, 3, 75},
                        {1, 1, 2, 1, 4, 100},  // video has one edge
                        {1, 0, 0, 1, 4, 120},
                        {2, 2, 2, 1, 1, 100},
                        {0, 0, 0, 1, 1, {}},
                        {1, 3, 0, 1, 1, {}},  // no signal
                        {1, 6, 0, 1, 1, {}},
                        {1, 2, 0, 1, 100, {}}}) {
    Bytes message(60);
    Write32(message, 4, c.mode);
    Write32(message, 8, c.input);
    Write32(message, 12, c.trigger);
    Write32(message, 16, c.divider);
    Write32(message, 56, c.multiplier);
    const nlohmann::json fields = device.TakeSettings(message);
    EXPECT_EQ(device.LockedRate(), c.rate) << fields;
    EXPECT_EQ(Read32(device.Status(0), 8), c.rate.has_value()) << fields;
  }
}

TEST(SyncDevice, RefusesOrdersThatMakeNoSense) {
  SyncDevice device;
  const Bytes before = device.Status(1);
  for (const char* order :
       {"timecode", "timecode 1:2:3", "timecode 1:2:3:4:5", "timecode 24:00:00:00", "input lo-z",
        "input lo-z -5", "input lo-z 0.01", "input side 50", "record maybe", "mute on"}) {
    EXPECT_FALSE(OrderSyncDevice(device, order)) << order;
  }
  EXPECT_EQ(device.Status(1), before);
}

}  // namespace
}  // namespace simulated_cameras
