/*
 * Runs the stub on frames with a full, a missing and a short buffer and tells text from noise by
 * brightness: noise ends at 81, text is 255.
 */
#include "camera-library/core/modules/mjpeg_stub.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <span>

#include "camera-library/core/frames/frame.h"

namespace Vistrel {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::Ge;
using testing::Le;

TEST(MJPEGStub, MarksTheImageAsUndecoded) {
  cModuleMJPEGStub stub;
  const auto frame = std::make_unique<Frame>();
  frame->PrepareFrameBuffer(640 * 480, true);
  EXPECT_TRUE(stub.PostMJPEGData(nullptr, {}, frame.get(), 640, 480));

  const std::span image(frame->GetLateDecodeBuffer(), frame->GetGrayscaleDataSize());
  const auto rows = [&](int first, int end) {
    return image.subspan(first * 640, (end - first) * 640);
  };
  // Finding both limits in the many pixels of these rows shows that the noise uses its full range.
  const auto is_noise = AllOf(Each(Ge(50)), Each(Le(81)), Contains(50), Contains(81));
  EXPECT_THAT(rows(0, 240), is_noise);
  EXPECT_THAT(rows(240, 255), Contains(255));
  EXPECT_THAT(rows(260, 272), Contains(255));
  EXPECT_THAT(rows(272, 480), is_noise);
  // Both texts are centred.
  for (const int y : {240, 260}) {
    for (int row = y; row < y + 12; ++row) {
      // Text may only touch the middle 160 of the 640 columns.
      EXPECT_THAT(rows(row, row + 1).first(240), Each(Le(81)));
      EXPECT_THAT(rows(row, row + 1).last(240), Each(Le(81)));
    }
  }
}

TEST(MJPEGStub, StaysInsideTheFramesBuffer) {
  cModuleMJPEGStub stub;
  const auto frame = std::make_unique<Frame>();
  EXPECT_TRUE(stub.PostMJPEGData(nullptr, {}, frame.get(), 640, 480));
  // The title would start in row 240, the last one here, so noise alone shows that the size is
  // checked before anything is printed.
  frame->PrepareFrameBuffer(640 * 241, true);
  EXPECT_TRUE(stub.PostMJPEGData(nullptr, {}, frame.get(), 640, 480));
  const std::span image(frame->GetLateDecodeBuffer(), frame->GetGrayscaleDataSize());
  EXPECT_THAT(image, Each(AllOf(Ge(50), Le(81))));
}

}  // namespace
}  // namespace Vistrel
