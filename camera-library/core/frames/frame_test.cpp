/*
 * Exercises a frame's life with a camera that records what the frame asks of it: holding and
 * returning, dropping bad blobs, keeping image and packet buffers, decoding late, copying, and
 * reading synchronisation data and focus. The fixture owns the frame, so the camera's release hook
 * merely notes the pointer. Tests fill the frame through its setters as a packet reader would,
 * raising the counts by hand after the entries are written. The time code's text form is tested
 * apart from the frame.
 */
#include "camera-library/core/frames/frame.h"

#include <gtest/gtest.h>

#include <memory>
#include <numeric>
#include <vector>

#include "camera-library/core/frames/frame_camera.h"

namespace Vistrel {
namespace {

using Buffer = std::vector<std::uint8_t>;

struct PoolingCamera : FrameCamera {
  Window ImageWindow() const override { return window; }
  // One blocked pixel in whole coordinates, so that blobs at 7.9 or 7.5 show that positions are
  // truncated, not rounded.
  bool IsBlocked(int x, int y) const override { return x == 7 && y == 8; }
  void ReleaseFrame(Frame* frame) override { released.push_back(frame); }
  bool LateMJPEGDecompression() const override { return true; }
  void LateProcessMJPEGPacket(Frame* frame) override {
    ++decodes;
    // Leaves a trace of the packet in the image. The hook itself asks for the image, so the frame
    // must not begin a second decode from inside this call.
    frame->GetGrayscaleData()[0] = frame->PacketData()[0];
  }

  Window window;
  std::vector<Frame*> released;
  int decodes = 0;
};

class FrameTest : public testing::Test {
 protected:
  FrameTest() { frame_->SetCamera(&camera_); }

  void AddObject(float x, float y, float area = 10) {
    // The entry just past the count is filled first and becomes visible when the count is raised.
    cObject& object = *frame_->Object(frame_->ObjectCount());
    object.Clear();
    object.SetObject(x, y, area, 1024);
    frame_->SetObjectCount(frame_->ObjectCount() + 1);
  }

  // Declared first, so the frame is destroyed while its camera still exists.
  PoolingCamera camera_;
  std::unique_ptr<Frame> frame_ = std::make_unique<Frame>();
};

TEST_F(FrameTest, TheLastHolderReturnsItToTheCamera) {
  frame_->AddRef();
  frame_->AddRef();
  // One of two holders lets go, which must not yet return the frame.
  frame_->Release();
  EXPECT_TRUE(camera_.released.empty());
  frame_->Release();
  EXPECT_EQ(camera_.released, std::vector{frame_.get()});
}

TEST_F(FrameTest, TheLastObjectTakesTheRemovedOnesPlace) {
  for (float x : {1, 2, 3}) AddObject(x, 0);
  // With three blobs, 3 is one past the end; this and -1 must change nothing. Removing 0 then
  // moves the last blob, at x = 3, into the gap, so order isn't kept.
  frame_->RemoveObject(3);
  frame_->RemoveObject(-1);
  frame_->RemoveObject(0);
  ASSERT_EQ(frame_->ObjectCount(), 2);
  EXPECT_FLOAT_EQ(frame_->Object(0)->X(), 3);
}

TEST_F(FrameTest, HouseKeepingDropsMaskedAndBrokenObjects) {
  // Unwanted blobs stand at both ends of the list. Since a removal moves the last blob into the
  // gap, the one moved in has to be examined as well; just the blob at (1, 2) may remain.
  AddObject(7.9f, 8.9f);  // masked
  AddObject(1, 2);
  AddObject(1, 2, 0);  // 0/0
  AddObject(7.5f, 8.5f);
  frame_->Object(frame_->ObjectCount())->ProcessObjectData(5, 5, 0);  // 5/0
  frame_->SetObjectCount(frame_->ObjectCount() + 1);
  frame_->HouseKeeping();
  ASSERT_EQ(frame_->ObjectCount(), 1);
  EXPECT_FLOAT_EQ(frame_->Object(0)->Y(), 2);
}

TEST_F(FrameTest, HouseKeepingFreesTheImageOfAFrameWithoutOne) {
  // The mode, and the bytes that must be left of a 12-byte image after housekeeping.
  const std::pair<eVideoMode, std::size_t> cases[] = {
      {eVideoMode::kGrayscale, 12}, {eVideoMode::kInterleavedGrayscale, 12},
      {eVideoMode::kPrecision, 12}, {eVideoMode::kMJPEG, 12},
      {eVideoMode::kBitPacked, 0},  {eVideoMode::kSegment, 0},
      {eVideoMode::kObject, 0},     {eVideoMode::kNone, 0}};
  for (const auto& [type, size] : cases) {
    // Repeated in each round, because the round before may have freed the image.
    frame_->PrepareFrameBuffer(12, true);
    frame_->SetFrameType(type);
    frame_->HouseKeeping();
    EXPECT_EQ(frame_->GetGrayscaleDataSize(), size) << static_cast<int>(type);
  }
}

TEST_F(FrameTest, TakesImagesOfAnyLength) {
  frame_->PrepareFrameBuffer(4, true);
  EXPECT_TRUE(frame_->IsGrayscaleClear());
  // One byte more than the buffer holds; the 5 is cut off.
  frame_->FillFrameBuffer(Buffer{1, 2, 3, 4, 5});
  frame_->PrepareFrameBuffer(4, true);
  EXPECT_EQ(frame_->GetGrayscaleData()[3], 4) << "the same size keeps the image";
  // A shorter source clears the rest, so 2, 3 and 4 of the earlier image must not survive.
  frame_->FillFrameBuffer(Buffer{9});
  EXPECT_EQ(Buffer(frame_->GetGrayscaleData(), frame_->GetGrayscaleData() + 4),
            (Buffer{9, 0, 0, 0}));
  EXPECT_FALSE(frame_->IsGrayscaleClear());
}

TEST_F(FrameTest, ReusesItsBuffersFrameAfterFrame) {
  frame_->PrepareFrameBuffer(100, false);
  frame_->FillPacketData(Buffer(10, 1));
  // The addresses are compared later: unchanged ones show that neither Clear nor a packet of full
  // size allocated again.
  const auto* image = frame_->GetGrayscaleData();
  const auto* packet = frame_->PacketData();

  frame_->Clear();
  EXPECT_EQ(frame_->PacketData(), nullptr) << "an old packet must not pass for the new one";
  frame_->FillPacketData(Buffer(Frame::kMaxPacketBytes, 2));
  EXPECT_EQ(frame_->PacketData(), packet);
  EXPECT_EQ(frame_->GetGrayscaleData(), image);

  // One byte over the limit leaves no packet at all, not a shortened one.
  frame_->FillPacketData(Buffer(Frame::kMaxPacketBytes + 1));
  EXPECT_EQ(frame_->PacketDataSize(), 0);
}

TEST_F(FrameTest, DecodesALeftOverImageOnce) {
  frame_->Clear();
  frame_->SetFrameType(eVideoMode::kMJPEG);
  frame_->PrepareFrameBuffer(4, false);
  frame_->FillPacketData(Buffer{42});
  // This accessor doesn't set off the decoding, so the byte is still 0; the next line does, and
  // turns it into 42. Swapping the two would hide the difference.
  EXPECT_EQ(frame_->GetLateDecodeBuffer()[0], 0);
  EXPECT_EQ(frame_->GetGrayscaleData()[0], 42);
  frame_->GetGrayscaleData();
  EXPECT_EQ(camera_.decodes, 1);
}

TEST_F(FrameTest, ACopyStandsOnItsOwn) {
  frame_->Clear();
  frame_->SetFrameID(77);
  frame_->SetFrameType(eVideoMode::kGrayscale);
  frame_->PrepareFrameBuffer(3, false);
  frame_->FillFrameBuffer(Buffer{1, 2, 3});
  frame_->FillPacketData(Buffer{4, 5});
  frame_->AddRef();
  // Two blobs that turned out to be one.
  for (int i = 0; i < 2; ++i) {
    frame_->GetSegment(i)->SetSegment(10, i, 13);
    frame_->Object(i)->AddSegment(frame_->GetSegment(i));
  }
  // Blob 0 now holds both runs, while the second run still names blob 1 as its object and blob 1
  // points on to blob 0. The copy has to reproduce this web among its own entries.
  frame_->Object(0)->AddSegmentList(frame_->Object(1));
  frame_->GetLink(0)->SetLink(frame_->Object(0), frame_->Object(1));
  frame_->SetSegmentCount(2);
  frame_->SetObjectCount(2);
  // Object packets declare any number of links without filling them in.
  frame_->SetLinkCount(30000);

  auto copy = std::make_unique<Frame>();
  copy->CopyContentsFrom(*frame_);
  // The original goes before the checks, so a pointer that still led into it would dangle.
  frame_.reset();

  // Holders and camera belong to the original alone, although it had one of each.
  EXPECT_EQ(copy->RefCount(), 0);
  EXPECT_EQ(copy->GetCamera(), nullptr);
  EXPECT_EQ(copy->FrameID(), 77);
  EXPECT_EQ(copy->GetGrayscaleData()[2], 3);
  EXPECT_EQ(copy->PacketData()[1], 5);
  EXPECT_EQ(copy->GetLink(0)->GetSlave(), copy->Object(1));
  EXPECT_EQ(copy->Object(1)->AggregationObject(), copy->Object(0));
  EXPECT_EQ(copy->GetSegment(1)->object, copy->Object(1));
  EXPECT_EQ(copy->Object(0)->SegmentTail(), copy->GetSegment(1));
  copy->Object(0)->ProcessLineSegments();
  // Two runs from 10 to 13 are 4 pixels each, 8 in all.
  EXPECT_FLOAT_EQ(copy->Object(0)->Area(), 8);
  // In a grayscale frame the quadrants are all reported as 1, and 1 / 1 is 1.
  EXPECT_EQ(copy->Object(0)->Roundness(), 1);  // asks the copy for its type
}

TEST_F(FrameTest, SynchronisationCountsOnlyWhenTheDeviceSaysSo) {
  frame_->SetTimeCode(0x01020304, 0x80000105);
  const struct {
    int info;
    bool time_code, recording, locked;
  } cases[] = {{0b1110, false, false, false},
               {0b0011, true, false, false},
               {0b0101, false, true, false},
               {0b1001, false, false, true}};
  for (const auto& c : cases) {
    frame_->SetSyncInfo(static_cast<std::uint8_t>(c.info));
    EXPECT_EQ(frame_->IsTimeCodeValid(), c.time_code) << c.info;
    EXPECT_EQ(frame_->TimeCode().valid, c.time_code) << c.info;
    EXPECT_EQ(frame_->TimeCode().timeCodeWord, c.time_code ? 0x01020304u : 0u) << c.info;
    EXPECT_EQ(frame_->TimeCode().flag, c.time_code ? 1 : 0) << c.info;
    EXPECT_EQ(frame_->IsRecording(), c.recording) << c.info;
    EXPECT_EQ(frame_->IsExternalLocked(), c.locked) << c.info;
  }
}

TEST_F(FrameTest, TakesSixInputPeriodsAtMost) {
  // Nine periods, numbered from 1, so index 5 holds 6; the last three have no place.
  std::vector<std::uint32_t> periods(9);
  std::iota(periods.begin(), periods.end(), 1);
  frame_->SetSyncInputRates(periods);
  EXPECT_EQ(frame_->SyncInputPeriod(5), 6u);
  frame_->SetSyncLockInfo(3, 100000, true);
  EXPECT_FLOAT_EQ(frame_->LockFrequency(), 1000);
  // A period of 0 must give a frequency of 0 and not a division by zero.
  frame_->SetSyncLockInfo(3, 0, true);
  EXPECT_EQ(frame_->LockFrequency(), 0);
}

TEST_F(FrameTest, FocusRisesWithTheStepsInsideTheBorder) {
  constexpr int kSide = 30;
  camera_.window.SetExtents(0, 0, kSide - 1, kSide - 1);
  frame_->SetFrameType(eVideoMode::kGrayscale);
  EXPECT_EQ(frame_->CalculateFocusValue(), 0) << "no image";

  frame_->PrepareFrameBuffer(kSide * kSide, true);
  // The side is even, so every row starts with 200 and the stripes are vertical: steps occur
  // between columns, none between rows.
  for (int i = 0; i < kSide * kSide; i += 2) frame_->GetGrayscaleData()[i] = 200;  // stripes
  // The inner 10 x 10 pixels hold 10 rows of 9 steps of 200, 18000 in sum. Scaled, that is 0.18,
  // of which 0.6 enters the running value: 0.108. The result is its cube.
  const double first = 10 * 9 * 200 / 100000.0 * 0.6;
  EXPECT_NEAR(frame_->CalculateFocusValue(), first * first * first, 1e-12);
  // The same image again keeps 0.4 of the old value: 0.108 + 0.0432 = 0.1512. Calls therefore
  // depend on the ones before.
  const double second = first + first * 0.4;
  EXPECT_NEAR(frame_->CalculateFocusValue(), second * second * second, 1e-12);

  frame_->SetFrameType(eVideoMode::kPrecision);
  EXPECT_EQ(frame_->CalculateFocusValue(), 0);
}

TEST(TimeCode, ReadsWithLeadingZeros) {
  // Sub-frames are padded to two digits but may grow to three.
  const std::pair<int, const char*> cases[] = {{5, "01:02:03:04.05"}, {120, "01:02:03:04.120"}};
  for (const auto& [sub_frame, expected] : cases) {
    char text[32];
    sTimeCode{0x01020304, sub_frame, 0, true}.Stringify(text, sizeof text);
    EXPECT_STREQ(text, expected);
  }
  // Room for five characters and the terminator, so the text is cut after the minutes.
  char small[6];
  sTimeCode{0x01020304, 0, 0, true}.Stringify(small, sizeof small);
  EXPECT_STREQ(small, "01:02");
}

}  // namespace
}  // namespace Vistrel
