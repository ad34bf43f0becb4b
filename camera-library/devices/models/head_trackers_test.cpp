/*
 * Feeds hand-made transfers to scripted cameras of revisions 4, 5 and 9 and compares the frames,
 * messages and registers that come out. TrackerTransfer packs words into the blocks that the
 * word-stream trackers read, while the Nodwise5 packets come from a helper of the test library.
 * Some checks count the free frames of the pool, so a frame that a test still holds, or that the
 * camera keeps open, changes their result.
 */
#include "camera-library/devices/models/head_trackers.h"

#include "camera-library/devices/models/nodwise5.h"
#include "camera-library/devices/testing/model_test.h"

namespace Vistrel {
namespace {

using usb_packets::Packet;
using HeadTrackerTest = ModelTest;

// Revision 5 reads the same bytes as row 277 and half pixels 246 to 278, so both revisions accept
// this word.
const Packet kTrackerRun = {0x20, 0x40, 0x60, 0xE0};
const Packet kTrackerEnd = {0, 0, 0, 0};

// Fifteen words to a block.
Packet TrackerTransfer(const std::vector<Packet>& words) {
  Packet transfer;
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (i % 15 == 0) {
      // Pads the block before to 64 bytes, as fifteen words and the header make only 62. The last
      // block stays short.
      transfer.resize(i / 15 * 64);
      const int count = static_cast<int>(std::min<std::size_t>(words.size() - i, 15));
      usb_packets::Append(transfer, {2 + 4 * count, 0x1C});
    }
    usb_packets::Append(transfer, words[i]);
  }
  return transfer;
}

TEST_F(HeadTrackerTest, KeepsAFrameOpenUntilItsZeroWord) {
  const auto camera = Make<CameraRev4>();
  EXPECT_EQ(camera->Receive(TrackerTransfer(std::vector(20, kTrackerRun))), nullptr);
  // The second word ends before it starts.
  EXPECT_EQ(camera->Receive(TrackerTransfer({kTrackerRun, {9, 60, 50, 0}})), nullptr);
  const auto frame = camera->Receive(TrackerTransfer({kTrackerRun, kTrackerEnd, kTrackerRun}));
  ASSERT_NE(frame, nullptr);
  // 20 + 1 + 1: neither the refused word nor the run behind the zero word counts.
  EXPECT_EQ(frame->SegmentCount(), 22);
  EXPECT_EQ(frame->GetSegment(21)->startY, 276);
  EXPECT_EQ(frame->GetSegment(21)->startX, 278);
  EXPECT_EQ(frame->GetSegment(21)->length, 33);
  EXPECT_EQ(camera->SwitchState(), 0x0C);
  // The first frame had number 0, so these run from 1 to 255 and then back to 0.
  for (int i = 1; i <= 256; ++i) {
    ASSERT_EQ(camera->Receive(TrackerTransfer({kTrackerEnd}))->FrameID(), i % 256);
  }
}

TEST_F(HeadTrackerTest, ABlockHasAtMostFifteenWords) {
  const auto camera = Make<CameraRev4>();
  std::vector words(16, kTrackerRun);
  words.push_back(kTrackerEnd);
  Packet transfer = TrackerTransfer(words);
  // Without the cap at 64 bytes, the reader would take the padding and the next block's header for
  // another word.
  transfer[0] = 127;
  EXPECT_EQ(camera->Receive(transfer)->SegmentCount(), 16);
}

TEST_F(HeadTrackerTest, Revision5GoesOnWithTheNextFrameUnlessThePoolIsFlushed) {
  const auto camera = Make<CameraRev5>();
  const Packet run = {111, 75, 80, 0};  // row 100, half pixels 1 to 6
  // The two runs behind the zero word go into the next frame, which the following transfer ends.
  EXPECT_EQ(camera->Receive(TrackerTransfer({run, kTrackerEnd, run, run}))->SegmentCount(), 1);
  {
    const auto frame = camera->Receive(TrackerTransfer({kTrackerEnd, run}));
    EXPECT_EQ(frame->SegmentCount(), 2);
    EXPECT_EQ(frame->FrameID(), 1);
    EXPECT_FLOAT_EQ(frame->Object(0)->X(), 1.5);
    EXPECT_FLOAT_EQ(frame->Object(0)->Y(), 100);
  }
  camera->FlushFrameQueue();
  // The flush took the run sent just before, so this frame ends empty.
  EXPECT_EQ(camera->Receive(TrackerTransfer({kTrackerEnd}))->SegmentCount(), 0);
  EXPECT_EQ(camera->AvailableFrames(), Synchronizer::kCapacity - 1);  // the next one is open
}

// The camera manager frees a camera that has gone once all its frames are back.
TEST_F(HeadTrackerTest, KeepsNoFrameOpenWhenTheDeviceHasGone) {
  const auto check = [](auto end) {
    const auto camera = Make<CameraRev5>();
    camera->Receive(TrackerTransfer({kTrackerRun}));
    EXPECT_EQ(camera->AvailableFrames(), Synchronizer::kCapacity - 1);
    end(*camera);
    camera->Receive(TrackerTransfer({kTrackerRun}));
    EXPECT_EQ(camera->AvailableFrames(), Synchronizer::kCapacity);
  };
  check([](Camera& camera) { camera.IncomingDisconnect(); });
  check([](Camera& camera) { camera.Shutdown(); });
}

TEST_F(HeadTrackerTest, AFullFrameStillEnds) {
  const auto check = [](const auto& camera) {
    // These are more words than a frame holds, and reading stops at the one that fills it. The
    // next transfer's run is passed over, but its zero word still ends the frame.
    EXPECT_EQ(camera->Receive(TrackerTransfer(std::vector(4010, kTrackerRun))), nullptr);
    EXPECT_TRUE(camera->Shows("Segment Overflow"));
    const auto frame = camera->Receive(TrackerTransfer({kTrackerRun, kTrackerEnd}));
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(frame->SegmentCount(), Frame::kMaxSegments);
  };
  check(Make<CameraRev4>());
  check(Make<CameraRev5>());
}

TEST_F(HeadTrackerTest, Revision5PlaysStoredBlobsBack) {
  const auto camera = Make<CameraRev5>();
  const auto live = camera->Receive(TrackerTransfer({{111, 75, 80, 0}, kTrackerEnd}));
  const CompressedFrameOptions blobs_only{1};
  // Stored with an object but no runs, the frame takes the object-only branch of
  // IncomingCompressedFrame.
  const std::unique_ptr<Frame> frame(camera->DecompressFrame(CompressedFrame(*live, &blobs_only)));
  ASSERT_EQ(frame->ObjectCount(), 1);
  EXPECT_FLOAT_EQ(frame->Object(0)->X(), 1.5);
}

TEST_F(HeadTrackerTest, ShuttingDownEndsTheCommandThread) {
  const auto check = [](const auto& camera) {
    camera->SetThreshold(99);
    camera->Shutdown();
    // The threshold set before the shutdown still goes out first, ahead of the light and the
    // shutdown notice; the one set afterwards changes nothing.
    EXPECT_THAT(camera->input.TakeWritten(),
                testing::ElementsAre(testing::_, Packet{0x10, 0, 0x80}, Packet{0x1B}));
    camera->SetThreshold(100);
    camera->Written();
    EXPECT_EQ(camera->Threshold(), 99);
    EXPECT_TRUE(camera->IsDisconnected());
  };
  check(Make<CameraRev5>());
  check(Make<CameraRev9>());
}

TEST_F(HeadTrackerTest, Nodwise5NeverTakesItsTrailerForAMarker) {
  const auto camera = Make<CameraRev9>();
  {
    const auto frame = camera->Receive(usb_packets::Nodwise(0, {7, 10, 13, 0x04}, 200));
    ASSERT_EQ(frame->ObjectCount(), 1);
    EXPECT_EQ(frame->FrameID(), 200);
    EXPECT_FLOAT_EQ(frame->Object(0)->X(), 5.5);
    EXPECT_FLOAT_EQ(frame->Object(0)->Y(), 263);
  }
  {
    // Column 600, row 0, 4 pixels, weight 400, column sum 500; then half a record.
    const Packet records = {150, 0, 0, 0x20, 0, 250, 0x01, 0x90, 1, 0, 0, 0x20};
    const auto frame = camera->Receive(usb_packets::Nodwise(5, records));
    ASSERT_EQ(frame->ObjectCount(), 1);
    // 600 + 500 / 400; the half record adds no object.
    EXPECT_FLOAT_EQ(frame->Object(0)->X(), 601.25);
  }
  const auto unknown = camera->Receive(usb_packets::Nodwise(9, {}));
  EXPECT_TRUE(unknown->IsInvalid());
  EXPECT_EQ(unknown->ObjectCount(), 0);
}

TEST_F(HeadTrackerTest, Nodwise5StartsANewImageAfterOtherPackets) {
  const auto camera = Make<CameraRev9>();
  const auto pixels_set = [&](int row_phase, int column_phase) {
    Packet payload(1 + 1600, 9);
    // Row phase 2 and column phase 63 make 2 * 64 + 63 = 191. The 1600 pixels lie 64 columns and 3
    // rows apart, ten in each of 160 rows; row phase 3 puts the last of these at row 480, so ten
    // pixels are lost and 1590 stay.
    payload[0] = static_cast<std::uint8_t>(row_phase << 6 | column_phase);
    const auto frame = camera->Receive(usb_packets::Nodwise(3, payload));
    EXPECT_EQ(frame->GetGrayscaleData()[(row_phase + 3) * 640 + column_phase + 64], 9);
    return std::count(frame->GetGrayscaleData(), frame->GetGrayscaleData() + 640 * 480, 9);
  };
  EXPECT_EQ(pixels_set(2, 63), 1600);
  EXPECT_EQ(pixels_set(3, 0), 1600 + 1590);  // its last row lies below the image
  camera->Receive(usb_packets::Nodwise(0, {}));
  // Only the new pixels are left, because the packet in between ended the old image.
  EXPECT_EQ(pixels_set(0, 0), 1600);
}

TEST_F(HeadTrackerTest, Nodwise5KeepsItsLightsAndTheirBrightnessApart) {
  const auto camera = Make<CameraRev9>();
  camera->SetAllLED(eStatusLEDs{0x33});
  camera->SetLED(eStatusLEDs{0x02}, false);
  camera->SetStatusIntensity(100);
  camera->SetIntensity(7);
  // 0x33 without 0x02 leaves 0x31 in the low byte of register 4.
  EXPECT_EQ(camera->Registers(), (Registers{{4, 0x231}, {9, 769}}));
  camera->SetExposure(600);
  EXPECT_EQ(camera->Written(),
            (Messages{{0x23, 0x42, 0x08, 1, 0, 0}, {0x23, 0x42, 0x10, 0xDF, 0, 0}}));
}

}  // namespace
}  // namespace Vistrel
