/*
 * Checks that a path gives back the place from which it was made, and that malformed ones give
 * none.
 */
#include "camera-library/devices/usb/usb_path.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Vistrel {
namespace {

TEST(UsbPath, TellsWhereTheDeviceIsPluggedIn) {
  const std::string path = UsbPath({12, {2, 10, 3}}, {0x6b41, 0x000c});
  EXPECT_EQ(path, "usb:12-2.10.3#vid_6b41&pid_000c");
  const std::optional<UsbPlace> place = ParseUsbPath(path);
  ASSERT_TRUE(place);
  EXPECT_EQ(place->bus, 12);
  EXPECT_THAT(place->ports, testing::ElementsAre(2, 10, 3));
  // Among them are a missing bus, a missing port, a port without digits and another scheme.
  for (const char* other : {"", "usb:", "usb:1-", "usb:1-x#", "Device://169.254.1.2"}) {
    EXPECT_FALSE(ParseUsbPath(other)) << other;
  }
}

}  // namespace
}  // namespace Vistrel
