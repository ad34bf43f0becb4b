/*
 * Feeds one synchroniser with made-up frame IDs and arrival times on a single thread and checks
 * the groups that come out. ModuleSyncTest copies each group into a SeenGroup and releases it;
 * CaptureTest computes whole streams with jitter, loss and silence, sorts them by arrival and
 * empties the queue after each post; StallTest puts a backlog for each camera in between. Tests
 * that loop over cases with new cameras call ExpectAllFramesBack, directly or through
 * ExpectSoundTake, before they clear cameras_, because it takes the cameras out of the
 * synchroniser while they still exist.
 */
#include "camera-library/core/modules/module_sync.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/testing/sync_test_camera.h"
#include "camera-library/core/toolkit/error.h"

namespace Vistrel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What a consumer saw of one group.
struct SeenGroup {
  int mode;
  double time;
  double spread;
  // The three lists run in parallel: position i is the same frame in each.
  std::vector<int> cameras;  // user data
  std::vector<int> ids;
  std::vector<double> arrivals;

  // Needs at least one frame; so does LastArrival.
  double FirstArrival() const { return *std::min_element(arrivals.begin(), arrivals.end()); }
  double LastArrival() const { return *std::max_element(arrivals.begin(), arrivals.end()); }
};

class ModuleSyncTest : public testing::Test {
 protected:
  // User data are the cameras' numbers.
  void AddCameras(int count, int pool_size = Synchronizer::kCapacity) {
    for (int i = 0; i < count; ++i) {
      cameras_.push_back(std::make_unique<SyncTestCamera>(pool_size));
      // The number comes from the size of the whole list, so a second call goes on counting where
      // the first ended.
      sync_.AddCamera(cameras_.back().get(), static_cast<int>(cameras_.size()) - 1);
    }
  }
  SyncTestCamera& Camera(int index) { return *cameras_[index]; }

  void PostToAll(int frame_id, double time_stamp) {
    for (auto& camera : cameras_) ASSERT_TRUE(camera->Post(frame_id, time_stamp));
  }

  // Takes and releases every waiting group.
  std::vector<SeenGroup> TakeGroups() {
    std::vector<SeenGroup> seen;
    while (FrameGroup* group = sync_.GetFrameGroup()) {
      SeenGroup& now = seen.emplace_back(
          SeenGroup{group->Mode(), group->TimeStamp(), group->TimeSpread(), {}, {}, {}});
      for (int i = 0; i < group->Count(); ++i) {
        Frame* frame = group->GetFrame(i);
        // All values are copied before the release, since the camera may use the frame again as
        // soon as it is back.
        now.cameras.push_back(group->GetFrameUserData(i));
        now.ids.push_back(frame->FrameID());
        now.arrivals.push_back(frame->TimeStamp());
        frame->Release();
      }
      group->Release();
    }
    return seen;
  }

  // Removing the cameras first brings back the frames that still wait for partners. It fits only
  // cameras with the usual pool size, and it leaves the synchroniser without cameras.
  void ExpectAllFramesBack() {
    sync_.RemoveAllCameras();
    for (auto& camera : cameras_) EXPECT_EQ(camera->FreeFrames(), Synchronizer::kCapacity);
    EXPECT_EQ(sync_.AvailableFrameGroups(), 10);
  }

  // Declared before sync_ and so destroyed after it: the synchroniser's destructor still has to
  // take the cameras out.
  std::vector<std::unique_ptr<SyncTestCamera>> cameras_;
  cModuleSync sync_;
};

TEST_F(ModuleSyncTest, GroupsTheFramesOfOneIDInTheOrderOfTheCameras) {
  AddCameras(3);
  sync_.UpdateCameraUserData(&Camera(1), 77);
  Camera(2).Post(7, 1.004);
  Camera(0).Post(7, 1.001);
  // Two of three have delivered. Incomplete groups aren't allowed here, so the instant waits for
  // camera 1.
  EXPECT_EQ(sync_.GetFrameGroup(), nullptr);
  Camera(1).Post(7, 1.007);

  FrameGroup* group = sync_.GetFrameGroup();
  ASSERT_NE(group, nullptr);
  ASSERT_EQ(group->Count(), 3);
  EXPECT_EQ(group->Mode(), FrameGroup::kHardware);
  EXPECT_EQ(group->GetFrameUserData(0), 0);
  EXPECT_EQ(group->GetFrameUserData(1), 77);
  EXPECT_EQ(group->GetFrameUserData(2), 2);
  // The arrivals are 1.001, 1.007 and 1.004 in the order of the cameras. Their mean is 1.004 and
  // the spread 1.007 - 1.001 = 0.006; camera 0 is 0.003 before the mean and camera 1 as much after
  // it.
  EXPECT_NEAR(group->TimeStamp(), 1.004, 1e-12);
  EXPECT_NEAR(group->EarliestTimeStamp(), 1.001, 1e-12);
  EXPECT_NEAR(group->TimeSpread(), 0.006, 1e-12);
  EXPECT_NEAR(group->TimeSpreadDeviation(0), -0.003, 1e-12);
  EXPECT_NEAR(group->TimeSpreadDeviation(1), 0.003, 1e-12);
  EXPECT_EQ(group->GetFrame(3), nullptr);

  // A frame goes home when the group and everybody else have let go of it.
  Frame* frame = group->GetFrame(0);
  group->Release();
  // The reference from GetFrame(0) outlives the group, so one of camera 0's ten frames is still
  // out, while camera 1 has all of its own back.
  EXPECT_EQ(Camera(0).FreeFrames(), 9);
  EXPECT_EQ(Camera(1).FreeFrames(), 10);
  frame->Release();
  EXPECT_EQ(Camera(0).FreeFrames(), 10);
}

TEST_F(ModuleSyncTest, ComparesOnlyTheLowByteOfIDsButNeverGroupsStaleFrames) {
  AddCameras(2);
  Camera(0).Post(255, 1.0);
  // 511 is 256 + 255, so both IDs end in the byte 255.
  Camera(1).Post(511, 1.001);
  EXPECT_EQ(TakeGroups().size(), 1u);

  Camera(0).Post(256, 1.01);
  // Both low bytes are 0, but 2.56 s are 256 frames at 100 a second, a whole turn of the byte.
  // Only the arrival shows that the frames don't belong together.
  Camera(1).Post(512, 1.01 + 2.56);
  EXPECT_THAT(TakeGroups(), IsEmpty());
}

TEST_F(ModuleSyncTest, KeepsNeitherInvalidFramesNorThoseOfUnknownCameras) {
  AddCameras(1);
  EXPECT_TRUE(Camera(0).Post(1, 1, /*invalid=*/true));
  SyncTestCamera stranger;
  // Attached directly and not through AddCamera, so its frames reach PostFrame from a camera that
  // isn't in the list.
  stranger.AttachModule(&sync_);
  stranger.Post(1, 1);
  EXPECT_THAT(TakeGroups(), IsEmpty());
  EXPECT_EQ(Camera(0).FreeFrames(), 10);
  EXPECT_EQ(stranger.FreeFrames(), 10);
}

TEST_F(ModuleSyncTest, TakesAnExpectedCountForOneFrameOnly) {
  AddCameras(3);
  Camera(0).Post(1, 1);
  // Camera 1's frame of ID 1 uses the count up and completes a group of two. For ID 2 the same two
  // cameras aren't enough any more, as all three are needed again.
  sync_.SetExpectedFrameCount(2);
  Camera(1).Post(1, 1);
  Camera(0).Post(2, 1.01);
  Camera(1).Post(2, 1.01);
  const auto groups = TakeGroups();
  ASSERT_EQ(groups.size(), 1u);
  EXPECT_THAT(groups[0].ids, ElementsAre(1, 1));
  EXPECT_EQ(groups[0].mode, FrameGroup::kHardware);
}

TEST_F(ModuleSyncTest, CountsACameraOncePerID) {
  AddCameras(3);
  Camera(0).Post(5, 1);
  // Counting frames instead of cameras would make three with camera 1's and complete the group too
  // early.
  Camera(0).Post(5, 1);
  Camera(1).Post(5, 1);
  EXPECT_THAT(TakeGroups(), IsEmpty());
  Camera(2).Post(5, 1);
  const auto groups = TakeGroups();
  ASSERT_EQ(groups.size(), 1u);
  EXPECT_THAT(groups[0].cameras, ElementsAre(0, 1, 2));
}

TEST_F(ModuleSyncTest, ReportsAFullQueueAndCatchesUpWhenAGroupIsFree) {
  // Two cameras in turn, so that their pools outlast the groups.
  AddCameras(2);
  sync_.SetAllowIncompleteGroups(true);
  for (auto& camera : cameras_) camera->decimation = 2;
  Camera(1).latest_id = 1;
  // Camera 0 delivers the even IDs and camera 1 the odd ones. Each ID makes a group of one frame,
  // so ten groups are used up with only five frames from each pool.
  for (int id = 0; id < 10; ++id) Camera(id % 2).Post(id, 1 + id * 0.01);
  EXPECT_EQ(sync_.AvailableFrameGroups(), 0);
  EXPECT_EQ(Camera(1).Health().ItemCount(), 0);
  // ID 10 finds no free group. Both cameras report it, not only the one that posted.
  Camera(0).Post(10, 1.1);
  for (auto& camera : cameras_) {
    ASSERT_EQ(camera->Health().ItemCount(), 1);
    EXPECT_EQ(camera->Health().ItemText(0), "Frame Group Queue Overflow");
  }

  std::vector<int> ids;
  for (const SeenGroup& group : TakeGroups()) ids.push_back(group.ids[0]);
  EXPECT_THAT(ids, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9));
  // This post also delivers what the full queue had kept back: the frame of ID 10 comes out first,
  // then that of 12.
  Camera(0).Post(12, 1.12);
  const auto late = TakeGroups();
  ASSERT_EQ(late.size(), 2u);
  EXPECT_EQ(late[0].ids[0], 10);
}

// Each has a backlog, whose frames are stamped only when they are read.
TEST_F(ModuleSyncTest, HoldsBackACameraWhoseNextFrameWouldCostALateOneItsPartner) {
  AddCameras(2);
  Camera(1).has_waiting_data = true;
  // Fills every place that camera 0 has for unmatched frames. One more would push out ID 0, whose
  // partner still waits in camera 1's backlog.
  for (int id = 0; id < UnmatchedFrames::kDepth; ++id) Camera(0).Post(id, 1);
  EXPECT_TRUE(Camera(0).IsAhead());
  Camera(1).Post(0, 1.001);
  EXPECT_FALSE(Camera(0).IsAhead());
  // The group of ID 0 had freed one place, and this frame takes it again.
  Camera(0).Post(UnmatchedFrames::kDepth, 1.002);
  EXPECT_TRUE(Camera(0).IsAhead());
  Camera(1).has_waiting_data = false;  // it may have stopped
  EXPECT_FALSE(Camera(0).IsAhead());
}

// After a pause, Ethernet cameras' frames still have the time stamps of when they arrived, and USB
// cameras' begin with now. The counters have nothing in common.
TEST_F(ModuleSyncTest, NeverHoldsBackTwoCamerasForEachOther) {
  AddCameras(2);
  Camera(1).ethernet = true;
  for (int i = 0; i < UnmatchedFrames::kDepth; ++i) {
    Camera(0).Post(i, 1.2);
    Camera(1).Post(100 + i, 1 + i * 0.01);
  }
  for (auto& camera : cameras_) camera->has_waiting_data = true;
  // Just one of the two is held. If both were, neither would deliver the frame that the other one
  // waits for. Camera 1 goes on, whose frames have the earlier time stamps.
  EXPECT_TRUE(Camera(0).IsAhead());
  EXPECT_FALSE(Camera(1).IsAhead());
}

// Nobody waits for their partners any more.
TEST_F(ModuleSyncTest, FramesThatCameTooLateDoNotHoldTheirCameraBack) {
  sync_.SetAllowIncompleteGroups(true);
  AddCameras(2);
  for (int id = 0; id < 30; ++id) {
    Camera(0).Post(id, 1 + id * 0.01);
    // Camera 1 stops after ID 9 while camera 0 goes on to 29. The frames that camera 1 brings
    // afterwards begin at ID 10, all stamped 1.3.
    if (id < 10) Camera(1).Post(id, 1 + id * 0.01);
    TakeGroups();
  }
  for (int id = 10; id < 10 + UnmatchedFrames::kDepth; ++id) Camera(1).Post(id, 1.3);
  Camera(0).has_waiting_data = true;
  EXPECT_FALSE(Camera(1).IsAhead());
}

// Each camera has as many frames as there are groups: the next one would find none.
TEST_F(ModuleSyncTest, HoldsCamerasBackWhileTheConsumerIsBusy) {
  AddCameras(2);
  for (int id = 0; id < Synchronizer::kCapacity; ++id) PostToAll(id, 1 + id * 0.01);
  EXPECT_TRUE(Camera(0).IsAhead());
  TakeGroups();
  EXPECT_FALSE(Camera(0).IsAhead());
}

TEST_F(ModuleSyncTest, ReclaimsWaitingAndDanglingGroups) {
  AddCameras(2);
  for (int id = 0; id < 4; ++id) PostToAll(id, 1 + id * 0.01);
  // One group is in the consumer's hands and three still wait; all four are taken back.
  FrameGroup* held = sync_.GetFrameGroup();
  sync_.ReclaimDanglingReferences();
  EXPECT_EQ(sync_.GetFrameGroup(), nullptr);
  held->Release();  // too late, and harmless
  // Also shows that the late Release gave nothing back a second time: the counts are exactly those
  // of full pools.
  ExpectAllFramesBack();
}

// ---- Cameras ----

TEST_F(ModuleSyncTest, ManagesItsCameras) {
  AddCameras(3);
  // Changes nothing about a camera that is already there, its user data included: the group at the
  // end shows 1, not 9.
  sync_.AddCamera(&Camera(1), 9);
  EXPECT_EQ(Camera(1).ModuleCount(), 1);
  EXPECT_EQ(sync_.CameraCount(), 3);

  sync_.RemoveCamera(&Camera(0));
  EXPECT_EQ(Camera(0).ModuleCount(), 0);
  // Of the positions 0, 1, 2 the first was freed, and camera 2 moved there from the end. Camera 1
  // kept its place.
  EXPECT_EQ(sync_.GetCamera(0), &Camera(2));
  EXPECT_EQ(sync_.GetCamera(1), &Camera(1));
  EXPECT_EQ(sync_.GetCamera(2), nullptr);

  // Frames that wait for their group move with their camera, and the group waits for the others.
  sync_.SetAllowIncompleteGroups(true);
  Camera(2).Post(1, 1);
  FrameCamera* const order[] = {&Camera(1), &Camera(2)};
  sync_.OrderCameras(order);
  // Camera 2 is now an ID ahead of camera 1, which has delivered nothing yet. Although incomplete
  // groups are allowed, ID 1 must wait, and camera 1's frame then completes it.
  Camera(2).Post(2, 1.01);
  Camera(1).Post(1, 1);
  const auto groups = TakeGroups();
  ASSERT_EQ(groups.size(), 1u);
  EXPECT_THAT(groups[0].cameras, ElementsAre(1, 2));
}

TEST_F(ModuleSyncTest, TakesUpTo256CamerasAndGroupsThe255First) {
  AddCameras(256, /*pool_size=*/1);
  SyncTestCamera extra(1);
  try {
    sync_.AddCamera(&extra, 0);
    FAIL() << "the 257th camera was taken";
  } catch (const Error& error) {
    EXPECT_STREQ(error.what(), "Unable to add cameras: max cameras reached");
  }
  EXPECT_EQ(extra.ModuleCount(), 0);

  PostToAll(1, 1);
  // While the group waits, its 255 frames are out, and with a pool of one frame nothing is left.
  // The last camera's frame wasn't kept and is back at once.
  EXPECT_EQ(Camera(254).FreeFrames(), 0);
  EXPECT_EQ(Camera(255).FreeFrames(), 1);
  const auto groups = TakeGroups();
  ASSERT_EQ(groups.size(), 1u);
  EXPECT_EQ(groups[0].ids.size(), 255u);
}

struct CountingListener : cModuleSyncListener {
  void FrameGroupAvailable() override { ++calls; }
  int calls = 0;
};

TEST_F(ModuleSyncTest, TellsListenersOncePerAttachment) {
  AddCameras(1);
  CountingListener once, twice;
  for (CountingListener* listener : {&twice, &once, &twice}) sync_.AttachListener(listener);
  Camera(0).Post(1, 1);
  sync_.RemoveListener(&once);
  sync_.RemoveListener(&twice);
  Camera(0).Post(2, 1.01);
  EXPECT_EQ(once.calls, 1);
  // Attached twice, it got two calls for the first frame. One attachment was removed, so the
  // second frame adds a single call: 2 + 1 = 3.
  EXPECT_EQ(twice.calls, 3);
}

TEST_F(ModuleSyncTest, ShowsModeAndSpreadInTheLowerRightCorner) {
  AddCameras(2);
  const auto expect_texts = [&](std::initializer_list<const char*> texts) {
    Bitmap drawn(320, 100, 0, Bitmap::kDepth8), expected(320, 100, 0, Bitmap::kDepth8);
    // Lines are 11 pixels high and end 15 above the lower edge: two lines begin at 100 - 15 - 22 =
    // 63 and at 74. Characters are 8 wide, so the ten of "Sync: None" begin at 320 - 80 - 15 =
    // 225.
    int y = 100 - 15 - 11 * static_cast<int>(texts.size());
    for (const std::string text : texts) {
      expected.PrintMedium(320 - 8 * static_cast<int>(text.size()) - 15, y, text.c_str(), 0xFFFFFF);
      y += 11;
    }
    sync_.FrameRasterize(&Camera(0), nullptr, drawn);
    // At one byte per pixel the bitmap has 320 * 100 = 32000 bytes. All are compared, so anything
    // drawn elsewhere would show as well.
    EXPECT_TRUE(std::equal(drawn.GetBits(), drawn.GetBits() + 32000, expected.GetBits()));
  };
  expect_texts({});
  Camera(0).text_overlay = true;
  expect_texts({"Sync: None"});
  Camera(0).Post(1, 1);
  // 12.3 ms after the other frame, which is the spread that the overlay shows.
  Camera(1).Post(1, 1.0123);
  expect_texts({"Sync: Hardware", "USB Packet Spread: 12.3ms"});
}

// ---- Whole captures ----

// Cameras at 100 frames per second that post in the order of arrival, with a consumer that keeps
// up.
class CaptureTest : public ModuleSyncTest {
 protected:
  static constexpr double kPeriod = 0.01;  // seconds

  // The defaults describe a camera that works well, and a test names only what is odd about its
  // own: {2, 500} is camera 2 counting from 500. The silent and held ranges count the stream's own
  // frames, not IDs, and leave out their end; from 0 to 0 means none.
  struct Stream {
    int camera;
    int first_id = 0;         // of frame 0
    double phase = 0;         // seconds
    double jitter = 0.005;    // seconds, at most
    double period = kPeriod;  // seconds between the camera's frames
    int id_step = 1;          // from one frame to the next
    int silent_from = 0;      // frames that never come
    int silent_to = 0;
    double loss = 0;    // part of the frames that get lost on the way
    int held_from = 0;  // frames that come only after them, half a period apart
    int held_to = 0;
  };

  struct Arrival {
    double time;
    int camera;
    int id;
  };

  // Frames of `seconds`, beginning at `start`.
  void Capture(const std::vector<Stream>& streams, double seconds, double start = 1) {
    std::vector<Arrival> arrivals;
    for (const Stream& stream : streams) {
      double last = 0;
      // The small margin keeps rounding from adding a frame: one second at 10 ms gives i = 0 to
      // 99.
      for (int i = 0; i * stream.period < seconds - 1e-9; ++i) {
        const double delay = std::uniform_real_distribution(0.0, stream.jitter)(random_);
        const bool held = i >= stream.held_from && i < stream.held_to;
        // Held frames are all sent at the moment of the first one after them. With frames 100 to
        // 107 held and a start at 1 s, that is 1 + 108 * 0.01 = 2.08 s.
        const double sent = start + (held ? stream.held_to : i) * stream.period + stream.phase;
        const double pause = stream.held_to > 0 ? stream.period / 2 : 1e-6;
        // Keeps a camera's own frames in order, whatever the jitter. After a hold they follow half
        // a period apart, so eight held frames are made up for about eight frames later, near
        // frame 116.
        const double time = std::max(sent + delay, last + pause);
        last = time;
        if (i >= stream.silent_from && i < stream.silent_to) continue;
        if (std::bernoulli_distribution(stream.loss)(random_)) continue;
        // The ID wraps as the camera's counter does: with 8 bits, 0 follows 255.
        const int id_range = 1 << Camera(stream.camera).id_bits;
        arrivals.push_back(
            {time, stream.camera, (stream.first_id + i * stream.id_step) % id_range});
        ++arrived_[arrivals.back().id];
      }
    }
    // Stable, so that frames with equal times are posted in the order of the streams.
    std::stable_sort(arrivals.begin(), arrivals.end(),
                     [](const Arrival& a, const Arrival& b) { return a.time < b.time; });
    for (const Arrival& arrival : arrivals) {
      ASSERT_TRUE(Camera(arrival.camera).Post(arrival.id, arrival.time));
      for (SeenGroup& group : TakeGroups()) groups_.push_back(std::move(group));
    }
  }

  // What must hold for every take, whatever happens to the cameras.
  void ExpectSoundTake(double largest_spread) {
    std::vector<double> last_arrival(cameras_.size(), -1);
    double newest_arrival = 0;
    for (std::size_t i = 0; i < groups_.size(); ++i) {
      const SeenGroup& group = groups_[i];
      ASSERT_LE(group.LastArrival() - group.FirstArrival(), largest_spread) << "group " << i;
      for (std::size_t k = 0; k < group.cameras.size(); ++k) {
        ASSERT_GT(group.arrivals[k], last_arrival[group.cameras[k]]) << "group " << i;
        last_arrival[group.cameras[k]] = group.arrivals[k];
      }
      newest_arrival = std::max(newest_arrival, group.LastArrival());
      if (i == 0) continue;
      const double step = group.time - groups_[i - 1].time;
      ASSERT_GT(step, 0) << "group " << i;
      // Where others' frames were lost, a group may have only those of a camera that is quicker
      // than the ones in the group before.
      const double real = newest_arrival - groups_[i - 1].FirstArrival();
      // Two periods are allowed beyond the time that really passed. A counter that leaps by 50 IDs
      // would add half a second and fail here.
      ASSERT_LE(step, real + 2 * kPeriod) << "group " << i;
    }
    // The single steps could each be a little off in the same direction; this catches what they
    // add up to over the take.
    EXPECT_NEAR(groups_.back().time - groups_.front().time,
                groups_.back().LastArrival() - groups_.front().LastArrival(), 0.1);
    ExpectAllFramesBack();
  }

  // A group counts by its earliest frame, from `from` on and before `to`.
  int CountMode(int mode, double from = 0, double to = 1e9) const {
    return static_cast<int>(std::count_if(groups_.begin(), groups_.end(), [&](const auto& group) {
      return group.mode == mode && group.FirstArrival() >= from && group.FirstArrival() < to;
    }));
  }

  double LargestStep() const {
    double largest = 0;
    for (std::size_t i = 1; i < groups_.size(); ++i) {
      largest = std::max(largest, groups_[i].time - groups_[i - 1].time);
    }
    return largest;
  }

  void SetUp() override {
    sync_.SetAllowIncompleteGroups(true);
    sync_.SetTimeStampMode(cModuleSync::kFromFrameID);
  }

  // A fixed seed makes each run draw the same streams, so a failure can be repeated.
  std::mt19937 random_{1};
  std::map<int, std::size_t> arrived_;  // frames by their ID
  std::vector<SeenGroup> groups_;
};

TEST_F(CaptureTest, TimesGroupsByFrameIDAcrossTheWrapOfTheCounters) {
  AddCameras(4);
  Camera(0).id_bits = Camera(3).id_bits = 8;
  Camera(0).shutter_delay = 2000;
  // Begins 500 frames before 2^24, so a counter of that width wraps in the middle of the 1000
  // frames, while the low byte wraps several times.
  const int first = (1 << 24) - 500;
  Capture({{0, first & 0xFF}, {1, first}, {2, first}, {3, first & 0xFF}}, 10);
  ASSERT_EQ(groups_.size(), 1000u);
  // The low byte of 2^24 - 500 is 12, since 512 - 500 = 12. The first time is therefore 12 * 0.01
  // s plus camera 0's shutter delay of 2000, which counts as 0.002 s: 0.122 s.
  EXPECT_NEAR(groups_[0].time, 0.002 + (first & 0xFF) * kPeriod, 1e-9);
  for (std::size_t i = 0; i < groups_.size(); ++i) {
    ASSERT_EQ(groups_[i].mode, FrameGroup::kHardware);
    ASSERT_EQ(groups_[i].cameras.size(), 4u);
    if (i > 0) {
      ASSERT_NEAR(groups_[i].time - groups_[i - 1].time, kPeriod, 1e-9) << i;
    }
  }
  ExpectSoundTake(0.005);
}

TEST_F(CaptureTest, ALostFrameCostsNobodyElseTheirs) {
  constexpr int kInstants = 6000;
  struct Case {
    double loss;       // part of each camera's frames
    double delivered;  // part of the instants, at least
  };
  AddCameras(24);
  // With 24 cameras, even a small loss touches many instants: at 5% only 0.95^24, about 29%, are
  // whole. So this is mostly about incomplete groups.
  for (const auto [loss, delivered] : {Case{0.001, 0.995}, Case{0.01, 0.99}, Case{0.05, 0.98}}) {
    SCOPED_TRACE(loss);
    groups_.clear();
    arrived_.clear();
    std::vector<Stream> streams;
    for (int i = 0; i < 24; ++i) streams.push_back({.camera = i, .loss = loss});
    // Each case starts again at ID 0 and at 1 s with the same cameras. Without the reset, frames
    // left from the case before could meet the new ones.
    sync_.ResetTimeStamp();
    Capture(streams, kInstants * kPeriod);
    EXPECT_GE(groups_.size(), delivered * kInstants);
    std::set<int> ids;
    for (const SeenGroup& group : groups_) {
      ASSERT_TRUE(ids.insert(group.ids[0]).second) << "a second group of " << group.ids[0];
      // A group must hold every frame of its ID that arrived: none may be left out because another
      // camera's was lost.
      ASSERT_EQ(group.ids.size(), arrived_[group.ids[0]]) << group.ids[0];
      ASSERT_EQ(group.mode, FrameGroup::kHardware) << group.ids[0];
    }
  }
  ExpectSoundTake(0.005);
}

// Some cameras' frames are held up for a moment, and the others' lost or not.
TEST_F(CaptureTest, AHiccupOfTheNetworkMixesNoInstants) {
  for (const bool others_lose : {true, false}) {
    SCOPED_TRACE(others_lose);
    groups_.clear();
    cameras_.clear();
    AddCameras(8);
    std::vector<Stream> streams;
    for (int i = 0; i < 8; ++i) {
      Stream stream{.camera = i, .jitter = 0.002};
      if (i < 4) {
        stream.held_from = 100;
        stream.held_to = 108;
      } else if (others_lose) {
        stream.silent_from = 100;
        stream.silent_to = 108;
      }
      streams.push_back(stream);
    }
    Capture(streams, 4);
    // One group for each of the 400 instants. Where the others lost frames 100 to 107, those
    // groups consist of the four held cameras alone.
    EXPECT_EQ(groups_.size(), 400u);
    for (const SeenGroup& group : groups_) {
      ASSERT_EQ(std::ranges::count(group.ids, group.ids[0]), std::ssize(group.ids));
      // The held cameras have caught up near frame 116; from 126 on no group may lack anybody.
      if (group.ids[0] > 125) {
        ASSERT_EQ(group.ids.size(), 8u) << group.ids[0];
      }
    }
    ExpectSoundTake(0.1);
  }
}

// Its frames come after the others', from far behind, but it counts as it did before.
TEST_F(CaptureTest, ACameraThatAHiccupPutsLastKeepsItsCount) {
  constexpr int kHeld = 14;        // frames
  // One and a half periods: going by arrival, camera 0's frame would be put with a later instant
  // of the others.
  constexpr double kLate = 0.015;  // seconds, which only the IDs can make good
  AddCameras(4);
  Capture({{0, 0, kLate}, {1}, {2}, {3}}, 1);
  const double end = 2 + kHeld * kPeriod;
  for (int id = 100; id < 100 + kHeld; ++id) {
    for (int i = 1; i < 4; ++i) Camera(i).Post(id, end);
    // These groups aren't kept, nor those after camera 0's backlog. That is why 200 are expected
    // below, 100 from each capture, and not 214.
    TakeGroups();
  }
  for (int id = 100; id < 100 + kHeld; ++id) Camera(0).Post(id, end + 0.002);
  TakeGroups();
  const int next = 100 + kHeld;
  Capture({{0, next, kLate}, {1, next}, {2, next}, {3, next}}, 1, end + kPeriod);
  EXPECT_NEAR(groups_.size(), 200, 1);
  for (const SeenGroup& group : groups_) {
    ASSERT_EQ(std::ranges::count(group.ids, group.ids[0]), 4) << group.ids[0];
  }
}

// The machine stands still in the middle of an instant's frames, and those that follow are lost.
TEST_F(CaptureTest, AnInstantThatABusyMachineTearsApartStaysOne) {
  AddCameras(8);
  std::vector<Stream> streams;
  for (int i = 0; i < 8; ++i) streams.push_back({.camera = i, .jitter = 0.002});
  Capture(streams, 1);
  for (const int stall : {11, 40}) {  // frames
    const int id = streams[0].first_id + 100;
    // ID n is always taken at 1 + n * 0.01 s. In the first round ID 100 belongs to 2.00 s; three
    // cameras deliver it then and the other five at 2.11 s.
    const double time = 1 + id * kPeriod, end = time + stall * kPeriod;
    for (int i = 0; i < 8; ++i) Camera(i).Post(id, i < 3 ? time : end);
    // The IDs of the stall are lost: after 100 and a stall of 11 frames, the streams go on with
    // 112.
    for (Stream& stream : streams) stream.first_id = id + stall + 1;
    Capture(streams, 1, end + kPeriod);
  }
  // Three captures of 100 groups and the two torn instants, each of which must be a single group.
  EXPECT_EQ(groups_.size(), 302u);
  for (const SeenGroup& group : groups_) {
    ASSERT_EQ(std::ranges::count(group.ids, group.ids[0]), 8) << group.ids[0];
  }
  ExpectSoundTake(0.41);
}

// Whether its counter runs on with the others' or only when it has taken a frame.
TEST_F(CaptureTest, ASlowerCameraDisturbsNobodyHoweverItCounts) {
  for (const double factor : {1.2, 2.0, 3.0, 4.0}) {
    for (const bool counts_alike : {true, false}) {
      // A common counter can only move by whole IDs, so a factor of 1.2 is tried only with a
      // camera that counts its own frames.
      if (counts_alike && factor != std::floor(factor)) continue;
      SCOPED_TRACE(testing::Message() << factor << (counts_alike ? " alike" : " for itself"));
      groups_.clear();
      cameras_.clear();
      AddCameras(8);
      std::vector<Stream> streams;
      for (int i = 1; i < 8; ++i) streams.push_back({.camera = i, .first_id = 1000});
      Camera(0).decimation = static_cast<int>(factor);
      streams.push_back({.camera = 0,
                         .first_id = counts_alike ? 1000 : 70,
                         .period = factor * kPeriod,
                         .id_step = counts_alike ? static_cast<int>(factor) : 1});
      Capture(streams, 60);

      EXPECT_NEAR(groups_.size(), 6000, 1);
      int slow_frames = 0;
      for (const SeenGroup& group : groups_) {
        const bool has_slow_one = group.cameras[0] == 0;
        slow_frames += has_slow_one;
        // Camera 0 is the slow one and has the first position. With its frame a group has eight,
        // otherwise the seven others, and no group may lack one of those.
        ASSERT_EQ(group.cameras.size(), 7u + has_slow_one) << group.FirstArrival();
      }
      // At a factor of 3 the slow camera takes about 2000 frames in the minute, and at least 1980
      // of them must be in groups.
      EXPECT_GE(slow_frames, 0.99 * 6000 / factor);
      ExpectSoundTake(0.0125);
    }
  }
}

TEST_F(CaptureTest, BelievesTheIDsMoreThanWhatACameraSaysItSkips) {
  for (const bool one_is_slower : {false, true}) {  // and counts for itself
    SCOPED_TRACE(one_is_slower);
    groups_.clear();
    cameras_.clear();
    AddCameras(8);
    std::vector<Stream> streams;
    for (int i = 0; i < 8; ++i) {
      // All but camera 0 claim to deliver only every second ID, yet the streams below step by one.
      // Whoever trusted the claim would not wait for half of their frames.
      Camera(i).decimation = i == 0 ? 1 : 2;
      streams.push_back({.camera = i, .first_id = 100});
    }
    if (one_is_slower) {
      streams[0].first_id = 50;
      streams[0].period = 2 * kPeriod;
    }
    Capture(streams, 10);
    EXPECT_NEAR(groups_.size(), 1000, 1);
    const auto whole =
        std::ranges::count_if(groups_, [](const auto& g) { return g.ids.size() == 8; });
    // At half the rate camera 0 has only 500 frames in 10 s, so no more than 500 groups can be
    // whole.
    EXPECT_GE(whole, one_is_slower ? 495 : 997);
    ExpectSoundTake(0.0125);
  }
}

// Nobody can tell whether true cameras skip IDs for the fastest one, as they should.
TEST_F(CaptureTest, AFasterCameraDisturbsNobodyWhenAllCountForThemselves) {
  AddCameras(8);
  std::vector<Stream> streams{{.camera = 0, .first_id = 50}};
  for (int i = 1; i < 8; ++i) {
    Camera(i).decimation = 2;
    streams.push_back({.camera = i, .first_id = 100, .period = 2 * kPeriod});
  }
  Capture(streams, 30);
  const auto whole =
      std::ranges::count_if(groups_, [](const auto& g) { return g.ids.size() == 8; });
  EXPECT_GE(whole, 1485);
  // In 30 s the slower cameras take 1500 frames each and the quick one 3000. The limit means that
  // about half of the quick camera's frames must go without a group, instead of making groups of
  // their own between the others'.
  EXPECT_LE(groups_.size(), 1515u);
}

// Each camera then delivers what it has kept, one frame after the other.
TEST_F(CaptureTest, KeepsEveryInstantWhenSlowerCamerasAreAheadAfterAStall) {
  AddCameras(6);
  Camera(0).decimation = 3;
  Camera(1).decimation = 4;
  Camera(2).decimation = 4;
  const auto step = [&](int camera) { return Camera(camera).decimation; };
  std::vector<int> next(6, 0);  // frame ID
  // Works in rounds: each camera posts one frame of its backlog, then the groups are taken, until
  // nobody has an ID up to `id` left. After a stall that began at ID 93, cameras 3 to 5 have eight
  // frames to deliver up to ID 100, but cameras 1 and 2 only 96 and 100, so these get ahead.
  const auto deliver_until = [&](int id, double time) {
    for (bool any = true; any; time += 1e-4) {
      any = false;
      for (int i = 0; i < 6; ++i) {
        if (next[i] > id) continue;
        ASSERT_TRUE(Camera(i).Post(next[i], time + i * 1e-5));
        next[i] += step(i);
        any = true;
      }
      for (SeenGroup& group : TakeGroups()) groups_.push_back(std::move(group));
    }
  };
  for (int id = 0; id < 1200; ++id) {
    const bool stalls = id % 100 >= 93;
    if (!stalls) deliver_until(id, 1 + id * kPeriod);
  }
  // The last seven of the 1200 IDs fall into a stall that nothing follows, so they are never
  // posted.
  ASSERT_EQ(groups_.size(), 1193u);
  for (int id = 0; id < 1193; ++id) {
    ASSERT_EQ(groups_[id].ids[0], id);
    // Three cameras deliver every ID, camera 0 every third, and cameras 1 and 2 every fourth: ID 3
    // has four frames, ID 4 five and ID 12 all six.
    ASSERT_EQ(groups_[id].ids.size(), 3u + (id % 3 == 0) + 2 * (id % 4 == 0)) << id;
  }
}

TEST_F(CaptureTest, AFrameThatComesTwiceMakesNoSecondGroup) {
  AddCameras(3);
  for (int id = 0; id < 500; ++id) {
    const double time = 1 + id * kPeriod;
    Capture({{0, id, 0, 0}, {1, id, 0, 0}, {2, id, 0, 0}}, kPeriod, time);
    // The instant was complete and its group taken 0.9 ms before. The repeated frame finds no
    // partner and must not begin the instant again.
    if (id % 7 == 0) Camera(id % 3).Post(id, time + 0.0009);
  }
  EXPECT_EQ(groups_.size(), 500u);
  for (const SeenGroup& group : groups_) ASSERT_EQ(group.ids.size(), 3u) << group.FirstArrival();
  ExpectSoundTake(0.005);
}

TEST_F(CaptureTest, CamerasThatLeaveIDsOutLoseNothingWhenTheSignalIsQuickerThanTheRateThatIsSet) {
  AddCameras(3);
  std::vector<Stream> streams;
  for (int i = 0; i < 3; ++i) {
    Camera(i).decimation = 8;
    // At the set rate eight IDs would take 80 ms, but here they pass in 80 / 2.4 = 33 ms, which
    // gives 300 frames in 10 s.
    streams.push_back({.camera = i, .jitter = 0.002, .period = 8 * kPeriod / 2.4, .id_step = 8});
  }
  Capture(streams, 10);
  EXPECT_EQ(groups_.size(), 300u);
  for (const SeenGroup& group : groups_) ASSERT_EQ(group.ids.size(), 3u) << group.FirstArrival();
}

TEST_F(CaptureTest, ACounterThatLeapsCostsNoFrame) {
  AddCameras(4);
  Capture({{0}, {1}, {2}, {3}}, 2);
  int id = 200;
  for (const int leap : {4, 100, -100, 50, 0}) {
    // Camera 2's counter is off by the leap for two seconds, then by the next one. With 0 at the
    // end it agrees again.
    Capture({{0, id}, {1, id}, {2, id + leap}, {3, id}}, 2, 1 + id * kPeriod);
    id += 200;
  }
  EXPECT_EQ(groups_.size(), 1200u);
  for (const SeenGroup& group : groups_) ASSERT_EQ(group.ids.size(), 4u) << group.FirstArrival();
  // The last capture has no leap and begins at 1 + 1000 * 0.01 = 11 s, so all 200 of its groups go
  // by frame ID again.
  EXPECT_EQ(CountMode(FrameGroup::kHardware, 11), 200);
  ExpectSoundTake(0.0125);
}

// By chance the new count may be near the others'.
TEST_F(CaptureTest, ACameraThatWasSwitchedOffAndCountsFromZeroCostsTheOthersNothing) {
  for (int apart = -20; apart <= 20; ++apart) {
    SCOPED_TRACE(apart);
    groups_.clear();
    cameras_.clear();
    AddCameras(4);
    // 150 * 256 has the low byte 0. The camera that comes back counts from 0, so the low bytes
    // differ by exactly `apart`, from 20 behind to 20 ahead, though the full IDs are about 38400
    // apart.
    const int back = 150 * 256 + apart, off = back - 500;
    Capture({{0, off - 100}, {1, off - 100}, {2, off - 100}, {3, off - 100}}, 1, 1);
    Capture({{0, off}, {1, off}, {2, off}}, 5, 2);
    Capture({{0, back}, {1, back}, {2, back}, {3, 0}}, 1, 7);
    EXPECT_NEAR(groups_.size(), 700, UnmatchedFrames::kDepth);  // the last ones may wait for it
    for (const SeenGroup& group : groups_) ASSERT_GE(group.ids.size(), 3u) << group.FirstArrival();
    ExpectAllFramesBack();
  }
}

// The synchronisation device tells of a frame at its beginning, and cameras send it after their
// exposure, reading out and computing. At 200 frames a second that may take a whole frame.
TEST_F(CaptureTest, FramesOfADeviceThatIsAWholeFrameEarlierOrLaterStayWithTheirInstants) {
  for (const double phase : {-kPeriod, kPeriod}) {
    SCOPED_TRACE(phase);
    groups_.clear();
    cameras_.clear();
    AddCameras(4);
    std::vector<Stream> streams;
    for (int i = 0; i < 4; ++i) streams.push_back({.camera = i, .jitter = 0.001});
    // Camera 0's frames arrive together with the frames that the others took one period before or
    // after. Arrival would pair neighbouring IDs; only the common count keeps the instants whole.
    streams[0].phase = phase;
    Capture(streams, 4);
    for (const SeenGroup& group : groups_) {
      ASSERT_EQ(std::ranges::count(group.ids, group.ids[0]), 4) << group.FirstArrival();
    }
    EXPECT_EQ(CountMode(FrameGroup::kSoftware, 0, 10), 0);
    ExpectSoundTake(0.03);
  }
}

TEST_F(CaptureTest, GoesOnByArrivalWhileACameraIsSilent) {
  for (const int count : {2, 3, 8}) {
    for (const int silent : {0, count - 1}) {
      SCOPED_TRACE(testing::Message() << "camera " << silent << " of " << count);
      groups_.clear();
      cameras_.clear();
      AddCameras(count);
      std::vector<Stream> streams;
      for (int i = 0; i < count; ++i) streams.push_back({i, 1000});
      // Frames 100 to 399 don't come, which is from 2 s to 5 s. The checks between 2.5 and 4.5 s
      // stay clear of both changes.
      streams[silent].silent_from = 100;
      streams[silent].silent_to = 400;
      Capture(streams, 6);

      EXPECT_LE(LargestStep(), 0.3);
      // Without a gap but the one in which the synchroniser waits for the camera, and with
      // everything the others delivered.
      EXPECT_NEAR(CountMode(FrameGroup::kSoftware, 2.5, 4.5), 200, 1);
      for (const SeenGroup& group : groups_) {
        if (group.FirstArrival() > 2.5 && group.FirstArrival() < 4.5) {
          EXPECT_EQ(group.cameras.size(), count - 1u);
        }
      }
      EXPECT_EQ(CountMode(FrameGroup::kSoftware, 4.998), 0);
      // From the silent camera's first new frame at 5 s on, the last 200 groups must go by frame
      // ID again, without any in between that go by arrival.
      EXPECT_EQ(CountMode(FrameGroup::kHardware, 4.998), 200);
      EXPECT_NEAR(groups_.back().time - groups_.front().time, 5.99, 0.02);
      ExpectSoundTake(0.008);
    }
  }
}

// Its device may be there all the while: without a signal to follow it takes no pictures.
TEST_F(CaptureTest, WaitsNoLongerForACameraThatStaysSilent) {
  AddCameras(3);
  const auto deliver = [&](int id, bool all) {
    Camera(0).Post(id, 1 + id * kPeriod);
    Camera(1).Post(id, 1.001 + id * kPeriod);
    if (all) Camera(2).Post(id, 1.003 + id * kPeriod);
    return TakeGroups();
  };
  for (int id = 0; id < 300; ++id) {
    const bool silent = id < 100 || (id >= 200 && id < 250);
    const auto groups = deliver(id, !silent);
    // Fifteen frames, 150 ms, are allowed after each change. From then on the group must come out
    // in the same round as its frames, so nobody is waited for any longer.
    if (id % 50 < 15) continue;  // it may still come, or has just come back
    ASSERT_EQ(groups.size(), 1u) << id;
    EXPECT_EQ(groups[0].ids, std::vector<int>(silent ? 2 : 3, id));
  }
}

TEST_F(CaptureTest, ACameraThatCountsForItselfGoesOnAlone) {
  AddCameras(3);
  Capture({{0}, {1}, {2, 500}}, 1);
  Capture({{2, 600}}, 1, 2);
  // Camera 2 is alone in the second capture. The first can give about 100 groups, so at least 80
  // or so must consist of its frames only.
  EXPECT_GE(groups_.size(), 180u);
}

// After a pause, a camera that counts for itself may be the first to deliver.
TEST_F(CaptureTest, APauseDoesNotMakeTheOthersFollowACameraThatCountsForItself) {
  AddCameras(3);
  for (int id = 0; id < 3000; id += 150) {
    // Camera 2 comes up to 4 ms before the others and has an ID that is 500 ahead. Each of the 20
    // rounds has 130 frames and is followed by 0.2 s of nothing, which makes 2600 instants.
    Capture({{0, id, 0.004, 0.001}, {1, id, 0.004, 0.001}, {2, 500 + id, 0, 0.001}}, 1.3,
            1 + id * kPeriod);
  }
  const auto whole =
      std::ranges::count(groups_, 3, [](const SeenGroup& group) { return std::ssize(group.ids); });
  EXPECT_GE(whole, 0.98 * 2600);
}

// Any of them may be the one whose count names the instants.
TEST_F(CaptureTest, ACamerasSilenceCostsTheOthersNothingWithoutACommonCounter) {
  constexpr int kInstants = 400;
  struct Rig {
    int usb;
    int ethernet;
    double rate;  // frames per second
    bool each_counts_for_itself;
  };
  for (const Rig& rig : {Rig{0, 2, 100, true}, Rig{0, 6, 240, true}, Rig{0, 6, 500, true},
                         Rig{1, 1, 100, false}, Rig{1, 5, 240, false}, Rig{4, 2, 100, false}}) {
    const int count = rig.usb + rig.ethernet;
    for (const int silence : {3, 4, 5, 30}) {  // frames
      for (int silent = 0; silent < count; ++silent) {
        SCOPED_TRACE(testing::Message()
                     << rig.usb << " on USB, " << rig.ethernet << " on Ethernet at " << rig.rate
                     << ", number " << silent << " silent for " << silence);
        groups_.clear();
        cameras_.clear();
        AddCameras(count);
        sync_.SetFrameRate(static_cast<float>(rig.rate));
        const double period = 1 / rig.rate;
        std::vector<Stream> streams;
        for (int i = 0; i < count; ++i) {
          Camera(i).ethernet = i >= rig.usb;
          // Either each camera is 40 IDs from the next one, or those on Ethernet share one count
          // and those on USB another, 100 lower.
          const int apart = rig.each_counts_for_itself ? 40 * i : Camera(i).ethernet ? 100 : 0;
          streams.push_back({.camera = i,
                             .first_id = 1000 + apart,
                             .phase = i < rig.usb ? 0.2 * period : 0,
                             .jitter = 0.1 * period,
                             .period = period});
        }
        streams[silent].silent_from = 200;
        streams[silent].silent_to = 200 + silence;
        Capture(streams, kInstants * period);

        // Counts frames and not groups, because an instant may have its group and still have lost
        // frames. All may be missing that the silent camera didn't send, and those of the last
        // kDepth instants.
        int frames = 0;
        for (std::size_t i = 0; i < groups_.size(); ++i) {
          frames += static_cast<int>(groups_[i].ids.size());
          if (i == 0) continue;
          const double step = groups_[i].FirstArrival() - groups_[i - 1].FirstArrival();
          // The next instant is a whole period later and one that is left out would make it two,
          // so 1.5 periods tells them apart despite the jitter.
          ASSERT_LT(step, 1.5 * period) << groups_[i].FirstArrival();
        }
        // The last ones may still wait.
        EXPECT_GE(frames, (kInstants - UnmatchedFrames::kDepth) * count - silence);
        ExpectAllFramesBack();
      }
    }
  }
}

// Also one that comes later than the next camera's.
TEST_F(CaptureTest, ACountedFrameThatComesTwiceMakesNoSecondGroupHoweverLate) {
  for (const int apart : {0, 40}) {
    groups_.clear();
    cameras_.clear();
    AddCameras(3);
    sync_.SetFrameRate(500);
    for (int id = 0; id < 500; ++id) {
      const double time = 1 + id * 0.002;
      for (int i = 0; i < 3; ++i) Camera(i).Post(id + i * apart, time);
      // Repeats the ID that camera id % 3 has just posted, as the product binds first: with id =
      // 10 and 40 apart, camera 1 sends 50 again.
      if (id % 7 == 3) Camera(id % 3).Post(id + id % 3 * apart, time + 0.0009);
      for (SeenGroup& group : TakeGroups()) groups_.push_back(std::move(group));
    }
    EXPECT_GE(groups_.size(), 498u);
    // The last two instants may still wait, but one group more than 500 would be one made from a
    // repeated frame.
    EXPECT_LE(groups_.size(), 500u);
    ExpectAllFramesBack();
  }
}

// The network or its thread has held one camera's frames up, and then they come all at once.
TEST_F(CaptureTest, WhatWasHeldUpMakesNoGroupsOfItsOwn) {
  constexpr int kFrames = 400;
  for (const double rate : {100.0, 240.0, 500.0}) {
    for (const int held : {10, 24, 60}) {
      SCOPED_TRACE(testing::Message() << held << " frames at " << rate);
      groups_.clear();
      cameras_.clear();
      AddCameras(4);
      sync_.SetFrameRate(static_cast<float>(rate));
      sync_.ResetTimeStamp();
      for (int id = 0; id < kFrames; ++id) {
        const double time = 1 + id / rate;
        for (int i = 0; i < 4; ++i) {
          if (i == 2 && id >= 100 && id < 100 + held) continue;
          Camera(i).Post(id, time + i * 1e-4);
        }
        // The condition on id lets this run only at the last held frame. Camera 2 then delivers
        // everything from ID 100 on, 20 microseconds apart: even 60 frames end 1.7 ms after the
        // instant, before the next one at 500 a second.
        for (int late = 100; id == 99 + held && late <= id; ++late) {
          Camera(2).Post(late, time + 5e-4 + (late - 100) * 2e-5);
          for (SeenGroup& group : TakeGroups()) groups_.push_back(std::move(group));
        }
        for (SeenGroup& group : TakeGroups()) groups_.push_back(std::move(group));
      }
      // One group for each ID, whether the held frames still found their instants or came too late
      // for them. Groups made of late frames alone would raise the number.
      EXPECT_EQ(groups_.size(), static_cast<std::size_t>(kFrames));
      EXPECT_NEAR(groups_.back().time - groups_.front().time, (kFrames - 1) / rate, 1.5 / rate);
      ExpectAllFramesBack();
    }
  }
}

TEST_F(CaptureTest, LosesNoInstantWhenOnlyACameraThatSkipsIDsIsSilent) {
  AddCameras(3);
  Camera(1).decimation = 2;
  Capture({{0},
           {.camera = 1, .period = 2 * kPeriod, .id_step = 2, .silent_from = 50, .silent_to = 200},
           {2}},
          6);
  // Camera 1 is silent from its frame 50 to 199, at 20 ms each from 2 s to 5 s. Groups of either
  // mode count here, as only their number matters while it is away.
  const int groups =
      CountMode(FrameGroup::kHardware, 2.5, 4.5) + CountMode(FrameGroup::kSoftware, 2.5, 4.5);
  EXPECT_NEAR(groups, 200, 1);
  EXPECT_EQ(CountMode(FrameGroup::kHardware, 5.1), 190);
  ExpectSoundTake(0.008);
}

TEST_F(CaptureTest, ReturnsToFrameIDsAlsoWithACameraThatLagsFarBehind) {
  AddCameras(3);
  Capture({{0}, {.camera = 1, .phase = 0.033, .silent_from = 100, .silent_to = 200}, {2}}, 4);
  EXPECT_GT(CountMode(FrameGroup::kSoftware), 80);
  // Camera 1's frames return at about 3.03 s. From 3.1 s to the end at 5 s there are 190 instants,
  // and all must go by ID although it is 33 ms behind.
  EXPECT_EQ(CountMode(FrameGroup::kHardware, 3.1), 190);
  ExpectSoundTake(0.045);
}

TEST_F(CaptureTest, TellsWhichCameraIsTooLateForItsInstants) {
  for (const double delay : {0.02, 0.034, 0.045, 0.06, 0.12}) {  // seconds
    SCOPED_TRACE(delay);
    groups_.clear();
    cameras_.clear();
    AddCameras(4);
    for (auto& camera : cameras_) camera->ethernet = true;
    std::vector<Stream> streams;
    for (int i = 0; i < 4; ++i) streams.push_back({.camera = i, .jitter = 0.002, .silent_to = 100});
    const auto hold_up = [&](double seconds) {
      streams[2].phase = seconds;
      for (Stream& stream : streams) {  // all end at the same time
        // Leaves out the frames that would arrive after the others have stopped: with 0.045 s
        // camera 2 sends nothing from frame 96 on. With no delay the range is empty.
        stream.silent_from = 100 - static_cast<int>(stream.phase / kPeriod);
      }
    };
    hold_up(delay);
    Capture(streams, 1);
    const std::vector<int>& ids = groups_.back().ids;
    // In the last group a frame with another ID shows that camera 2's own came too late and an
    // older one took its place.
    const bool is_mixed = std::ranges::count(ids, ids[0]) < 4;
    EXPECT_EQ(is_mixed, delay > 0.04);
    // Only camera 2 may be reported, and only when the groups really are mixed.
    for (int i = 0; i < 4; ++i) EXPECT_EQ(sync_.IsTooLate(&Camera(i)), is_mixed && i == 2) << i;

    // Somebody has changed its cable, and then the network became slow.
    for (Stream& stream : streams) stream.first_id = 110;
    hold_up(0);
    Capture(streams, 1, 2.1);
    EXPECT_FALSE(sync_.IsTooLate(&Camera(2)));
    for (Stream& stream : streams) stream.first_id = 210;
    hold_up(delay);
    Capture(streams, 1, 3.1);
    EXPECT_EQ(sync_.IsTooLate(&Camera(2)), is_mixed);
    ExpectAllFramesBack();
  }
}

TEST_F(CaptureTest, TellsALateCameraFromOneThatCountsForItself) {
  constexpr int kFirst = 5000, kLast = 250;
  struct Case {
    const char* what;
    Stream odd;
    bool is_late;
    bool ethernet = true;
  };
  // The first two share the others' full count and are merely behind. The next two have a count of
  // their own, even if its low byte looks like a small delay: 5000 % 256 - 7 = 129, next to 136.
  // The last is 50 IDs behind but on USB, and only Ethernet cameras can be told too late.
  const Case kCases[] = {
      {"a third of a second late", {.camera = 0, .first_id = kFirst, .phase = 0.33}, true},
      {"so at half the rate",
       {.camera = 0, .first_id = kFirst, .phase = 0.33, .period = 2 * kPeriod, .id_step = 2},
       true},
      {"counts from zero, and the low byte is a little behind",
       {.camera = 0, .first_id = kFirst % 256 - 7},
       false},
      {"counts its own frames, at half the rate",
       {.camera = 0, .first_id = kFirst, .period = 2 * kPeriod},
       false},
      {"on USB, was started after the others",
       {.camera = 0, .first_id = kFirst - 50},
       false,
       false},
  };
  for (auto [what, odd, is_late, ethernet] : kCases) {
    SCOPED_TRACE(what);
    cameras_.clear();
    AddCameras(3);
    for (auto& camera : cameras_) camera->ethernet = ethernet;
    // Given in the odd camera's own frames: 2.5 s are 250 of them at the full rate and 125 at half
    // of it. The others go on to 3 s.
    odd.silent_from = static_cast<int>(kLast * kPeriod / odd.period);  // before the others
    odd.silent_to = 300;
    Capture({odd, {1, kFirst}, {2, kFirst}}, 3);
    EXPECT_EQ(sync_.IsTooLate(&Camera(0)), is_late);
    EXPECT_FALSE(sync_.IsTooLate(&Camera(1)) || sync_.IsTooLate(&Camera(2)));
    ExpectAllFramesBack();
  }
}

// What it has missed is late, but not what it delivers from then on.
TEST_F(CaptureTest, ACameraWhoseThreadWasHeldUpIsSynchronousAgainAtOnce) {
  constexpr double kLate = 0.02;  // seconds
  AddCameras(3);
  Capture({{0}, {1}, {2, 0, kLate}}, 1);
  Capture({{0, 100}, {1, 100}}, 0.5, 2);
  // Posted only after the others are done with these IDs, but stamped as if they had come in time,
  // 20 ms late as before.
  for (int id = 100; id < 150; ++id) Camera(2).Post(id, 1 + kLate + id * kPeriod);
  Capture({{0, 150}, {1, 150}, {2, 150, kLate}}, 1, 2.5);
  const auto whole = std::ranges::count_if(groups_, [](const SeenGroup& group) {
    return group.ids.size() == 3 && group.mode == FrameGroup::kHardware;
  });
  // The first and the last second must be whole, 100 instants each. The half second in between, in
  // which camera 2 was held up, may be incomplete.
  EXPECT_GE(whole, 200);
}

TEST_F(CaptureTest, GoesOnByFrameIDWithoutADisconnectedCamera) {
  AddCameras(3);
  Capture({{0}, {1}, {2}}, 1);
  Camera(1).state = eCameraState::kDisconnected;
  Capture({{0, 100}, {2, 100}}, 1, 2);
  EXPECT_EQ(CountMode(FrameGroup::kHardware), 200);
  // Unlike a silent camera, a disconnected one isn't waited for at all, so not even the first
  // group without it may come a step later.
  EXPECT_LE(LargestStep(), kPeriod + 1e-9);
  ExpectSoundTake(0.005);
}

TEST_F(CaptureTest, KeepsTheOrderWhenACameraThatSkipsIDsLagsBehind) {
  AddCameras(3);
  Camera(1).decimation = 4;
  Capture({{0}, {.camera = 1, .phase = 0.022, .period = 4 * kPeriod, .id_step = 4}, {2}}, 4);
  EXPECT_EQ(CountMode(FrameGroup::kHardware), 400);
  for (std::size_t i = 0; i < groups_.size(); ++i) {
    // The frames of ID 1 are there at about 1.01 s, while ID 0 still waits until 1.022 s for
    // camera 1. The later instant must not overtake it.
    ASSERT_EQ(groups_[i].ids[0], static_cast<int>(i));
    ASSERT_EQ(groups_[i].ids.size(), i % 4 == 0 ? 3u : 2u);
  }
  EXPECT_NEAR(LargestStep(), kPeriod, 1e-9);
}

TEST_F(CaptureTest, TimesGreyscaleFramesThatAllCarryTheSameID) {
  AddCameras(2);
  for (int second = 0; second < 5; ++second) {
    // A camera that is late once must not leave its frames one behind for good.
    Capture({{.camera = 0, .id_step = 0, .silent_from = 50, .silent_to = 51},
             {.camera = 1, .jitter = 0.002, .id_step = 0}},
            1, 1 + second);
  }
  EXPECT_GE(CountMode(FrameGroup::kHardware), 490);
  ExpectSoundTake(0.0085);
}

TEST_F(CaptureTest, GreyscaleFramesGoOnAfterAPauseAndAtAnotherRate) {
  for (const int count : {1, 3}) {
    SCOPED_TRACE(count);
    groups_.clear();
    cameras_.clear();
    AddCameras(count);
    double start = 1;
    for (const double period : {0.033, 0.004, 0.02, 0.01}) {
      std::vector<Stream> streams;
      for (int i = 0; i < count; ++i) {
        streams.push_back({.camera = i, .jitter = 0.001, .period = period, .id_step = 0});
      }
      const std::size_t before = groups_.size();
      Capture(streams, 100 * period, start);
      EXPECT_GE(groups_.size() - before, 98u) << period;
      // Three seconds without frames, then another period. As the IDs never change, the
      // synchroniser has nothing but the arrivals to find the new rate by.
      start += 100 * period + 3;
    }
    ExpectAllFramesBack();
  }
}

TEST_F(CaptureTest, TakesQuickGreyscaleFramesForNoDuplicates) {
  AddCameras(2);
  sync_.SetFrameRate(1000);
  // The same ID again after only 1 ms looks like a frame that was sent twice, yet each is a new
  // instant: 2000 in the two seconds.
  Capture({{.camera = 0, .jitter = 0.0003, .period = 0.001, .id_step = 0},
           {.camera = 1, .jitter = 0.0003, .period = 0.001, .id_step = 0}},
          2);
  EXPECT_GE(groups_.size(), 1990u);
  ExpectAllFramesBack();
}

TEST_F(CaptureTest, GroupsACameraWithoutCountedIDsByArrivalWithoutGaps) {
  AddCameras(3);
  Capture({{0}, {.camera = 1, .id_step = 0}, {2}}, 10);
  EXPECT_NEAR(groups_.size(), 1000, 1);  // the first one may be without the others
  EXPECT_LE(LargestStep(), 0.2);
  for (std::size_t i = 1; i < groups_.size(); ++i) {
    // Only the first steps may be longer, until it is clear that camera 1's ID stands still.
    EXPECT_LE(groups_[i].FirstArrival() - groups_[i - 1].FirstArrival(), i < 3 ? 0.2 : 0.02) << i;
  }
  ExpectSoundTake(0.008);
}

TEST_F(CaptureTest, PairsFreeRunningCamerasAtAnyPhase) {
  const std::pair<double, int> kCases[] = {{0.1, 100}, {0.4, 200}, {0.5, 100},
                                           {0.6, 200}, {0.9, 100}, {0.7, 11}};
  for (const auto& [phase, id] : kCases) {
    SCOPED_TRACE(testing::Message() << "phase " << phase << ", " << id << " next to 7");
    groups_.clear();
    cameras_.clear();
    AddCameras(2);
    Capture({{.camera = 0, .first_id = 7, .jitter = 0.001},
             {.camera = 1, .first_id = id, .phase = phase * kPeriod, .jitter = 0.001}},
            5);
    EXPECT_FALSE(sync_.IsTooLate(&Camera(0)) || sync_.IsTooLate(&Camera(1)));
    EXPECT_NEAR(CountMode(FrameGroup::kSoftware), 490, 10);
    const auto complete = std::count_if(groups_.begin(), groups_.end(),
                                        [](const auto& group) { return group.ids.size() == 2; });
    EXPECT_GE(complete, 475);
    // The nearest partner is never more than half a period away, so with 1 ms of jitter 0.0075 s
    // is enough. At phase 0.9 a frame belongs to the other camera's next one, 1 ms later, and not
    // to the one 9 ms before.
    ExpectSoundTake(0.0075);
  }
}

TEST_F(CaptureTest, PlacesFramesByArrivalWhateverTheRateOfAnExternalSignal) {
  // The rate stays at its preset of 100 a second, while the frames come every 33 ms or every 4 ms.
  for (const double period : {0.033, 0.004}) {
    SCOPED_TRACE(period);
    groups_.clear();
    cameras_.clear();
    AddCameras(3);
    const double jitter = 0.1 * period;
    Capture(
        {{.camera = 0, .jitter = jitter, .period = period},
         {.camera = 1, .jitter = jitter, .period = period},
         {.camera = 2, .phase = 0.4 * period, .jitter = jitter, .period = period, .id_step = 0}},
        500 * period);
    const auto whole = std::ranges::count(
        groups_, 3, [](const SeenGroup& group) { return std::ssize(group.ids); });
    EXPECT_GE(whole, 490);
    ExpectAllFramesBack();
  }
}

// As USB cameras that leave IDs out to be slower, beside Ethernet cameras.
TEST_F(CaptureTest, PairsFreeRunningCamerasAtAnyPhaseAlsoWhereMostLeaveIDsOut) {
  for (const int step : {2, 4}) {
    for (const double phase : {0.1, 0.4, 0.5, 0.6, 0.9}) {
      SCOPED_TRACE(testing::Message() << "every " << step << "th ID, phase " << phase);
      groups_.clear();
      cameras_.clear();
      AddCameras(5);
      const double period = step * kPeriod;
      std::vector<Stream> streams;
      for (int i = 0; i < 3; ++i) {
        Camera(i).decimation = step;
        streams.push_back(
            {.camera = i, .first_id = 8, .jitter = 0.001, .period = period, .id_step = step});
      }
      for (int i = 3; i < 5; ++i) {
        // The two further cameras count their own frames one by one from 101, whereas the three
        // others step by 2 or 4. The rates are equal, so every frame has a partner, but only by
        // arrival.
        streams.push_back({.camera = i,
                           .first_id = 101,
                           .phase = phase * period,
                           .jitter = 0.001,
                           .period = period});
      }
      Capture(streams, 500 * period);
      EXPECT_NEAR(groups_.size(), 500, 10);
      const auto complete = std::count_if(groups_.begin(), groups_.end(),
                                          [](const auto& group) { return group.ids.size() == 5; });
      EXPECT_GE(complete, 475);
      ExpectSoundTake(0.75 * period);
    }
  }
}

// Their counters have nothing in common, but may stand next to each other by chance.
TEST_F(CaptureTest, PlacesTheRarerOfUsbAndEthernetCamerasByArrivalHoweverNearTheirIDs) {
  constexpr int kLate = 30;  // frames
  for (const bool most_are_ethernet : {true, false}) {
    for (const int late_camera : {0, 2, -1}) {
      for (int apart = -4; apart <= 4; ++apart) {
        SCOPED_TRACE(testing::Message()
                     << apart << " apart, most on " << (most_are_ethernet ? "Ethernet" : "USB")
                     << ", those from " << late_camera << " start late");
        groups_.clear();
        cameras_.clear();
        AddCameras(5);
        std::vector<Stream> streams;
        for (int i = 0; i < 5; ++i) {
          const bool is_rare = i < 2;
          // The two rare cameras get the kind that most don't have: with most on Ethernet, they
          // are on USB.
          Camera(i).ethernet = is_rare != most_are_ethernet;
          // 0 lets the two rare cameras begin 30 frames late, 2 the other three, and -1 nobody.
          const bool is_late = late_camera >= 0 && is_rare == (late_camera < 2);
          streams.push_back({.camera = i,
                             .first_id = is_rare ? 1000 + apart : 1000,
                             .phase = is_rare ? 0.003 : 0,
                             .jitter = 0.001,
                             .silent_to = is_late ? kLate : 0});
        }
        // Longer than a frame on its way, which only the others' count can make good.
        streams[4].phase = 0.012;
        Capture(streams, 4);
        EXPECT_NEAR(groups_.size(), 400, 3);
        for (const SeenGroup& group : groups_) {
          if (group.FirstArrival() < 1.5 || group.FirstArrival() > 4.9) continue;
          ASSERT_EQ(group.cameras.size(), 5u) << group.FirstArrival();
          // The rare cameras come 3 ms after camera 2, with up to 1 ms of jitter on either side. A
          // frame of a neighbouring instant would be at least 6 ms away.
          for (const int i : {0, 1}) EXPECT_NEAR(group.arrivals[i], group.arrivals[2], 0.0045);
          // Camera 4 arrives 12 ms late, so its frame is with the right instant only if the IDs
          // decided it.
          for (const int i : {3, 4}) EXPECT_EQ(group.ids[i], group.ids[2]);
        }
        for (const auto& camera : cameras_) EXPECT_FALSE(sync_.IsTooLate(camera.get()));
        ExpectAllFramesBack();
        if (HasFailure()) return;
      }
    }
  }
}

TEST_F(CaptureTest, RisesWhenCountersStartAgain) {
  AddCameras(2);
  Capture({{0, 70000}, {1, 70000}}, 1);
  Capture({{0, 5}, {1, 5}}, 1, 2.5);
  Capture({{0, 900000}, {1, 900000}}, 1, 3.5);
  EXPECT_EQ(CountMode(FrameGroup::kHardware), 300);
  // The groups' time follows the real pauses and not the counters: the last frame comes at 3.5 +
  // 0.99 s and the first at 1 s.
  EXPECT_NEAR(groups_.back().time - groups_.front().time, 3.49, 0.02);
  ExpectSoundTake(0.005);
}

TEST_F(CaptureTest, DoesNotLeapWithTheCounters) {
  AddCameras(2);
  Capture({{0}, {1}}, 1, 5);
  Capture({{0, 150}, {1, 150}}, 1, 6);  // 50 IDs in no time
  EXPECT_EQ(CountMode(FrameGroup::kHardware), 200);
  // By the IDs alone the time would jump by half a second where 10 ms have passed, which is more
  // than this check lets through.
  ExpectSoundTake(0.005);
}

TEST_F(CaptureTest, ACameraThatComesBackWithAnotherCountDoesNotMoveTheTime) {
  AddCameras(3);
  Capture({{0, 50000}, {1, 50000}, {2, 50000}}, 1);
  Capture({{1, 50100}, {2, 50100}}, 1, 2);
  // 50200 % 256 is 24. The low byte still fits, so the camera is grouped at once, but a time
  // computed from its 24 would be far from the one that 50200 gives. It also has the first
  // position in the group.
  Capture({{0, 50200 % 256}, {1, 50200}, {2, 50200}}, 1, 3);
  ASSERT_EQ(groups_.size(), 300u);
  for (int i = 0; i < 300; ++i) {
    ASSERT_NEAR(groups_[i].time - groups_[0].time, i * kPeriod, 1e-9) << i;
  }
}

TEST_F(CaptureTest, KeepsItsTimeWhenCountersLeapLateInATakeWhoseRateIsSetTooHigh) {
  AddCameras(2);
  sync_.SetFrameRate(100.5);
  Capture({{0}, {1}}, 600);
  Capture({{0, 60250}, {1, 60250}}, 1, 601);
  // At 100.5 a second the computed time has fallen about 3 s behind the arrivals after ten
  // minutes. The leap of 250 IDs must bring in neither its own 2.5 s nor that difference; the time
  // goes on at the set rate.
  EXPECT_NEAR(groups_.back().time - groups_.front().time, 601 / 1.005, 0.05);
}

TEST_F(CaptureTest, CatchesUpAfterAPauseOfTheComputer) {
  AddCameras(2);
  Capture({{0}, {1}}, 1);
  // Half a second later come the frames that the network had room to keep, then live ones.
  Capture({{.camera = 0, .first_id = 100, .jitter = 0, .period = 1e-4},
           {.camera = 1, .first_id = 100, .jitter = 0, .period = 1e-4}},
          5e-4, 2.5);
  Capture({{0, 151}, {1, 151}}, 1, 2.51);
  // ID 250 is the last one, 250 periods after ID 0. The five frames that came within half a
  // millisecond and the lost IDs 105 to 150 must not shift that.
  EXPECT_NEAR(groups_.back().time - groups_.front().time, 2.5, 1e-9);
}

// The program stands still from time to time. Some frames wait for their cameras' threads
// meanwhile, the others are lost, and then each thread works off what it finds.
class StallTest : public CaptureTest {
 protected:
  static constexpr int kCameras = 8, kInstants = 4000;
  static constexpr double kSeldom = 3;  // seconds from one stall to the next, on average

  struct Stalls {
    const char* what;
    double longest;          // seconds
    int kept;                // frames of the first camera that can wait
    int kept_more = 0;       // of each further one
    double loss = 0;         // part of the frames that get lost besides
    int leap = 0;            // IDs by which the first camera's counter is off
    bool read_late = false;  // frames are stamped only when they are read, as those of USB cameras
  };

  double Pick(double from, double to) { return std::uniform_real_distribution(from, to)(random_); }

  // In each period every camera takes a frame, which waits in its queue if there is room. Outside
  // a stall the queues are then read; during one they only fill up. The last Read has so many
  // turns that it works off what is left.
  void Capture(const Stalls& stalls) {
    double end = 0;
    for (int i = 0; i < kInstants; ++i) {
      const double taken = 1 + i * kPeriod;
      // A chance of 0.01 / 3 per frame gives one stall in about 3 s. The 0.2 s leave time to
      // recover from the one before.
      const bool begins = taken > end + 0.2 && Pick(0, 1) < kPeriod / kSeldom;
      if (begins) end = taken + Pick(0, stalls.longest);
      for (int camera = 0; camera < kCameras; ++camera) {
        const int room = stalls.kept + camera * stalls.kept_more;
        // A frame that finds the queue full is lost and not counted in frames_. With room for 8
        // and 2 more for each further camera, camera 7 keeps 22, so the backlogs end at different
        // instants.
        if (std::ssize(waiting_[camera]) >= room || Pick(0, 1) < stalls.loss) continue;
        const int leap = camera == 0 && i >= 20 ? stalls.leap : 0;
        // The offsets are multiples of 256, so the low bytes agree although the full IDs don't. A
        // leap puts only camera 0 off, from its frame 20 on.
        const int id = 5000 + 256 * camera + i + leap;
        waiting_[camera].push_back({taken + Pick(0, 0.002), camera, id});
        ++frames_;
      }
      if (taken >= end) Read(60, stalls.read_late ? taken + 0.002 : 0);
    }
    Read(5000, stalls.read_late ? 1 + kInstants * kPeriod : 0);
  }

  // The threads take turns at random, each for a few frames.
  void Read(int turns, double now) {
    // Set for all cameras before the first turn, because whether one is held back depends on what
    // waits for the others.
    for (int i = 0; i < kCameras; ++i) Camera(i).has_waiting_data = !waiting_[i].empty();
    for (; turns > 0; --turns) {
      const int camera = std::uniform_int_distribution(0, kCameras - 1)(random_);
      auto& waiting = waiting_[camera];
      // Asked again before each frame: a post may bring the camera so far ahead that it has to
      // leave the rest of its backlog for a later turn.
      for (double frames = Pick(0, 5); frames > 0 && !Camera(camera).IsAhead(); --frames) {
        if (waiting.empty()) break;
        const Arrival next = waiting.front();
        waiting.pop_front();
        // Updated before the post, so that the synchroniser doesn't count on a further frame when
        // this was the last.
        Camera(camera).has_waiting_data = !waiting.empty();
        // Each reading moves the time on by a microsecond, so no two frames have the same stamp,
        // which is their key in instants_.
        const double time = now > 0 ? now += 1e-6 : next.time;
        // The instant comes from when the frame was taken, not from its new stamp. The delay of at
        // most 2 ms falls away in the rounding, and the small addition keeps a quotient just below
        // a whole number from losing one.
        instants_[camera][time] = static_cast<int>((next.time - 1) / kPeriod + 1e-6);
        EXPECT_TRUE(Camera(camera).Post(next.id, time));
        for (SeenGroup& group : TakeGroups()) groups_.push_back(std::move(group));
      }
    }
  }

  int InstantOf(const SeenGroup& group, std::size_t frame) {
    // The lookup needs exactly the stamp that was posted; at() throws for a frame that was never
    // read.
    return instants_[group.cameras[frame]].at(group.arrivals[frame]);
  }

  std::array<std::deque<Arrival>, kCameras> waiting_;
  std::array<std::map<double, int>, kCameras> instants_;  // by the frames' time stamps
  int frames_ = 0;                                        // that were kept
};

TEST_F(StallTest, EachInstantHasItsGroupAndItsTime) {
  const Stalls kCases[] = {
      {"short", 0.3, 50},
      {"short, but most is lost", 0.5, 8, 2},
      {"long", 5, 40},
      {"long, and some cameras' frames need less room", 5, 20, 5},
      {"long, on a network that loses frames", 5, 20, 5, 0.02},
      {"long, and one camera counts otherwise", 5, 20, 5, 0, 100},
      {"not so long, and one camera counts otherwise", 2, 30, 0, 0, 100},
      {"short, with USB cameras", 0.5, 4, 0, 0, 0, true},
      {"long, with USB cameras", 5, 4, 0, 0, 0, true},
  };
  for (const Stalls& stalls : kCases) {
    for (int seed = 0; seed < 3; ++seed) {
      SCOPED_TRACE(testing::Message() << stalls.what << ", seed " << seed);
      random_.seed(seed);
      groups_.clear();
      cameras_.clear();
      instants_ = {};
      frames_ = 0;
      AddCameras(kCameras);
      // The synchroniser stays the same for all cases, while the frames start at 1 s again. The
      // reset also makes the first group's time 0, which the comparison with the instants below
      // needs.
      sync_.ResetTimeStamp();
      Capture(stalls);

      int last_instant = -1, grouped = 0;
      for (const SeenGroup& group : groups_) {
        const int instant = InstantOf(group, 0);
        ASSERT_GT(instant, last_instant);
        last_instant = instant;
        // Less than half a period off, so the time names its instant without doubt, even after
        // stalls of seconds.
        ASSERT_NEAR(group.time, instant * kPeriod, kPeriod / 2);
        for (std::size_t i = 0; i < group.cameras.size(); ++i) {
          ASSERT_EQ(InstantOf(group, i), instant) << "camera " << group.cameras[i];
          ++grouped;
        }
      }
      // Only frames that found room count, and nearly all of them must reach a group: the losses
      // of a stall must not cost those that were kept.
      EXPECT_GE(grouped, 0.998 * frames_);
      ExpectAllFramesBack();
    }
  }
}

// As at the beginning of a take: what had come of the present instant goes, and the rest of it
// would be a first frame that shows half of the markers.
TEST_F(ModuleSyncTest, BeginsAnewWithAFrameOfEveryCamera) {
  sync_.SetAllowIncompleteGroups(true);
  AddCameras(4);
  for (const int behind : {0, 3}) {  // whole frames that the last camera is late by
    const int id = 250 + 5 * behind;
    for (int i = 0; i < 8; ++i) PostToAll(id - 8 + i, 1 + 0.01 * i);
    TakeGroups();
    for (int i = 0; i <= behind; ++i) {
      // The last camera is missing from these instants, so they still wait when the reset comes.
      // With 3 behind they are the IDs 265 to 268.
      for (int camera = 0; camera < 3; ++camera) Camera(camera).Post(id + i, 1.08 + 0.01 * i);
    }
    sync_.ResetTimeStamp();
    // The partners of the dropped frames arrive after the reset. They must go too, or they would
    // make a first group of one camera.
    for (int i = 0; i <= behind; ++i) Camera(3).Post(id + i, 0);
    for (int i = 1; i <= 3; ++i) PostToAll(id + behind + i, 0.01 * i);
    const std::vector<SeenGroup> groups = TakeGroups();
    ASSERT_EQ(groups.size(), 3) << behind;
    EXPECT_EQ(groups.front().cameras.size(), 4) << behind;
    // The first group's frames are stamped 0.01, yet its time is 0, since the time begins with the
    // first group after the reset.
    EXPECT_EQ(groups.front().time, 0);
  }
}

TEST_F(CaptureTest, SurvivesARestartOfTheLibraryClock) {
  AddCameras(2);
  Capture({{0}, {1}}, 1, 1000);
  // The IDs simply go on while the time stamps fall from about 1001 s to 0. Two groups at most may
  // be lost over it.
  Capture({{0, 100}, {1, 100}}, 1, 0);
  EXPECT_GE(CountMode(FrameGroup::kHardware), 198);
  sync_.ResetTimeStamp();
  const std::size_t before = groups_.size();
  Capture({{0, 200, 0.0}, {1, 500, 0.002}}, 1, 1);  // IDs disagree from here on
  ASSERT_GT(groups_.size(), before + 80);
  EXPECT_EQ(groups_[before].time, 0);
  EXPECT_NEAR(groups_.back().time, 0.99, 0.02);
}

TEST_F(CaptureTest, TakesThePeriodOfCamerasThatSetTheirOwnRate) {
  AddCameras(2);
  for (auto& camera : cameras_) camera->ethernet = true;
  sync_.SetFrameRate(0);  // ignored
  // Returns the time between the first and the third group, which are two IDs apart. Camera 1
  // delivers each ID and camera 0 every second one.
  const auto capture = [&](int id) {
    groups_.clear();
    Capture({{.camera = 0, .first_id = id, .period = 0.008, .id_step = 2},
             {.camera = 1, .first_id = id, .period = 0.004}},
            0.04, id);
    return groups_[2].time - groups_[0].time;
  };
  Camera(0).decimation = 2;
  EXPECT_NEAR(capture(1), 0.02, 1e-9) << "no rate is known yet";
  Camera(0).frame_rate = 125;
  Camera(1).frame_rate = 250;
  // 125 frames a second with every second ID make 250 IDs a second, the same as camera 1's rate.
  // Two IDs then take 8 ms.
  EXPECT_NEAR(capture(11), 0.008, 1e-9);
  Camera(0).frame_rate = 0;
  sync_.SetFrameRate(200);
  // One camera without a known rate is enough for the set one to be used: two IDs at 200 a second
  // are 10 ms.
  EXPECT_NEAR(capture(21), 0.01, 1e-9);
}

TEST_F(CaptureTest, GoesOnWhenTheClockStartsAgainWhereOnlyArrivalTells) {
  AddCameras(2);
  Capture({{0, 0}, {1, 500}}, 1, 1000);
  Capture({{0, 100}, {1, 600}}, 1, 0);
  // The low bytes of 0 and 500 differ, so the IDs can't help, and all arrivals suddenly lie before
  // the earlier ones. Waiting for the old time to be reached again would cost the whole second
  // capture.
  EXPECT_NEAR(groups_.size(), 200, 8);
  EXPECT_NEAR(groups_.back().time - groups_.front().time, 2, 0.1);
}

TEST_F(CaptureTest, GoesOnWithoutALeapWhenTheTimeIsComputedOtherwise) {
  AddCameras(2);
  Capture({{0, 5000}, {1, 5000}}, 1);
  sync_.SetTimeStampMode(cModuleSync::kFromFrames);
  Capture({{0, 5100}, {1, 5100}}, 1, 2);
  sync_.SetTimeStampMode(cModuleSync::kFromFrameID);
  Capture({{0, 5200}, {1, 5200}}, 1, 3);
  EXPECT_EQ(groups_.size(), 300u);
  // Neither change of mode may show: the time computed from the IDs has to go on from where the
  // mean of the arrivals had got to.
  EXPECT_LE(LargestStep(), 0.02);
}

// Lossy links, cameras that come and go, lag and skip IDs, all at once.
TEST_F(CaptureTest, StaysSoundInAnyTrouble) {
  for (int seed = 0; seed < 60; ++seed) {
    SCOPED_TRACE(seed);
    random_.seed(seed);
    const auto pick = [&](int from, int to) {
      return std::uniform_int_distribution(from, to)(random_);
    };
    groups_.clear();
    cameras_.clear();
    const int count = pick(1, 6);
    AddCameras(count);
    std::vector<Stream> streams;
    for (int i = 0; i < count; ++i) {
      // One camera in four may begin anywhere up to 5000; the others share the count from 100.
      Stream stream{.camera = i, .first_id = pick(0, 3) == 0 ? pick(0, 5000) : 100};
      // Skips 2, 4 or 8 IDs at a time. Camera 0 never does, so that somebody delivers every ID,
      // and the period below grows with the step.
      const int skip = i > 0 && pick(0, 3) == 0 ? 1 << pick(1, 3) : 1;
      Camera(i).decimation = skip;
      Camera(i).latest_id = stream.first_id;
      stream.id_step = skip;
      stream.period = skip * kPeriod;
      stream.phase = pick(0, 2) == 0 ? pick(0, 25) / 1000.0 : 0;
      stream.jitter = pick(0, 12) / 1000.0;
      stream.loss = pick(0, 2) == 0 ? 0.05 : 0;
      if (pick(0, 2) == 0) {
        stream.silent_from = pick(0, 200);
        stream.silent_to = pick(stream.silent_from, 500);
      }
      streams.push_back(stream);
    }
    Capture(streams, 6);
    EXPECT_GT(groups_.size(), 100u);
    // The limits are wide, as lag, jitter and silence add up here. What counts is that order,
    // rising times and the return of all frames hold for each seed.
    ExpectSoundTake(0.1);
    if (HasFatalFailure()) return;
  }
}

}  // namespace
}  // namespace Vistrel
