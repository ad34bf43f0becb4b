/*
 * Checks how a camera turns packets into frames and blobs. Blobs come about in two ways: from runs
 * of bright pixels, which are joined where they touch, and from sums the device has made itself,
 * which are merged by links. Tests either pass whole packets to the camera and fetch the frame, or
 * work on the fixture's own frame directly, which some of them fill several times. Images and long
 * frame IDs follow at the end.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <numeric>
#include <random>

#include "camera-library/devices/testing/packet_test_camera.h"

namespace {

using testing::ElementsAre;
using Vistrel::cObject;
using Vistrel::Frame;
using Vistrel::Segment;

ByteVector Joined(const std::vector<ByteVector>& records) {
  ByteVector bytes;
  for (const ByteVector& record : records) Append(bytes, record);
  return bytes;
}

class CameraObjects : public testing::Test {
 protected:
  // A row and the run's first and last pixel.
  struct Run {
    int y;
    int start;
    int stop;
  };

  // Bypasses the packets. The run count has to be set before the conversion, which loops up to it,
  // and the second conversion merges blobs by the links the first has made.
  void Join(const std::vector<Run>& runs) {
    frame_->Clear();
    for (std::size_t i = 0; i < runs.size(); ++i) {
      // The arguments go start, row, stop, unlike the order in Run.
      frame_->GetSegment(i)->SetSegment(runs[i].start, runs[i].y, runs[i].stop);
    }
    frame_->SetSegmentCount(static_cast<int>(runs.size()));
    camera_.ConvertSegmentsToPartials(*frame_);
    camera_.ConvertPartialsToObjects(*frame_);
  }

  // The blobs' sizes in pixels.
  std::vector<int> Areas() {
    std::vector<int> areas;
    for (int i = 0; i < frame_->ObjectCount(); ++i) {
      // Cuts off halves: a weight of 65535 half pixels is 32767.5 pixels and gives 32767.
      areas.push_back(static_cast<int>(frame_->Object(i)->Area()));
    }
    return areas;
  }

  PacketTestCamera camera_;
  std::unique_ptr<Frame> frame_ = std::make_unique<Frame>();
};

// ---- Runs ----

TEST_F(CameraObjects, ReadsRunsInHalfPixels) {
  // All three values lie between 256 and 511. Their low bytes come first, and the last byte holds
  // the ninth bit of each, hence 0x07.
  EXPECT_EQ(RunRecord(272, 288, 304), (ByteVector{0x10, 0x20, 0x30, 0x07}));
  camera_.IncomingData(
      MakePacket(0, 9, Joined({RunRecord(272, 288, 304), RunRecord(1023, 2047, 2047)})));
  Frame* frame = camera_.GetFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->FrameType(), eVideoMode::kSegment);
  EXPECT_EQ(frame->FrameID(), 9);
  ASSERT_EQ(frame->SegmentCount(), 2);
  const Segment& run = *frame->GetSegment(0);
  EXPECT_EQ(run.startY, 272);
  EXPECT_EQ(run.startX, 144);
  // Whole pixels 144 to 152, both included.
  EXPECT_EQ(run.length, 9);
  EXPECT_EQ(run.accumulatedInt, 17);
  // The 17 half pixels from 288 to 304 times the sum of both ends, 592. Divided by 17 and by 4
  // this gives the centre, 148.
  EXPECT_EQ(run.accumulatedX, 10064);
  EXPECT_EQ(frame->GetSegment(1)->startY, 1023);
  // 2047 half pixels round down to column 1023.
  EXPECT_EQ(frame->GetSegment(1)->startX, 1023);
  ASSERT_EQ(frame->ObjectCount(), 2);
  EXPECT_FLOAT_EQ(frame->Object(0)->X(), 148);
  EXPECT_FLOAT_EQ(frame->Object(0)->Y(), 272);
  EXPECT_FLOAT_EQ(frame->Object(0)->Area(), 8.5f);
}

TEST_F(CameraObjects, SkipsRunsThatCannotBe) {
  ByteVector payload = Joined({RunRecord(1, 20, 10), RunRecord(2, 20, 30), RunRecord(9, 50, 60)});
  // Takes the last byte of the third run, so that only three of its four are left.
  payload.pop_back();
  camera_.ProcessSegmentPayload(*frame_, payload);
  ASSERT_EQ(frame_->SegmentCount(), 1) << "one ends before it starts, one isn't complete";
  EXPECT_EQ(frame_->GetSegment(0)->startY, 2);
}

TEST_F(CameraObjects, JoinsRunsThatTouch) {
  struct Case {
    const char* name;
    std::vector<Run> runs;
    // In the order in which the blobs end up in the frame, which shows where merged ones were
    // replaced.
    std::vector<int> areas;
  };
  // Corners count as touching: below a run that ends at 12, one that starts at 13 joins it and one
  // at 14 doesn't. In the W, the lower run joins the blob at 10 and links those at 12 and 14,
  // which makes 1 + 1 + 1 + 3 = 6 pixels. The blob of 10 pixels then moves from the fourth place
  // to the second. In the last case the upper row isn't ordered, so all of its runs have to be
  // looked at.
  const Case cases[] = {
      {"nothing", {}, {}},
      {"below", {{1, 10, 12}, {2, 11, 11}}, {4}},
      {"corner on the right", {{1, 10, 12}, {2, 13, 15}}, {6}},
      {"gap on the right", {{1, 10, 12}, {2, 14, 16}}, {3, 3}},
      {"corner on the left", {{1, 10, 12}, {2, 7, 9}}, {6}},
      {"gap on the left", {{1, 10, 12}, {2, 6, 8}}, {3, 3}},
      {"same row", {{1, 10, 12}, {1, 13, 15}}, {3, 3}},
      {"empty row between", {{1, 10, 12}, {3, 10, 12}}, {3, 3}},
      {"V", {{1, 10, 10}, {1, 14, 14}, {2, 11, 13}}, {5}},
      {"W, and a blob that takes a freed place",
       {{1, 10, 10}, {1, 12, 12}, {1, 14, 14}, {1, 30, 39}, {2, 11, 13}},
       {6, 10}},
      {"row from right to left",
       {{1, 50, 52}, {1, 10, 12}, {2, 10, 10}, {2, 51, 51}, {2, 12, 12}},
       {4, 5}},
  };
  for (const Case& test : cases) {
    Join(test.runs);
    EXPECT_EQ(Areas(), test.areas) << test.name;
  }
}

TEST_F(CameraObjects, ABlobHoldsAllRunsOfItsParts) {
  Join({{1, 10, 10}, {1, 14, 14}, {2, 11, 13}});
  // The lower run belongs to the blob of the first upper run, and the link ties the second one to
  // it.
  EXPECT_EQ(frame_->LinkCount(), 1);
  ASSERT_EQ(frame_->ObjectCount(), 1);
  cObject& blob = *frame_->Object(0);
  EXPECT_FALSE(blob.PartialObject());
  EXPECT_EQ(blob.AggregationObject(), nullptr);
  EXPECT_EQ(blob.Left(), 10);
  EXPECT_EQ(blob.Right(), 14);
  EXPECT_EQ(blob.Bottom(), 2);
  // The mean column of all five pixels: (10 + 14 + 11 + 12 + 13) / 5.
  EXPECT_FLOAT_EQ(blob.X(), 12);
}

// Sizes of the connected areas of an image, found pixel by pixel.
std::vector<int> FloodFill(std::vector<std::vector<bool>> image) {
  const int height = static_cast<int>(image.size()), width = static_cast<int>(image[0].size());
  std::vector<int> areas;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // Starts at dark pixels as well. They are skipped below, and their area of 0 isn't recorded.
      std::vector<std::pair<int, int>> open{{x, y}};
      int area = 0;
      while (!open.empty()) {
        const auto [px, py] = open.back();
        open.pop_back();
        // The limits are tested first, so the image isn't read outside its borders.
        if (px < 0 || py < 0 || px >= width || py >= height || !image[py][px]) continue;
        // Clearing the pixel keeps it from being counted twice and lets the search end. The image
        // is a copy, so the caller's stays as it was.
        image[py][px] = false;
        ++area;
        for (int dy = -1; dy <= 1; ++dy) {
          for (int dx = -1; dx <= 1; ++dx) open.emplace_back(px + dx, py + dy);
        }
      }
      if (area > 0) areas.push_back(area);
    }
  }
  std::ranges::sort(areas);
  return areas;
}

TEST_F(CameraObjects, FindsTheConnectedAreasOfAnyImageInAnyOrderWithinARow) {
  // A fixed seed, so that a failing round comes up again.
  std::mt19937 random(1);
  constexpr int kWidth = 60, kHeight = 20;
  for (int round = 0; round < 300; ++round) {
    std::vector<std::vector<bool>> image(kHeight, std::vector<bool>(kWidth));
    // From one pixel in ten up to one in two, so both scattered dots and large tangled areas
    // occur.
    std::bernoulli_distribution bright(0.1 + 0.1 * (round % 5));
    for (auto& row : image) std::generate(row.begin(), row.end(), [&] { return bright(random); });

    std::vector<Run> runs;
    for (int y = 0; y < kHeight; ++y) {
      const std::size_t row_start = runs.size();
      for (int x = 0; x < kWidth; ++x) {
        if (!image[y][x]) continue;
        const int start = x;
        while (x + 1 < kWidth && image[y][x + 1]) ++x;
        runs.push_back({y, start, x});
      }
      // Shuffles about half of the rows, each within itself. The rows must stay in order, since a
      // run is only compared with the row before it.
      if (random() % 2) std::shuffle(runs.begin() + row_start, runs.end(), random);
    }
    Join(runs);
    // If the links ran out, parts would stay apart and the comparison below would mean nothing.
    ASSERT_LT(frame_->LinkCount(), Frame::kMaxLinks);
    std::vector<int> areas = Areas();
    std::ranges::sort(areas);
    ASSERT_EQ(areas, FloodFill(image)) << "round " << round;
  }
}

TEST_F(CameraObjects, ReportsWhatAFrameHasNoRoomFor) {
  ByteVector payload;
  for (int i = 0; i < Frame::kMaxSegments + 10; ++i) {
    // 500 runs a row, each one pixel wide with a dark pixel between them. Every further row lies
    // exactly below the one before, so there are 500 blobs however many rows follow.
    Append(payload, RunRecord(i / 500, i % 500 * 4, i % 500 * 4));
  }
  const Bytes runs = payload;
  camera_.ProcessSegmentPayload(*frame_, runs.first(499 * 4));
  EXPECT_FALSE(camera_.Shows("Object Overflow"));
  // Reaching the limit is enough for the report, even though nothing has been lost yet.
  camera_.ProcessSegmentPayload(*frame_, runs.first(500 * 4));
  EXPECT_TRUE(camera_.Shows("Object Overflow"));
  camera_.ProcessSegmentPayload(*frame_, runs.first(3999 * 4));
  EXPECT_FALSE(camera_.Shows("Segment Overflow"));
  camera_.ProcessSegmentPayload(*frame_, runs.first(4000 * 4));
  EXPECT_TRUE(camera_.Shows("Segment Overflow"));
  camera_.ProcessSegmentPayload(*frame_, runs);
  // The 10 runs beyond the limit are dropped.
  EXPECT_EQ(frame_->SegmentCount(), 4000);
  EXPECT_EQ(frame_->ObjectCount(), 500);
}

TEST_F(CameraObjects, RunsBeyondTheLastBlobStayAlone) {
  std::vector<Run> runs;
  for (int i = 0; i < 501; ++i) runs.push_back({1, 2 * i, 2 * i});
  // Touches only the run that got no blob, and there is no room for a new one, so it has to stay
  // alone too.
  runs.push_back({2, 1000, 1000});
  // What an earlier frame left in the same place must not count.
  frame_->GetSegment(500)->object = frame_->Object(0);
  Join(runs);
  EXPECT_EQ(frame_->ObjectCount(), 500);
  EXPECT_EQ(std::ranges::count(Areas(), 1), 500);
  EXPECT_EQ(frame_->GetSegment(500)->object, nullptr);
}

TEST_F(CameraObjects, KeepsPartsApartWhenLinksRunOut) {
  std::vector<Run> runs;
  for (int i = 0; i < 300; ++i) runs.push_back({1, 2 * i, 2 * i});
  for (const int y : {2, 3}) runs.push_back({y, 0, 600});
  for (int i = 0; i < 300; ++i) runs.push_back({4, 2 * i, 2 * i});
  Join(runs);
  // The run in row 2 joins the first of 300 blobs and links the other 299. Row 3 and the dots of
  // row 4 each touch a single run and need no links.
  EXPECT_EQ(frame_->LinkCount(), 299);
  EXPECT_THAT(Areas(), ElementsAre(2 * 601 + 600));
  EXPECT_FALSE(camera_.Shows("Aggregation Overflow"));

  runs.push_back({5, 0, 600});
  Join(runs);
  // The new run touches 300 dots and asks for 299 more links, though all belong to the same blob
  // by now. 598 don't fit, so the count stops at 500.
  EXPECT_EQ(frame_->LinkCount(), 500);
  EXPECT_TRUE(camera_.Shows("Aggregation Overflow"));
}

// ---- Ready-made sums ----

TEST_F(CameraObjects, ReadsReadyMadeSums) {
  camera_.ProcessObjectPayload(
      *frame_, BlobPayload({BlobSums(0x123456, 0x0A0B0C, 0x1234), BlobSums(6, 8, 4)}));
  ASSERT_EQ(frame_->ObjectCount(), 2);
  cObject& blob = *frame_->Object(0);
  // The sum of columns and the weight are in half pixels, the sum of rows isn't, so only X and the
  // area are halved.
  EXPECT_FLOAT_EQ(blob.X(), 0x123456 / 2.0f / 0x1234);
  EXPECT_FLOAT_EQ(blob.Y(), float{0x0A0B0C} / 0x1234);
  EXPECT_FLOAT_EQ(blob.Area(), 0x1234 / 2.0f);
}

TEST_F(CameraObjects, RefusesSumsWhoseCountsAreWrong) {
  const ByteVector good = BlobPayload({BlobSums(1, 1, 1), BlobSums(1, 1, 1)}, {{1, 2}});
  // 4 bytes for the two counts, 8 for each blob and 4 for the link.
  ASSERT_EQ(good.size(), 24u);
  ByteVector negative{0xFF, 0xFF, 0x02, 0x00};  // -1 blob and 2 links would take 4 bytes in all
  // One byte too few, a cut in the counts, nothing at all, and a negative count whose total size
  // would fit.
  const std::pair<ByteVector, bool> cases[] = {
      {good, false},
      {ByteVector(good.begin(), good.end() - 1), true},
      {ByteVector(good.begin(), good.begin() + 3), true},
      {{}, true},
      {negative, true},
  };
  for (const auto& [payload, invalid] : cases) {
    frame_->Clear();
    camera_.ProcessObjectPayload(*frame_, payload);
    EXPECT_EQ(frame_->IsInvalid(), invalid) << payload.size();
    // A refused payload leaves no blobs behind, not even those that were complete.
    EXPECT_EQ(frame_->IsEmpty(), invalid) << payload.size();
  }
}

TEST_F(CameraObjects, MergesLinkedSums) {
  // A weight of 0 marks a blob the device has already merged; its second sum is then the number of
  // the blob that took it in.
  const ByteVector forwarding_to_1 = BlobSums(5, 1, 0), forwarding_to_9 = BlobSums(5, 9, 0);
  struct Case {
    const char* name;
    std::vector<ByteVector> blobs;
    std::vector<BlobLink> links;
    std::vector<int> areas;
  };
  // Links count blobs from 1, and areas are half the weights. In the first case blobs 1 and 3 make
  // (10 + 40) / 2 = 25. In the chain, blob 3 is already part of 2 when 1 asks for it, so 1 takes
  // in the whole of 2. Links to 0 or past the last blob are skipped. Two weights of 40000 stop at
  // 65535. A blob that forwards to itself must not keep the search going for ever.
  const Case cases[] = {
      {"two", {BlobSums(1, 1, 10), BlobSums(1, 1, 20), BlobSums(1, 1, 40)}, {{1, 3}}, {25, 10}},
      {"twice", {BlobSums(1, 1, 10), BlobSums(1, 1, 20)}, {{1, 2}, {2, 1}}, {15}},
      {"chain",
       {BlobSums(1, 1, 10), BlobSums(1, 1, 20), BlobSums(1, 1, 40)},
       {{2, 3}, {1, 3}},
       {35}},
      {"no such blob", {BlobSums(1, 1, 10), BlobSums(1, 1, 20)}, {{0, 1}, {1, 3}, {1, 0}}, {5, 10}},
      {"full weight", {BlobSums(1, 1, 40000), BlobSums(1, 1, 40000)}, {{1, 2}}, {32767}},
      {"merged by the device",
       {BlobSums(1, 1, 10), forwarding_to_1, BlobSums(1, 1, 20)},
       {{2, 3}},
       {15}},
      {"merged into nothing", {BlobSums(1, 1, 10), forwarding_to_9}, {{2, 1}, {1, 2}}, {5}},
      {"merged in a circle", {forwarding_to_1, BlobSums(1, 1, 10)}, {{1, 2}, {2, 1}}, {5}},
  };
  for (const Case& test : cases) {
    frame_->Clear();
    const ByteVector payload = BlobPayload(test.blobs, test.links);
    const ByteVector before = payload;
    camera_.ProcessObjectPayload(*frame_, payload);
    EXPECT_EQ(Areas(), test.areas) << test.name;
    // Counts all links of the payload, including those that had no effect.
    EXPECT_EQ(frame_->LinkCount(), static_cast<int>(test.links.size())) << test.name;
    EXPECT_EQ(payload, before) << "the packet may still be kept or logged";
  }
}

TEST_F(CameraObjects, SumsStayWithinTheirBytes) {
  camera_.ProcessObjectPayload(
      *frame_, BlobPayload({BlobSums(0xFFFFF0, 0xFFFFF0, 100), BlobSums(0x20, 0x20, 100),
                            BlobSums(0x20, 0x20, 100)},
                           {{1, 2}, {1, 3}}));
  ASSERT_EQ(frame_->ObjectCount(), 1);
  // The first merge takes both sums past three bytes, so they stop at 0xFFFFFF while the weight
  // becomes 200. The third blob would have made it 300.
  EXPECT_FLOAT_EQ(frame_->Object(0)->Area(), 100) << "a saturated blob takes no more in";
  EXPECT_FLOAT_EQ(frame_->Object(0)->Y(), 0xFFFFFF / 200.0f);
}

TEST_F(CameraObjects, CutsSumsAtTheFramesRoom) {
  const std::vector<ByteVector> blobs(600, BlobSums(1, 1, 1));
  camera_.ProcessObjectPayload(*frame_, BlobPayload({blobs.begin(), blobs.begin() + 499}));
  EXPECT_FALSE(camera_.Shows("Object Overflow"));
  camera_.ProcessObjectPayload(*frame_, BlobPayload(blobs, std::vector<BlobLink>(700, {1, 2})));
  EXPECT_TRUE(camera_.Shows("Object Overflow"));
  // 500 of the 600 blobs fit, and the links merge the second into the first. Repeating the same
  // link changes nothing more.
  EXPECT_EQ(frame_->ObjectCount(), 499);
  EXPECT_EQ(frame_->LinkCount(), 500);
}

// ---- Images and headers ----

TEST_F(CameraObjects, TakesImagesOfTheWindowsSize) {
  // The last column and row are included, which makes 64 by 48 pixels.
  camera_.SetExtents(0, 0, 63, 47);
  ByteVector pixels(64 * 48);
  // The values wrap around after 255. As neighbours differ, a shift by even one byte would show.
  std::iota(pixels.begin(), pixels.end(), std::uint8_t{0});
  const ByteVector packet = MakePacket(1, 3, pixels);
  // 3072 pixels and 12 more bytes around them.
  ASSERT_EQ(packet.size(), 3084u);
  camera_.IncomingData(packet);
  Frame* frame = camera_.GetFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->FrameType(), eVideoMode::kGrayscale);
  ASSERT_EQ(frame->GetGrayscaleDataSize(), pixels.size());
  EXPECT_EQ(ByteVector(frame->GetGrayscaleData(), frame->GetGrayscaleData() + pixels.size()),
            pixels);

  pixels.pop_back();
  // Lets the damaged frame through, so that the test can fetch it.
  camera_.SendInvalidFrames(true);
  camera_.IncomingData(MakePacket(1, 4, pixels));
  EXPECT_TRUE(camera_.Shows("Grayscale Packet Size Fail"));
  frame = camera_.GetFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_TRUE(frame->IsInvalid());
}

TEST_F(CameraObjects, PrecisionPacketsHaveALongFrameID) {
  camera_.IncomingData(MakePacket(4, 0, {0x12, 0x34, 0x56}));
  Frame* frame = camera_.GetFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->FrameType(), eVideoMode::kPrecision);
  // The ID comes from the first three bytes of the payload, highest first, and not from the 0
  // given to MakePacket.
  EXPECT_EQ(frame->FrameID(), 0x123456);
}

}  // namespace
