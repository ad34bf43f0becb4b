/*
 * Checks the cache against a real stream and its own decoding thread, using compressed images
 * whose grey tells their level. Each test sends an image, asks once to make it due, and then polls
 * until its grey turns up.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "workstation/data/greyscale/picture_cache.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"

namespace {

class PictureCacheTest : public testing::Test {
 protected:
  PictureCacheTest() { stream_.SetCamera(0, CompressingCamera(device_), true); }

  void Send(int level) {
    SetCompressedImage(groups_.Begin(level).AddCamera(0, level, {}), device_, level);
    stream_.AddFrameGroup(groups_.Get());
  }
  GrayscalePicture WaitFor(int level) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (std::chrono::steady_clock::now() < limit) {
      const GrayscalePicture picture = cache_.GetPicture(stream_, 0);
      if (picture.pixels != nullptr && picture.pixels->at(0) == CompressedGrey(level))
        return picture;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    ADD_FAILURE() << "picture " << level << " doesn't come";
    return {};
  }

  ImageDevice device_{4001, 32, 16};
  FrameGroupMaker groups_;
  CGrayscaleFrameStream stream_{2};
  PictureCache cache_;
};

TEST_F(PictureCacheTest, NobodyWaitsForAPictureAndAllGetTheSameOne) {
  Send(8);
  // The call that makes an image due returns under the same lock, so the decoder can't have stored
  // the picture yet.
  EXPECT_EQ(cache_.GetPicture(stream_, 0).pixels, nullptr);
  const GrayscalePicture first = WaitFor(8);
  EXPECT_EQ(WaitFor(8).pixels, first.pixels);

  Send(9);
  EXPECT_EQ(cache_.GetPicture(stream_, 0).pixels, first.pixels);
  // These may come faster than they are decoded. Any of them may be skipped except the last, which
  // nothing replaces.
  for (int level = 10; level <= 15; ++level) {
    Send(level);
    cache_.GetPicture(stream_, 0);
  }
  const GrayscalePicture last = WaitFor(15);
  stream_.ClearSets();
  EXPECT_EQ(cache_.GetPicture(stream_, 0).pixels, last.pixels);
}

TEST_F(PictureCacheTest, ASlotNeverShowsThePictureOfTheCameraBefore) {
  Send(8);
  WaitFor(8);
  Send(9);
  cache_.GetPicture(stream_, 0);
  stream_.ClearSets();
  stream_.SetCamera(0, CompressingCamera(ImageDevice(4002, 32, 16)), true);
  EXPECT_EQ(cache_.GetPicture(stream_, 0).pixels, nullptr);
  Send(10);
  // The old camera's level 9 may still be in decoding here; its era is over, so it must not
  // appear.
  EXPECT_EQ(cache_.GetPicture(stream_, 0).pixels, nullptr);
  WaitFor(10);
}

}  // namespace
