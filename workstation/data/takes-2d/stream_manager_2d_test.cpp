/*
 * Drives one stream manager through recording, saving, loading, triggering and removing takes, and
 * compares what comes back with frames that can be computed again from a mark, a slot and a frame
 * index. The fixture plays the document and the host, so calibrations and messages are under the
 * tests' control. Feed makes the groups, Record wraps them in the cycle from preparation to
 * commit, and ExpectFrames compares the loaded take point by point. A take has to be loaded before
 * its frames can be compared, as a fresh recording isn't played by itself.
 */
#include "workstation/data/takes-2d/stream_manager_2d.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>
#include <thread>

#include "camera-library/core/frames/frame_camera.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/calibration-engine/files/calibration_file.h"
#include "workstation/calibration-engine/files/calibration_profile.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/data/testing/take_2d_format_for_tests.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kCameraBlock[] = "calibration";

// The least that can be read as one, with a name behind it.
std::vector<uint8_t> CalibrationNamed(const std::string& name) {
  CalibrationProfile profile;
  // One settings entry and one camera are filled in, because ReadCalibration has to get through
  // the block before PlayedCalibration can read the name behind it.
  profile.settings.resize(1);
  profile.cameras.resize(1);
  profile.cameras[0].id.Set(1);
  profile.cameras[0].calibration.Set({});
  std::vector<uint8_t> block;
  CArchive archive(&block);
  WriteCalibration(archive, profile);
  archive.WriteString(name);
  return block;
}

// Answers the manager's calls to the document and the host itself, from its constructor to its
// destructor. `manager_` is declared last and so destroyed first, while `folder_`, which holds its
// recordings, still exists.
class StreamManager2D : public testing::Test, public DocumentAccess, public Host {
 protected:
  StreamManager2D() {
    setenv("XDG_CACHE_HOME", folder_.path().c_str(), 1);
    SetCurrentDocument(this);
    SetHost(this);
    for (int i = 0; i < 4; ++i) {
      // Slot 3, for example, gets serial 103, number 4 and height 803, so a mixed-up slot or
      // property shows in the values.
      CCameraBase camera(100 + i);
      camera.number = i + 1;
      camera.image_width = 832;
      camera.image_height = 800 + i;
      EXPECT_EQ(manager_.AddCamera(camera), i);
    }
  }
  ~StreamManager2D() override {
    SetHost(nullptr);
    SetCurrentDocument(nullptr);
    unsetenv("XDG_CACHE_HOME");
  }

  // The document and the host that the manager talks to.
  std::string GetProjectFolder() override { return folder_.path(); }
  void SerializeCameras(CArchive& archive) override {
    // Tests change `present_calibration_` between recording and playing, to tell the calibration a
    // take was recorded with from the one the document has now.
    const std::vector<uint8_t> block = CalibrationNamed(present_calibration_);
    archive.WriteBytes(block.data(), block.size());
  }
  void ShowMessage(const std::string& text) override { messages_.push_back(text); }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    return {};
  }

  // What camera `slot` sees in frame `i` of the take `mark`; nothing in every fifth frame, each
  // camera in its turn.
  static std::vector<FrameGroupMaker::Blob> Blobs(int mark, int slot, int i) {
    // Frame 7 lacks slot 2, since 7 % 5 is 2, while slot 3 sees x 300, 301 and 302 at y 7, with
    // area 11 for mark 1. Frames 4, 9 and so on have all four cameras.
    if (i % 5 == slot) return {};
    std::vector<FrameGroupMaker::Blob> blobs;
    for (int p = 0; p < 3; ++p) {
      blobs.push_back({slot * 100.0F + p, static_cast<float>(i), 10.0F + mark});
    }
    return blobs;
  }

  void Feed(int mark, int count) {
    for (int i = 0; i < count; ++i) {
      groups_.Begin(i * 0.01);
      // The slots go in from 3 down to 0, so that the order of arrival can't pass for the slot.
      for (int slot = 3; slot >= 0; --slot) {
        const auto blobs = Blobs(mark, slot, i);
        // A camera that sees nothing is left out of the group altogether. The ids wrap, so frame
        // 256 has id 0 again, and a long take can't be put in order by them.
        if (!blobs.empty()) groups_.AddCamera(slot, i % 256, blobs);
      }
      manager_.AddFrameGroup(groups_.Get());
    }
  }

  // Leaves the new take committed and current, its frames still in a recording file. A failed
  // ASSERT ends this function but not the test that called it.
  void Record(int mark, int count) {
    manager_.PrepareRecording();
    ASSERT_TRUE(manager_.NewTake(false));
    Feed(mark, count);
    ASSERT_TRUE(manager_.StopRecording());
    manager_.CommitPendingTake();
  }

  void ExpectFrames(int mark, int count) {
    C2DPointSetArrayStream& take = manager_.GetTakeStream();
    ASSERT_EQ(take.GetCount(), count);
    for (int i = 0; i < count; ++i) {
      // Times go through a float in the file. Below 32 seconds that is off by less than 1e-6,
      // which covers the 3000 frames of the longest take here.
      EXPECT_NEAR(take.GetAt(i)->GetTimeStamp(), i * 0.01, 1e-6);
      for (int slot = 0; slot < 4; ++slot) {
        const auto expected = Blobs(mark, slot, i);
        const auto set = take.GetPointSet(slot, i);
        // No set and a set without points count as the same. The sizes must agree before the loop
        // below may index into the set.
        ASSERT_EQ(set != nullptr ? set->points.size() : 0, expected.size()) << i << " " << slot;
        for (size_t p = 0; p < expected.size(); ++p) {
          EXPECT_EQ(set->points[p].x, expected[p].x);
          EXPECT_EQ(set->points[p].y, expected[p].y);
          EXPECT_EQ(set->points[p].area, expected[p].area);
        }
      }
    }
  }

  // The counterpart of CalibrationNamed: reads past the calibration to the name behind it. An
  // empty block, which means that no calibration is played, gives "none".
  static std::string PlayedCalibration(const C2DStreamManager& manager) {
    const std::vector<uint8_t> block = manager.GetPlayedCalibration();
    if (block.empty()) return "none";
    CArchive archive(block);
    CalibrationProfile profile;
    ReadCalibration(archive, profile);
    return archive.ReadString();
  }

  size_t RecordingFiles() const {
    // The folder comes into being with the first recording, so its absence counts as no files.
    const std::filesystem::path recordings(folder_ / "kinetra/recordings");
    if (!exists(recordings)) return 0;
    return std::distance(std::filesystem::directory_iterator(recordings), {});
  }

  TestFolder folder_;
  std::vector<std::string> messages_;
  std::string present_calibration_ = kCameraBlock;
  FrameGroupMaker groups_;
  C2DStreamManager manager_;
};

TEST_F(StreamManager2D, ARecordedTakeComesBackWithEveryPointInItsSlot) {
  Record(1, 250);
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 250);
  // The length is the time from the first frame to the last in hundredths of a second: 250 frames
  // from 0 to 2.49 make 249, not 250.
  EXPECT_EQ(manager_.GetTakeLength(-1), 249);
  manager_.SetTakeName(-1, "Walk", true);
  EXPECT_TRUE(manager_.SaveTake(-1, "walk.pt2"));
  // Saving moves the take into its own file, so the recording file has to be gone.
  EXPECT_EQ(RecordingFiles(), 0U);
  EXPECT_FALSE(manager_.IsTakeModified(-1));
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 250);

  // The format's own reader sees the same.
  std::string expected = Format("Walk||1|250|2.49000001|100|%zu bytes behind\n",
                                CalibrationNamed(kCameraBlock).size());
  for (int i = 0; i < 4; ++i) expected += Format("camera %d %d 832 %d\n", 100 + i, i + 1, 800 + i);
  for (int i = 0; i < 250; ++i) {
    // The cast repeats the rounding of the file, and nine digits are enough to tell any two floats
    // apart. That is why 2.49 stands as 2.49000001 in the first line.
    const double time = static_cast<float>(i * 0.01);
    expected += Format("frame %.9g\n", time);
    for (int slot = 0; slot < 4; ++slot) {
      const auto blobs = Blobs(1, slot, i);
      if (blobs.empty()) continue;
      expected += Format("%d %.9g %d", slot, time, i);
      for (size_t p = 0; p < blobs.size(); ++p) {
        expected += Format(" %zu:%.9g,%.9g,%.9g", p + 1, blobs[p].x, blobs[p].y, blobs[p].area);
      }
      expected += "\n";
    }
  }
  EXPECT_EQ(AskTakeFormat("show '" + folder_ / "walk.pt2" + "'"), expected);

  // The recording file is gone by now, so these frames can come from nowhere but walk.pt2.
  manager_.ReloadCurrentTake();
  ExpectFrames(1, 250);
  EXPECT_EQ(PlayedCalibration(manager_), kCameraBlock);
  EXPECT_EQ(&manager_.GetCurrentStream(), &manager_.GetTakeStream());
  EXPECT_EQ(manager_.GetCameraNumber(3), 4U);
  // There is no slot 4, and asking for it gives zeros instead of an error.
  EXPECT_EQ(manager_.GetCameraNumber(4), 0U);
  EXPECT_EQ(manager_.GetCameraImageSize(3).width, 832);
  EXPECT_EQ(manager_.GetCameraImageSize(3).height, 803);
  EXPECT_EQ(manager_.GetCameraImageSize(4).width, 0);

  // Opened again elsewhere, as a project does.
  C2DStreamManager other;
  CMoCapArchive archive(folder_ / "walk.pt2", CArchive::load);
  EXPECT_TRUE(other.Serialize(archive));
  EXPECT_EQ(other.GetTakeName(0), "Walk");
  EXPECT_EQ(other.GetTakeFrameCount(0), 250);
  EXPECT_EQ(PlayedCalibration(other), kCameraBlock);
  EXPECT_THAT(messages_, IsEmpty());
}

TEST_F(StreamManager2D, ARecordingStaysWithItsTakeUntilThatIsSaved) {
  Record(1, 130);
  // The folder doesn't exist, so the save fails. The take must keep its recording file, or its 130
  // frames would be lost.
  EXPECT_THROW(manager_.SaveTake(0, folder_ / "missing/a.pt2"), ArchiveError);
  Record(2, 20);
  EXPECT_TRUE(manager_.SaveTake(1, "b.pt2"));
  EXPECT_EQ(manager_.GetTakeFrameCount(0), 130);

  EXPECT_TRUE(manager_.LoadTake(0));  // plays before it is saved
  ExpectFrames(1, 130);
  EXPECT_TRUE(manager_.SaveTake(0, "a.pt2"));
  // Both takes are saved now, the second one before the first, and each save has deleted its own
  // recording.
  EXPECT_EQ(RecordingFiles(), 0U);
  EXPECT_TRUE(manager_.LoadTake(1));
  ExpectFrames(2, 20);
  EXPECT_TRUE(manager_.LoadTake(0));
  ExpectFrames(1, 130);

  Record(3, 5);
  // Removing a take that was never saved deletes its recording too.
  manager_.RemoveTake(2, true);
  EXPECT_EQ(RecordingFiles(), 0U);
}

TEST_F(StreamManager2D, ATakeKeepsItsCalibrationUnlessItIsSavedWithAnother) {
  using enum C2DStreamManager::SavedCalibration;
  Record(1, 10);
  EXPECT_EQ(PlayedCalibration(manager_), "none") << "the cameras are shown";
  present_calibration_ = "today's";
  // The first round loads from the recording and the second from a.pt2, because RemoveTake with
  // false drops just the frames from memory. The calibration has to survive both ways, although
  // the document has another one by now.
  for (const char* const path : {"a.pt2", "b.pt2"}) {
    EXPECT_TRUE(manager_.LoadTake(0));
    EXPECT_EQ(PlayedCalibration(manager_), kCameraBlock);
    EXPECT_TRUE(manager_.SaveTake(0, path, false, kShown));
    manager_.RemoveTake(0, false);
  }

  EXPECT_TRUE(manager_.LoadTake(0));
  const std::vector<uint8_t> opened = CalibrationNamed("opened");
  // Both rounds show "opened" while they save. With kOwn the file keeps the calibration of the
  // recording, and with kShown it takes over the one that is shown.
  for (const auto& [saved, calibration] : {std::pair(kOwn, kCameraBlock), {kShown, "opened"}}) {
    manager_.OpenCalibration(opened);
    manager_.SetTakeName(0, "Renamed", true);
    EXPECT_TRUE(manager_.SaveTake(0, "b.pt2", false, saved));
    EXPECT_EQ(PlayedCalibration(manager_), "opened");
    Record(2, 5);
    // Loading another take in between drops the opened calibration, so what take 0 shows
    // afterwards comes from its file.
    EXPECT_TRUE(manager_.LoadTake(-1));
    EXPECT_EQ(PlayedCalibration(manager_), "today's");
    EXPECT_TRUE(manager_.LoadTake(0));
    EXPECT_EQ(PlayedCalibration(manager_), calibration);
  }
}

TEST_F(StreamManager2D, ACameraThatLeavesDoesNotShiftTheOthersInTheRecording) {
  manager_.PrepareRecording();
  ASSERT_TRUE(manager_.NewTake(false));
  // Each point carries the serial of its camera as x, so the take shows whose data ended up in
  // which slot.
  const auto feed = [&](const std::vector<int>& serials) {
    groups_.Begin(0);
    for (size_t slot = 0; slot < serials.size(); ++slot) {
      groups_.AddCamera(static_cast<int>(slot), 1, {{static_cast<float>(serials[slot]), 0, 9}});
    }
    manager_.AddFrameGroup(groups_.Get());
  };
  feed({100, 101, 102, 103});
  // From here on 102 and 103 arrive in the live slots 1 and 2, but the recording has to keep them
  // in 2 and 3.
  manager_.RemoveCamera(CCameraBase(101));
  feed({100, 102, 103});
  manager_.AddCamera(CCameraBase(200));
  manager_.AddCamera(CCameraBase(101));
  // 101 comes back in live slot 4 and belongs in slot 1 of the take again. 200 wasn't there when
  // the take began and must not show up in any of its four slots.
  feed({100, 102, 103, 200, 101});
  ASSERT_TRUE(manager_.StopRecording());
  ASSERT_TRUE(manager_.LoadTake(-1));
  ASSERT_EQ(manager_.GetTakeFrameCount(-1), 3);
  for (int frame = 0; frame < 3; ++frame) {
    for (int slot = 0; slot < 4; ++slot) {
      const auto set = manager_.GetPointSet(slot, frame);
      // The one gap is slot 1 in frame 1, when camera 101 was away.
      ASSERT_EQ(set != nullptr, frame != 1 || slot != 1) << frame << " " << slot;
      if (set == nullptr) continue;
      EXPECT_EQ(set->points[0].x, 100.0F + slot);
    }
  }
}

TEST_F(StreamManager2D, AFullDiskEndsTheRecordingButKeepsWhatWasRecorded) {
  Record(1, 100);
  ASSERT_TRUE(manager_.SaveTake(-1, "old.pt2"));
  const std::string old_content = ContentOf(folder_ / "old.pt2");
  {
    // The disk is small just within this block. Behind it there is room again, and the recorded
    // part can be saved.
    const SmallDisk disk(300'000);
    manager_.PrepareRecording();
    ASSERT_TRUE(manager_.NewTake(false));
    Feed(2, 3000);
    // Told as soon as it happens.
    while (!manager_.HasBrokenOff()) std::this_thread::yield();
    EXPECT_FALSE(manager_.StopRecording());
    ASSERT_EQ(messages_.size(), 1U);
    EXPECT_THAT(messages_[0], HasSubstr("The recording broke off after"));
    manager_.CommitPendingTake();
    // With even less room the save must fail as well, and without harm to the file it was to
    // replace.
    const SmallDisk fuller_disk(100'000);
    EXPECT_THROW(manager_.SaveTake(-1, "old.pt2"), ArchiveError);
  }
  EXPECT_EQ(ContentOf(folder_ / "old.pt2"), old_content);
  const int count = manager_.GetTakeFrameCount(-1);
  // How many frames fit isn't fixed, so the count is checked by its bounds and then used for the
  // comparison below.
  EXPECT_GT(count, 1000);
  EXPECT_LT(count, 3000);
  EXPECT_EQ(manager_.GetTakeLength(-1), count - 1);
  EXPECT_TRUE(manager_.SaveTake(-1, "new.pt2"));
  EXPECT_TRUE(manager_.LoadTake(-1));
  ExpectFrames(2, count);
}

TEST_F(StreamManager2D, NothingIsRecordedWhereNothingCanBe) {
  Record(1, 10);
  WriteContent(folder_ / "file", "");
  // A regular file stands where the cache folder should be, so no recording file can be made in
  // it.
  setenv("XDG_CACHE_HOME", (folder_ / "file").c_str(), 1);
  EXPECT_FALSE(manager_.NewTake(false));
  EXPECT_EQ(messages_.size(), 1U);
  EXPECT_EQ(manager_.GetTakeCount(), 1);
  EXPECT_EQ(manager_.GetTakeFrameCount(0), 10);
  // The failed attempt leaves the takes as they were, but the view has already changed to the live
  // stream.
  EXPECT_EQ(&manager_.GetCurrentStream(), &manager_.GetLiveStream());
}

TEST_F(StreamManager2D, AHalfReadTakePlaysButDoesNotReplaceItsFile) {
  Record(1, 100);
  ASSERT_TRUE(manager_.SaveTake(-1, "take.pt2"));
  const std::string content = ContentOf(folder_ / "take.pt2");
  // The calibration stands behind the frames, so a file cut in the middle loses it along with the
  // later frames.
  const std::string half = content.substr(0, content.size() / 2);
  WriteContent(folder_ / "take.pt2", half);

  EXPECT_FALSE(manager_.LoadTake(-1));
  const int count = manager_.GetTakeFrameCount(-1);
  EXPECT_THAT(messages_,
              ElementsAre(Format("\"%s\" is damaged: only %d of its 100 frames are there, without "
                                 "their calibration.\nTo playback the file, please reload the "
                                 "calibration file(*.cal) from that session.",
                                 (folder_ / "take.pt2").c_str(), count)));
  EXPECT_GT(count, 40);
  ExpectFrames(1, count);
  // Saving over the damaged file would throw away what might still be recovered from it, so it is
  // refused and the file stays as it is.
  EXPECT_THROW(manager_.SaveTake(-1, "take.pt2"), ArchiveDataError);
  EXPECT_EQ(ContentOf(folder_ / "take.pt2"), half);
  EXPECT_TRUE(manager_.SaveTake(-1, "rescued.pt2"));
  // The second save goes to the take's own file, which is whole, and is allowed.
  EXPECT_TRUE(manager_.SaveTake(-1, "rescued.pt2"));
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), count);
}

TEST_F(StreamManager2D, OtherTakesAreSavedFromTheirOwnFiles) {
  Record(1, 30);
  ASSERT_TRUE(manager_.SaveTake(-1, "a.pt2"));
  // The second take is current now, so take 0 has to be saved from a.pt2 and not from the frames
  // that are loaded.
  Record(2, 5);
  const std::string content = ContentOf(folder_ / "a.pt2");
  EXPECT_TRUE(manager_.SaveTake(0, "a.pt2"));
  EXPECT_EQ(ContentOf(folder_ / "a.pt2"), content);
  EXPECT_TRUE(manager_.SaveTake(0, "A.pt2"));  // another file
  EXPECT_EQ(ContentOf(folder_ / "A.pt2"), content);
  EXPECT_EQ(manager_.GetTakeFilePath(0), "A.pt2");

  // A new title gets into the file, which keeps all the rest.
  manager_.SetTakeName(0, "Renamed", true);
  EXPECT_TRUE(manager_.SaveTake(0, "A.pt2"));
  EXPECT_FALSE(manager_.IsTakeModified(0));
  EXPECT_THAT(AskTakeFormat("show '" + folder_ / "A.pt2" + "'"),
              testing::StartsWith("Renamed||1|30|"));
  EXPECT_TRUE(manager_.LoadTake(0));
  ExpectFrames(1, 30);
  EXPECT_EQ(PlayedCalibration(manager_), kCameraBlock);

  // Files from before there were titles get one.
  AskTakeFormat("make 0 '" + folder_ / "old.pt2" + "'");
  manager_.SetTakeFilePath(0, "old.pt2");
  // Makes the other take current, so that the new title has to be written into a file whose frames
  // aren't loaded.
  manager_.SelectTake(1, false);
  manager_.SetTakeName(0, "Old", true);
  EXPECT_TRUE(manager_.SaveTake(0, "old.pt2"));
  EXPECT_THAT(AskTakeFormat("show '" + folder_ / "old.pt2" + "'"),
              testing::StartsWith("Old||0|12|"));
}

TEST_F(StreamManager2D, ASynchronisationDeviceBeginsAndEndsTheRecording) {
  manager_.PrepareRecording();
  ASSERT_TRUE(manager_.NewTake(false));
  std::vector<int> results;
  double time = 50;
  // The groups come at 50, 50.5, 51, 51.5 and 52. The device reports recording in the second and
  // third, which alone make up the take.
  for (const bool recording : {false, true, true, false, false}) {
    groups_.Begin(time);
    groups_.AddCamera(0, 1, {{1, 2, 3}});
    groups_.AddSyncDevice(recording);
    results.push_back(manager_.AddFrameGroup(groups_.Get()));
    time += 0.5;
  }
  // AddFrameGroup gives -1 while the take waits for its device, 1 for the group that begins it, 0
  // for one that is simply taken and -2 once the recording has ended.
  EXPECT_THAT(results, ElementsAre(-1, 1, 0, -2, -2));
  EXPECT_TRUE(manager_.StopRecording());
  manager_.CommitPendingTake();
  EXPECT_EQ(manager_.AddFrameGroup(groups_.Get()), 0);  // live again

  ASSERT_TRUE(manager_.LoadTake(-1));
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 2);
  // Times in a take count from its first frame, so 50.5 and 51 become 0 and 0.5.
  EXPECT_EQ(manager_.GetTakeStartTime(), 0);
  EXPECT_EQ(manager_.GetTakeLastTime(), 0.5F);
  // An index behind the end gives the time of the last frame.
  EXPECT_EQ(manager_.GetTakeFrameTime(99), 0.5F);
  EXPECT_EQ(manager_.GetTakeLength(-1), 50);
  // Cameras that still run don't disturb the take that is played.
  manager_.AddFrameGroup(groups_.Get());
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 2);
}

TEST_F(StreamManager2D, AReportThatTheNetworkLosesNeitherBeginsNorEndsTheRecording) {
  manager_.PrepareRecording();
  ASSERT_TRUE(manager_.NewTake(false));
  auto add_group = [&, time = 50.0](std::optional<bool> recording) mutable {
    groups_.Begin(time += 0.01);
    groups_.AddCamera(0, 1, {{1, 2, 3}});
    if (recording) {
      constexpr int kWithTimecode = 3;
      Vistrel::Frame& report = groups_.AddSyncDevice(*recording);
      // The bit of value 4 repeats the recording state, so the value is 7 while recording and 3
      // otherwise.
      report.SetSyncInfo(kWithTimecode | (*recording ? 4 : 0));
      report.SetTimeCode(0x01020304, 0);
    }
    return static_cast<int>(manager_.AddFrameGroup(groups_.Get()));
  };
  std::vector<int> results;
  for (const std::optional<bool> recording :
       std::initializer_list<std::optional<bool>>{false, {}, false, {}, true, {}, true, false}) {
    results.push_back(add_group(recording));
  }
  // A group without a report goes by the last one: the second and fourth keep waiting, and the
  // sixth goes on recording. The take holds groups five to seven.
  EXPECT_THAT(results, ElementsAre(-1, -1, -1, -1, 1, 0, 0, -2));
  EXPECT_TRUE(manager_.StopRecording());
  manager_.CommitPendingTake();

  ASSERT_TRUE(manager_.LoadTake(-1));
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 3);
  // One of the three frames came without a report, yet it must carry a timecode too.
  for (const auto& frame : manager_.GetTakeStream().GetAll()) {
    EXPECT_EQ(frame->GetTimecode().timeCodeWord, 0x01020304U);
  }
}

// The groups' times begin anew with each take.
TEST_F(StreamManager2D, WhatADeviceSaidBeforeTheTakeCountsOnlyWhileItIsThere) {
  const auto add_group = [&](double time, std::optional<bool> recording) {
    groups_.Begin(time);
    groups_.AddCamera(0, 1, {{1, 2, 3}});
    if (recording) groups_.AddSyncDevice(*recording);
    return static_cast<int>(manager_.AddFrameGroup(groups_.Get()));
  };
  // The device reports at time 10, but the take's groups start again at 0. What it said must hold
  // across that step back.
  add_group(10, false);
  manager_.PrepareRecording();
  ASSERT_TRUE(manager_.NewTake(false));
  EXPECT_EQ(add_group(0, {}), -1) << "the first report of the take was lost";
  EXPECT_EQ(add_group(0.01, false), -1);
  EXPECT_EQ(add_group(0.02, true), 1);
  EXPECT_TRUE(manager_.StopRecording());
  manager_.CommitPendingTake();

  add_group(10, false);
  // A whole second without a report, from 10.01 to 11, is enough for the device to be forgotten,
  // so the next take begins at once.
  for (int i = 1; i <= 100; ++i) add_group(10 + 0.01 * i, {});  // its cable was pulled
  manager_.PrepareRecording();
  ASSERT_TRUE(manager_.NewTake(false));
  // The 1100 groups run to 10.99 and so pass time 10 again, when the device last reported. Its old
  // "off" must not come back to life there.
  for (int i = 0; i < 1100; ++i) EXPECT_EQ(add_group(0.01 * i, {}), 0) << i;
  EXPECT_TRUE(manager_.StopRecording());
}

TEST_F(StreamManager2D, OnlyADeviceThatBeganATakeEndsItAndItsSilenceBeginsNone) {
  auto add_groups = [&, time = 0.0](int count, std::optional<bool> recording) mutable {
    std::vector<int> results;
    for (int i = 0; i < count; ++i) {
      groups_.Begin(time += 0.01);
      groups_.AddCamera(0, 1, {{1, 2, 3}});
      if (recording) groups_.AddSyncDevice(*recording);
      results.push_back(manager_.AddFrameGroup(groups_.Get()));
    }
    return results;
  };
  const auto begin = [&] {
    manager_.PrepareRecording();
    ASSERT_TRUE(manager_.NewTake(false));
  };
  constexpr int kSilence = 70;  // groups
  // The first take records at once even so, because no device has been heard of yet.
  manager_.SetTriggered(true);

  begin();  // with a device that was never there
  EXPECT_THAT(add_groups(10, {}), Each(0));
  // The device turns up when the take is already running. As it didn't begin the take, its "off"
  // doesn't end it, and all 20 groups are kept.
  EXPECT_THAT(add_groups(10, false), Each(0)) << "somebody performs already";
  EXPECT_TRUE(manager_.StopRecording());
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 20);
  manager_.CommitPendingTake();

  // The device falls silent either before the take begins or after its first group. Both times 70
  // silent groups, 0.7 seconds, must leave the take waiting.
  for (const bool is_silent_before : {false, true}) {
    SCOPED_TRACE(is_silent_before);
    add_groups(1, false);
    if (is_silent_before) add_groups(kSilence, {});
    begin();
    if (!is_silent_before) add_groups(1, false);
    EXPECT_THAT(add_groups(kSilence, {}), Each(-1));
    EXPECT_THAT(add_groups(2, false), Each(-1));
    // Only "on" begins the take. It gets these two groups, and the "off" after them isn't counted.
    EXPECT_THAT(add_groups(2, true), ElementsAre(1, 0));
    EXPECT_THAT(add_groups(1, false), ElementsAre(-2));
    EXPECT_TRUE(manager_.StopRecording());
    EXPECT_EQ(manager_.GetTakeFrameCount(-1), 2);
    manager_.CommitPendingTake();
  }
}

// A device that was away for longer comes back as another one. It may have been switched off
// meanwhile, and then its "off" says nothing about the trigger.
TEST_F(StreamManager2D, ATakeEndsWithItsTriggerAfterAnySilenceButNotWhenItsDeviceHasGone) {
  Vistrel::FrameCamera device, device_that_came_back;
  // The frames point to the cameras above, so this maker is declared after them and destroyed
  // before them, unlike `groups_`.
  FrameGroupMaker groups;
  for (const bool has_gone : {false, true}) {
    SCOPED_TRACE(has_gone);
    manager_.SetTriggered(true);
    manager_.PrepareRecording();
    ASSERT_TRUE(manager_.NewTake(false));
    auto add_group = [&, time = 0.0](Vistrel::FrameCamera* reporting, bool recording) mutable {
      groups.Begin(time += 0.002);
      groups.AddCamera(0, 1, {{1, 2, 3}});
      if (reporting != nullptr) groups.AddSyncDevice(recording).SetCamera(reporting);
      return static_cast<int>(manager_.AddFrameGroup(groups.Get()));
    };
    EXPECT_EQ(add_group(&device, true), 1);
    // At 0.002 seconds a group, this is a whole second of silence within the running take.
    for (int i = 0; i < 500; ++i) ASSERT_EQ(add_group(nullptr, false), 0) << i;
    EXPECT_EQ(add_group(has_gone ? &device_that_came_back : &device, false), has_gone ? 0 : -2);
    EXPECT_EQ(add_group(nullptr, false), has_gone ? 0 : -2) << "its report was lost";
    EXPECT_TRUE(manager_.StopRecording());
    // With the same device the take has the first group and the 500 silent ones. With another one
    // the last two groups are recorded as well, which makes 503.
    EXPECT_EQ(manager_.GetTakeFrameCount(-1), has_gone ? 503 : 501);
    manager_.CommitPendingTake();
  }
}

TEST_F(StreamManager2D, ATakeInMemoryIsProvisional) {
  Record(1, 10);
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(manager_.NewTake(true));
    Feed(2, 150);
    ASSERT_TRUE(manager_.StopRecording());
    // The second take in memory replaces the first, so the count stays at 2 in both rounds.
    EXPECT_EQ(manager_.GetTakeCount(), 2);
    EXPECT_EQ(manager_.GetTakeFrameCount(-1), 150);
  }
  // The one file belongs to the take from Record; a take in memory has none.
  EXPECT_EQ(RecordingFiles(), 1U);
  WriteContent(folder_ / "pose.pt2", "old");
  // An existing file is left alone and the result is false, until the third argument allows it to
  // be replaced.
  EXPECT_FALSE(manager_.SaveTake(-1, "pose.pt2"));
  EXPECT_EQ(ContentOf(folder_ / "pose.pt2"), "old");
  EXPECT_TRUE(manager_.SaveTake(-1, "pose.pt2", true));

  manager_.DiscardRecording();
  EXPECT_EQ(manager_.GetTakeCount(), 1);
  EXPECT_EQ(manager_.GetCurrentTake(), 0);
  CMoCapArchive archive(folder_ / "pose.pt2", CArchive::load);
  // The opened take is added and loaded at once, so its frames can be compared without LoadTake.
  EXPECT_TRUE(manager_.Serialize(archive));
  ExpectFrames(2, 150);
}

TEST_F(StreamManager2D, RemovingTakesKeepsTheOthersInPlace) {
  for (int i = 0; i < 3; ++i) {
    Record(i, 10 + i);
    manager_.SetTakeName(-1, std::to_string(i), false);
  }
  // The third take was current at index 2. It moves to index 1, and the current index has to
  // follow it.
  manager_.RemoveTake(0, true);
  EXPECT_EQ(manager_.GetCurrentTake(), 1);
  EXPECT_EQ(manager_.GetTakeName(-1), "2");
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 12);
  manager_.SelectTake(0, true);
  manager_.RemoveTake(-1, false);  // only its frames
  EXPECT_EQ(manager_.GetTakeCount(), 2);
  EXPECT_FALSE(manager_.IsPlaying());
  manager_.SelectTake(0, true);
  manager_.RemoveTake(-1, true);
  EXPECT_EQ(manager_.GetCurrentTake(), 0);  // the next one is loaded in its place
  ExpectFrames(2, 12);
  manager_.RemoveTake(0, true);
  EXPECT_EQ(manager_.GetCurrentTake(), -1);
  // With nothing current, -1 stands for no take and throws, whereas an index past the end gives an
  // empty name.
  EXPECT_THROW(manager_.GetTakeName(-1), std::out_of_range);
  EXPECT_EQ(manager_.GetTakeName(0), "");

  int first, count;
  manager_.SetTakeRange(-1, 3, 4);
  // Setting a range with no current take has no effect, and reading it back reports failure.
  EXPECT_FALSE(manager_.GetTakeRange(-1, first, count));
}

TEST_F(StreamManager2D, WhatIsPlayedIsLoadedOrNothingIsCurrent) {
  for (int i = 0; i < 3; ++i) {
    Record(i, 10 + i);
    ASSERT_TRUE(manager_.SaveTake(-1, std::to_string(i) + ".pt2"));
  }
  EXPECT_TRUE(manager_.LoadTake(0));
  // A take is being played, so selecting another one loads its frames, even with false.
  manager_.SelectTake(1, false);
  ExpectFrames(1, 11);

  // A scratch take gives its place back.
  ASSERT_TRUE(manager_.NewTake(true));
  Feed(3, 20);
  ASSERT_TRUE(manager_.StopRecording());
  EXPECT_TRUE(manager_.LoadTake(-1));
  ExpectFrames(3, 20);
  // Discarding the scratch take brings back take 1, which was played before it, with its frames.
  manager_.DiscardRecording();
  EXPECT_EQ(manager_.GetCurrentTake(), 1);
  ExpectFrames(1, 11);
  EXPECT_TRUE(manager_.IsPlaying());

  std::filesystem::remove(folder_ / "2.pt2");
  EXPECT_FALSE(manager_.LoadTake(2));
  // After a failed load nothing stays current, so the frames of the former take can't pass for
  // those of take 2.
  EXPECT_EQ(manager_.GetCurrentTake(), -1);
  EXPECT_FALSE(manager_.IsPlaying());
  EXPECT_THAT(messages_, ElementsAre(HasSubstr("2.pt2")));
  manager_.SelectTake(0, true);
  ExpectFrames(0, 10);
}

TEST_F(StreamManager2D, ADiscardedRecordingLeavesNothing) {
  Record(1, 10);
  manager_.PrepareRecording();
  EXPECT_EQ(manager_.GetTakeFrameCount(0), 0);  // while a recording is being prepared
  ASSERT_TRUE(manager_.NewTake(false));
  EXPECT_TRUE(manager_.StopRecording());
  // A recording without a single group is stopped without an error and leaves an empty take.
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 0);
  manager_.DiscardPendingTake();
  EXPECT_EQ(manager_.GetTakeCount(), 1);
  // The file that is left belongs to the first take, which hasn't been saved.
  EXPECT_EQ(RecordingFiles(), 1U);
}

TEST_F(StreamManager2D, ThePendingTakeIsFoundWhateverHappensToTheOthers) {
  // Without a commit, the take that this makes stays pending.
  const auto record = [&] {
    ASSERT_TRUE(manager_.NewTake(false));
    Feed(3, 5);
    ASSERT_TRUE(manager_.StopRecording());
  };
  Record(1, 10);
  Record(2, 20);
  ASSERT_TRUE(manager_.SaveTake(-1, "b.pt2"));
  manager_.PrepareRecording();
  record();
  // The pending take moves from index 2 to 1. Discarding by the old index would miss it; the take
  // with 20 frames must be the one that stays.
  manager_.RemoveTake(0, true);
  manager_.DiscardPendingTake();
  ASSERT_EQ(manager_.GetTakeCount(), 1);
  EXPECT_EQ(manager_.GetTakeFrameCount(0), 20);

  // Removed itself, it leaves none.
  manager_.PrepareRecording();
  record();
  manager_.RemoveTake(-1, true);
  // The frames are counted again, so the preparation has ended along with its take.
  EXPECT_EQ(manager_.GetTakeFrameCount(0), 20);

  // A file that is opened before the recording begins isn't the pending take.
  manager_.PrepareRecording();
  CMoCapArchive archive(folder_ / "b.pt2", CArchive::load);
  EXPECT_TRUE(manager_.Serialize(archive));
  // No take was begun since the preparation, so there is nothing to discard, and the opened file
  // stays in the list.
  manager_.DiscardPendingTake();
  EXPECT_EQ(manager_.GetTakeCount(), 2);
}

TEST_F(StreamManager2D, TakesKeepTheirOwnCameras) {
  Record(1, 10);
  ASSERT_TRUE(manager_.LoadTake(-1));
  manager_.AddCamera(CCameraBase(200));
  manager_.RemoveCamera(CCameraBase(100));
  EXPECT_EQ(manager_.GetCameraCount(), 4);
  // The live cameras have changed, but the loaded take still answers with its own.
  EXPECT_EQ(manager_.GetCameraSerial(0), 100U);
  Record(1, 10);
  ASSERT_TRUE(manager_.LoadTake(-1));
  // Without 100 the live cameras are 101, 102, 103 and 200, and the new take adopts these slots.
  EXPECT_EQ(manager_.GetCameraSerial(0), 101U);
  EXPECT_EQ(manager_.GetCameraSerial(3), 200U);
}

TEST_F(StreamManager2D, ANewRecordingNeverReplacesAFile) {
  WriteContent(folder_ / "walk.pt2", "somebody else's");
  Record(1, 5);
  manager_.SetTakeFilePath(-1, "walk.pt2");
  // The path was merely proposed for a new recording, so the save gives way to walk(1).pt2.
  // Callers have to ask for the path afterwards.
  ASSERT_TRUE(manager_.SaveTake(-1, "walk.pt2"));
  EXPECT_EQ(manager_.GetTakeFilePath(-1), "walk(1).pt2");
  EXPECT_EQ(ContentOf(folder_ / "walk.pt2"), "somebody else's");
  ASSERT_TRUE(manager_.LoadTake(-1));
  ExpectFrames(1, 5);
  EXPECT_TRUE(manager_.SaveTake(-1, "walk.pt2")) << "the user has chosen it";
  EXPECT_EQ(manager_.GetTakeFilePath(-1), "walk.pt2");
}

TEST_F(StreamManager2D, NamesNewFilesByDate) {
  Record(1, 1);
  // The folder part of the given name is dropped, so the result can't lead out of the project
  // folder. It is set as the take's path at the same time.
  const std::string name = manager_.MakeTakeFileName(-1, "../Take_t01");
  EXPECT_TRUE(
      std::regex_match(name, std::regex(R"(\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d_[^/]*_Take_t01\.pt2)")))
      << name;
  EXPECT_EQ(manager_.GetTakeFilePath(0), name);
}

}  // namespace
