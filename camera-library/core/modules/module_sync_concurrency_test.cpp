/*
 * Lets real threads work on one synchroniser: each of five cameras posts from its own, while a
 * consumer takes the groups or the test does so itself. Two tests call Start, change cameras,
 * listeners or settings meanwhile, and then call Stop, which joins the threads and empties the
 * queue; the backlog test fills the same thread list with threads of its own. Each ends with
 * ExpectAllFramesBack, which needs all posting to be over, because it counts free frames.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

#include "camera-library/core/modules/module_sync.h"
#include "camera-library/core/testing/sync_test_camera.h"
#include "camera-library/core/toolkit/library_clock.h"

namespace Vistrel {
namespace {

using namespace std::chrono_literals;

// Cameras that post on a thread each, and a consumer that takes the groups, until told to stop.
class ModuleSyncConcurrency : public testing::Test {
 protected:
  static constexpr int kCameras = 5;

  // Each thread counts its IDs for itself, so the cameras drift apart, and it posts whether or not
  // its camera is in the synchroniser just then.
  void Start() {
    for (auto& camera : cameras_) {
      threads_.emplace_back([this, &camera](std::stop_token stop) {
        for (int id = 0; !stop.stop_requested(); ++id) {
          camera->Post(id, LibraryTime());
          std::this_thread::sleep_for(100us);
        }
      });
    }
    threads_.emplace_back([this](std::stop_token stop) {
      while (!stop.stop_requested()) {
        TakeGroups();
        std::this_thread::yield();
      }
    });
  }

  // Clearing the list asks each jthread to stop and joins it. Only then are the remaining groups
  // taken, so that none can follow.
  void Stop() {
    threads_.clear();
    TakeGroups();
  }

  // GetFrame hands out a reference of its own, so each frame is released as well as the group.
  void TakeGroups() {
    while (FrameGroup* group = sync_.GetFrameGroup()) {
      for (int i = 0; i < group->Count(); ++i) group->GetFrame(i)->Release();
      ++groups_;
      group->Release();
    }
  }

  void ExpectAllFramesBack() {
    sync_.RemoveAllCameras();
    for (auto& camera : cameras_) {
      EXPECT_EQ(camera->ModuleCount(), 0);
      EXPECT_EQ(camera->FreeFrames(), Synchronizer::kCapacity);
    }
    EXPECT_EQ(sync_.AvailableFrameGroups(), 10);
  }

  std::vector<std::unique_ptr<SyncTestCamera>> cameras_ = [] {
    std::vector<std::unique_ptr<SyncTestCamera>> cameras;
    for (int i = 0; i < kCameras; ++i) cameras.push_back(std::make_unique<SyncTestCamera>());
    return cameras;
  }();
  cModuleSync sync_;
  std::atomic<int> groups_{0};
  std::vector<std::jthread> threads_;  // last, so that they end first
};

TEST_F(ModuleSyncConcurrency, CamerasComeAndGoWhileAllPost) {
  sync_.SetAllowIncompleteGroups(true);
  Start();
  // Two threads that change the list, as a user interface and a device manager may.
  std::vector<std::jthread> editors;
  for (int editor = 0; editor < 2; ++editor) {
    editors.emplace_back([this, editor] {
      for (int i = 0; i < 500; ++i) {
        // A round never removes the camera that it has just added: with i = 0, editor 1 adds
        // camera 1 and removes camera 3.
        FrameCamera* camera = cameras_[(i + editor) % kCameras].get();
        sync_.AddCamera(camera, i);
        sync_.UpdateCameraUserData(camera, -i);
        FrameCamera* const order[] = {camera};
        sync_.OrderCameras(order);
        if (i % 100 == 99) sync_.RemoveAllCameras();
        std::this_thread::sleep_for(50us);
        sync_.RemoveCamera(cameras_[(i + 3) % kCameras].get());
      }
    });
  }
  editors.clear();

  // It still works afterwards.
  for (auto& camera : cameras_) sync_.AddCamera(camera.get(), 0);
  for (const int before = groups_; groups_ < before + 10;) std::this_thread::sleep_for(1ms);
  Stop();
  ExpectAllFramesBack();
}

// The program was held up, and half a second of frames waits for each camera. One thread comes late
// to its backlog, and so does the consumer.
TEST_F(ModuleSyncConcurrency, LosesNothingOfABacklog) {
  constexpr int kBacklog = 50;
  sync_.SetAllowIncompleteGroups(true);
  for (auto& camera : cameras_) {
    camera->ethernet = camera->has_waiting_data = true;
    sync_.AddCamera(camera.get(), 0);
  }
  std::atomic<int> posted_by_first = 0, lost = 0, finished = 0;
  for (int i = 0; i < kCameras; ++i) {
    threads_.emplace_back([&, i] {
      // The last camera begins only when the first has reached its kDepth-th frame. The count
      // rises before the post, so that post may still be under way.
      while (i == kCameras - 1 && posted_by_first < UnmatchedFrames::kDepth) {
        std::this_thread::yield();
      }
      for (int id = 0; id < kBacklog; ++id) {
        cameras_[i]->has_waiting_data = id + 1 < kBacklog;
        if (i == 0) ++posted_by_first;
        if (!cameras_[i]->Post(id, 1 + id * 0.01)) ++lost;
      }
      ++finished;
    });
  }
  while (sync_.AvailableFrameGroups() > 0 && finished < kCameras) std::this_thread::yield();
  int complete_in_order = 0;
  for (bool is_over = false; !is_over;) {
    // Read before the queue is emptied: if all had finished by then, nothing can come after this
    // round. Read afterwards, it could miss the last groups.
    is_over = finished == kCameras;
    while (FrameGroup* const group = sync_.GetFrameGroup()) {
      Frame* const frame = group->GetFrame(0);
      // One incomplete or missing group stops this count for good, so 50 at the end proves the
      // order too.
      if (group->Count() == kCameras && frame->FrameID() == complete_in_order) ++complete_in_order;
      frame->Release();
      group->Release();
    }
  }
  threads_.clear();
  EXPECT_EQ(lost, 0);
  EXPECT_EQ(complete_in_order, kBacklog);
  ExpectAllFramesBack();
}

struct CountingListener : cModuleSyncListener {
  void FrameGroupAvailable() override { ++calls; }
  // Atomic, because the cameras' threads call the listener.
  std::atomic<int> calls{0};
};

TEST_F(ModuleSyncConcurrency, EveryGroupIsAnnouncedAndDeliveredOnce) {
  CountingListener listener;
  sync_.AttachListener(&listener);
  for (int i = 0; i < kCameras; ++i) sync_.AddCamera(cameras_[i].get(), i);
  Start();
  for (int i = 0; i < 200 || groups_ < 20; ++i) {
    // Settings and listeners may change at any time.
    CountingListener passing;
    sync_.AttachListener(&passing);
    sync_.SetFrameRate(static_cast<float>(100 + i));
    sync_.SetTimeStampMode(i % 2 == 0 ? cModuleSync::kFromFrameID : cModuleSync::kFromFrames);
    sync_.ResetTimeStamp();
    EXPECT_GE(sync_.LastFrameGroupSpread(), 0);
    std::this_thread::sleep_for(100us);
    // Must come before the listener goes out of scope, while cameras still post.
    sync_.RemoveListener(&passing);
  }
  Stop();
  EXPECT_EQ(listener.calls, groups_);
  ExpectAllFramesBack();
}

}  // namespace
}  // namespace Vistrel
