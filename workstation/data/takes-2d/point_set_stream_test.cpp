#include "workstation/data/takes-2d/point_set_stream.h"

#include <gtest/gtest.h>

#include "workstation/data/testing/frame_groups_for_tests.h"

namespace {

using std::chrono::milliseconds;

// A take in which camera 0 has seen one point in each frame, at times 0, 0.01, ...
C2DTakeBody TakeWithIds(const std::vector<int>& frame_ids) {
  C2DTakeBody take;
  for (size_t i = 0; i < frame_ids.size(); ++i) {
    auto frame = std::make_shared<C2DPointSetArray>(1);
    frame->SetTimeStamp(static_cast<float>(i) * 0.01F);
    auto set = std::make_unique<CS2DPointSet>();
    set->frame_id = frame_ids[i];
    set->time_stamp = frame->GetTimeStamp();
    EXPECT_EQ(set->AddPoints(1), 1);
    EXPECT_TRUE(set->SetPoint(0, 1, static_cast<float>(i), 0, 1));
    EXPECT_FALSE(set->SetPoint(1, 1, 0, 0, 1));
    frame->SetAt(0, std::move(set));
    take.frames.push_back(std::move(frame));
  }
  return take;
}

TEST(PointSetStream, FindsFramesByTheirIdAroundATime) {
  C2DPointSetArrayStream stream;
  stream.SetTake(TakeWithIds({248, 249, 250, 251, 253, 254, 255, 0, 1, 2, 3, 4}));
  const struct {
    float time;
    int frame_id;
    int tolerance;
    int index;
  } cases[] = {
      {0.021F, 250, 0, 2},  {0.021F, -1, 0, 2},  {0.021F, 3, 0, 10},  // ahead, over the wrap
      {0.101F, 250, 0, 2},                                            // back over it
      {0.021F, 252, 0, -1}, {0.021F, 252, 1, 4},                      // 253, one above
      {0.051F, 252, 0, -1}, {0.051F, 252, 1, 3},                      // 251, one below
      {0.021F, 100, 0, -1},
  };
  for (const auto& [time, id, tolerance, index] : cases) {
    EXPECT_EQ(stream.FindFrameByFrameId(0, time, id, tolerance), index) << time << " " << id;
  }
  EXPECT_EQ(stream.FindFrameByFrameId(1, 0, 248, 0), -1);  // no such camera
  ASSERT_NE(stream.GetPointSetNearTime(0, 0.021F, 3), nullptr);
  EXPECT_EQ(stream.GetPointSetNearTime(0, 0.021F, 3)->points[0].x, 10);
  EXPECT_EQ(stream.GetPointSetNearTime(0, 5, 3), nullptr);  // too long ago
}

// A file may hold any IDs, and their difference must not wrap around into the tolerance.
TEST(PointSetStream, FrameIdsAtTheEndsOfTheirRangeAreNoNeighbours) {
  C2DPointSetArrayStream stream;
  stream.SetTake(TakeWithIds({INT32_MAX - 5, INT32_MIN, INT32_MAX}));
  EXPECT_EQ(stream.FindFrameByFrameId(0, 0.001F, INT32_MAX, 1), 2);
  EXPECT_EQ(stream.FindFrameByFrameId(0, 0.011F, INT32_MAX - 5, 0), 0);
}

// Where IDs repeat, the same ID a round later is another instant.
TEST(PointSetStream, DoesNotTakeAFrameOfTheNextRound) {
  std::vector<int> ids;
  for (int i = 0; i < 600; ++i) ids.push_back(i % 256);
  C2DTakeBody take = TakeWithIds(ids);
  take.frames[5]->SetAt(0, nullptr);
  C2DPointSetArrayStream stream;
  stream.SetTake(std::move(take));
  EXPECT_EQ(stream.FindFrameByFrameId(0, 0.001F, 5, 0), -1);
}

TEST(PointSetStream, GivesPointsThatOutliveTheTake) {
  C2DPointSetArrayStream stream;
  stream.SetTake(TakeWithIds({1, 2, 3}));
  EXPECT_TRUE(stream.GetNewFrameEvent().Wait(milliseconds(0)));
  EXPECT_TRUE(stream.SeekTime(0.02F));
  EXPECT_TRUE(stream.GetNewFrameEvent().Wait(milliseconds(0)));
  const auto held = stream.GetPointSet(-1, -1);
  stream.Clear();
  EXPECT_EQ(held->points[0].x, 2);
  EXPECT_EQ(stream.GetPointSet(-1, -1), nullptr);

  stream.SetTake(TakeWithIds({1, 2, 3}));
  EXPECT_NE(stream.GetPointSetAtTime(0, 0.012F, 0.005F), nullptr);
  EXPECT_EQ(stream.GetPointSetAtTime(0, 0.018F, 0.005F), nullptr);
  EXPECT_EQ(stream.GetPointSetAtTime(1, 0.01F, 0.005F), nullptr);
}

TEST(PointSetStream, LiveFramesFillTheRingAndCarryTheirTimecode) {
  C2DPointSetArrayStream stream(60);
  stream.AddCamera({.serial = 1});
  EXPECT_EQ(stream.AddCamera({.serial = 2}), 1);
  EXPECT_EQ(stream.AddCamera({.serial = 2}), -1);
  stream.SetTimecodeTracking(true);
  FrameGroupMaker groups;
  for (int i = 0; i < 61; ++i) {
    groups.Begin(i * 0.02);
    groups.AddCamera(1, i, {{static_cast<float>(i + 1), 0, 1}});
    Vistrel::Frame& device = groups.AddSyncDevice(false);
    device.SetSyncInfo(3);
    device.SetTimeCode(i, 0);
    stream.AddFrameGroup(groups.Get());
  }
  EXPECT_EQ(stream.GetCurrentIndex(), 1);
  EXPECT_EQ(stream.GetPointSet(1, -1)->points[0].x, 61);
  EXPECT_EQ(stream.GetPointSet(1, 2)->points[0].x, 2);
  EXPECT_EQ(stream.GetTimecode().timeCodeWord, 60U);
  EXPECT_NEAR(stream.GetMeasuredFrameRate(), 50, 1e-3);

  // Times that start again measure anew and never give a negative rate.
  for (int i = 0; i <= 100; ++i) stream.AddFrameGroup(groups.Begin(i * 0.01).Get());
  EXPECT_NEAR(stream.GetMeasuredFrameRate(), 100, 1e-3);
}

TEST(PointSetStream, HasTheNearestRateToThatOfADevicesSignal) {
  C2DPointSetArrayStream stream(60);
  FrameGroupMaker groups;
  struct Case {
    uint32_t period;  // in 10 ns
    int rate;
  };
  // The second has just lost its signal, the next one's clock is a little fast, and the last one
  // follows a video signal.
  for (const auto& [period, rate] :
       {Case{800'000, 125}, Case{0, 125}, Case{833'340, 120}, Case{1'668'335, 60}}) {
    groups.Begin(1);
    Vistrel::Frame& device = groups.AddSyncDevice(true);
    device.SetSyncInfo(device.SyncInfo() | 8);
    device.SetSyncLockInfo(1, period, true);
    stream.AddFrameGroup(groups.Get());
    EXPECT_EQ(stream.GetFrameRate(), rate) << period;
  }
}

}  // namespace
