/*
 * Drives camera objects without hardware: a test calls a setter or feeds in a packet built by
 * usb_packets, then compares the messages, the register values or the frame that result. The kind
 * of hub is set straight on the camera, since both its timing and its light depend on it.
 */
#include "camera-library/devices/models/osprey.h"

#include "camera-library/devices/testing/model_test.h"

namespace Vistrel {
namespace {

using usb_packets::Packet;
using OspreyTest = ModelTest;

TEST_F(OspreyTest, AlignsItsWindowAndPlacesRunsInIt) {
  const auto camera = Make<CameraRev21>();
  // The first two messages hold blocks of 8: columns 3 to 0x9F are 24 to 1279, and row block 1
  // would be 8, which is sent as a pixel row like the 0x3FF, or 1023, after it. Registers 14 and
  // 15 get 1279 with 0x8000 added, and 1023.
  camera->SetWindow(2000, 10, 27, 1017);
  EXPECT_EQ(camera->Written(), (Messages{{0x21, 1, 0, 0x9F, 0x03, 0x1E},
                                         {0x21, 1, 1, 0, 8, 0x1E},
                                         {0x21, 1, 2, 0x03, 0xFF, 0x1E},
                                         {0x19, 14, 16, 0x84, 0xFF},
                                         {0x19, 15, 16, 0x03, 0xFF}}));
  Packet payload;
  // A run in row 1000 from column 1100 to 1104, so its centre is 1102. Positions count from the
  // window's corner, hence the 24 and 8 below.
  usb_packets::AppendRun(payload, 1000, 1100, 1104);
  const auto frame = camera->Receive(usb_packets::Kestrel(0, payload));
  EXPECT_FLOAT_EQ(frame->Object(0)->X(), 24 + 1102);
  EXPECT_FLOAT_EQ(frame->Object(0)->Y(), 8 + 1000);
}

TEST_F(OspreyTest, TimesItselfByTheRateThatPacesIt) {
  const struct {
    eJunctraConnectivity hub;
    // A decimation of n divides the hub's rate by n + 1. Rates of 20 and 25 get the timing of 30,
    // and 500 gets that of 120.
    int own_rate, decimation, timing;
  } cases[] = {{eJunctraConnectivity::kHub, 120, 1, 1631},  // half of the hub's 100
               {eJunctraConnectivity::kNone, 120, 0, 397},
               {eJunctraConnectivity::kNone, 32, 0, 2835},
               {eJunctraConnectivity::kNone, 30, 0, 3035},
               {eJunctraConnectivity::kNone, 20, 0, 3035},  // the slowest that is known
               {eJunctraConnectivity::kHub, 120, 3, 3035},  // a quarter of the hub's 100
               {eJunctraConnectivity::kNone, 500, 0, 397}};
  for (const auto& c : cases) {
    const auto camera = Make<CameraRev21>();
    camera->junctra_connectivity_ = c.hub;
    camera->SetFrameRate(c.own_rate);
    camera->SetFrameDecimation(c.decimation);
    EXPECT_EQ(camera->Registers()[56], c.timing);
  }
  const auto camera = Make<CameraRev21>();
  EXPECT_EQ(camera->MaximumExposureValue(), 7500);
  camera->SetFrameRate(0);
  EXPECT_EQ(camera->MaximumExposureValue(), 1);
  EXPECT_EQ(camera->Registers()[18], 0);
}

TEST_F(OspreyTest, HasLightOnlyOnANewHub) {
  const auto camera = Make<CameraRev21>();
  camera->junctra_connectivity_ = eJunctraConnectivity::kHub;
  camera->SetIntensity(5);
  camera->Internal_SetIntensity(5);
  // Neither this write to register 7 nor an intensity in register 4 shows up without a new hub.
  camera->FPGARegWrite(7, 16, 1, "");
  EXPECT_EQ(camera->Registers(), (Registers{{39, 1}}));
  camera->junctra_connectivity_ = eJunctraConnectivity::kNewHub;
  camera->SetIntensity(5);
  EXPECT_EQ(camera->Registers(), (Registers{{4, 21}, {39, 1}}));
}

TEST_F(OspreyTest, AssemblesInterleavedRowsAndRefusesImagesOfTheWrongSize) {
  const auto camera = Make<CameraRev21>();
  camera->Internal_SetWindow(0, 0, 15, 15);
  for (const std::uint8_t phase : {7, 2}) {
    // Four bytes come ahead of two rows of 16 pixels. All bytes are the phase number, so it names
    // the phase and is the pixel value too.
    Packet payload(4 + 16 * 2, phase);
    const auto frame = camera->Receive(usb_packets::Kestrel(3, payload));
    ASSERT_EQ(frame->GetGrayscaleDataSize(), 16 * 16);
    EXPECT_EQ(frame->GetGrayscaleData()[15 * 16 + 15], 7);
    // Row 10 belongs to phase 2 and is still 0 after phase 7. Row 15 keeps its 7 through the
    // second packet.
    EXPECT_EQ(frame->GetGrayscaleData()[10 * 16], phase == 2 ? 2 : 0);
  }
  for (const int type : {1, 3}) {
    const auto frame = camera->Receive(usb_packets::Kestrel(type, Packet(16 * 16, 1)));
    EXPECT_TRUE(frame->IsInvalid());
    EXPECT_EQ(frame->GetGrayscaleData(), nullptr);
  }
}

TEST_F(OspreyTest, ReadsObjectsMJPEGQualityAndItsButton) {
  // Declared ahead of the camera, so it is destroyed after the camera that it listens to.
  struct Presses : cCameraListener {
    void ButtonPressed() override { ++count; }
    int count = 0;
  } presses;
  const auto camera = Make<CameraRev21>();
  camera->AttachListener(&presses);
  Packet payload;
  // 600 records fill the frame to its limit, and the roundness of 1.7 comes out as 1.
  for (int i = 0; i < 600; ++i) usb_packets::AppendObjectRecord(payload, 1200.25f, 7, 1.7f, 12);
  for (const int button : {1, 1, 0, 1}) {
    const auto frame = camera->Receive(usb_packets::Kestrel(2, payload, 1, button));
    ASSERT_EQ(frame->ObjectCount(), Frame::kMaxObjects);
    EXPECT_FLOAT_EQ(frame->Object(499)->X(), 1200.25f);
    EXPECT_EQ(frame->Object(499)->Roundness(), 1);
  }
  EXPECT_EQ(presses.count, 2);

  camera->SetLateMJPEGDecompression(true);
  const auto frame = camera->Receive(usb_packets::Kestrel(0x87, {0}));
  EXPECT_EQ(frame->FrameType(), eVideoMode::kMJPEG);
  EXPECT_EQ(frame->MJPEGQuality(), 75);
  EXPECT_GT(frame->PacketDataSize(), 0);
}

TEST_F(OspreyTest, IsNotWaitedForWhileItStalls) {
  const auto camera = Make<CameraRev21>();
  camera->Receive(usb_packets::Kestrel(0, {}));
  // The stall sets in some time after the last frame, so the test polls for it.
  EXPECT_TRUE(Eventually([&] { return !camera->ExpectFrameID(2); }));
  CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kCustom});  // a trigger may pause
  EXPECT_TRUE(camera->ExpectFrameID(2));
}

TEST_F(OspreyTest, ReportsItsVersionsAndSaysGoodbye) {
  const auto camera = Make<CameraRev21>();
  camera->Internal_ValidateImagerConfig(Packet{0x20, 0, 0, 0, 0, 2, 4, 5, 0x44, 0x39, 0, 0});
  EXPECT_THAT(camera->FirmwareVersion(), testing::ElementsAre(4, 5, 0, 0));
  EXPECT_THAT(camera->FPGAVersion(), testing::ElementsAre(2, 2, 3, 9));
  camera->Shutdown();
  EXPECT_EQ(camera->input.TakeWritten().back(), (Packet{0x1B, 0, 2}));
}

}  // namespace
}  // namespace Vistrel
