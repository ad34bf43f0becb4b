#include "camera-library/core/frames/object.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>
#include <memory>
#include <vector>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"

namespace Vistrel {
namespace {

Segment PixelRun(int start_x, int y, int stop_x) {
  Segment run;
  run.SetSegment(start_x, y, stop_x);
  return run;
}

TEST(Object, SumsAndBoundsComeFromItsRuns) {
  std::array runs{PixelRun(10, 5, 13), PixelRun(11, 6, 12)};
  cObject object;
  for (Segment& run : runs) object.AddSegment(&run);
  object.ProcessLineSegments();

  EXPECT_FLOAT_EQ(object.Area(), 6);
  EXPECT_FLOAT_EQ(object.X(), 69 / 6.0f);
  EXPECT_FLOAT_EQ(object.Y(), 32 / 6.0f);
  EXPECT_EQ(object.Left(), 10);
  EXPECT_EQ(object.Right(), 13);
  EXPECT_EQ(object.Top(), 5);
  EXPECT_EQ(object.Bottom(), 6);
  EXPECT_FLOAT_EQ(object.Aspect(), 2);
}

TEST(Object, RunsInHalfPixelsGiveASubPixelCentroid) {
  Segment run = PixelRun(10, 5, 13);
  run.accumulatedInt = 8;  // half pixels 20 to 27
  run.accumulatedX = 8 * (20 + 27);
  cObject object;
  object.AddSegment(&run);
  object.ProcessSubPixelLineSegments();
  EXPECT_FLOAT_EQ(object.X(), 11.75);
  EXPECT_FLOAT_EQ(object.Y(), 5);
  EXPECT_FLOAT_EQ(object.Area(), 4);
}

TEST(Object, IntensitiesPullTheCentroid) {
  Segment run = PixelRun(10, 5, 11);
  run.accumulatedInt = 100 + 300;
  run.accumulatedX = 300;  // relative to the run's start
  cObject object;
  object.AddSegment(&run);
  object.ProcessWeightedLineSegments();
  EXPECT_FLOAT_EQ(object.X(), 10.75);
  EXPECT_FLOAT_EQ(object.Area(), 400 / 256.0f);
}

TEST(Object, MergedBlobsShareOneRunList) {
  std::array runs{PixelRun(0, 0, 3), PixelRun(0, 1, 3), PixelRun(0, 2, 3), PixelRun(0, 3, 3)};
  cObject master, slave;
  master.AddSegment(&runs[0]);
  master.AddSegment(&runs[1]);
  slave.AddSegment(&runs[2]);
  master.AddSegmentList(&slave);
  master.AddSegmentList(&slave);  // a second link between the same two blobs
  master.AddSegment(&runs[3]);
  EXPECT_TRUE(slave.PartialObject());
  EXPECT_EQ(slave.AggregationObject(), &master);

  master.ProcessLineSegments();
  EXPECT_FLOAT_EQ(master.Area(), 16);
  EXPECT_EQ(master.Bottom(), 3);

  slave.AddSegmentList(&slave);
  EXPECT_FALSE(slave.PartialObject());
  EXPECT_EQ(slave.AggregationObject(), nullptr);
}

TEST(Object, SumsOfADeviceGiveBoundsByTheRadius) {
  cObject object;
  object.ProcessObjectData(100, 50, 10);
  EXPECT_FLOAT_EQ(object.X(), 5);
  EXPECT_FLOAT_EQ(object.Y(), 5);
  EXPECT_FLOAT_EQ(object.Area(), 5);
  EXPECT_EQ(object.Left(), 3);
  EXPECT_EQ(object.Right(), 6);
  EXPECT_EQ(object.Width(), 4);
  EXPECT_EQ(object.Height(), 4);
}

TEST(Object, LargeBlobsAtTheRightEdgeKeepTheirPlace) {
  struct Case {
    float x, y, area;
    int divisor;
  };
  for (const Case& c : {Case{830.5f, 400.25f, 60000, 1024}, Case{1279, 1023, 500000, 255},
                        Case{831, 831, 12, 1024}, Case{2000, 1500, 1000000, 4}}) {
    cObject object;
    object.SetObject(c.x, c.y, c.area, c.divisor);
    EXPECT_NEAR(object.X(), c.x, 0.01) << c.area;
    EXPECT_NEAR(object.Y(), c.y, 0.01) << c.area;
    EXPECT_NEAR(object.Area(), c.area, c.area * 0.005) << c.area;
  }

  std::vector<Segment> white_image;
  for (int y = 0; y < 2048; ++y) white_image.push_back(PixelRun(0, y, 2047));
  cObject object;
  for (Segment& run : white_image) object.AddSegment(&run);
  object.ProcessLineSegments();
  EXPECT_NEAR(object.X(), 1023.5, 0.01);
  EXPECT_NEAR(object.Y(), 1023.5, 0.01);
}

TEST(Object, SumsThatAreNoNumbersLeaveNoCentroid) {
  const float nan = std::numeric_limits<float>::quiet_NaN();
  const float infinity = std::numeric_limits<float>::infinity();
  for (const auto& [x, y, area] : {std::array{nan, 1.f, 1.f}, std::array{1.f, infinity, 1.f},
                                   std::array{1.f, 1.f, nan}, std::array{1.f, 1.f, infinity}}) {
    cObject object;
    object.SetObject(x, y, area, 1024);
    EXPECT_FALSE(std::isfinite(object.X()));
    EXPECT_EQ(object.Left(), 0);
  }
}

class ObjectRoundness : public testing::Test {
 protected:
  struct Camera : FrameCamera {
    Window ImageWindow() const override {
      Window window;
      window.SetExtents(0, 0, 39, 29);
      return window;
    }
  };

  // The roundness of a rectangle of pixels, its edges included.
  float Roundness(int left, int top, int right, int bottom) {
    frame_->Clear();
    frame_->SetFrameType(type_);
    cObject& object = *frame_->Object(0);
    object.Clear();
    int count = 0;
    for (int y = top; y <= bottom; ++y) {
      frame_->GetSegment(count)->SetSegment(left, y, right);
      object.AddSegment(frame_->GetSegment(count++));
    }
    object.ProcessLineSegments();
    return object.Roundness();
  }

  eVideoMode type_ = eVideoMode::kSegment;
  Camera camera_;
  std::unique_ptr<Frame> frame_ = std::make_unique<Frame>();
};

TEST_F(ObjectRoundness, TellsSymmetricBlobsFromElongatedOnes) {
  EXPECT_NEAR(Roundness(10, 10, 14, 14), 1, 0.1);
  EXPECT_LT(Roundness(10, 10, 19, 11), 0.6);
  EXPECT_EQ(Roundness(10, 10, 9, 9), 1) << "no pixels at all";
  type_ = eVideoMode::kObject;
  EXPECT_EQ(Roundness(10, 10, 19, 11), 1) << "no pixels known";
}

TEST_F(ObjectRoundness, ReadsThePixelsOfAPrecisionFrame) {
  type_ = eVideoMode::kPrecision;
  frame_->SetCamera(&camera_);
  EXPECT_EQ(Roundness(10, 10, 14, 14), 1) << "no image";

  frame_->PrepareFrameBuffer(40 * 30, true);
  for (int y = 10; y <= 14; ++y) {
    for (int x = 10; x <= 14; ++x) frame_->GetGrayscaleData()[y * 40 + x] = 255;
  }
  EXPECT_NEAR(Roundness(10, 10, 14, 14), 1, 0.1);
  for (int x = 10; x <= 16; ++x) frame_->GetGrayscaleData()[14 * 40 + x] = 255;
  EXPECT_LT(Roundness(10, 10, 14, 14), 0.9);
  EXPECT_GT(Roundness(0, 0, 39, 29), 0) << "stays inside the image";
}

}  // namespace
}  // namespace Vistrel
