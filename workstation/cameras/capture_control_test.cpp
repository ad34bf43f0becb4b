/*
 * Plays through captures with fake cameras whose frames are delivered by hand, and checks what is
 * left of them: takes in the document, files in a temporary folder, messages to the user and posts
 * to the status bar. Most tests go the same way: add an active camera, start the cameras, begin a
 * take, deliver frames, end it. The fixture also plays the host, so it can check the state at the
 * very moment when a message appears or the disk is at work. VideoDiary takes the place of the
 * scene video and notes the order of its calls.
 */
#include "workstation/cameras/capture_control.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <set>

#include "workstation/base/testing/slow_disk_for_tests.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/scene_video.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using Posted = std::tuple<HostMessage, int, int>;

std::vector<MarkerDevice::Point> OnePoint(size_t /*device*/) { return {{100, 50}}; }
// Frames still arrive, but without markers, which is what makes a take count as empty.
std::vector<MarkerDevice::Point> Nothing(size_t /*device*/) { return {}; }

// The states as the tests below expect them: 1 when the cameras are stopped, 2 when they run, 3
// while a take is recorded.
Posted CameraStatus(int state) {
  return {HostMessage::kStatus, static_cast<int>(StatusPane::kCameras), state};
}

// Adds checks to the host that CaptureTest plays: each message has to fit the status shown at that
// time, and each file that appears or goes during disk work is noted.
class CaptureControl : public CaptureTest {
 protected:
  void Deliver(int frames, const Scene& scene) {
    for (int i = 0; i < frames; ++i) DeliverFrame(scene);
  }

  // Behind the message the user sees the status bar.
  void ShowMessage(const std::string& text) override {
    CaptureTest::ShowMessage(text);
    EXPECT_FALSE(Recording::Get().IsChanging()) << "whoever waits for it would wait for the user";
    const auto is_camera_status = [](const Posted& posted) {
      const auto& [message, pane, state] = posted;
      return message == HostMessage::kStatus && pane == static_cast<int>(StatusPane::kCameras);
    };
    // Searched from the back, as only the latest status of the cameras is what the user sees now.
    const auto shown = std::ranges::find_if(posted_.rbegin(), posted_.rend(), is_camera_status);
    ASSERT_NE(shown, posted_.rend());
    // The status has to say recording exactly when a take is running: one that has ended must not
    // look as if it went on, nor the other way round.
    EXPECT_EQ(*shown == CameraStatus(3), Recording::Get().IsRunning()) << text;
  }

  std::set<std::string> ListFiles() const {
    // The set keeps the paths sorted, which the comparison in DoOnDisk needs.
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_.path())) {
      if (entry.is_regular_file()) files.insert(entry.path());
    }
    return files;
  }
  // Does the work at once and then calls the continuation, so that a test can look at the result
  // right after the call that caused it.
  void DoOnDisk(std::function<void()> work, std::function<void()> then) override {
    const std::set<std::string> before = ListFiles();
    is_waiting_ = true;
    work();
    is_waiting_ = false;
    // Finds files that are there only before or only after the work. One that is merely rewritten
    // doesn't show up, and one that is made in one call and deleted in a later one is noted twice.
    std::ranges::set_symmetric_difference(before, ListFiles(), std::back_inserter(waited_for_));
    then();
  }

  bool is_waiting_ = false;
  std::vector<std::string> waited_for_;  // files that came and went while the host waited
};

TEST_F(CaptureControl, RecordsEveryFrameFromTheStartAndSavesTheTake) {
  AddActiveCamera(1).SetFrameRate(200);
  AddActiveCamera(2).SetFrameRate(200);
  StartStopAllCameras(true);
  // These 20 frames and the 5 after the end must not get into the take, which has to hold exactly
  // 500.
  Deliver(20, OnePoint);

  ASSERT_TRUE(SetRecordingState(true));
  EXPECT_TRUE(Recording::Get().IsRunning());
  Deliver(500, OnePoint);
  SetRecordingState(false);
  Deliver(5, OnePoint);

  // -1 stands for the latest take.
  EXPECT_EQ(DocGet2DTakeTitle(-1), "Take_t01");
  EXPECT_EQ(GetNextTakeTitle(), "Take_t02");
  EXPECT_EQ(CountTakeFiles(), 1);
  // The take has to be loaded before its frames can be looked at.
  ASSERT_TRUE(takes_.LoadTake(-1));
  EXPECT_EQ(takes_.GetTakeStream().GetCount(), 500);
  EXPECT_EQ(takes_.GetTakeStartTime(), 0);
  EXPECT_EQ(takes_.GetTakeStream().GetFrameRate(), 200);
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_F(CaptureControl, LiveFramesGoOnWhileTheDiskMakesTheTakesFile) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  Deliver(5, OnePoint);
  int files = 0;
  {
    // Called while a file is being made, so these 5 frames arrive after the order to record but
    // before there is a file for them.
    const SlowDisk disk([&] {
      ++files;
      Deliver(5, OnePoint);
    });
    ASSERT_TRUE(SetRecordingState(true));
  }
  EXPECT_EQ(files, 1);
  Deliver(10, OnePoint);
  SetRecordingState(false);
  // Of the 20 frames, 5 came before the order and 5 during the making of the file; only the last
  // 10 count.
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), 10) << "those from before don't belong to the take";
}

// Whoever slates aloud reads it.
TEST_F(CaptureControl, TheTitleIsThatOfTheRunningTakeUntilItIsSaved) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  EXPECT_EQ(GetNextTakeTitle(), "Take_t01");
  EXPECT_EQ(DocGet2DTakeTitle(-1), "Take_t01") << "which the assets tree shows meanwhile";
  // Renames the take while it runs. The file gets its name at the end, so it carries the new
  // title.
  Recording::Get().SetTitle("Jump");
  EXPECT_EQ(DocGet2DTakeTitle(-1), "Jump");
  Deliver(5, OnePoint);
  SetRecordingState(false);
  EXPECT_EQ(DocGet2DTakeTitle(-1), "Jump");
  EXPECT_THAT(DocGet2DTakeFilePath(-1), EndsWith("_Jump.pt2"));
  // The next title is derived from the one that the user gave, not from the earlier series.
  EXPECT_EQ(GetNextTakeTitle(), "Jump01");
}

TEST_F(CaptureControl, TheHostWaitsWhileTheFilesOfATakeComeAndGo) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  Deliver(10, OnePoint);
  SetRecordingState(false);
  EXPECT_EQ(CountTakeFiles(), 1);
  // The recording's .bin appears first, then the take's .pt2, and last the .bin is deleted, which
  // is why the first path comes up again.
  EXPECT_THAT(waited_for_, ElementsAre(EndsWith(".bin"), EndsWith(".pt2"), waited_for_[0]));
}

TEST_F(CaptureControl, TheHostWaitsWhileAFarFolderTellsWhichNamesAreFree) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  Deliver(10, OnePoint);
  std::set<bool> was_waiting;
  {
    // The last callback notes whether the host was waiting at the time when the disk was asked
    // about names.
    const SlowDisk disk({}, {}, [&] { was_waiting.insert(is_waiting_); });
    SetRecordingState(false);
  }
  // Exactly one value, true: the disk was asked at least once, and never outside the host's wait.
  EXPECT_THAT(was_waiting, ElementsAre(true));
}

TEST_F(CaptureControl, ATakeWithoutPointsLeavesNothingButAMessage) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  Deliver(20, Nothing);
  SetRecordingState(false);

  EXPECT_THAT(shown_, ElementsAre("No points were detected during capture"));
  EXPECT_EQ(DocGet2DTakeCount(), 0);
  EXPECT_EQ(CountTakeFiles(), 0);
  // The title wasn't used up and goes to the next take.
  EXPECT_EQ(GetNextTakeTitle(), "Take_t01");
}

TEST_F(CaptureControl, ATakeGoesOnWithoutImagesForWhichThereIsNoFile) {
  AddActiveCamera(1);
  const ImageDevice device(4001, 64, 48);
  // With a camera that sends images, a recording makes a second file beside the one for the
  // markers.
  images_.SetCamera(1, CompressingCamera(device), true);
  StartStopAllCameras(true);
  {
    int files = 0;
    const std::string recordings = folder_ / "kinetra/recordings";
    const SlowDisk disk([&] {
      // Lets the first file be made. Before the second, the folder is moved away and a plain file
      // put in its place, so nothing can be created there.
      if (++files != 2) return;
      std::filesystem::rename(recordings, recordings + " are gone");
      WriteContent(recordings, "no folder");
    });
    ASSERT_TRUE(SetRecordingState(true));
  }
  // One message tells of the missing images, and the take still gets all of its marker frames.
  EXPECT_EQ(shown_.size(), 1U);
  Deliver(5, OnePoint);
  SetRecordingState(false);
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), 5);
}

TEST_F(CaptureControl, NoTakeReplacesAnotherOfTheSameSecondAndTitle) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  for (int frames = 1; frames <= 4; ++frames) {
    SetNextTakeTitle("Take_t01");  // as in another program, or in another project of this folder
    ASSERT_TRUE(SetRecordingState(true));
    // The takes have 1, 2, 3 and 4 frames, so the check below notices if one has replaced another.
    Deliver(frames, OnePoint);
    SetRecordingState(false);
  }
  EXPECT_EQ(CountTakeFiles(), 4);
  for (int take = 0; take < 4; ++take) EXPECT_EQ(DocGet2DTakeFrameCount(take), take + 1);
}

TEST_F(CaptureControl, OnlyTheUserEndsATakeForSomethingElse) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  Deliver(5, OnePoint);
  // The answer that the user gives when asked whether the take may end.
  may_end_take_ = false;
  // Would let go of all cameras, but returns without a change because stopping them was refused.
  UseCameras({});
  EXPECT_FALSE(StartStopAllCameras(false));
  EXPECT_TRUE(Recording::Get().IsRunning() && CamerasRunning);
  Deliver(5, OnePoint);
  may_end_take_ = true;
  EXPECT_TRUE(StartStopAllCameras(false));
  // 5 frames before the two refusals and 5 after them are all in the one take.
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), 10);

  StartStopAllCameras(true);
  may_end_take_ = false;
  // The user would still say no, but MayInterruptTake lets a scratch take end without asking.
  ASSERT_TRUE(SetRecordingState(true, true));
  EXPECT_TRUE(StartStopAllCameras(false)) << "a scratch take is nobody's performance";
}

TEST_F(CaptureControl, StoppingTheCamerasSavesTheTakeFirst) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  Deliver(10, OnePoint);
  // The take isn't ended by its own order here; stopping the cameras has to do that before they
  // rest.
  StartStopAllCameras(false);
  EXPECT_FALSE(Recording::Get().IsRunning());
  EXPECT_EQ(CountTakeFiles(), 1);
}

TEST_F(CaptureControl, NothingDisturbsTheTimesOfATake) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  Deliver(10, OnePoint);
  // Starting once more resets the time base in the midst of the take, and the changed settings
  // switch how the times are found.
  StartStopAllCameras(true);
  FollowSyncSettings();
  Deliver(10, OnePoint);
  SetRecordingState(false);
  ASSERT_TRUE(takes_.LoadTake(-1));
  const auto frames = takes_.GetTakeStream().GetAll();
  ASSERT_EQ(frames.size(), 20U);
  // Each time has to be greater than the one before. The critical place is i = 10, the first frame
  // after the disturbance.
  for (size_t i = 1; i < frames.size(); ++i) {
    EXPECT_GT(frames[i]->GetTimeStamp(), frames[i - 1]->GetTimeStamp()) << i;
  }
}

TEST_F(CaptureControl, KeepsATakeThatCannotBeSaved) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  // A plain file takes the place of the project folder, so that the take can't be saved there.
  std::filesystem::remove(folder_ / "project");
  WriteContent(folder_ / "project", "no folder");
  ASSERT_TRUE(SetRecordingState(true));
  Deliver(10, OnePoint);
  SetRecordingState(false);
  EXPECT_EQ(shown_.size(), 1U);
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), 10);
  // Still marked as modified, so the take isn't mistaken for a saved one. Saving it elsewhere
  // clears the mark.
  EXPECT_TRUE(takes_.IsTakeModified(-1));
  EXPECT_TRUE(takes_.SaveTake(-1, folder_ / "elsewhere.pt2"));
  EXPECT_FALSE(takes_.IsTakeModified(-1));
}

TEST_F(CaptureControl, ScratchTakesStayInMemory) {
  AddActiveCamera(1);
  StartStopAllCameras(true);
  // The second argument asks for a scratch take.
  ASSERT_TRUE(SetRecordingState(true, true));
  Deliver(10, OnePoint);
  SetRecordingState(false);
  // Can be read without loading it first, unlike a take that was saved.
  EXPECT_EQ(takes_.GetTakeStream().GetCount(), 10);
  EXPECT_EQ(CountTakeFiles(), 0);
  EXPECT_EQ(GetNextTakeTitle(), "Take_t01");
}

TEST_F(CaptureControl, TellsWhatTheCamerasDo) {
  // There is no active camera yet, so no take can begin.
  EXPECT_FALSE(SetRecordingState(true)) << "nothing runs";
  AddActiveCamera(1);
  StartStopAllCameras(true);
  EXPECT_TRUE(CamerasRunning);
  EXPECT_FALSE(files_enabled_);
  EXPECT_THAT(posted_, Contains(CameraStatus(2)));
  SetRecordingState(true);
  EXPECT_THAT(posted_, Contains(CameraStatus(3)));
  // Leaves only the posts that come from stopping the cameras.
  posted_.clear();
  StartStopAllCameras(false);
  EXPECT_FALSE(CamerasRunning);
  EXPECT_TRUE(files_enabled_);
  // The last but one, because StartStopAllCameras posts whether the cameras are synchronised right
  // after their status.
  EXPECT_EQ(posted_[posted_.size() - 2], CameraStatus(1));
}

// Writes down what the capture wants of it.
class VideoDiary : public SceneVideo {
 public:
  // Registered for as long as the diary lives. The destructor takes it out again, so that
  // Recording isn't left with a pointer to an object that is gone.
  VideoDiary() { Recording::Get().SetVideo(this); }
  ~VideoDiary() override { Recording::Get().SetVideo(nullptr); }
  void Play(bool on) override { events.emplace_back(on ? "play" : "stop"); }
  void StartRecording(const std::string& take_recording) override {
    events.emplace_back("record");
    // The video starts only after the take's own file has been made, which this lets a test check.
    has_take_recording = std::filesystem::exists(take_recording);
  }
  void FollowTake(std::optional<double> take_time) override { times.push_back(take_time); }
  void GiveWay() override { events.emplace_back("give way"); }
  void StopRecording() override { events.emplace_back("end"); }
  std::string KeepRecordings(const std::string& take_path) override {
    // Tells whether a take's file lies at that path: an empty take leaves none, and its video is
    // kept alone.
    events.emplace_back(std::filesystem::exists(take_path) ? "keep" : "keep alone");
    return film;
  }
  void DropRecordings() override { events.emplace_back("drop"); }

  std::vector<std::string> events;
  std::vector<std::optional<double>> times;  // in the take
  bool has_take_recording = false;
  std::string film;  // the path that a recorded video has in the end
};

TEST_F(CaptureControl, SceneVideoFollowsTheTakes) {
  VideoDiary video;
  AddActiveCamera(1);
  StartStopAllCameras(true);
  SetRecordingState(true);
  EXPECT_TRUE(video.has_take_recording);
  Deliver(3, OnePoint);
  Recording::Get().KeepFilmsInStep();
  // The first time is given when recording begins, at 0 since no trigger is awaited, the second by
  // KeepFilmsInStep.
  EXPECT_THAT(video.times, ElementsAre(0, testing::Optional(testing::Ge(0))));
  SetRecordingState(false);
  SetRecordingState(true);
  // Ended without a single frame, so there is a video but no take.
  SetRecordingState(false);
  SetRecordingState(true, true);  // scratch takes have no video
  Deliver(3, OnePoint);
  SetRecordingState(false);
  SetRecordingState(true);
  Deliver(3, OnePoint);
  StartStopAllCameras(false);
  // The preview plays from the start and again after each take. The second take is the one kept
  // alone, the scratch take adds no more than a play, and after the third comes a stop because the
  // cameras stop as well.
  EXPECT_THAT(video.events,
              ElementsAre("play", "record", "end", "keep", "play", "record", "end", "keep alone",
                          "play", "play", "record", "end", "keep", "stop"));
}

TEST_F(CaptureControl, SceneVideoWaitsForTheDeviceThatBeginsTheTake) {
  VideoDiary video;
  AddActiveCamera(1);
  StartStopAllCameras(true);
  FrameGroupMaker groups;
  // While the device says off, the take has no time yet and the video is told so; when it says on,
  // the take's time starts at 0.
  for (const bool is_on : {false, true}) {
    groups.Begin(0.1).AddSyncDevice(is_on);
    takes_.AddFrameGroup(groups.Get());
    SetRecordingState(true);
    SetRecordingState(false);
  }
  EXPECT_THAT(video.times, ElementsAre(std::nullopt, std::optional(0.0)));
}

TEST_F(CaptureControl, ImagesEndBeforeTheyTakeTheMarkersRoomOnTheDisk) {
  const std::string mount_point = folder_ / "disk";
  std::filesystem::create_directory(mount_point);
  const SharedSmallDisk disk(mount_point, 200'000);
  // Mounting needs rights that not every machine grants, and without the small disk there is
  // nothing to test.
  if (disk.path().empty()) GTEST_SKIP() << "this machine doesn't let us mount a disk";
  // Moves the cache folder to the small disk before the take begins, so that the recording has to
  // get along with the little room there.
  setenv("XDG_CACHE_HOME", disk.path().c_str(), 1);
  AddActiveCamera(1);
  ImageDevice device(4001, 64, 48);
  images_.SetCamera(1, CompressingCamera(device), true);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  constexpr int kFrames = 1000;
  FrameGroupMaker groups;
  for (int frame = 0; frame < kFrames; ++frame) {
    // Each round brings one frame of markers and one image, so both compete for the same room.
    Deliver(1, OnePoint);
    groups.Begin(frame * 0.01);
    SetCompressedImage(groups.AddCamera(1, frame, {}), device, 8);
    images_.AddFrameGroup(groups.Get());
    Recording::Get().KeepFilmsInStep();
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  // The recording of the markers itself must not have ended for lack of room.
  EXPECT_FALSE(Recording::Get().HasBrokenOff());
  SetRecordingState(false);
  EXPECT_THAT(shown_, ElementsAre(testing::HasSubstr("to leave the markers room")));
  // All 1000 frames of markers are there. Of the images it only matters that there are some, as
  // the point where they end depends on the disk.
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), kFrames);
  EXPECT_GT(images_.GetTakeFrameCount(-1), 0);
}

TEST_F(CaptureControl, WhatWasFilmedStaysAlsoWithoutMarkers) {
  VideoDiary video;
  // The diary returns this path from KeepRecordings, and it has to appear in the message below.
  video.film = "/project/film.avi";
  AddActiveCamera(1);
  ImageDevice device(4001, 64, 48);
  images_.SetCamera(1, CompressingCamera(device), true);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  FrameGroupMaker groups;
  for (int image = 0; image < 5; ++image) {
    groups.Begin(image * 0.1);
    SetCompressedImage(groups.AddCamera(1, image, {}), device, 8);
    // Only images arrive. No frame is delivered to the takes, so the markers' part stays empty.
    images_.AddFrameGroup(groups.Get());
  }
  SetRecordingState(false);

  // The cameras go on running after the take, so the preview plays again.
  EXPECT_EQ(video.events.back(), "play");
  EXPECT_THAT(video.events, Contains("keep alone"));
  ASSERT_EQ(images_.GetTakeCount(), 1);
  const std::string images = folder_ / ("project/" + images_.GetTakeFilePath(0));
  EXPECT_TRUE(std::filesystem::exists(images)) << images;
  EXPECT_THAT(shown_,
              ElementsAre("No points were detected during capture. What was filmed lies in " +
                          images + " and /project/film.avi."));
  EXPECT_EQ(DocGet2DTakeCount(), 0);
  // Unlike with a take that leaves nothing, the title is used up, because the kept images belong
  // to it.
  EXPECT_EQ(GetNextTakeTitle(), "Take_t02");
}

TEST_F(CaptureControl, SceneVideoFollowsItsTwoSwitches) {
  VideoDiary video;
  AddActiveCamera(1);
  // With both switches off, starting the cameras gives the video nothing but a stop.
  ScenePreviewEnabled = SceneVideoRecordingEnabled = false;
  StartStopAllCameras(true);
  ScenePreviewEnabled = true;
  Recording::Get().FollowScenePreview();
  SetRecordingState(true);
  Deliver(3, OnePoint);
  // Switched on in the midst of a take, so neither a record nor an end or keep may follow for this
  // one.
  SceneVideoRecordingEnabled = true;  // counts from the next take on
  SetRecordingState(false);
  ScenePreviewEnabled = false;
  StartStopAllCameras(false);
  ScenePreviewEnabled = true;
  // The stop comes from starting with the preview off, the first play from switching it on, the
  // second from the end of the take, and the last stop from stopping the cameras.
  EXPECT_THAT(video.events, ElementsAre("stop", "play", "play", "stop"));
}

}  // namespace
