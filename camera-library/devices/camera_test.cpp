#include "camera-library/devices/camera.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "camera-library/devices/testing/usb_test_device.h"

namespace Vistrel {
namespace {

using testing::ElementsAre;
using usb_device::Message;

std::array<int, 4> Edges(const Window& window) {
  return {window.Left(), window.Top(), window.Right(), window.Bottom()};
}

TEST(Camera, EveryDeviceObjectHasANumberOfItsOwn) {
  const auto first = std::make_unique<TestCamera>(), second = std::make_unique<TestCamera>();
  EXPECT_EQ(second->UID(), first->UID() + 1);
}

TEST(Camera, RegisterWritesOfSettings) {
  ScriptedInput input;
  TestCamera camera(640, 480);
  camera.Use(input);
  const auto written = [&](auto&& operation) {
    input.TakeWritten();
    operation();
    return input.TakeWritten();
  };
  const std::pair<int, int> rates[] = {{250, 100}, {60, 100}, {50, 50}, {30, 50},
                                       {25, 25},   {20, 20},  {0, 0},   {-5, 25}};
  for (const auto& [rate, sent] : rates) {
    EXPECT_THAT(written([&, rate = rate] { camera.Internal_SetFrameRate(rate); }),
                ElementsAre(Message{0x19, 32, 16, 0, usb_device::Byte(sent)}))
        << rate;
  }
  EXPECT_THAT(written([&] { camera.Internal_SetFrameDecimation(12); }),
              ElementsAre(Message{0x19, 12, 15, 0, 8}));
  EXPECT_EQ(camera.FrameDecimation(), 8);
  EXPECT_THAT(written([&] { camera.Internal_SetGrayscaleDecimation(-1); }),
              ElementsAre(Message{0x19, 24, 15, 0, 0}));
  EXPECT_THAT(written([&] { camera.Internal_SetThreshold(0x1F0); }),
              ElementsAre(Message{0x15, 0xF0, 1, 0}));
  EXPECT_EQ(camera.Threshold(), 0x1F0);
  // Word bits 17 and 16 go to bits 13 and 12; the mask is enabled.
  EXPECT_THAT(written([&] { camera.Internal_SetBlockingMaskChunk(0x805, 0x3ABCD); }),
              ElementsAre(Message{0x19, 21, 16, 0xB0, 0x05}, Message{0x19, 22, 16, 0xAB, 0xCD}));
}

TEST(Camera, WindowStaysInsideTheImager) {
  ScriptedInput input;
  TestCamera camera(640, 480);
  camera.Use(input);
  camera.Internal_SetWindow(-3, 5, 9999, 2);
  EXPECT_THAT(Edges(camera.requested_window_), ElementsAre(0, 5, 639, 5));
  EXPECT_THAT(input.TakeWritten(),
              ElementsAre(Message{0x19, 8, 15, 0, 1}, Message{0x19, 9, 15, 2, 0x80},
                          Message{0x19, 10, 15, 0, 6}, Message{0x19, 11, 15, 0, 6}));
}

TEST(Camera, DecimatedGrayscaleImagesHaveASmallerWindow) {
  TestCamera camera(640, 480);
  camera.Internal_SetWindow(10, 20, 109, 219);
  camera.Internal_SetGrayscaleDecimation(2);
  EXPECT_THAT(Edges(camera.ImageWindow()), ElementsAre(10, 20, 109, 219));
  camera.SetVideoType(eVideoMode::kGrayscale);
  EXPECT_TRUE(Eventually([&] { return camera.ImageWindow().Left() == 5; }));
  EXPECT_THAT(Edges(camera.ImageWindow()), ElementsAre(5, 10, 54, 109));
}

TEST(Camera, AShortOrStrangeConfigurationReplyDoesNoHarm) {
  TestCamera camera;
  const Message reply{0x40, 1, 2, 0x01, 0x23, 0x45, 7, 33, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9};
  camera.Internal_ParseConfigData(Bytes(reply).first(7));
  EXPECT_EQ(camera.Serial(), 0);
  camera.Internal_ParseConfigData(Bytes(reply).first(19));
  EXPECT_EQ(camera.Serial(), 0x012345);
  EXPECT_EQ(camera.Name(), "Camera #74565");
  EXPECT_EQ(camera.HardwareInterface(), 0);
  camera.Internal_ParseConfigData(reply);
  EXPECT_EQ(camera.HardwareInterface(), 9);
}

TEST(Camera, SettersSendOnlyWhatChanges) {
  ScriptedInput input;
  TestCamera camera(640, 480);
  camera.Use(input);
  camera.SetIntensity(9);
  camera.SetIntensity(9);
  camera.SetExposure(40);
  EXPECT_EQ(camera.Exposure(), 40);
  camera.SetThreshold(0);  // as it is
  camera.SetThreshold(70);
  camera.StopActivity();  // after what is queued
  EXPECT_EQ(camera.Threshold(), 70);
  EXPECT_THAT(input.TakeWritten(),
              ElementsAre(Message{0x19, 4, 15, 0, 9}, Message{0x15, 70, 1, 0}));
}

TEST(Camera, AVirtualDeviceIsConfiguredWithoutReplies) {
  TestCamera camera;
  cVirtualConfigurationData data;
  data.name = std::string(200, 'n');
  data.width = 832;
  data.height = 600;
  data.serial = 12;
  data.cameraID = 3;
  camera.SendVirtualConfigurationData(data);
  EXPECT_TRUE(camera.IsInitilized());
  EXPECT_EQ(camera.Name(), std::string(127, 'n'));
  EXPECT_EQ(camera.Exposure(), 55);
  EXPECT_TRUE(camera.CameraIDValid());
  EXPECT_THAT(Edges(camera.ImageWindow()), ElementsAre(0, 0, 831, 599));
}

TEST(Camera, KnowsTheHubThatItHangsOn) {
  struct {
    cParentDevice parent;
    eJunctraConnectivity expected;
  } const cases[] = {
      {{{0x6b41, 0x1000}, "FFFFFF0216B8"}, eJunctraConnectivity::kHub},
      {{{0x6b41, 0x1000}, "JUNCTR0216B9"}, eJunctraConnectivity::kNewHub},
      {{{0x6b41, 0x1000}, "0216B9"}, eJunctraConnectivity::kHub},
      {{{0x6b42, 0x1000}, "JUNCTR0216B9"}, eJunctraConnectivity::kHub},
      {{{0x1d6b, 0x0002}, "0000:00:14.0"}, eJunctraConnectivity::kNone},
  };
  for (const auto& c : cases) {
    ScriptedInput input;
    input.parent = c.parent;
    TestCamera camera;
    camera.Use(input);
    camera.DetermineJunctraConnection();
    EXPECT_EQ(camera.JunctraConnectivity(), c.expected) << c.parent.serial;
  }
}

}  // namespace
}  // namespace Vistrel
