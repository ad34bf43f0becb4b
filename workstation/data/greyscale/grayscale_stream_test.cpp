/*
 * Exercises CGrayscaleFrameStream as a live stream, which the fixture builds with 2, and as a
 * default-built take. Cameras are entered with SetCamera first, then groups go in through
 * AddFrameGroup, and the images, flags and lists are read back. Frame IDs and pixels are made from
 * the camera and image numbers, so a test can tell from an image whose it is and which group it
 * came with.
 */
#include "workstation/data/greyscale/grayscale_stream.h"

#include <gtest/gtest.h>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"

namespace {

constexpr int kStreamWidth = 32;
constexpr int kStreamHeight = 16;

class GrayscaleStream : public testing::Test {
 protected:
  // A camera without compression.
  CCameraBase PlainCamera(int id) {
    CCameraBase camera(id);
    camera.image_width = 640;
    camera.image_height = 480;
    return camera;
  }

  // Every camera of the group sends the image of its number.
  const Vistrel::FrameGroup& Group(double time, const std::vector<int>& cameras, int image = 0) {
    groups_.Begin(time);
    for (const int camera : cameras) {
      // The ID carries both numbers: camera 1 with image 4 gives 104, camera 2 with image 0 gives
      // 200.
      Vistrel::Frame& frame = groups_.AddCamera(camera, 100 * camera + image, {});
      SetRawImage(frame, device_, camera, image);
      frame.SetTimeStamp(time + 0.001);
    }
    return groups_.Get();
  }

  ImageDevice device_{7, kStreamWidth, kStreamHeight};
  FrameGroupMaker groups_;
  CGrayscaleFrameStream live_{2};
};

TEST_F(GrayscaleStream, KeepsOneImageInSoManyFrames) {
  live_.SetCamera(0, PlainCamera(40), true);
  live_.SetCamera(1, CompressingCamera(device_), true);
  std::vector<int> kept_of_0, kept_of_1;
  for (int i = 0; i < 12; ++i) {
    live_.AddFrameGroup(Group(i, {0, 1}, i));
    // Nothing fetches the image of group 3, yet the flag is down again at group 4, so a new group
    // sets it afresh.
    if (live_.GetNewImageFlag(0)) kept_of_0.push_back(i);
    if (live_.GetNewImageFlag(1)) kept_of_1.push_back(i);
  }
  // With an interval of 4 the last of every four frames is kept, so the first image comes with
  // group 3 and not with group 0.
  EXPECT_EQ(kept_of_0, (std::vector{3, 7, 11}));
  EXPECT_EQ(kept_of_1.size(), 12U);
  EXPECT_EQ(live_.GetLongestFrameInterval(), 4);
}

TEST_F(GrayscaleStream, ALiveStreamKeepsTwoSetsAndTheirReadersKeepMore) {
  live_.SetCamera(1, CompressingCamera(device_), true);
  std::vector<CGrayscaleFrameStream::Image> images;
  for (int i = 0; i < 5; ++i) {
    live_.AddFrameGroup(Group(i, {1}, i));
    images.push_back(live_.GetCameraImage(1));
    EXPECT_EQ(live_.GetCount(), 2);
  }
  // The image of group 0 outlives four more groups because the vector still holds it.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(images[i]->GetFrameID(), 100 + i);
}

// The frames stand in the group in any order, and some are missing.
TEST_F(GrayscaleStream, EverySlotShowsItsOwnCamera) {
  for (const int slot : {0, 1, 2}) live_.SetCamera(slot, CompressingCamera(device_), true);
  Vistrel::Bitmap picture(kStreamWidth, kStreamHeight, 0, Vistrel::Bitmap::kDepth8);
  for (const std::vector<int>& order : {std::vector{2, 1}, {1, 0}, {0}, {2, 0, 1}}) {
    live_.AddFrameGroup(Group(1, order));
    for (const int slot : {0, 1, 2}) {
      const bool sent = std::ranges::count(order, slot) > 0;
      EXPECT_EQ(live_.GetNewImageFlag(slot), sent);
      // Slot 2 is sent in the first group and missing from the second, where drawing must fail and
      // not repeat the older image.
      ASSERT_EQ(live_.DrawCameraImage(slot, picture), sent);
      EXPECT_FALSE(live_.GetNewImageFlag(slot)) << "fetched already";
      if (sent) {
        EXPECT_EQ(picture(7, 11), TestPixel(slot, 0, 7, 11));
      }
    }
  }
  int frame_id = 0;
  float time = 0;
  live_.GetLastFrameInfo(2, frame_id, time);
  EXPECT_EQ(frame_id, 200);
  // The frame's own time, a millisecond past that of its group.
  EXPECT_EQ(time, 1.001F);
}

TEST_F(GrayscaleStream, KnowsTheCamerasByTheirIds) {
  live_.SetCamera(3, PlainCamera(43), true);
  live_.SetCamera(1, CompressingCamera(device_), true);
  EXPECT_EQ(live_.GetCameraListSize(), 2);
  EXPECT_EQ(live_.GetListSlot(0), 3);
  EXPECT_EQ(live_.GetListCameraId(1), 7U);
  EXPECT_EQ(live_.GetListCameraId(2), 0U);

  int width = 0, height = 0;
  ASSERT_TRUE(live_.GetImageSize(3, width, height));
  // Plain cameras are kept at half their size each way, 640x480 as 320x240.
  EXPECT_EQ(std::pair(width, height), std::pair(320, 240));
  EXPECT_FALSE(live_.GetImageSize(2, width, height));

  live_.ToggleRecordedCamera(43);
  // The unknown id 99 changes nothing, and camera 7 is what still leaves something to record.
  live_.ToggleRecordedCamera(99);
  EXPECT_FALSE(live_.IsInRecordedList(43));
  EXPECT_TRUE(live_.IsInCameraList(43));
  EXPECT_TRUE(live_.HasRecordedCameras());
  live_.ToggleRecordedCamera(43);
  EXPECT_TRUE(live_.IsInRecordedList(43));

  live_.SetCamera(3, PlainCamera(43), false);
  EXPECT_FALSE(live_.IsInCameraList(43));
  EXPECT_FALSE(live_.IsInRecordedList(43));
  EXPECT_EQ(live_.GetCameraListSize(), 1);
}

TEST_F(GrayscaleStream, PlaybackSeeksAndTellsWhatIsNew) {
  CGrayscaleFrameStream take;
  take.SetCamera(0, CompressingCamera(device_), true);
  take.SetCamera(1, CompressingCamera(device_), true);
  take.SetInMemory(true);
  take.AddFrameGroup(Group(0, {0, 1}, 0));
  take.AddFrameGroup(Group(1, {0}, 1));
  take.AddFrameGroup(Group(2, {0, 1}, 2));

  EXPECT_FALSE(take.SeekTime(5)) << "the last set is the current one";
  // Picks the latest set not after 1.5, the one of time 1, which camera 1 had no part in. A time
  // before the first set, as -1 below, gives the first.
  EXPECT_TRUE(take.SeekTime(1.5F));
  EXPECT_TRUE(take.GetNewImageFlag(0));
  EXPECT_FALSE(take.GetNewImageFlag(1));
  EXPECT_EQ(take.GetCameraImage(0)->GetFrameID(), 1);
  EXPECT_EQ(take.GetCameraImage(1), nullptr);
  EXPECT_TRUE(take.SeekTime(-1));
  EXPECT_TRUE(take.GetNewImageFlag(1));
  take.ClearSets();
  EXPECT_FALSE(take.GetNewImageFlag(1));
  EXPECT_FALSE(take.SeekTime(1));
}

TEST_F(GrayscaleStream, CopiesTheCameras) {
  live_.SetCamera(1, CompressingCamera(device_), true);
  live_.AddFrameGroup(Group(1, {1}));
  CGrayscaleFrameStream take;
  take.SetCamera(0, PlainCamera(43), true);
  take.CopyCameraConfig(live_);
  EXPECT_FALSE(take.IsInCameraList(43));
  EXPECT_TRUE(take.IsInRecordedList(7));
  // Images stay behind, but the decoder and the last frame's number come along, 100 for camera 1
  // and image 0.
  EXPECT_FALSE(take.GetNewImageFlag(1));
  EXPECT_NE(take.GetTake().cameras.slots[1].decoder, nullptr);
  int frame_id = 0;
  float time = 0;
  take.GetLastFrameInfo(1, frame_id, time);
  EXPECT_EQ(frame_id, 100);
}

}  // namespace
