/*
 * Tests playback time, changes of mode and timecodes on a whole document. The fixture records a 2D
 * take at ten frames a second and makes a 3D take of a hundred frames a second from a later part
 * of it, so that the two time scales can be told apart.
 */
#include <gmock/gmock.h>

#include "workstation/cameras/capture_state.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/doors/outside_calls.h"

namespace {

class PlaybackTime : public DocumentTest {
 protected:
  // Ten frames a second, from time 0.
  void Record2DTake(int frames) {
    DocAdd2DCamera(CCameraBase(1));
    ASSERT_TRUE(DocAdd2DTake(false));
    FrameGroupMaker groups;
    for (int i = 0; i < frames; ++i) {
      groups.Begin(i * 0.1).AddCamera(0, i, {{static_cast<float>(i), 2, 10}});
      DocOnFrameGroup(groups.Get());
    }
    ASSERT_TRUE(DocStop2DRecording());
  }
  // From a later part of the 2D take.
  void Make3DTake(float start_time, int frames) {
    C3DTrackStreamArray& tracks = *document_->Get3DTakes();
    // The two ProcessTake calls bracket the frames. The start time is given here, and the frames'
    // own times begin at 0 again.
    tracks.ProcessTake(true, start_time);
    for (int i = 0; i < frames; ++i) {
      C3DMarkerSet markers;
      markers.AddMarker(std::make_shared<C3DMarker>(1, CVector3{0, 1, 0}));
      DocAdd3DUnlabeledFrame(i, static_cast<float>(i) / 100, markers, 0.1F, true);
    }
    tracks.ProcessTake(false);
  }
  static float Get2DTime() {
    const auto frame = DocGet2DCurrentFrame();
    // The value -1 lies before any frame, so a missing frame fails the comparison instead of being
    // dereferenced.
    return frame != nullptr ? frame->GetTimeStamp() : -1;
  }
};

TEST_F(PlaybackTime, MovesAllTakesTogether) {
  Record2DTake(50);
  Make3DTake(2, 200);
  // The document is still in capture mode, where DocSetPlaybackTime returns at once.
  DocSetPlaybackTime(1);
  EXPECT_EQ(DocGet2DCurrentFrame(), nullptr) << "nothing is played while capturing";

  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  DocSetPlaybackTime(1);
  EXPECT_NEAR(Get2DTime(), 1, 1e-5);

  DocSet2DDataActive(false);
  DocSet3DDataActive(true);
  // The 2D time asked for is 2 + 1.02 = 3.02 s, and the frame found is number 30, at 3 s. The
  // tracks keep 1.02 as given.
  DocSetPlaybackTime(1.02F);
  EXPECT_NEAR(Get2DTime(), 3, 1e-5) << "the 3D take begins at 2 s";
  EXPECT_NEAR(document_->Get3DTakes()->GetCurrentTime(), 1.02F, 1e-5);
}

TEST_F(PlaybackTime, NeedsAModeThatTheCamerasAllow) {
  Record2DTake(5);
  // Asking for the mode that is already set counts as a refusal, not as a success.
  EXPECT_FALSE(SetAppMode(AppMode::kCapture)) << "it is";
  CamerasRunning = true;
  EXPECT_FALSE(SetAppMode(AppMode::kEdit));
  // The flag is global, so it must be put back for the changes of mode below and for other tests.
  CamerasRunning = false;
  EXPECT_TRUE(SetAppMode(AppMode::kEdit));
  EXPECT_EQ(document_->Get2DTakes()->GetTakeStream().GetCount(), 5);
  EXPECT_TRUE(SetAppMode(AppMode::kCapture));
  // Back in capture mode the frames have left memory, yet the take still knows that it has 5.
  EXPECT_EQ(document_->Get2DTakes()->GetTakeStream().GetCount(), 0);
  EXPECT_EQ(DocGet2DTakeFrameCount(0), 5);
  EXPECT_EQ(&document_->Get2DTakes()->GetCurrentStream(),
            &document_->Get2DTakes()->GetLiveStream());
}

TEST_F(PlaybackTime, ATakeInMemorySurvivesTheChangeOfMode) {
  DocAdd2DCamera(CCameraBase(1));
  // A scratch take has no place in the list, hence the index -1 when its frames are counted below.
  ASSERT_TRUE(DocAdd2DTake(true));
  FrameGroupMaker groups;
  groups.Begin(0).AddCamera(0, 1, {{1, 2, 10}});
  DocOnFrameGroup(groups.Get());
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  ASSERT_TRUE(SetAppMode(AppMode::kCapture));
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), 1);
}

TEST_F(PlaybackTime, TheTimecodeIsThatOfTheActiveData) {
  Vistrel::sTimeCode timecode;
  timecode.timeCodeWord = 77;
  DocSet2DDataActive(false);
  EXPECT_FALSE(DocGetCurrentTimeCode(&timecode));
  // The caller's value of 77 must survive a failed query.
  EXPECT_EQ(timecode.timeCodeWord, 77U);

  DocAdd2DCamera(CCameraBase(1));
  DocSetTimecodeTracking(true);
  FrameGroupMaker groups;
  groups.Begin(0).AddCamera(0, 1, {{1, 2, 10}});
  // The timecode travels with the frame of the sync device, not with that of the camera.
  Vistrel::Frame& device = groups.AddSyncDevice(false);
  device.SetSyncInfo(device.SyncInfo() | 2);
  device.SetTimeCode(0x01020304, 5);
  DocOnFrameGroup(groups.Get());
  // The 2D data has a timecode by now but isn't active, so none is reported until it is switched
  // on.
  EXPECT_FALSE(DocGetCurrentTimeCode(&timecode));
  DocSet2DDataActive(true);
  EXPECT_TRUE(DocGetCurrentTimeCode(&timecode));
  EXPECT_EQ(timecode.timeCodeWord, 0x01020304U);
}

}  // namespace
