/*
 * Checks how a CompressedFrame is built from a Frame, written as bytes, loaded again and copied
 * into a Frame. The fixture prepares one frame with a fake camera; the tests compare its stream
 * with hand-written bytes, or alter the stream and load that. Offsets into the stream are plain
 * numbers here, so a change of the layout affects several tests.
 */
#include "camera-library/core/frames/compressed_frame.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/toolkit/error.h"
#include "camera-library/core/toolkit/serializer.h"

namespace Vistrel {
namespace {

using Buffer = std::vector<std::uint8_t>;

struct FakeCamera : FrameCamera {
  int Serial() const override { return 4711; }
  int Revision() const override { return 11; }
  int CameraID() const override { return 7; }
  bool CameraIDValid() const override { return identified; }
  bool identified = true;
};

// Like an archive on a file, it can't tell how much it still holds.
struct ArchiveStream : Core::cSerializer {
  std::size_t Size() const override { return 0; }
  std::size_t Remaining() const override { return 0; }
};

// Save returns the number of bytes it wrote, and the buffer is cut to that. A stream longer than
// the 1 MiB offered here would come back truncated, without an error.
Buffer Stored(const CompressedFrame& frame) {
  Buffer buffer(1 << 20);
  buffer.resize(frame.Save(buffer.data(), static_cast<int>(buffer.size())));
  return buffer;
}

class CompressedFrameTest : public testing::Test {
 protected:
  CompressedFrameTest() {
    // Has to come first: it resets the frame ID and stamps the present time, which would overwrite
    // the fixed values below.
    frame_->Clear();
    frame_->SetCamera(&camera_);
    frame_->SetFrameID(70000);
    frame_->SetTimeStamp(12.5);
  }

  // Makes blobs of one run each: run i covers the four pixels from 10 * i to 10 * i + 3 in row i.
  // Nothing checks count, which must stay within Frame::kMaxObjects.
  void AddRuns(int count) {
    for (int i = 0; i < count; ++i) {
      frame_->GetSegment(i)->SetSegment(10 * i, i, 10 * i + 3);
      frame_->Object(i)->Clear();
      frame_->Object(i)->AddSegment(frame_->GetSegment(i));
      frame_->Object(i)->ProcessLineSegments();
      frame_->Object(i)->SetLabel(100 + i);
    }
    frame_->SetSegmentCount(count);
    frame_->SetObjectCount(count);
  }

  FakeCamera camera_;
  std::unique_ptr<Frame> frame_ = std::make_unique<Frame>();
  const CompressedFrameOptions objects_only_{.value = 1};
};

TEST_F(CompressedFrameTest, StoresTheLayoutOfFormat3) {
  frame_->FillPacketData(Buffer{0xA1, 0xA2});
  frame_->SetFrameType(eVideoMode::kMJPEG);
  const Buffer expected{3,    0,                                    // format, no synchronisation
                        0x70, 0x11, 0,  0,                          // frame ID 70000 cut to 16 bits
                        0,                                          // valid
                        6,    0,    11, 0,                          // MJPEG, revision
                        0,    0,    0,  0, 0,    0,    0x29, 0x40,  // 12.5 s
                        0x67, 0x12, 0,  0,                          // serial
                        2,    0,    0,  0,                          // a packet
                        2,    0,    0,  0, 0xA1, 0xA2, 0,    0,     // its bytes, no objects
                        7,    0,                                    // camera ID
                        0,    0,    0,  0};                         // no segments
  EXPECT_EQ(Stored(CompressedFrame(*frame_)), expected);

  // 3 sets the bits for valid synchronisation and valid timecode. That puts 41 more bytes before
  // the frame ID: two timecode words (8), six periods (24), lock source and period (8) and the
  // update flag (1).
  frame_->SetSyncInfo(3);
  frame_->SetTimeCode(0x01020304, 5);
  frame_->SetSyncInputRates(std::vector<std::uint32_t>{11, 12, 13, 14, 15, 16});
  frame_->SetSyncLockInfo(21, 22, true);
  Buffer with_sync{3, 3, 4, 3, 2, 1, 5, 0, 0, 0};
  for (std::uint8_t value : {11, 12, 13, 14, 15, 16, 21, 22}) {
    with_sync.insert(with_sync.end(), {value, 0, 0, 0});
  }
  with_sync.push_back(1);
  with_sync.insert(with_sync.end(), expected.begin() + 2, expected.end());
  EXPECT_EQ(Stored(CompressedFrame(*frame_)), with_sync);
}

TEST_F(CompressedFrameTest, StoresObjectRecordsOf52Bytes) {
  AddRuns(3);
  frame_->Object(2)->SetRoundness(0.5f);
  const CompressedFrame compressed(*frame_, &objects_only_);
  EXPECT_EQ(compressed.MemorySize(), 112 + 3 * 52);
  const Buffer stored = Stored(compressed);
  ASSERT_EQ(stored.size(), 39u + 3 * 52);
  const Buffer last(stored.end() - 4 - 52, stored.end() - 4);
  // Blob 2 has the pixels x = 20 to 23 in row 2, so the sum of y is 4 * 2 = 8, that of x 20 + 21 +
  // 22 + 23 = 86, the area 4 and the number of runs 1. The pointers are stored as zeros.
  const Buffer expected{0,   0, 0,  0, 0,  0, 0, 0,    0, 0, 0, 0, 0, 0, 0, 0,  // pointers
                        0,   1, 1,  0, 0,  0, 0, 0x3F,                          // flags, 0.5
                        8,   0, 0,  0, 86, 0, 0, 0,    4, 0, 0, 0, 1, 0,        // sums
                        20,  0, 23, 0, 2,  0, 2, 0,    0, 0,                    // bounds
                        102, 0, 0,  0};                                         // label
  EXPECT_EQ(last, expected);
}

TEST_F(CompressedFrameTest, ComesBackAsItWas) {
  AddRuns(3);
  camera_.identified = false;
  ArchiveStream archive;
  CompressedFrame(*frame_, &objects_only_).Save(archive);
  const CompressedFrame loaded(archive, CompressedFrame::kCurrentVersion);
  // The lower 16 bits remain: 70000 - 65536 = 4464.
  EXPECT_EQ(loaded.FrameID(), 4464);
  EXPECT_EQ(loaded.TimeStamp(), 12.5);
  EXPECT_EQ(loaded.Serial(), 4711);
  EXPECT_EQ(loaded.Revision(), 11);
  EXPECT_EQ(loaded.CameraID(), 0);
  EXPECT_EQ(loaded.CompressionType(), CompressedFrame::kObjectOnly);

  auto target = std::make_unique<Frame>();
  loaded.CopyObjectsTo(*target);
  ASSERT_EQ(target->ObjectCount(), 3);
  EXPECT_FLOAT_EQ(target->Object(2)->X(), 21.5);
  EXPECT_EQ(target->Object(2)->Roundness(), frame_->Object(2)->Roundness());
  EXPECT_EQ(target->Object(2)->Label(), 102);
  EXPECT_EQ(target->Object(2)->Segments(), nullptr);
}

TEST_F(CompressedFrameTest, ReadsOlderFormats) {
  Buffer stored = Stored(CompressedFrame(*frame_));
  // The oldest form lacks the format and synchronisation bytes, so the caller has to name the
  // version.
  const Buffer format1(stored.begin() + 2, stored.end());
  EXPECT_EQ(CompressedFrame(format1, CompressedFrame::kHeaderless).Serial(), 4711);

  Buffer format2{2, 1};  // six periods, no lock
  format2.resize(2 + 24);
  format2.insert(format2.end(), format1.begin(), format1.end());
  // A wrong idea of the header's length would shift the later fields, which the serial shows.
  EXPECT_EQ(CompressedFrame(format2, 2).Serial(), 4711);
}

TEST_F(CompressedFrameTest, RefusesEveryStreamThatEndsEarly) {
  AddRuns(2);
  frame_->SetSyncInfo(3);
  const Buffer stored = Stored(CompressedFrame(*frame_, &objects_only_));
  for (std::size_t size = 0; size < stored.size(); ++size) {
    // The whole stream has 39 + 41 + 2 * 52 = 184 bytes, so the cuts run from 0 to 183 and fall
    // inside fields as well as between them.
    EXPECT_THROW(CompressedFrame(Bytes(stored.data(), size), 3), Error) << size;
  }
}

TEST_F(CompressedFrameTest, RefusesCountsThatTheStreamDoesNotHold) {
  const Buffer stored = Stored(CompressedFrame(*frame_));
  const struct {
    const char* field;
    std::size_t offset, size;
  } cases[] = {{"format", 0, 1}, {"packet size", 27, 4}, {"objects", 31, 2}, {"segments", 35, 4}};
  ASSERT_EQ(stored.size(), 39u);
  for (const auto& c : cases) {
    for (const std::uint8_t high_byte : {0x7F, 0xFF}) {  // huge or negative
      Buffer corrupt = stored;
      // The last byte of a little-endian field is its highest: an object count of 0 becomes 0x7F00
      // = 32512 or, read as signed, -256.
      corrupt[c.offset + c.size - 1] = high_byte;
      ArchiveStream archive;
      archive.WriteData(corrupt.data(), corrupt.size());
      // A std::bad_alloc from reserving room for a huge count would pass the handler and fail the
      // test.
      try {
        CompressedFrame loaded(archive, 3);
        ADD_FAILURE() << c.field;
      } catch (const Error& error) {
        EXPECT_STREQ(error.what(), "corrupt compressed frame");
      }
    }
  }
}

TEST_F(CompressedFrameTest, FillsAFrameOnlyToItsCapacity) {
  Buffer stored = Stored(CompressedFrame(*frame_));
  stored[31] = 600 & 255;
  stored[32] = 600 >> 8;
  // Cuts off the segment count, which follows the objects, to make room for 600 zeroed records of
  // 52 bytes.
  stored.resize(35);
  stored.resize(35 + 600 * 52);
  constexpr int kSegments = 5000;
  stored.insert(stored.end(), {kSegments & 255, kSegments >> 8, 0, 0});
  stored.resize(stored.size() + kSegments * 24, 1);
  const CompressedFrame compressed(stored, 3);
  EXPECT_EQ(compressed.ObjectCount(), 600);
  compressed.CopyObjectsTo(*frame_);
  compressed.CopySegmentsTo(*frame_);
  EXPECT_EQ(frame_->ObjectCount(), Frame::kMaxObjects);
  EXPECT_EQ(frame_->SegmentCount(), Frame::kMaxSegments);
  // The last run that fits must end the list, not lead on to one that was dropped.
  EXPECT_EQ(frame_->GetSegment(3999)->next, nullptr);
}

TEST_F(CompressedFrameTest, SavesAsMuchAsTheBufferTakes) {
  std::uint8_t buffer[3] = {9, 9, 9};
  EXPECT_EQ(CompressedFrame(*frame_).Save(buffer, 2), 2);
  EXPECT_EQ(buffer[0], 3);
  EXPECT_EQ(buffer[2], 9);
}

}  // namespace
}  // namespace Vistrel
