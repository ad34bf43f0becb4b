/*
 * Feeds hand-made USB packets to Kestrel cameras and checks both directions: the frames decoded
 * from them, and the messages and register values that the cameras send out. Receive runs a packet
 * through the decoder and returns its frame, while Written and Registers tell what was sent.
 * Reading Written also empties it, so a comparison covers just the messages since the last one.
 * Internal_ methods are called directly, and their writes can be read at once.
 */
#include "camera-library/core/testing/grey_jpeg_scan_for_tests.h"
#include "camera-library/devices/models/kestrel_r2.h"
#include "camera-library/devices/testing/model_test.h"

namespace Vistrel {
namespace {

using usb_packets::Packet;
using KestrelTest = ModelTest;

TEST_F(KestrelTest, ReadsRunsInHalfPixels) {
  const auto camera = Make<CameraRev7>();
  Packet payload = {0x10, 0x21, 0x40, 0xFF};
  usb_packets::AppendRun(payload, 800, 50, 49);  // ends before it starts
  const auto frame = camera->Receive(usb_packets::Kestrel(0, payload, 0x010203));
  ASSERT_EQ(frame->SegmentCount(), 1);
  EXPECT_EQ(frame->FrameID(), 0x010203);
  EXPECT_EQ(frame->GetSegment(0)->startY, 0x310);
  // The flags 0xFF add high bits to both ends: start 0x721 = 1825 and stop 0x740 = 1856 half
  // pixels, halved to 912 and 928. Hence a length of 16 and a centre of (912 + 927) / 2 = 919.5.
  EXPECT_EQ(frame->GetSegment(0)->startX, 912);
  EXPECT_EQ(frame->GetSegment(0)->length, 16);
  EXPECT_FLOAT_EQ(frame->Object(0)->X(), 919.5);
  EXPECT_EQ(camera->CameraID(), 3);
}

TEST_F(KestrelTest, RefusesDamagedPackets) {
  const struct {
    int type;
    std::size_t damaged_byte;
    const char* report;
  } cases[] = {{0, 5, "Packet Header CRC Fail"},
               {0, 15, "Packet Length Fail"},
               {1, 8, "Grayscale Packet Size Fail"}};
  for (const auto& c : cases) {
    const auto camera = Make<CameraRev7>();
    Packet packet = usb_packets::Kestrel(c.type, {1, 2, 3, 0});
    // Flips a single bit. The camera is new in each case, so a report from an earlier one can't
    // satisfy Shows.
    packet[c.damaged_byte] ^= 4;
    EXPECT_TRUE(camera->Receive(packet)->IsInvalid());
    EXPECT_TRUE(camera->Shows(c.report)) << c.report;
  }
}

TEST_F(KestrelTest, WeighsPrecisionPixelsAndForgetsThemWithTheNextPacket) {
  const auto camera = Make<CameraRev7>();
  // At (300, 260): 255, 255 and, below the threshold of 200, a pixel of half their weight.
  const Packet spot = {200, 0, 0, 0, 44, 4, 5, 255, 255, 144, 0};
  const Vistrel::Frame* first = nullptr;
  {
    const auto frame = camera->Receive(usb_packets::Kestrel(4, spot));
    ASSERT_EQ(frame->ObjectCount(), 1);
    // Weights 1, 1 and 0.5 at columns 300 to 302 give (300 + 301 + 151) / 2.5 = 300.8 and an area
    // of 2.5.
    EXPECT_NEAR(frame->Object(0)->X(), 300.8, 0.01);
    EXPECT_FLOAT_EQ(frame->Object(0)->Y(), 260);
    EXPECT_NEAR(frame->Object(0)->Area(), 2.5, 0.01);
    // The block ends here to give the frame back, so that the next packet gets the same one and
    // has to wipe the old spot.
    first = frame.get();
  }
  // The second record lies below the image, which ends the packet.
  const Packet other = {200, 0, 0, 0, 9, 9, 0, 255, 0, 9, 250, 4, 255, 0, 20, 20, 0, 255, 0};
  const auto frame = camera->Receive(usb_packets::Kestrel(4, other));
  ASSERT_EQ(frame.get(), first);
  EXPECT_EQ(frame->ObjectCount(), 1);
  const std::span image(frame->GetGrayscaleData(), frame->GetGrayscaleDataSize());
  // Just the pixel at (9, 9) is set: the spot is gone, row 250 + 256 = 506 lies outside, and the
  // good record behind it isn't read.
  EXPECT_EQ(std::ranges::count(image, 0), 640 * 480 - 1);
}

TEST_F(KestrelTest, SkipsFrameIDsAtLowerRates) {
  const auto camera = Make<CameraRev7>();
  camera->SetFrameRate(50);
  camera->Internal_SetFrameDecimation(3);
  // A decimation of 3 keeps one frame in four, and 50 / 4 is 12 in integers.
  EXPECT_EQ(camera->ActualFrameRate(), 12);
  EXPECT_TRUE(camera->ExpectFrameID(3));  // it isn't running
  EXPECT_EQ(camera->Receive(usb_packets::Kestrel(0, {}, 252))->FrameID(), 253);
  // Counted on from 253 in steps of 8: 261, 269 and 277.
  for (int id = 254; id < 280; ++id) EXPECT_EQ(camera->ExpectFrameID(id), id % 8 == 5) << id;
}

TEST_F(KestrelTest, AsksTheDeviceForItsNumber) {
  const auto camera = std::make_unique<OnScript<CameraRev7>>(usb_device::Working());
  EXPECT_TRUE(Eventually([&] { return camera->CameraID() == 0x1207; }));
  EXPECT_TRUE(camera->CameraIDValid());

  const auto lost = Make<CameraRev7>();
  lost->IncomingDisconnect();
  EXPECT_EQ(lost->CameraID(), 0);
  EXPECT_FALSE(lost->CameraIDValid());
}

TEST_F(KestrelTest, WritesItsImagerInTwoHalves) {
  const auto camera = Make<CameraRev7>();
  camera->Internal_SetExposure(0x1E0);
  EXPECT_TRUE(camera->SetCameraParameter("AECRATE", 1));
  EXPECT_FALSE(camera->SetCameraParameter("focus", 1));
  // 0x1E0 goes out high half first: 0x01 with the register's own number, then 0xE0 under 0xF0. The
  // unknown name leaves no message.
  EXPECT_EQ(camera->Written(), (Messages{{0x19, 20, 15, 0, 1},
                                         {0x23, 0x90, 0x0B, 0x01, 0x01, 0x3C},
                                         {0x23, 0x90, 0xF0, 0xE0, 0x01, 0x3C},
                                         {0x19, 20, 15, 0, 0},
                                         {0x23, 0x90, 166, 0, 0x01, 0x3C},
                                         {0x23, 0x90, 0xF0, 15, 0x01, 0x3C}}));
  camera->SetIntensity(16);
  EXPECT_EQ(camera->Registers(), (Registers{{4, 15}}));
  camera->SetContinuousIR(true);
  camera->SetVideoType(eVideoMode::kMJPEG);  // which it doesn't have
  EXPECT_EQ(camera->Registers(), (Registers{{4, 7}}));
}

TEST_F(KestrelTest, GetsHighPowerOnlyOnAHub) {
  const struct {
    int serial;
    bool on_hub;
    std::uint8_t power;
  } cases[] = {{142897, true, 65}, {142898, true, 47}, {142898, false, 106}};
  for (const auto& c : cases) {
    const auto camera = Make<CameraRev12>(c.serial);
    if (c.on_hub) camera->input.parent.id = {0x6b42, 0x1000};
    camera->Internal_InitializeCamera();
    EXPECT_EQ(camera->Written().front(), (Packet{0x23, 0x5C, c.power, c.power}));
    EXPECT_EQ(camera->HighPowerMode(), c.on_hub);
    camera->SetHighPowerMode(true);
    camera->SetHighPowerMode(false);
    // On a hub the mode is already on, so only switching it off writes something; elsewhere
    // neither call does.
    EXPECT_EQ(camera->Written(), (c.on_hub ? Messages{{0x23, 0x5C, 106, 106}} : Messages{}));
  }
}

TEST_F(KestrelTest, JoinsGogglesThatAreAlreadySet) {
  // The settings exist before the camera does, so it has to fetch them during its own
  // initialisation.
  CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kGoggles, .cameraExposure = 33, .cameraRate = 26});
  const auto camera = Make<CameraRev12>();
  camera->Internal_InitializeCamera();
  Registers registers = camera->Registers();
  EXPECT_EQ(camera->Exposure(), 33);
  EXPECT_EQ(registers[32], 50);
  EXPECT_EQ(registers[23], 1);
}

TEST_F(KestrelTest, ANewUploadLeavesAnInitialisedCameraAsItIs) {
  const auto camera = Make<CameraRev14>(1234, 5);
  camera->Internal_InitializeCameraComplete();
  camera->Internal_InitializeFPGA();
  EXPECT_TRUE(camera->IsInitilized());
  // Rounded up to whole chunks of 255 bytes: 598 of them, the last with 118 bytes, and one more
  // message.
  EXPECT_EQ(camera->Written().size(), 1 + (152353 + 254) / 255);  // and no status read
}

TEST_F(KestrelTest, DecodesMJPEGAtOnceOrWhenAsked) {
  for (const bool late : {false, true}) {
    const auto camera = Make<CameraRev12>();
    camera->SetLateMJPEGDecompression(late);
    const auto frame = camera->Receive(usb_packets::Kestrel(0x86, GreyJpegScan(640, 480, 15)));
    EXPECT_EQ(frame->MJPEGQuality(), 100);
    ASSERT_EQ(frame->GetGrayscaleDataSize(), 640 * 480);
    // This has to be looked at before GetGrayscaleData, which decodes a late picture on request.
    EXPECT_EQ(frame->GetLateDecodeBuffer()[0] == 0, late);
    EXPECT_GT(frame->GetGrayscaleData()[640 * 480 - 1], 128);
  }
}

}  // namespace
}  // namespace Vistrel
