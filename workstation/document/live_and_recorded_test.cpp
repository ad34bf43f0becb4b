/*
 * Drives the document as a user would: it records, stops, switches between capture and edit mode
 * or loads a file, then asks through the Doc functions what is there. The first tests compare the
 * markers of a played take with those seen live, and make sure that an unreadable take shows none
 * left over from another. Two tests demand one frame rate for the cameras, whichever way they come
 * into use. The last one wants no trace of a take that has no points. Each test waits for 3D
 * frames by polling, because they follow their 2D frames with a delay.
 */
#include <gmock/gmock.h>

#include <map>

#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/testing/document_for_tests.h"

namespace {

using LiveAndRecorded = StudioTest;

// The frame that belongs to the 2D frame of this time.
std::shared_ptr<C3DMarkerSet> WaitFor3DFrame(float time) {
  // Holds the frame of the last poll. After a timeout that may be null or a frame of another time,
  // because EXPECT_TRUE doesn't end the test.
  std::shared_ptr<C3DMarkerSet> frame;
  EXPECT_TRUE(Eventually([&] {
    frame = DocGet3DMarkerSet(-1);
    // Exact equality works because callers get their time by the same conversion to float, or use
    // 0.
    return frame != nullptr && static_cast<float>(frame->GetTimeStamp()) == time;
  })) << time;
  return frame;
}

TEST_F(LiveAndRecorded, ATakeShowsTheMarkersThatWereSeenLive) {
  constexpr int kFrames = 500;
  ASSERT_TRUE(SetRecordingState(true));
  std::map<float, CVector3> live;  // by time
  for (int i = 0; i < kFrames; ++i) {
    // x runs from -0.5 to 0.498. Neighbouring frames are 0.002 apart, 200 times the tolerance used
    // below, so a position played at the wrong time is noticed.
    Deliver(Show({0.002F * static_cast<float>(i) - 0.5F, 1, 0.2F}));
    const auto time = static_cast<float>(DocGet2DCurrentFrame()->GetTimeStamp());
    const auto frame = WaitFor3DFrame(time);
    ASSERT_EQ(frame->GetCount(), 1) << i;
    // Two frames with the same time would share one entry, so the size check further down also
    // proves that all 500 times differ.
    live[time] = frame->GetAt(0)->position;
  }
  // Cleared while the recording still runs, so that the modification checked next has to come from
  // its end.
  document_->SetModifiedFlag(false);
  StartStopAllCameras(false);
  EXPECT_TRUE(document_->IsModified()) << "its file doesn't know the take";
  ASSERT_EQ(live.size(), kFrames);
  EXPECT_EQ(live.begin()->first, 0);
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), kFrames);
  EXPECT_EQ(DocGet2DTakeTitle(-1), "Take_t01");
  EXPECT_EQ(GetNextTakeTitle(), "Take_t02");
  // Fetched now, because the document that knows the take is gone after the reset.
  const std::string path = TakeFilePath(DocGet2DTakeFilePath(-1));

  // As in another session: no camera is there, and all is known from the take.
  document_.reset();
  document_.emplace();
  document_->LoadFile(path);
  for (const auto& [time, position] : live) {
    DocSetPlaybackTime(time);
    const auto frame = WaitFor3DFrame(time);
    ASSERT_EQ(frame->GetCount(), 1) << time;
    EXPECT_LT(Distance(frame->GetAt(0)->position, position), 1e-5F) << time;
  }
}

TEST_F(LiveAndRecorded, ATakeWithoutFramesShowsNothingOfTheTakeBeforeIt) {
  // Two takes with markers at different heights: the first is shown, the second is the one that
  // loses its file.
  for (const float height : {1.0F, 1.5F}) {
    ASSERT_TRUE(SetRecordingState(true));
    for (int i = 0; i < 20; ++i) Deliver(Show({0, height, 0.2F}));
    ASSERT_TRUE(SetRecordingState(false));
  }
  StartStopAllCameras(false);
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  SetCurrentTake(DataKind::k2DTake, 0);
  DocSetPlaybackTime(0);
  // A marker has to be there before the switch, else its absence afterwards would prove nothing.
  ASSERT_EQ(WaitFor3DFrame(0)->GetCount(), 1);

  std::filesystem::remove(TakeFilePath(DocGet2DTakeFilePath(1)));
  SetCurrentTake(DataKind::k2DTake, 1);
  // Choosing a take whose file is gone gives exactly one message.
  EXPECT_EQ(shown_.size(), 1) << "that it can't be read";
  std::this_thread::sleep_for(std::chrono::milliseconds(200));  // in which old markers would come
  const auto frame = DocGet3DMarkerSet(-1);
  EXPECT_TRUE(frame == nullptr || frame->GetCount() == 0);
}

TEST_F(LiveAndRecorded, CamerasThatAShownTakeLacksKeepPaceWithTheOthers) {
  StartStopAllCameras(false);
  ::UseCameras({DocGetCamera(0), DocGetCamera(1), DocGetCamera(2)});
  // From here only the first three cameras run, so the take knows no others.
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  for (int i = 0; i < 20; ++i) Deliver(Show({0, 1, 0.2F}));
  StartStopAllCameras(false);
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  ConnectCameras();
  // Set while the take with three cameras is shown. Back in capture mode the cameras that it lacks
  // must have 180 as well.
  ApplyFrameRate(180, true);
  ASSERT_TRUE(SetAppMode(AppMode::kCapture));
  ASSERT_EQ(DocGetCameraCount(), kCameras);
  for (int i = 0; i < kCameras; ++i) EXPECT_EQ(DocGetCamera(i)->GetFrameRate(), 180) << i;
}

TEST_F(LiveAndRecorded, CamerasHaveOneFrameRateHoweverTheyCome) {
  constexpr int kRate = 60;
  const std::string file = folder_ / "studio.cal";
  const auto all = [] {
    std::vector<std::shared_ptr<CCameraBase>> cameras;
    for (int32_t serial = 1; serial <= kCameras; ++serial) {
      // With false the search covers all known cameras, so one that was left out is found too.
      cameras.push_back(DocFindCamera(serial, false));
    }
    return cameras;
  };
  // One that is left out, while the others get another rate and are stored.
  const auto store_without = [&](int32_t serial) {
    auto others = all();
    std::erase_if(others, [&](const auto& camera) { return camera->GetId() == serial; });
    ::UseCameras(others);
    ApplyFrameRate(kRate, true);
    document_->SaveFile(file);
  };
  // Each case starts with all cameras in use at 100 and has to end with all of them at 60, by its
  // own way.
  const struct {
    const char* what;
    std::function<void()> come;
  } cases[] = {
      {"ticked again, and then the file is opened",
       [&] {
         store_without(4);
         ::UseCameras(all());
         document_->LoadFile(file);
       }},
      {"the first one ticked again, and then the file is opened",
       [&] {
         store_without(1);
         ::UseCameras(all());
         document_->LoadFile(file);
       }},
      {"ticked after the file was opened",
       [&] {
         store_without(4);
         document_->LoadFile(file);
         ::UseCameras(all());
       }},
      {"all are ticked after none was",
       [&] {
         store_without(1);
         ::UseCameras({});
         ::UseCameras(all());
       }},
      {"from a file that has another rate for one of them",
       [&] {
         ApplyFrameRate(kRate, true);
         // The file now says 60 for all cameras but number 4, for which it says 100. The single
         // one has to give way to the rest.
         DocFindCamera(4, false)->SetFrameRate(100);
         document_->SaveFile(file);
         ApplyFrameRate(100, true);
         document_->LoadFile(file);
       }},
  };
  for (const auto& [what, come] : cases) {
    SCOPED_TRACE(what);
    StartStopAllCameras(false);
    ::UseCameras(all());
    // Differs from kRate, so that a 60 found at the end was brought by the case itself and not
    // left by the one before.
    ApplyFrameRate(100, true);
    come();
    ASSERT_EQ(DocGetCameraCount(), kCameras);
    for (const auto& camera : all()) EXPECT_EQ(camera->GetFrameRate(), kRate) << camera->GetId();
  }
}

TEST_F(LiveAndRecorded, ATakeWithoutPointsLeavesNothingButAMessage) {
  ASSERT_TRUE(SetRecordingState(true));
  for (int i = 0; i < 20; ++i) Send([](size_t) { return Points(); });
  SetRecordingState(false);
  EXPECT_THAT(shown_, testing::ElementsAre("No points were detected during capture"));
  EXPECT_EQ(DocGet2DTakeCount(), 0);
  for (const auto& file : std::filesystem::directory_iterator(folder_.path())) {
    EXPECT_NE(file.path().extension(), ".pt2");
  }
  // The title wasn't used up. After a take that was kept, as in the first test, it would be
  // Take_t02.
  EXPECT_EQ(GetNextTakeTitle(), "Take_t01");
}

}  // namespace
