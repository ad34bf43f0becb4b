/*
 * Lets a camera thread, a reading thread and the main thread work on one manager at once, while
 * eight takes are recorded, stopped and played back. A running counter serves as the frame id of
 * the groups, so a lost or misplaced group shows as a break in the ids. The same counter paces the
 * main thread, which waits for groups and not for a time.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "workstation/base/event.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/testing/frame_groups_for_tests.h"

namespace {

// Cameras deliver and the reconstruction reads all the time while takes are recorded and played.
TEST(StreamManager2DConcurrency, RecordsEveryGroupBetweenStartAndStop) {
  const TestFolder folder;
  setenv("XDG_CACHE_HOME", folder.path().c_str(), 1);
  C2DStreamManager manager;
  manager.AddCamera(CCameraBase(1));
  manager.AddCamera(CCameraBase(2));

  CEvent stop;
  std::jthread reader([&] {
    const auto [live, take] = manager.GetStreamEvents();
    // `stop` stands first, so index 0 ends the loop; the other two lead to a read under the
    // manager's lock.
    while (WaitForAny({&stop, live, take}) != 0U) {
      std::lock_guard guard(manager.GetLock());
      const auto frame = manager.GetCurrentFrame();
      if (frame == nullptr || frame->GetAt(0) == nullptr) continue;
      EXPECT_EQ(frame->GetAt(0)->points.size(), 2U);
    }
  });
  std::atomic<int> sent = 0;
  std::jthread cameras([&](const std::stop_token& ended) {
    FrameGroupMaker groups;
    while (!ended.stop_requested()) {
      const int id = sent;
      groups.Begin(id);
      groups.AddCamera(0, id, {{1, 2, 3}, {4, 5, 6}});
      groups.AddCamera(1, id, {{1, 2, 3}});
      manager.AddFrameGroup(groups.Get());
      ++sent;
      std::this_thread::yield();
    }
  });
  const auto wait_for_groups = [&](int count) {
    for (const int end = sent + count; sent < end;) std::this_thread::yield();
  };

  for (int round = 0; round < 8; ++round) {
    ASSERT_TRUE(manager.NewTake(round % 4 == 3));
    wait_for_groups(round * 70);
    ASSERT_TRUE(manager.StopRecording());
    wait_for_groups(5);
    const int count = manager.GetTakeFrameCount(-1);
    EXPECT_GE(count, round * 70 - 1);  // the first group may have been on its way already
    // Round 0 waits for no group, so its take may be empty and has no first id.
    if (count == 0) continue;
    ASSERT_TRUE(manager.LoadTake(-1));
    wait_for_groups(5);
    ASSERT_EQ(manager.GetTakeStream().GetCount(), count);
    const int first = manager.GetPointSet(0, 0)->frame_id;
    for (int i = 0; i < count; ++i) {
      ASSERT_EQ(manager.GetPointSet(0, i)->frame_id, first + i);
      manager.SeekTime(static_cast<float>(first + i));
    }
  }
  // The cameras end first. The reader knows no stop token, so its join would hang if `stop`
  // weren't set before.
  cameras.request_stop();
  cameras.join();
  stop.Set();
  reader.join();
  unsetenv("XDG_CACHE_HOME");
}

}  // namespace
