/*
 * Checks how CGrayscaleFrame takes raw, compressed and incomplete images from camera frames and
 * shows them. The tests prepare camera_frame_, hand it to image_ through SetFromFrame and compare
 * what Draw or FillTexture wrote with the grey values that the test helpers define. The fixture is
 * built anew for each test, so they don't depend on their order.
 */
#include "workstation/data/greyscale/grayscale_frame.h"

#include <gtest/gtest.h>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"

namespace {

using Vistrel::Bitmap;

constexpr int kWidth = 32;
constexpr int kHeight = 16;

class GrayscaleFrame : public testing::Test {
 protected:
  // Only the revision varies: the tests expect 11 to be decoded and 99 to be unknown. The 7 and
  // the size are those of device_.
  static std::unique_ptr<DecoderCamera> MakeDecoder(int revision) {
    return std::make_unique<DecoderCamera>(0, DecoderCamera::Model{revision, 7, kWidth, kHeight});
  }

  ImageDevice device_{7, kWidth, kHeight};
  Vistrel::Frame camera_frame_;
  CGrayscaleFrame image_;
  Bitmap bitmap_{kWidth, kHeight, 0, Bitmap::kDepth8};
};

TEST_F(GrayscaleFrame, DrawsARawImageAtTheSizeAndDepthOfTheBitmap) {
  SetRawImage(camera_frame_, device_, 1, 0);
  camera_frame_.SetFrameID(77);
  camera_frame_.SetTimeStamp(1.5);
  image_.SetFromFrame(camera_frame_);
  EXPECT_EQ(image_.GetFrameID(), 77);
  EXPECT_EQ(image_.GetTimeStamp(), 1.5F);
  Bitmap half(kWidth / 2, kHeight / 2, 0, Bitmap::kDepth32);
  ASSERT_TRUE(image_.Draw(nullptr, bitmap_));
  ASSERT_TRUE(image_.Draw(nullptr, half));
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      ASSERT_EQ(bitmap_(x, y), TestPixel(1, 0, x, y));
      // The smaller bitmap must show the even pixels of the image, not averages: column 5 falls
      // into column 2, which holds the image's column 4.
      ASSERT_EQ(half(x / 2, y / 2), TestPixel(1, 0, x / 2 * 2, y / 2 * 2));
    }
  }
}

TEST_F(GrayscaleFrame, ACompressedImageNeedsADecoderOfItsCamera) {
  SetCompressedImage(camera_frame_, device_, 11);
  image_.SetFromFrame(camera_frame_);
  EXPECT_TRUE(image_.HasImage());
  EXPECT_FALSE(image_.Draw(nullptr, bitmap_));
  EXPECT_FALSE(image_.Draw(MakeDecoder(99).get(), bitmap_)) << "an unknown kind of camera";
  ASSERT_TRUE(image_.Draw(MakeDecoder(11).get(), bitmap_));
  EXPECT_EQ(bitmap_(0, 0), CompressedGrey(11));
  EXPECT_EQ(bitmap_(kWidth - 1, kHeight - 1), CompressedGrey(11));
}

// A camera keeps its packets only when it is told to; the image is worth having all the same.
TEST_F(GrayscaleFrame, ACompressedImageWithoutItsPacketIsKeptDecoded) {
  SetRawImage(camera_frame_, device_, 2, 5);
  // Only the label changes, and there is no packet behind it. SetFromFrame must then take the
  // pixels and set the type back to kGrayscale.
  camera_frame_.SetFrameType(eVideoMode::kMJPEG);
  image_.SetFromFrame(camera_frame_);
  ASSERT_TRUE(image_.Draw(nullptr, bitmap_));
  EXPECT_EQ(bitmap_(9, 3), TestPixel(2, 5, 9, 3));
}

TEST_F(GrayscaleFrame, FramesWithoutAWholeImageShowNothing) {
  EXPECT_FALSE(image_.Draw(nullptr, bitmap_));
  camera_frame_.SetCamera(&device_);
  camera_frame_.SetFrameType(eVideoMode::kObject);
  image_.SetFromFrame(camera_frame_);
  // SetFromFrame returns before it copies the type, so the initial one stays.
  EXPECT_EQ(image_.GetFrameType(), eVideoMode::kNone);

  camera_frame_.SetFrameType(eVideoMode::kInterleavedGrayscale);
  image_.SetFromFrame(camera_frame_);
  EXPECT_FALSE(image_.HasImage());

  camera_frame_.SetFrameType(eVideoMode::kGrayscale);
  // One byte short of the 512 pixels: the bytes are kept, but Decode refuses them.
  camera_frame_.PrepareFrameBuffer(kWidth * kHeight - 1, false);
  image_.SetFromFrame(camera_frame_);
  EXPECT_FALSE(image_.Draw(nullptr, bitmap_));
}

TEST_F(GrayscaleFrame, FillsATextureUpsideDown) {
  SetRawImage(camera_frame_, device_, 1, 0);
  image_.SetFromFrame(camera_frame_);
  constexpr int kColumns = 16, kRows = 5, kPitch = 100;  // every 2nd column, every 3rd row
  // The value 1 marks bytes that nobody has written.
  std::vector<uint8_t> texels(kPitch * kRows, 1);
  const TexturePixels texture{texels.data(), 20, kRows, kPitch};
  ASSERT_TRUE(image_.FillTexture(nullptr, texture, kColumns, kRows));
  for (int y = 0; y < kRows; ++y) {
    for (int x = 0; x < kColumns; ++x) {
      const uint8_t* const texel = &texels[y * kPitch + x * 4];
      ASSERT_EQ(texel[0], TestPixel(1, 0, 2 * x, kHeight - 1 - 3 * y));
      ASSERT_EQ(texel[2], texel[0]);
      ASSERT_EQ(texel[3], 255);
    }
    EXPECT_EQ(texels[y * kPitch + kColumns * 4], 1) << "written beyond the columns asked for";
  }
  EXPECT_FALSE(image_.FillTexture(nullptr, texture, 21, kRows)) << "beyond the texture";
  // This texture is big enough for 33 columns, so what fails is the step, 32 / 33 = 0.
  EXPECT_FALSE(image_.FillTexture(nullptr, {texels.data(), 33, 1, 132}, 33, 1)) << "too fine";
  EXPECT_FALSE(image_.FillTexture(nullptr, texture, 0, kRows));
}

}  // namespace
