/*
 * Feeds made-up frame groups to C2DPointSetArray and checks which slots, times, timecodes and sync
 * signals come out and which blobs are dropped. A test starts a group with Begin, adds cameras or
 * a sync device in the order in which they should arrive, and then calls Read, which converts the
 * group into frame_. The object filter and the current document are set outside the fixture's
 * objects, so they have to be put back after use.
 */
#include "workstation/data/takes-2d/point_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "camera-library/core/toolkit/library_clock.h"
#include "workstation/base/archive.h"
#include "workstation/data/takes-2d/object_filter.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/doors/doc.h"

namespace {

using testing::ElementsAre;

// An empty slot counts as 0, just like a camera that was there and saw nothing.
std::vector<int> PointCounts(const C2DPointSetArray& frame) {
  std::vector<int> counts;
  for (int i = 0; i < frame.GetCount(); ++i) {
    counts.push_back(frame.GetAt(i) != nullptr ? frame.GetAt(i)->GetCount() : 0);
  }
  return counts;
}

class PointSet : public testing::Test {
 protected:
  // Runs even when a test fails, so no filter reaches the next one.
  ~PointSet() override { SetObjectFilterSettings({}); }

  C2DPointSetArray::Content Read(int slot_count) {
    // A new array and a cleared frequency for each call, so nothing that a test finds can be left
    // from an earlier group.
    frame_ = C2DPointSetArray(slot_count);
    lock_frequency_.reset();
    return frame_.FromFrameGroup(groups_.Get(), lock_frequency_, device_);
  }

  FrameGroupMaker groups_;
  C2DPointSetArray frame_;
  std::optional<float> lock_frequency_;
  const Vistrel::FrameCamera* device_ = nullptr;
};

TEST_F(PointSet, EveryCameraHasItsOwnSlotWhoeverIsMissing) {
  groups_.Begin(3.5);
  groups_.AddCamera(3, 77, {{1, 2, 3}});
  groups_.AddCamera(-1, 77, {{9, 9, 9}});  // not in the document's order
  groups_.AddCamera(0, 77, {{4, 5, 6}, {7, 8, 9}});
  groups_.AddCamera(2, 77, {});
  groups_.AddCamera(4, 77, {{9, 9, 9}});  // beyond the camera table
  EXPECT_EQ(Read(4), C2DPointSetArray::kPoints);
  // Slot 1 was never delivered and slot 2 had no points; the groups for -1 and 4 must not show up
  // in any slot.
  EXPECT_THAT(PointCounts(frame_), ElementsAre(2, 0, 0, 1));

  const s2DPoint& point = frame_.GetAt(0)->points[1];
  EXPECT_EQ(point.id, 2);
  EXPECT_EQ(point.x, 7);
  EXPECT_EQ(point.y, 8);
  EXPECT_EQ(point.area, 9);
  EXPECT_EQ(frame_.GetAt(3)->frame_id, 77);
  EXPECT_EQ(frame_.GetTimeStamp(), 3.5F);
}

TEST_F(PointSet, ALiveFrameKnowsWhenItsLastCameraDelivered) {
  using namespace std::chrono_literals;
  const auto before = std::chrono::steady_clock::now();
  const double now = Vistrel::LibraryTime();
  groups_.Begin(3.5);
  // The latest time is in the middle and belongs to a camera without points, so neither the last
  // camera in the group nor the last one with points gives the right answer.
  groups_.AddCamera(0, 1, {{1, 2, 3}}).SetTimeStamp(now - 3000);
  groups_.AddCamera(1, 1, {}).SetTimeStamp(now - 1000);  // saw nothing, but was waited for
  groups_.AddCamera(2, 1, {{1, 2, 3}}).SetTimeStamp(now - 2000);
  Read(3);
  ASSERT_TRUE(frame_.GetArrival());
  // A second to either side of the expected 1000 leaves room for a slow run, yet still rules out
  // the other two cameras and the present moment.
  EXPECT_GT(*frame_.GetArrival(), before - 1001s);
  EXPECT_LT(*frame_.GetArrival(), std::chrono::steady_clock::now() - 999s);

  std::vector<uint8_t> bytes;
  CArchive stored(&bytes);
  frame_.Store(stored, 0);
  CArchive file(bytes);
  // Loaded over the live frame on purpose: Load has to clear the arrival that was there.
  frame_.Load(file, 9);
  EXPECT_FALSE(frame_.GetArrival());
}

TEST_F(PointSet, TimesAreTheGroupsOnlyWhenTheCamerasAreInStep) {
  for (const bool in_step : {false, true}) {
    groups_.Begin(3.5, in_step ? Vistrel::FrameGroup::kHardware : Vistrel::FrameGroup::kSoftware);
    groups_.AddCamera(0, 1, {{1, 2, 3}}).SetTimeStamp(70.25);
    Read(1);
    EXPECT_EQ(frame_.GetAt(0)->time_stamp, in_step ? 3.5F : 70.25F);
  }
}

TEST_F(PointSet, GreyscaleImagesAreNoPoints) {
  groups_.Begin(0);
  groups_.AddCamera(0, 1, {{1, 2, 3}}).SetFrameType(eVideoMode::kGrayscale);
  EXPECT_EQ(Read(1), C2DPointSetArray::kNothing);
}

TEST_F(PointSet, ReadsWhatASynchronisationDeviceSays) {
  struct Periods : DocumentAccess {
    void SetSyncInputPeriods(const std::array<uint32_t, 6>& periods) override { seen = periods; }
    std::array<uint32_t, 6> seen{};
  } document;
  SetCurrentDocument(&document);
  for (const bool recording : {false, true}) {
    groups_.Begin(1);
    groups_.AddCamera(0, 1, {{1, 2, 3}});
    Vistrel::Frame& device = groups_.AddSyncDevice(recording);
    // Added to the bits that AddSyncDevice has already set, which must not be lost.
    device.SetSyncInfo(device.SyncInfo() | 2 | 8);
    device.SetTimeCode(0x01020304, 5);
    device.SetSyncLockInfo(1, 800'000, true);
    device.SetSyncInputRates(std::array<uint32_t, 6>{1, 2, 3, 4, 5, 6});
    // Stands behind the device, so the conversion has to go on after it for slot 1 to be filled.
    groups_.AddCamera(1, 1, {{1, 2, 3}});
    // The group has points as well, but the recording state is what gets reported.
    EXPECT_EQ(Read(2),
              recording ? C2DPointSetArray::kRecordingOn : C2DPointSetArray::kRecordingOff);
    EXPECT_THAT(PointCounts(frame_), ElementsAre(1, 1));
    EXPECT_TRUE(frame_.GetTimecode().valid);
    EXPECT_EQ(frame_.GetTimecode().timeCodeWord, 0x01020304U);
    // The period is in units of 10 ns: 800,000 of them are 8 ms, which is 125 Hz.
    EXPECT_EQ(lock_frequency_, 125.0F);
    EXPECT_THAT(document.seen, ElementsAre(1, 2, 3, 4, 5, 6));
  }
  // The document lives on this test's stack and must not stay current once it is gone.
  SetCurrentDocument(nullptr);
}

TEST_F(PointSet, DropsBlobsThatAreNoMarkers) {
  // The areas lie around the default limits: 3.5 and 600 are dropped, 4 and 500 are kept.
  const std::vector<FrameGroupMaker::Blob> blobs = {
      {1, 1, 3.5F}, {2, 2, 4}, {3, 3, 500}, {4, 4, 600}};
  const struct {
    ObjectFilterSettings settings;
    std::vector<int> kept;  // their x
  } cases[] = {
      {{}, {1, 2, 3, 4}},
      {{.size_filter = true}, {2, 3}},
      {{.size_filter = true, .minimum_area = 1, .maximum_area = 3}, {}},
      // The last blob is made longish below.
      {{.roundness_filter = true}, {1, 2, 3}},
  };
  for (const auto& [settings, kept] : cases) {
    SetObjectFilterSettings(settings);
    groups_.Begin(0);
    Vistrel::Frame& camera = groups_.AddCamera(0, 1, blobs);
    for (int i = 0; i < 4; ++i) camera.Object(i)->SetRoundness(i == 3 ? 0.5F : 0.6F);
    // When the filter drops every blob, the frame counts as nothing, not as points with an empty
    // set.
    EXPECT_EQ(Read(1), kept.empty() ? C2DPointSetArray::kNothing : C2DPointSetArray::kPoints);
    std::vector<int> found;
    if (frame_.GetAt(0) != nullptr) {
      for (const s2DPoint& point : frame_.GetAt(0)->points) {
        found.push_back(static_cast<int>(point.x));
        // Numbered after filtering, without gaps: if blobs 2 and 3 are kept, their IDs are 1 and
        // 2.
        EXPECT_EQ(point.id, static_cast<int>(found.size()));
      }
    }
    EXPECT_EQ(found, kept);
  }
}

}  // namespace
