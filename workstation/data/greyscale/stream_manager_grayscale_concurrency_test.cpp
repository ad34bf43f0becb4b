/*
 * Runs a thread that feeds frame groups without pause while the test thread draws images, toggles
 * a camera and records four takes. Afterwards each take is loaded, and its frame numbers must rise
 * by one from set to set, which shows that no group was lost or doubled.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"

namespace {

constexpr int kWidth = 32;
constexpr int kHeight = 16;

// Groups arrive all the time, whatever the user does: each recording is one unbroken run of them.
TEST(CGrayscaleStreamManagerConcurrency, RecordsWhileImagesAreShownAndCamerasChange) {
  const TestFolder folder;
  setenv("XDG_CACHE_HOME", folder.path().c_str(), 1);
  CGrayscaleStreamManager manager;
  ImageDevice raw(4000, kWidth, kHeight), compressed(4001, kWidth, kHeight);
  manager.SetCamera(0, CompressingCamera(raw), true);
  manager.SetCamera(1, CompressingCamera(compressed), true);

  std::atomic<int> fed{0};
  // Declared after the manager and the devices, so it is stopped and joined before they go, even
  // when an assertion leaves the test early.
  std::jthread cameras([&](const std::stop_token& stop) {
    FrameGroupMaker groups;
    for (int i = 0; !stop.stop_requested(); ++i) {
      groups.Begin(i * 0.01);
      SetRawImage(groups.AddCamera(0, i, {}), raw, 0, i);
      SetCompressedImage(groups.AddCamera(1, i, {}), compressed, 8);
      manager.AddFrameGroup(groups.Get());
      fed = i;
    }
  });
  Vistrel::Bitmap picture(kWidth, kHeight, 0, Vistrel::Bitmap::kDepth8);
  const auto watch = [&](int groups) {
    for (const int end = fed + groups; fed < end;) {
      manager.DrawCameraImage(0, picture);
      manager.DrawCameraImage(1, picture);
      // Camera 4000 is never toggled, so each set must have an image in slot 0 for the check at
      // the end.
      manager.ToggleRecordedCamera(4001);
    }
  };
  constexpr int kTakes = 4;
  for (int take = 0; take < kTakes; ++take) {
    watch(20);
    ASSERT_TRUE(manager.AddTake(false));
    watch(150);
    EXPECT_TRUE(manager.StopRecording());
  }
  cameras.request_stop();
  cameras.join();

  for (int take = 0; take < kTakes; ++take) {
    ASSERT_TRUE(manager.LoadTake(take));
    const auto sets = manager.GetTakeStream().GetAll();
    // One less than 150: a group may have passed the manager before the take began but be counted
    // in fed only afterwards.
    ASSERT_GE(sets.size(), 149U);
    const int first = sets[0]->GetImage(0)->GetFrameID();
    for (size_t i = 0; i < sets.size(); ++i) {
      ASSERT_EQ(sets[i]->GetImage(0)->GetFrameID(), first + static_cast<int>(i));
    }
  }
  unsetenv("XDG_CACHE_HOME");
}

}  // namespace
