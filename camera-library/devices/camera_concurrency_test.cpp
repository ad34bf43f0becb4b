#include <gtest/gtest.h>

#include "camera-library/devices/blocking_mask.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/testing/usb_test_device.h"

namespace Vistrel {
namespace {

// Everything that may end a camera's work, all at once, at another moment each time.
TEST(CameraConcurrency, ReleaseShutdownAndDisconnectMeet) {
  const int checksum = usb_device::ImageChecksum();
  for (int round = 0; round < 60; ++round) {
    ScriptedInput input(usb_device::Working(checksum));
    auto camera = std::make_unique<TestCamera>();
    camera->AttachInput(&input);
    camera->AddRef();
    const auto pause = [round](int step) {
      std::this_thread::sleep_for(std::chrono::microseconds(round * step % 3000));
    };
    {
      std::jthread user([&] {
        for (int i = 0; i < 50; ++i) {
          camera->SetThreshold(i);
          camera->SetIntensity(i % 16);
          camera->Start();
        }
        pause(130);
        camera->Release();
      });
      std::jthread device([&] {
        pause(170);
        if (round % 3 == 0) input.disconnected = true;
        input.Deliver([](cInputListener& listener) { listener.IncomingDisconnect(); });
      });
      std::jthread reader([&] { camera->FPGARegRead(4); });
      std::jthread manager([&] {
        pause(230);
        camera->Shutdown();
      });
      pause(290);
      camera->Shutdown();
    }
    EXPECT_TRUE(camera->IsDisconnected());
    EXPECT_TRUE(camera->IsCommandQueueEmpty());
    EXPECT_EQ(input.Listener(), nullptr);
    EXPECT_EQ(input.close_count, 1);
    camera.reset();
  }
}

TEST(CameraConcurrency, ACameraMayGoWhileItsDeviceTalks) {
  const int checksum = usb_device::ImageChecksum();
  for (int round = 0; round < 40; ++round) {
    ScriptedInput input(usb_device::Working(checksum));
    TestCamera camera;
    camera.AttachInput(&input);
    std::jthread device([&](std::stop_token stop) {
      while (!stop.stop_requested()) {
        input.Answer(usb_device::StatusPacket(checksum));
        std::this_thread::sleep_for(std::chrono::microseconds(50));
      }
    });
    std::this_thread::sleep_for(std::chrono::microseconds(round * 100));
  }
}

TEST(CameraConcurrency, BlobsAreTestedWhileTheMaskIsEdited) {
  cBlockControlMask mask(std::make_unique<cCameraBridge>(), 640, 480, 3);
  mask.AddRectangle(300, 300, 330, 330);
  mask.Update();
  std::atomic<bool> always_blocked{true};
  {
    std::jthread packets([&](std::stop_token stop) {
      while (!stop.stop_requested()) {
        if (!mask.IsBlocked(299, 315)) always_blocked = false;  // beside the rectangle
      }
    });
    for (int i = 0; i < 20; ++i) {
      mask.SetCell(i, i, true);
      mask.Update();
    }
  }
  EXPECT_TRUE(always_blocked);
}

}  // namespace
}  // namespace Vistrel
