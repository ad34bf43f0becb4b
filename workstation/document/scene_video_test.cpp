/*
 * Tests how the videos of scene cameras are recorded with 2D takes, follow them into the project's
 * folder, are recovered after a crash and come back with a project. The fixture plays the part of
 * the window: it does work for the disk at once and notes what is told. Through machine_ a test
 * causes faults of the devices and mends them. Many tests call BeginFilming, then Record, and
 * compare the files on the disk with the messages in shown_. A video lies in the recordings folder
 * until it can be moved beside its take, so LeftVideos() is empty once all have followed.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <numbers>

#include "av-library/testing/sound_server.h"
#include "av-library/testing/video_fixture.h"
#include "workstation/base/folders.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/text.h"
#include "workstation/calibration-engine/calibration.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/document/testing/scene_video_for_tests.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/reference-video/calibration_block.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/reference-video/video_recording.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Less than the three seconds for which a first picture is awaited that doesn't come.
constexpr std::chrono::milliseconds kNoWait{2500};

class SceneVideos : public SceneVideoTest {
 protected:
  // The project's folder is there before anything is recorded. Tests that put a link or a file in
  // its place remove it while it is still empty, as remove() refuses a folder with content.
  SceneVideos() { std::filesystem::create_directory(Project()); }

  std::string Project() const { return folder_ / "project"; }
  // Looks for this extension at any depth. A folder that doesn't exist gives an empty list, not an
  // exception, thanks to the error code. With an empty extension, folders without one are listed
  // too.
  std::vector<std::string> FilesIn(const std::string& folder, const std::string& extension) const {
    std::vector<std::string> files;
    std::error_code missing;
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder, missing)) {
      if (file.path().extension() == extension) files.push_back(file.path());
    }
    // The order of a directory iterator isn't specified. Tests that take Videos()[1] or back() for
    // a later recording rely on this order and on names that sort by time.
    std::ranges::sort(files);
    return files;
  }
  std::vector<std::string> Videos() const { return FilesIn(Project(), ".avi"); }
  std::vector<std::string> Takes() const { return FilesIn(Project(), ".pt2"); }
  // Searches where a video lies before it is moved beside its take, so what is found here hasn't
  // followed yet.
  std::vector<std::string> LeftVideos() const { return FilesIn(folder_ / "kinetra", ".avi"); }

  // Does the work and what follows it at once on the calling thread, so that a test finds the
  // files in place when Record returns. on_disk_work_ comes first and sees the folders as they are
  // before this step. The time is added up so that tests can subtract it from what holds up the
  // window.
  void DoOnDisk(std::function<void()> work, std::function<void()> then) override {
    on_disk_work_();
    const size_t before = Videos().size();
    const auto begin = std::chrono::steady_clock::now();
    work();
    disk_time_ += std::chrono::steady_clock::now() - begin;
    videos_waited_for_ += Videos().size() - before;
    then();
  }
  void TellDone(const std::string& text) override { told_ = text; }
  void RefreshViews(AppMode) override { ++view_refreshes_; }
  // Stops counting at the first message, so that the number from just before it stays.
  void OnChange(Change change) override {
    if (change == Change::kTakes && shown_.empty()) takes_behind_messages_ = DocGet2DTakeCount();
  }
  std::string told_;
  int view_refreshes_ = 0;
  int takes_behind_messages_ = 0;  // that the tree shows when the first one comes up
  std::function<void()> on_disk_work_ = [] {};
  size_t videos_waited_for_ = 0;
  std::chrono::steady_clock::duration disk_time_{};  // in which the window lives on

  // A marker camera that runs and a video camera that films.
  CAVCamera& BeginFilming() {
    // Comes before any recording, as takes and videos are saved beside the project's file.
    document_->SetPathName(Project() + "/project.mcp");
    AddDevice(1);
    const int index = DocAddSceneAVCamera(kFilming, kFilmingId);
    // EXPECT and not ASSERT in here, because ASSERT needs a function that returns void.
    EXPECT_TRUE(DocSelectSceneAVCamera(index));
    StartStopAllCameras(true);
    CAVCamera& camera = *DocGetSceneAVCamera(index);
    // Waits for pictures, so that a recording that starts next has a camera that really films.
    EXPECT_TRUE(DeliversPictures(camera));
    return camera;
  }
  // Records one take from start to end. `with_points` delivers markers once before `meanwhile`
  // runs; without it the take has only those that `meanwhile` delivers. `meanwhile` runs between
  // start and end, so it can pull a plug or fill a disk in the middle of a take. If the start
  // fails, ASSERT leaves this function, not the test.
  void Record(
      bool with_points = true, const std::function<void()>& meanwhile = [] {},
      bool scratch = false) {
    ASSERT_TRUE(SetRecordingState(true, scratch));
    if (with_points) Deliver([](size_t) { return Points{{100, 50}}; });
    meanwhile();
    SetRecordingState(false);
  }
};

// Made anew but equal at each call, so a test can compare what it reads back with another call.
StoredCalibResult SomeCalibration() {
  const SyntheticCamera::Optics optics{640, 480, 500, 520, 330, 235};
  return SyntheticCamera({4, 2, 1}, {0, 1, 0}, optics).Result();
}

TEST_F(SceneVideos, AreRecordedWithEachTakeAndKeepFromWhereTheyWereFilmed) {
  CAVCamera& camera = BeginFilming();
  // Set before the take, as the block in the video is compared with it below.
  camera.GetCalibrationCamera().ApplyCalibResult(SomeCalibration());
  using Clock = std::chrono::steady_clock;
  Clock::duration length{};
  // `begin` is taken when the lambda is made, before the recording starts. So `length` includes
  // the start, and the 0.4 seconds allowed below cover what the film misses of it.
  Record(true, [&, begin = Clock::now()] {
    std::this_thread::sleep_for(std::chrono::seconds(1));
    length = Clock::now() - begin;
  });
  EXPECT_THAT(shown_, IsEmpty());
  ASSERT_EQ(Videos().size(), 1U);
  const std::string video = Videos()[0], take = Takes().at(0);
  // The four characters of ".pt2" give way to the camera's ID: walk.pt2 would have walk-2001.avi.
  EXPECT_EQ(video, take.substr(0, take.size() - 4) + "-2001.avi");
  EXPECT_NEAR(std::stod(ProbeOf(video, "v", "duration")),
              std::chrono::duration<double>(length).count(), 0.4);

  // The first four bytes of the output aren't part of the block. If there are fewer, substr throws
  // and the test fails. The other 8480 are decrypted in place, so the checks below read them from
  // the same string.
  std::string block = OutputOf("python3 " RIFF_CHUNKS " " + Quoted(video) + " DISP").substr(4);
  ASSERT_EQ(block.size(), 8480U);
  ASSERT_TRUE(DecryptCalibrationResult(reinterpret_cast<uint8_t*>(block.data()), 8480));
  // Copies the bytes, since reading chars through a pointer to int32_t would break the aliasing
  // rules. at() throws for an offset behind the end.
  const auto number_at = [&](size_t offset) {
    int32_t number = 0;
    std::memcpy(&number, &block.at(offset), sizeof(number));
    return number;
  };
  EXPECT_EQ(std::tuple(number_at(0), number_at(4), number_at(4156)), std::tuple(1, 1, 2001));
  // 172 bytes from offset 28 on must equal the calibration bit for bit, with no rounding on the
  // way.
  EXPECT_EQ(std::memcmp(&block[28], SomeCalibration().slots.data(), 172), 0);

  ASSERT_EQ(DocGetSceneAVFileCount(), 1);
  EXPECT_EQ(DocGetSceneAVFile(0)->GetID(), 2001);
  EXPECT_TRUE(DeliversPictures(camera)) << "the preview goes on";

  Record(false);
  ASSERT_EQ(Videos().size(), 2U) << "what was filmed without markers may be all there is";
  // No take was saved here, so a message has to name the video that stays without one.
  EXPECT_THAT(shown_, ElementsAre(HasSubstr(Videos()[1])));
  // A scratch take has no video.
  Record(
      true, [] {}, true);
  // Turned on again right after this take, as the next one needs it.
  SceneVideoRecordingEnabled = false;
  Record();
  SceneVideoRecordingEnabled = true;
  // After four recordings there are two takes, the first and the one with videos turned off, and
  // two videos, the first and the one without markers. The scratch take adds to neither.
  EXPECT_EQ(Takes().size(), 2U);
  EXPECT_EQ(Videos().size(), 2U);
  Record();
  EXPECT_EQ(Videos().size(), 3U);
  // Each of the three videos came into the project within DoOnDisk. One that was moved outside it
  // would leave this at 2.
  EXPECT_EQ(videos_waited_for_, 3U) << "large files, perhaps for another disk";
  EXPECT_THAT(FilesIn(folder_ / "kinetra/recordings", ".avi"), IsEmpty());

  // The last take is shown with its video.
  StartStopAllCameras(false);
  EXPECT_FALSE(camera.IsPlaying());
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  EXPECT_EQ(DocGetActiveSceneAVSource()->GetName(), Videos()[2]);
  EXPECT_TRUE(DocGetActiveSceneAVSource()->GetCalibrationCamera().calibrated);
  ASSERT_TRUE(SetAppMode(AppMode::kCapture));
  // Capture mode brings back the live camera itself, not the video that was shown while editing.
  EXPECT_EQ(DocGetActiveSceneAVSource().get(), &camera);
}

// A marker camera can be a video camera, too.
TEST_F(SceneVideos, AreFilmedFromWhereTheCameraStandsNowWhicheverTakeWasShownBefore) {
  // The calibrations differ only in height, so 2 and 3 tell which one was used.
  const auto calibration = [](float height) {
    return SyntheticCamera({4, height, 1}, {0, 1, 0}, SyntheticCamera::Optics()).Result();
  };
  document_->SetPathName(Project() + "/project.mcp");
  CLumoraCam& camera = AddDevice(kFilmingId);
  camera.ApplyCalibResult(calibration(2));
  DocRebuildActiveCameras();
  StartStopAllCameras(true);
  Record();
  StartStopAllCameras(false);
  // The take was recorded from height 2, and only then does the camera move to 3. In edit mode it
  // is shown at 2 again, but a scene camera that is added now with its ID has to film from 3.
  camera.ApplyCalibResult(calibration(3));
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  // Makes sure that the take's calibration is the one shown. Otherwise the last check couldn't
  // tell the two apart.
  ASSERT_EQ(camera.Shown().calib_result, calibration(2));
  ASSERT_TRUE(DocSelectSceneAVCamera(DocAddSceneAVCamera(kFilming, kFilmingId)));
  EXPECT_EQ(DocGetCurrentSceneAVCamera()->GetFilmedFrom(), calibration(3));
}

// As a busy computer does to a webcam.
TEST_F(SceneVideos, WhosePicturesAreLateDontHoldUpTheWindow) {
  BeginFilming();
  ASSERT_TRUE(DocSelectSceneAVCamera(DocAddSceneAVCamera("HD Webcam", 0)));
  ASSERT_TRUE(SetRecordingState(true));
  Deliver([](size_t) { return Points{{100, 50}}; });
  const CAVCamera& webcam = *DocGetCurrentSceneAVCamera();
  ASSERT_TRUE(DeliversPictures(webcam));
  machine_.Cause("HD Webcam.silent");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  // Only the time outside DoOnDisk counts, so the sum starts from zero and is subtracted below.
  disk_time_ = {};
  const auto begin = std::chrono::steady_clock::now();
  SetRecordingState(false);
  const auto held_up = std::chrono::steady_clock::now() - begin - disk_time_;
  // 300 ms of silence have passed already, so 700 more make up the second.
  EXPECT_LT(held_up, std::chrono::milliseconds(700)) << "a second is the time for late pictures";
  EXPECT_EQ(Videos().size(), 1U);
  StartStopAllCameras(false);
  disk_time_ = {};
  const auto start = std::chrono::steady_clock::now();
  StartStopAllCameras(true);
  // The webcam is still silent, so a start that waited for its first picture would take longer
  // than this.
  EXPECT_LT(std::chrono::steady_clock::now() - start - disk_time_, kNoWait);
  machine_.Mend("HD Webcam.silent");
  // Once it is mended, the camera that is already started delivers again without another start.
  EXPECT_TRUE(DeliversPictures(webcam));
}

// Follows one webcam through the switches. It stops when the preview is turned off, plays when it
// is turned on, and stays stopped when the cameras have been stopped, even if the preview is
// enabled afterwards.
TEST_F(SceneVideos, PlayWheneverTheCamerasRunAndThePreviewIsOn) {
  const CAVCamera& first = BeginFilming();
  ASSERT_TRUE(DocSelectSceneAVCamera(DocAddSceneAVCamera("HD Webcam", 0)));
  // Selecting the webcam has closed the camera that was selected before.
  EXPECT_FALSE(first.IsOpen());
  const CAVCamera& webcam = *DocGetCurrentSceneAVCamera();
  EXPECT_TRUE(DeliversPictures(webcam));
  ScenePreviewEnabled = false;
  Recording::Get().FollowScenePreview();
  EXPECT_FALSE(webcam.IsPlaying());
  // A take gets its video even with the preview off, here with the webcam's ID 0 in its name, and
  // the camera is stopped again afterwards.
  Record();
  EXPECT_FALSE(webcam.IsPlaying());
  EXPECT_THAT(Videos(), ElementsAre(EndsWith("-0.avi")));
  ScenePreviewEnabled = true;
  Recording::Get().FollowScenePreview();
  EXPECT_TRUE(webcam.IsPlaying());
  ScenePreviewEnabled = false;
  StartStopAllCameras(false);
  ScenePreviewEnabled = true;
  EXPECT_FALSE(webcam.IsPlaying());
}

// Three failures in a row, in an order that matters: the second finds the camera still unplugged
// from the first, and the third plugs it in before it fills the disk. Each has to leave one more
// take and exactly one message.
TEST_F(SceneVideos, ThatFailCostNoTakeAndOneSentence) {
  CAVCamera& camera = BeginFilming();
  // On a busy machine the first pictures that come are older than the take, and not in its film.
  const auto film = [&](uintmax_t bytes) {
    // Waits until that much of the film is on the disk, so that the failure hits a video that has
    // begun. The name can still be empty at first, and file_size would throw for it.
    ASSERT_TRUE(Eventually([&] {
      const std::string file = camera.GetOutputFilename();
      return !file.empty() && std::filesystem::file_size(file) >= bytes;
    }));
  };
  std::optional<SmallDisk> disk;
  const struct {
    const char* what;
    std::function<void()> before, during;
    bool has_video;
  } cases[] = {
      {"it is unplugged", [] {},
       [&] {
         film(1);
         machine_.Cause("Lumora Camera.unplugged");
         uint64_t before = 0;
         // Goes round as long as 2.5 seconds bring new pictures, and ends when both counts are
         // equal.
         do {  // until the last ones that were on their way have come
           before = CountPictures(camera);
           std::this_thread::sleep_for(std::chrono::milliseconds(2500));
         } while (CountPictures(camera) > before);
       },
       true},
      {"it is still away", [] {}, [] {}, false},
      {"the disk is full",
       [&] {
         // The camera has to play again before the disk gets small, or this would be the failure
         // of the row above once more.
         machine_.Mend("Lumora Camera.unplugged");
         Recording::Get().FollowScenePreview();
         disk.emplace(200'000);
       },
       [&] { film(200'000); }, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    shown_.clear();
    // Counted anew for each row, because the files of earlier rows stay in the folder.
    const size_t takes = Takes().size(), videos = Videos().size();
    c.before();
    Record(true, c.during);
    // Room comes back only after the take has ended, so ending the video has to work on the full
    // disk as well. In the rows without a small disk this does nothing.
    disk.reset();
    EXPECT_EQ(Takes().size(), takes + 1);
    ASSERT_EQ(Videos().size(), videos + (c.has_video ? 1 : 0));
    ASSERT_EQ(shown_.size(), 1U);
    EXPECT_THAT(shown_[0], HasSubstr(kFilming));
    // Without a video there is no file that the message could name or that could be played.
    if (!c.has_video) {
      EXPECT_THAT(shown_[0], EndsWith("couldn't be recorded: it couldn't be started."));
      continue;
    }
    EXPECT_THAT(shown_[0], HasSubstr(Videos().back()));
    EXPECT_TRUE(CAVFile::IsPlayable(Videos().back()));
  }
  EXPECT_THAT(LeftVideos(), IsEmpty());
  EXPECT_TRUE(DeliversPictures(camera));
}

TEST_F(SceneVideos, GoOnWhenTheirCameraIsPluggedInAgainAndTellWhatIsMissing) {
  constexpr int kRate = 100;
  const CAVCamera& camera = BeginFilming();
  // Does what the running program does during a take: delivers markers and keeps the films in
  // step, about 100 times a second. It gives up after 60 * 100 = 6000 rounds, so a condition that
  // never comes true can't hang the test.
  const auto go_on_until = [&](const std::function<bool()>& condition) {
    int frames = 0;
    for (; frames < 60 * kRate && !condition(); ++frames) {
      Deliver([](size_t) { return Points{{100, 50}}; });
      Recording::Get().KeepFilmsInStep();
      std::this_thread::sleep_for(std::chrono::milliseconds(1000 / kRate));
    }
    return frames;
  };
  const auto film = [&] {
    // Ends with the 21st new picture: if 50 were counted before, `end` is 70, and 71 is the first
    // number above it.
    const uint64_t end = CountPictures(camera) + 20;
    return go_on_until([&] { return CountPictures(camera) > end; });
  };
  const auto pull = [&] {
    machine_.Cause("Lumora Camera.unplugged");
    // The camera notices only after a while that it is gone. Until then it would still count as
    // connected.
    ASSERT_TRUE(Eventually([&] { return camera.HasFailed(); }));
  };
  Record(true, [&] {
    film();
    EXPECT_EQ(CountDisconnectedCameras(), 0);
    pull();
    EXPECT_EQ(CountDisconnectedCameras(), 1) << "at once, as of a marker camera";
    // The lambda keeps its own counter, which starts at 150 and falls below zero at the 151st
    // check. That makes 150 rounds, or about 1.5 seconds, without the camera.
    go_on_until([left = 1.5 * kRate]() mutable { return --left < 0; });
    machine_.Mend("Lumora Camera.unplugged");
    film();
  });
  // A single file: what is filmed after the gap goes on in the same video.
  ASSERT_EQ(Videos().size(), 1U);
  EXPECT_GT(std::stod(ProbeOf(Videos()[0], "v", "duration")), 2.5);
  EXPECT_THAT(shown_, ElementsAre(AllOf(HasSubstr(kFilming), HasSubstr("was away"))));

  // This time nothing is plugged in again before the end, so the message must say that the film
  // broke off, not that the camera was away for a while.
  shown_.clear();
  Record(true, [&] {
    film();
    pull();  // just before the end
  });
  EXPECT_THAT(shown_, ElementsAre(AllOf(HasSubstr("broke off"), HasSubstr(Videos().at(1)))));
}

// The film ends on a full disk, there is room again, and then the camera goes and comes back. A
// film that was begun anew would change the size of the file or add a second one.
TEST_F(SceneVideos, ThatFilledTheDiskAreNotBegunAnewWhenTheirCameraIsPluggedInAgain) {
  const CAVCamera& camera = BeginFilming();
  uintmax_t filmed = 0;
  Record(true, [&] {
    // Optional, so that the room can come back in the middle of the take.
    std::optional<SmallDisk> disk(200'000);
    const auto size = [&] {
      const std::string file = camera.GetOutputFilename();
      return file.empty() ? 0 : std::filesystem::file_size(file);
    };
    ASSERT_TRUE(Eventually([&] { return size() >= 200'000; }));
    // The disk stays full a little longer, so that the writer meets its end before there is room
    // again.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    disk.reset();
    // Measured when there is room again: from here on the file could grow, but must not.
    filmed = size();
    machine_.Cause("Lumora Camera.unplugged");
    ASSERT_TRUE(Eventually([&] { return camera.HasFailed(); }));
    machine_.Mend("Lumora Camera.unplugged");
    // Gives the film a second, 20 times 50 ms, in which it could wrongly start again.
    for (int i = 0; i < 20; ++i) {
      Recording::Get().KeepFilmsInStep();
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
  });
  ASSERT_EQ(Videos().size(), 1U);
  EXPECT_EQ(std::filesystem::file_size(Videos()[0]), filmed);
  EXPECT_THAT(shown_, ElementsAre(AllOf(HasSubstr("broke off"), HasSubstr(Videos()[0]))));
  EXPECT_TRUE(DeliversPictures(camera)) << "the preview goes on";
}

TEST_F(SceneVideos, OfAnUnpluggedOrSilentWebcamDontDelayTheTake) {
  const CAVCamera& camera = BeginFilming();
  machine_.Cause("Lumora Camera.unplugged");
  ASSERT_TRUE(Eventually([&] { return camera.HasFailed(); }));
  const auto start = std::chrono::steady_clock::now();
  // The time runs from before the start of the recording until `meanwhile` is called. What the end
  // of the take needs isn't part of it.
  Record(true, [&] {
    EXPECT_LT(std::chrono::steady_clock::now() - start, kNoWait);
    // Told through TellDone as soon as the take begins, so the user learns at once that it is
    // recorded without this camera.
    EXPECT_THAT(told_, AllOf(HasSubstr("without"), HasSubstr(kFilming)));
  });

  machine_.Cause("HD Webcam.silent");
  ASSERT_TRUE(DocSelectSceneAVCamera(DocAddSceneAVCamera("HD Webcam", 0)));
  const auto begin = std::chrono::steady_clock::now();
  Record(true, [&] {
    EXPECT_LT(std::chrono::steady_clock::now() - begin, kNoWait);
    // Mended only within the take, so the webcam has to join a recording that is already on. Its
    // video is the single one in the end, as the unplugged camera gave none.
    machine_.Mend("HD Webcam.silent");
    EXPECT_TRUE(DeliversPictures(*DocGetCurrentSceneAVCamera()));
  });
  EXPECT_EQ(Videos().size(), 1U);
}

TEST_F(SceneVideos, EndBeforeTheyTakeTheMarkersRoomOnTheDisk) {
  const std::string mount_point = folder_ / "disk";
  std::filesystem::create_directory(mount_point);
  const SharedSmallDisk disk(mount_point, 1'000'000);
  if (disk.path().empty()) GTEST_SKIP() << "this machine doesn't let us mount a disk";
  // The folder for recordings moves to the small disk, and the project follows below, so that film
  // and markers share the same room.
  setenv("XDG_CACHE_HOME", disk.path().c_str(), 1);
  std::filesystem::remove(Project());
  std::filesystem::create_directory(disk.path() + "/project");
  // A link in the place of the folder keeps the paths of Project(), Videos() and Takes() valid.
  std::filesystem::create_directory_symlink(disk.path() + "/project", Project());

  const CAVCamera& camera = BeginFilming();
  int frames = 0;
  Record(false, [&] {
    const auto go_on = [&] {
      // A hundred points in each frame make the markers need noticeable room as well.
      Deliver([](size_t) { return Points(100, {100, 50}); });
      ++frames;
      Recording::Get().KeepFilmsInStep();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));  // the rate that the film follows
    };
    // Ends the loop also when the film doesn't stop by itself, so that the test fails below and
    // doesn't run for ever.
    const auto has_room = [&] { return std::filesystem::space(disk.path()).available > 0; };
    while (camera.IsRecording() && has_room()) go_on();
    // A hundred more frames after the film has ended must still find room. `end` is computed once,
    // before the first of them.
    for (const int end = frames + 100; frames < end;) go_on();
  });
  EXPECT_THAT(shown_, ElementsAre(AllOf(HasSubstr(kFilming), HasSubstr("to leave the markers room"),
                                        HasSubstr(Videos().at(0)))));
  EXPECT_TRUE(CAVFile::IsPlayable(Videos().at(0)));
  EXPECT_EQ(Takes().size(), 1U);
  // At least as many frames as were delivered, so the film cost none of them.
  EXPECT_GE(DocGet2DTakeFrameCount(-1), frames);
  EXPECT_TRUE(DeliversPictures(camera)) << "the preview goes on";
}

TEST_F(SceneVideos, ThatCannotFollowTheirTakeStayWhereTheNextStartFindsThem) {
  BeginFilming();
  Record(true, [&] {
    // A file in the place of the folder lets neither the take nor its video be saved there.
    // remove() works because nothing has been saved in the folder yet.
    std::filesystem::remove(Project());
    WriteContent(Project(), "no folder");
  });
  ASSERT_EQ(LeftVideos().size(), 1U);
  // Two messages in this order: one for the take, which stays in a .bin file, and one for its
  // video.
  EXPECT_THAT(shown_, ElementsAre(HasSubstr(".bin"), HasSubstr(LeftVideos()[0])));

  // As when the program dies now.
  document_->Get2DTakes()->RemoveAllTakes();
  const std::string sentence = RecoverRecordings();
  EXPECT_THAT(LeftVideos(), IsEmpty());
  // Not the folder that LeftVideos() searches: the names differ in the case of their first letter.
  // What is recovered goes here, and the video gets the name of the recovered take.
  const std::vector<std::string> takes = FilesIn(folder_ / "Kinetra", ".pt2");
  ASSERT_EQ(takes.size(), 1U);
  const std::string video = takes[0].substr(0, takes[0].size() - 4) + "-2001.avi";
  EXPECT_EQ(sentence,
            "What an earlier run left unsaved is now in " + takes[0] + " and " + video + ".");
  EXPECT_TRUE(CAVFile::IsPlayable(video));
  // The first call has moved everything out of the recordings folder, so a second one has nothing
  // to tell.
  EXPECT_EQ(RecoverRecordings(), "");
}

TEST_F(SceneVideos, FollowTheirTakeIntoAProjectWhoseFolderWasRenamedWhileItWasOpen) {
  BeginFilming();
  document_->SaveFile(Project() + "/project.mcp");
  const std::string renamed = folder_ / "monday";
  std::filesystem::rename(Project(), renamed);
  // The document still has the old path, whose folder is gone, so the video has to wait. Saving
  // under the new path below brings the take and then the video there.
  Record();
  ASSERT_EQ(LeftVideos().size(), 1U);
  document_->SaveFile(renamed + "/project.mcp");
  EXPECT_THAT(LeftVideos(), IsEmpty());
  const std::vector<std::string> takes = FilesIn(renamed, ".pt2");
  ASSERT_EQ(takes.size(), 1U);
  EXPECT_THAT(FilesIn(renamed, ".avi"), ElementsAre(TakeVideoPath(takes[0], kFilmingId)));
  // The document must know the video at its new place, not list it a second time.
  EXPECT_EQ(DocGetSceneAVFileCount(), 1);
}

TEST_F(SceneVideos, ForWhichThereWasNoRoomBesideTheirTakeComeThereAtTheNextStart) {
  const std::string mount_point = folder_ / "disk";
  std::filesystem::create_directory(mount_point);
  const SharedSmallDisk disk(mount_point, 500'000);
  if (disk.path().empty()) GTEST_SKIP() << "this machine doesn't let us mount a disk";
  std::filesystem::remove(Project());
  std::filesystem::create_directory_symlink(disk.path(), Project());
  document_->project_notes = std::make_shared<ProjectNotes>();
  CAVCamera& camera = BeginFilming();
  document_->SaveFile(Project() + "/project.mcp");
  const std::string filler = disk.path() + "/filler";
  // Of 500,000 bytes this leaves less than 100,000. The take fits in there, but not a video that
  // has reached 120,000.
  WriteContent(filler, std::string(400'000, 'x'));
  Record(true, [&] {
    ASSERT_TRUE(Eventually([&] {
      const std::string file = camera.GetOutputFilename();
      return !file.empty() && std::filesystem::file_size(file) >= 120'000;
    }));
  });
  ASSERT_EQ(LeftVideos().size(), 1U);
  EXPECT_THAT(shown_, ElementsAre(HasSubstr(LeftVideos()[0])));
  // Asked before OnNewDocument empties the document, since the video's new place is derived from
  // it.
  const std::string take = TakeFilePath(DocGet2DTakeFilePath(-1));
  std::filesystem::remove(filler);

  document_->project_notes.reset();  // as when the program dies now
  document_->OnNewDocument();
  const std::string video = TakeVideoPath(take, kFilmingId);
  // Only the video is named, as its take had been saved in the project before.
  EXPECT_EQ(RecoverRecordings(), "What an earlier run left unsaved is now in " + video + ".");
  EXPECT_TRUE(CAVFile::IsPlayable(video));
  document_->project_notes = std::make_shared<ProjectNotes>();
  ASSERT_TRUE(document_->OnOpenDocument(Project() + "/project.mcp"));
  document_->SetPathName(Project() + "/project.mcp");
  ReturnToProject(*document_);
  EXPECT_EQ(DocGetSceneAVFileCount(), 1);
  document_->project_notes->Discard();
}

TEST_F(SceneVideos, FollowTheirTakeAlsoWhenTheProgramDiesBetweenTheTwo) {
  const std::string at_death = folder_ / "at death";
  // Keeps a copy of the recordings folder from the moment when the take is saved but its video
  // hasn't followed. The older copy is removed first, because copy() throws when a file is there
  // already; so the last such moment is kept.
  on_disk_work_ = [&] {
    const bool is_take_saved = !Takes().empty() && FilesIn(RecordingFolder(), ".bin").empty();
    if (!is_take_saved || LeftVideos().empty()) return;
    std::filesystem::remove_all(at_death);
    std::filesystem::copy(RecordingFolder(), at_death, std::filesystem::copy_options::recursive);
  };
  BeginFilming();
  Record();
  const std::string video = Videos().at(0);

  // Turns back to that moment: the video leaves the project and the recordings folder is replaced
  // by its copy, while the saved take stays. If there was no such moment, rename() throws and the
  // test fails.
  std::filesystem::remove(video);
  std::filesystem::remove_all(RecordingFolder());
  std::filesystem::rename(at_death, RecordingFolder());
  document_->OnNewDocument();
  EXPECT_EQ(RecoverRecordings(), "What an earlier run left unsaved is now in " + video + ".");
}

// Copies the recordings and the project before each step on the disk at the end of a take, then
// recovers from every copy in turn. Whatever the moment, the take, its greyscale images and its
// video must end up under one name.
TEST_F(SceneVideos, AndImagesHaveTheirTakesNameWheneverTheProgramDiesAtItsEnd) {
  const std::string deaths = folder_ / "deaths";
  int moments = 0;
  const auto copy = [](const std::string& from, const std::string& to) {
    std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
  };
  document_->project_notes = std::make_shared<ProjectNotes>();
  BeginFilming();
  ImageDevice device(4001, 64, 48);
  CGrayscaleStreamManager& images = *document_->GetGrayscaleTakes();
  images.SetCamera(1, CompressingCamera(device), true);
  Record(true, [&] {
    FrameGroupMaker groups;
    for (int frame = 0; frame < 5; ++frame) {
      groups.Begin(frame * 0.01);
      SetCompressedImage(groups.AddCamera(1, frame, {}), device, 8);
      images.AddFrameGroup(groups.Get());
    }
    // The name changes while the files are already being written, so each of them has to get the
    // new one at the end, and a death in between could leave them with different names.
    Recording::Get().SetTitle("Second thought");
    std::this_thread::sleep_for(
        std::chrono::milliseconds(1500));  // so that it ends in another second
    // Set as the last thing in the take, so that the copies begin with its end. They are numbered
    // from 0, as deaths/0, deaths/1 and so on.
    on_disk_work_ = [&] {
      const std::string death = deaths + "/" + std::to_string(moments++);
      std::filesystem::create_directories(death);
      copy(RecordingFolder(), death + "/recordings");
      copy(Project(), death + "/project");
    };
  });
  // Ends the copying, so that `moments` stays fixed while the loop below counts up to it.
  on_disk_work_ = [] {};
  // Without any moment the loop below would pass without having checked anything.
  ASSERT_GT(moments, 5);
  document_->project_notes.reset();

  for (int i = 0; i < moments; ++i) {
    SCOPED_TRACE("when it died: " + std::to_string(i));
    // Empties the document first and then puts both folders back as they were at this moment. They
    // have to be removed before, as copy() throws for a file that exists.
    document_->OnNewDocument();
    std::filesystem::remove_all(RecordingFolder());
    std::filesystem::remove_all(Project());
    const std::string death = deaths + "/" + std::to_string(i);
    copy(death + "/recordings", RecordingFolder());
    copy(death + "/project", Project());
    RecoverRecordings();
    // ASSERT, because the next line reads the first element.
    ASSERT_FALSE(Takes().empty());
    const std::string name = Takes()[0].substr(0, Takes()[0].size() - 4);
    EXPECT_THAT(name, EndsWith("Second thought"));
    // One name exactly: a second file left under an older title would fail here, too.
    EXPECT_THAT(FilesIn(Project(), ".grs"), ElementsAre(name + ".grs"));
    EXPECT_THAT(Videos(), ElementsAre(name + "-2001.avi"));
    EXPECT_THAT(Takes(), ElementsAre(name + ".pt2"));
    document_->project_notes = std::make_shared<ProjectNotes>();
    document_->SetPathName(Project() + "/project.mcp");
    ReturnToProject(*document_);
    // Back in the project there is one of each kind, neither lost nor loaded twice.
    EXPECT_EQ(DocGet2DTakeCount(), 1);
    EXPECT_EQ(DocGetGrayscaleTakeCount(), 1);
    EXPECT_EQ(DocGetSceneAVFileCount(), 1);
    // The sleep in the take alone is 1.5 seconds long. If there is no number to read, atof gives
    // 0, which fails as well.
    EXPECT_GT(std::atof(ProbeOf(name + "-2001.avi", "v", "duration").c_str()), 1)
        << "other players see no length";
  }
}

TEST_F(SceneVideos, OfARunningProgramAreLeftAloneAndOthersAreFoundAgain) {
  // One letter stands for the film, as only the files' places matter here.
  const auto record = [](const VideoRecording& video) { WriteContent(video.GetOutputPath(), "v"); };
  {
    // Nothing is written to this one, so nothing of it may stay after the block.
    const VideoRecording empty(3, "");
    VideoRecording running(3, "");
    record(running);
    // While `running` exists, its file must not be taken for one that an earlier run left.
    EXPECT_EQ(RecoverRecordings(), "");
    // To another disk, where a file of that name is already.
    std::filesystem::create_directory(folder_ / "taken");
    // Usually a file system of its own on Linux, where a plain rename from the test's folder
    // fails. The folder's name keeps the file apart from those of other test runs.
    const std::string other_disk =
        "/dev/shm/" + std::filesystem::path(folder_.path()).filename().string() + ".avi";
    WriteContent(other_disk, "older");
    const std::string moved = running.MoveTo(other_disk);
    EXPECT_NE(moved, other_disk);
    // The older file keeps its content, and the moved one got another name: "older" and "v"
    // together are "olderv".
    EXPECT_EQ(ContentOf(other_disk) + ContentOf(moved), "olderv");
    std::filesystem::remove(other_disk);
    std::filesystem::remove(moved);
  }
  EXPECT_THAT(FilesIn(folder_ / "kinetra/recordings", ""), IsEmpty()) << "no empty folder stays";
  // The recording lives only until the end of this statement. After that its file belongs to no
  // running one, and RecoverRecordings has to find it.
  record(VideoRecording(2001, "/recordings/temppt2-abcdef.bin"));
  EXPECT_THAT(RecoverRecordings(), EndsWith("_Recovered-2001.avi."));
}

// Changes the camera, its style, its region and the recording while pictures come in from other
// threads, so that missing locks or a wrong order at closing can show.
TEST_F(SceneVideos, ComeAndGoWhilePicturesArrive) {
  AddDevice(1);
  StartStopAllCameras(true);
  for (int round = 0; round < 12; ++round) {
    const char* const name = round % 2 == 0 ? kFilming : "HD Webcam";
    ASSERT_TRUE(DocSelectSceneAVCamera(DocAddSceneAVCamera(name, round)));
    // Held for the whole round, so that the camera outlives its removal from the document at the
    // end.
    const std::shared_ptr<CAVCamera> camera = DocGetCurrentSceneAVCamera();
    camera->style.display = round % 4;
    camera->SetRegion({10 * round, 10, 50, 50});
    const bool is_recorded = round % 3 == 0;
    if (is_recorded) SetRecordingState(true);
    // Goes on until three more pictures have come. The lock is taken anew in each pass and
    // released in between, or the camera could never store the next one.
    for (const uint64_t end = CountPictures(*camera) + 3; CountPictures(*camera) < end;) {
      const std::lock_guard guard(camera->GetLock());
      const std::vector<uint8_t> copy(camera->GetFrameBuffer().begin(),
                                      camera->GetFrameBuffer().end());
      camera->style.threshold = round;
    }
    if (is_recorded) SetRecordingState(false);
    // Rounds 1, 5 and 9 remove nothing, so later rounds meet a list with older cameras, and
    // OnNewDocument has some left to close.
    if (round % 4 != 1) DocRemoveSceneAVCamera(0);
  }
  document_->OnNewDocument();
  EXPECT_THAT(open_videos_, IsEmpty());
}

// --- Files ---

TEST_F(SceneVideos, AreFoundByTheNameOfTheirTake) {
  // Some of these are near misses: walk2 begins like walk, and the last one has "walk" only as its
  // folder.
  for (const char* name : {"/v/walk2-1.avi", "/v/walk-1.avi", "/v/Take 3.avi", "/v/Take 4(1)-7.avi",
                           "/walk/other.avi"}) {
    DocAddSceneAVFile(name);
  }
  // A number in brackets is ignored unless a video has it, too: walk(2) finds walk-1.avi, but Take
  // 4(1) finds Take 4(1)-7.avi. A name without a folder matches in any folder, while one with a
  // folder matches only there. The beginning of a name, as in "wal", isn't enough.
  const std::pair<const char*, const char*> cases[] = {
      {"/v/walk.pt2", "/v/walk-1.avi"},
      {"walk.pt2", "/v/walk-1.avi"},
      {"/v/walk(2).pt3", "/v/walk-1.avi"},
      {"/v/Take 3(1).pt2", "/v/Take 3.avi"},
      {"/v/Take 4(1).pt2", "/v/Take 4(1)-7.avi"},
      {"/v/walk2.pt2", "/v/walk2-1.avi"},
      {"/v/wal.pt2", ""},
      {"/other/walk.pt2", ""},
      {".pt2", ""},
      {"", ""},
  };
  for (const auto& [take, video] : cases) {
    const auto found = DocFindSceneAVFile(take);
    EXPECT_EQ(found ? found->GetName() : "", video) << take;
  }
}

// The views of hundreds of takes' videos take seconds to be made anew after each.
TEST_F(SceneVideos, CloseTogetherWithASingleLookAtTheViews) {
  for (const char* const name : {"/v/a.avi", "/v/b.avi", "/v/c.avi", "/v/d.avi"}) {
    DocAddSceneAVFile(name);
  }
  // Set to zero only now, so that adding the videos doesn't count.
  view_refreshes_ = 0;
  DocRemoveSceneAVFile(1);
  EXPECT_EQ(DocGetSceneAVFile(1)->GetName(), "/v/c.avi");
  DocRemoveAllSceneAVFiles();
  EXPECT_FALSE(DocHasSceneAVFiles());
  // One for the single video and one for the remaining three together, not four.
  EXPECT_EQ(view_refreshes_, 2);
}

TEST_F(SceneVideos, AreOpenedLikeOtherData) {
  const std::string video = folder_ / "any.avi", damaged = folder_ / "damaged.avi";
  MakeNumberedVideo(video, 50, 160, 48, "-c:v mjpeg -q:v 3", "25");
  // The beginning is that of a real video and only the rest is missing, so the file can't be
  // refused by its first bytes alone.
  WriteContent(damaged, ContentOf(video).substr(0, 3000));
  document_->LoadFile(video);
  EXPECT_EQ(DocGetActiveSceneAVSource(), DocGetSceneAVFile(0));
  EXPECT_THAT(open_videos_, ElementsAre(video));
  EXPECT_THROW(document_->LoadFile(damaged), ArchiveDataError);
  // The damaged file has left no entry beside the one that was loaded before.
  EXPECT_EQ(DocGetSceneAVFileCount(), 1);
}

// Saves a project with two takes, their videos and two cameras, and renames its folder. Then it is
// opened there three times: with a camera unplugged, with the camera back, and with one file
// missing and another damaged.
TEST_F(SceneVideos, ComeBackWithAProjectThatWasMoved) {
  const std::string old_place = Project(), new_place = folder_ / "elsewhere";
  for (const char* name : {"walk", "run"}) {
    Write2DTakeFile(old_place + "/" + name + ".pt2", name, 5);
    MakeNumberedVideo(old_place + "/" + name + "-2001.avi", 20);
    document_->LoadFile(old_place + "/" + name + ".pt2");
    DocAddSceneAVFile(old_place + "/" + name + "-2001.avi");
  }
  const auto camera = DocGetSceneAVCamera(DocAddSceneAVCamera(kFilming, kFilmingId));
  camera->GetCalibrationCamera().ApplyCalibResult(SomeCalibration());
  DocAddSceneAVCamera("HD Webcam", 0);
  ASSERT_TRUE(DocSelectSceneAVCamera(0));
  const std::string project = "/project.mcp";
  document_->SaveFile(old_place + project);
  document_->SetPathName(old_place + project);
  // Saved again over the first time, which must not leave a second calibration file beside the
  // first.
  document_->SaveFile(old_place + project);
  EXPECT_THAT(FilesIn(old_place, ".cal"), ElementsAre(old_place + "/sceneav.cal"));
  document_->OnNewDocument();
  EXPECT_EQ(DocGetSceneAVCameraCount() + DocGetSceneAVFileCount(), 0);
  EXPECT_THAT(open_videos_, IsEmpty());
  std::filesystem::rename(old_place, new_place);

  machine_.Cause("Lumora Camera.unplugged");
  // Loading the takes above can already have set this to 2, which would make the check below pass
  // for nothing.
  takes_behind_messages_ = 0;
  ASSERT_TRUE(document_->OnOpenDocument(new_place + project));
  EXPECT_THAT(shown_, ElementsAre(HasSubstr(kFilming)));
  // Both takes had been loaded when the message came up, so the user doesn't see it in front of a
  // half-filled tree.
  EXPECT_EQ(takes_behind_messages_, 2);
  shown_.clear();
  ASSERT_EQ(DocGetSceneAVCameraCount(), 2);
  const auto loaded = DocFindSceneAVCameraById(kFilmingId);
  ASSERT_NE(loaded, nullptr);
  EXPECT_EQ(loaded->GetName(), kFilming);
  EXPECT_EQ(loaded->GetCalibrationCamera().calib_result, SomeCalibration());
  const auto file = DocGetCurrentSceneAVFile();
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(file->GetName(), new_place + "/walk-2001.avi");
  EXPECT_EQ(DocGetActiveSceneAVSource(), file);
  // The video stands where the camera stood whose ID is in its name, though that camera is
  // unplugged now.
  EXPECT_EQ(file->GetTransform(), camera->GetCalibrationCamera().pose);
  machine_.Mend("Lumora Camera.unplugged");
  ASSERT_TRUE(document_->OnOpenDocument(new_place + project));
  ASSERT_NE(DocGetCurrentSceneAVCamera(), nullptr);
  EXPECT_EQ(DocGetCurrentSceneAVCamera()->GetID(), kFilmingId);

  // What is missing or damaged is named, and nothing else.
  std::filesystem::remove(new_place + "/run-2001.avi");
  // As long as the block that the first test reads, so the damage can't be told from the length.
  WriteContent(new_place + "/sceneav.cal", std::string(8480, 'x'));
  ASSERT_TRUE(document_->OnOpenDocument(new_place + project));
  EXPECT_THAT(shown_, ElementsAre(AllOf(HasSubstr("run-2001.avi"), HasSubstr("sceneav.cal"),
                                        Not(HasSubstr("walk")))));
  // The video of "walk" stays. Only the missing one and the cameras from the damaged file are left
  // out.
  EXPECT_EQ(DocGetSceneAVFileCount(), 1);
  EXPECT_EQ(DocGetSceneAVCameraCount(), 0);
}

// --- Cameras that a project had ---

// A webcam with a microphone, placed by hand, and another one that is never there.
class SceneVideosOfAWebcam : public SceneVideos {
 protected:
  const std::string project_ = Project() + "/project.mcp";

  // Leaves the cameras stopped, so a test can still change the webcam before it starts them. Index
  // 0 is the webcam that exists, index 1 the one that never appears.
  void AddWebcam() {
    document_->SetPathName(project_);
    AddDevice(1);
    DocAddSceneAVCamera("HD Webcam", 0);
    DocAddSceneAVCamera("Other Webcam", 0);
    ASSERT_TRUE(DocSelectSceneAVCamera(0));
    CAVCamera& webcam = *DocGetCurrentSceneAVCamera();
    MoveSource(webcam, {1.5F, 1.2F, -3});
    webcam.field_of_view = 38;
    SetAudioSource(webcam, "Microphone");
  }
  // Saves the project, empties the document and loads it again, then gets ready to capture. The
  // cameras have to stop before, and the marker camera is activated again before they start.
  void Reopen() {
    StartStopAllCameras(false);
    document_->SaveFile(project_);
    document_->OnNewDocument();
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    document_->SetPathName(project_);
    SetAppMode(AppMode::kCapture);
    DocRemoveCamera(1, false);  // the take's
    DocActivateCamera(1);
    StartStopAllCameras(true);
  }
  // Decodes the sound to samples of 8 bits and counts those that aren't zero. More than 4410 are
  // asked for, so a few stray ones don't pass for sound.
  static bool HasSound(const std::string& video) {
    const std::string sound = OutputOf("ffmpeg -v error -i " + Quoted(video) + " -f s8 -");
    return std::ranges::count_if(sound, [](char sample) { return sample != 0; }) > 4410;
  }
  void Film(double seconds) {
    Record(true, [&] { std::this_thread::sleep_for(std::chrono::duration<double>(seconds)); });
  }
};

TEST_F(SceneVideosOfAWebcam, GoOnWhenTheProjectIsReopened) {
  AddWebcam();
  const CMatrix4 place = DocGetCurrentSceneAVCamera()->GetTransform();
  StartStopAllCameras(true);
  Film(0.7);
  // The second round saves what was itself loaded, so it finds what gets lost only on the way
  // through.
  for (int round = 0; round < 2; ++round) {
    Reopen();
    ASSERT_EQ(DocGetSceneAVCameraCount(), 2);
    EXPECT_EQ(DocGetSceneAVCamera(1)->GetName(), "Other Webcam");
    const auto webcam = DocGetCurrentSceneAVCamera();
    ASSERT_NE(webcam, nullptr);
    EXPECT_EQ(webcam->GetName(), "HD Webcam");
    EXPECT_EQ(webcam->GetTransform(), place);
    EXPECT_NEAR(webcam->field_of_view, 38, 1e-4);
    ASSERT_TRUE(DeliversPictures(*webcam));
    Film(0.7);
  }
  EXPECT_THAT(shown_, IsEmpty());
  // One video from before the first reopening and one from each of the two rounds.
  ASSERT_EQ(Videos().size(), 3U);
  for (const std::string& video : Videos()) EXPECT_TRUE(HasSound(video)) << video;

  // What is changed now belongs to later takes.
  MoveSource(*DocGetCurrentSceneAVCamera(), {});
  StartStopAllCameras(false);
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  const CCameraBase& filmed = DocGetCurrentSceneAVFile()->GetCalibrationCamera();
  EXPECT_EQ(filmed.pose, place);
  // The video has its angle in radians and the live camera in degrees, so it is converted before
  // it is compared with 38.
  EXPECT_NEAR(filmed.field_of_view * 180 / std::numbers::pi, 38, 1e-4);
}

TEST_F(SceneVideosOfAWebcam, TellInOneSentenceWhatIsMissing) {
  AddWebcam();
  // The two texts are what the single message has to contain on opening and after the take; null
  // means that no message may come. The last row names no device, so everything has to work.
  const struct {
    const char *missing, *on_opening, *after_take;
    bool has_video, has_sound;
  } cases[] = {
      {"Microphone.unplugged", nullptr, "\"Microphone\"", true, false},
      {"HD Webcam.unplugged", "\"HD Webcam\"", "\"HD Webcam\"", false, false},
      {"nothing", nullptr, nullptr, true, true},
  };
  // Clears the messages after checking them, so that each call judges only what came since the one
  // before. HasSubstr can't take a null pointer, hence the empty string, which is never compared
  // with anything.
  const auto expect_sentence = [&](const char* about) {
    EXPECT_EQ(shown_.size(), about ? 1U : 0U);
    for (const std::string& sentence : shown_) EXPECT_THAT(sentence, HasSubstr(about ? about : ""));
    shown_.clear();
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.missing);
    machine_.Cause(c.missing);
    Reopen();
    expect_sentence(c.on_opening);
    const size_t videos = Videos().size();
    Film(0.7);
    expect_sentence(c.after_take);
    ASSERT_EQ(Videos().size(), videos + (c.has_video ? 1 : 0));
    // has_video is asked first, as without a new video back() would be that of an earlier take.
    EXPECT_EQ(c.has_video && HasSound(Videos().back()), c.has_sound);
    machine_.Mend(c.missing);
    Film(0.7);
    shown_.clear();
    // From n videos this makes n + 2 where the first take had one as well, and n + 1 for the
    // unplugged webcam.
    EXPECT_EQ(Videos().size(), videos + (c.has_video ? 2 : 1)) << "what is back joins again";
  }
}

// One webcam and one microphone, at a real sound server.
TEST_F(SceneVideosOfAWebcam, HaveTheirPictureAllDayAndSoundWhereverThereIsAMicrophone) {
  if (!TestSoundServer::IsInstalled()) GTEST_SKIP() << "pulseaudio isn't installed";
  TestSoundServer server;
  ASSERT_TRUE(server.Start());
  AddWebcam();
  SetAudioSource(*DocGetCurrentSceneAVCamera(), "Mic");
  StartStopAllCameras(true);
  // Waits until new sound has moved the write position, which is read under the camera's lock. The
  // webcam is looked up at each call, because reopening the project replaces it.
  const auto hear = [] {
    const auto webcam = DocGetCurrentSceneAVCamera();
    const auto position = [&] {
      const std::lock_guard guard(webcam->GetLock());
      return webcam->GetSound().write_position;
    };
    const int before = position();
    EXPECT_TRUE(Eventually([&] { return position() != before; }));
  };
  const auto see = [] { EXPECT_TRUE(DeliversPictures(*DocGetCurrentSceneAVCamera())); };
  const auto nothing = [] {};
  // The rows build on each other and can't be reordered: the microphone that is pulled in the
  // second is still missing when the third begins and plugs it in.
  const struct {
    const char* what;
    std::function<void()> before, during;
    bool has_sound;
  } takes[] = {
      {"the first take", hear, nothing, true},
      {"the microphone was pulled", [&] { server.Start(false); }, nothing, false},
      {"the microphone is plugged in the take", nothing, [&] { server.Start(), hear(); }, true},
      {"the microphone is pulled in the take", nothing, [&] { server.Start(false); }, true},
      {"the server has restarted", [&] { server.Start(), hear(); }, nothing, true},
      {"the webcam is pulled in the take", see,
       [&] { machine_.Cause("HD Webcam.unplugged"), hear(); }, true},
      {"the webcam was plugged again", [&] { machine_.Mend("HD Webcam.unplugged"); }, nothing,
       true},
      {"the project was reopened", [&] { Reopen(), hear(); }, nothing, true},
  };
  for (const auto& take : takes) {
    SCOPED_TRACE(take.what);
    const size_t videos = Videos().size();
    take.before();
    // A second before the event and half a second after it, so that the video can have something
    // from both sides.
    Record(true, [&] {
      std::this_thread::sleep_for(std::chrono::seconds(1));
      take.during();
      std::this_thread::sleep_for(std::chrono::milliseconds(500));
    });
    ASSERT_EQ(Videos().size(), videos + 1);
    // Of thirty and more; a busy machine loses most.
    EXPECT_GT(DecodedVideo(Videos().back()).numbers.size(), 1U);
    // Sound for a part of the take is enough, as when the microphone is pulled after a second.
    EXPECT_EQ(HasSound(Videos().back()), take.has_sound);
  }
}

// As older programs write them and read them.
TEST_F(SceneVideosOfAWebcam, HaveAnEightThousandByteBlockInFrontOfTheirNames) {
  AddWebcam();
  document_->SaveFile(project_);
  const std::string path = Project() + "/sceneav.cal";
  const std::string content = ContentOf(path);
  // Only the first kCalibrationBlockSize bytes are passed on, as the names follow behind them in
  // the same file.
  const auto cameras = ReadCalibrationBlock(
      {reinterpret_cast<const uint8_t*>(content.data()), size_t{kCalibrationBlockSize}}, true);
  ASSERT_TRUE(cameras && cameras->size() == 2);
  CCameraBase webcam;
  webcam.ApplyCalibResult(cameras->front().calibration);
  EXPECT_EQ(webcam.position, (CVector3{1.5F, 1.2F, -3}));
  // The file also says which camera is in use: 0 is the webcam and -1 means none. The script has
  // to read the same number and both names with their microphones.
  for (const int in_use : {0, -1}) {
    DocSelectSceneAVCamera(in_use);
    document_->SaveFile(project_);
    EXPECT_EQ(AskReaderOfThePage("'" + path + "' 2"),
              Format("%d [('HD Webcam', 'Microphone'), ('Other Webcam', '')]\n", in_use));
  }

  // A file that ends with the block and has no names behind it. The camera with an ID can still be
  // identified, but two webcams share the ID 0 and nothing tells them apart, so they are left out
  // and a message says so.
  const FilmedFrom older[] = {{kFilmingId, SomeCalibration()}, {0, {}}, {0, {}}};
  const std::vector<uint8_t> block = MakeCalibrationBlock(older, true);
  WriteContent(path, std::string(block.begin(), block.end()));
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("names of webcams")));
  ASSERT_EQ(DocGetSceneAVCameraCount(), 1);
  EXPECT_EQ(DocGetCurrentSceneAVCamera()->GetName(), kFilming);
  EXPECT_EQ(DocGetCurrentSceneAVCamera()->GetFilmedFrom(), SomeCalibration());
}

}  // namespace
