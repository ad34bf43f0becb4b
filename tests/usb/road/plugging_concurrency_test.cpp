/*
 * Plugs and unplugs a hub and a bar for twenty rounds while an independent camera keeps capturing.
 * The round number modulo three picks the moment of the cut, and a round ends when just the steady
 * camera is listed, so the next one starts from the same state. The steady camera is held
 * throughout and has to deliver unbroken frames at the end.
 */
#include "tests/usb/testing/usb_bench.h"

namespace {

using UsbPlugging = UsbBench;

// The cable is pulled in turn while the devices load their images, while they capture, and before
// they are opened.
TEST_F(UsbPlugging, TwentyRoundsLeaveTheOtherCameraCapturing) {
  constexpr std::uint32_t kHub = 10, kSteady = 1, kOnHub = 2, kBar = 3;
  sim::Scene scene =
      SceneOfSpots({BenchCamera(kSteady, 7), BenchCamera(kOnHub, 12), BenchCamera(kBar, 16),
                    BenchCamera(kBar, 16, 1), BenchCamera(kBar, 16, 2)});
  scene.hubs = {{kHub, 13, 1}};
  scene.cameras[1].hub = kHub;
  // Short images keep the rounds short.
  for (const char* file : {"camerarev12.bit", "camerarev13.bit", "camerarev16.bit"}) {
    WriteFile(file, RandomBytes(3000));
  }
  Play(scene, {"unplug 10", "unplug 3"});
  HeldCamera steady(kSteady);
  steady->Start();

  const auto order_both = [&](const char* verb, const std::string& arguments = "") {
    Order(verb, kHub, arguments);
    Order(verb, kBar, arguments);
  };
  const auto only_steady_is_left = [] {
    return Vistrel::CameraList().Count() == 1 && Vistrel::HubList().Count() == 0;
  };
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    // The limit grows with the round, from 3 messages in round 0 to 39 in round 18, so the cut
    // falls at a different point each time. It is ordered before plugging so that it already
    // applies to the first message.
    if (round % 3 == 0) order_both("unplug", std::to_string(3 + 2 * round));  // messages from now
    order_both("plug");
    if (round % 3 == 0) {
      const auto is_cut_off = [&](std::uint32_t serial) {
        // Events pile up over the rounds, so round 6 waits for the third one of each device.
        return std::ssize(Events("unplugged", serial)) == round / 3 + 1;
      };
      ASSERT_TRUE(Eventually([&] { return is_cut_off(kHub) && is_cut_off(kBar); }));
    } else if (round % 3 == 1) {
      HeldCamera on_hub(kOnHub), imager(scene_.cameras[3].serial);
      on_hub->Start();
      imager->Start();
      EXPECT_TRUE(
          ShowsSpots(on_hub.Next(eVideoMode::kSegment), TrueSpots(scene_, scene_.cameras[1]), 0.5));
      EXPECT_TRUE(
          ShowsSpots(imager.Next(eVideoMode::kSegment), TrueSpots(scene_, scene_.cameras[3]), 0.5));
      order_both("unplug");
      EXPECT_TRUE(Eventually([&] { return on_hub->IsDisconnected() && imager->IsDisconnected(); }));
      imager->SetExposure(100);  // its holder may not have noticed
    } else {
      // One device besides the steady camera is enough to go on, so the others may be cut off
      // while still coming up.
      ASSERT_TRUE(Eventually([] { return Vistrel::CameraList().Count() > 1; }));
      order_both("unplug");
    }
    ASSERT_TRUE(Eventually(only_steady_is_left));
  }
  EXPECT_FALSE(steady.Unbroken(5).empty());
}

}  // namespace
