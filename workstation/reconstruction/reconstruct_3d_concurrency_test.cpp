/*
 * Runs the reconstruction thread against a document of synthetic cameras and compares the 3D
 * frames it adds with the studio's known markers. A test feeds 2D groups through StudioDocument,
 * whose takes wake the thread; the results arrive in its 3D stream, where the test waits for an
 * event or for the total to grow. The reconstruction, the current document, the application mode
 * and CamerasRunning are shared by the whole process, so what a test changes there has to be put
 * back before the next.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/scene/marker_2d.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"
#include "workstation/reconstruction/testing/studio_for_tests.h"

namespace {

using std::chrono::seconds;

constexpr int kMarkers = 12;

// A document that holds nothing but the cameras of a studio and the frames.
class StudioDocument : public DocumentAccess {
 public:
  // Ids start at 100 and so differ from the slots. The document becomes the current one only when
  // its cameras are complete.
  StudioDocument() {
    for (const SyntheticCamera& camera : studio.GetCameras()) {
      cameras.push_back(camera.MakeCamera(100 + static_cast<int>(cameras.size())));
      takes_.AddCamera(*cameras.back());
    }
    SetCurrentDocument(this);
  }
  // The thread works on this document's takes and adds to its frames, so it must have ended before
  // the members go. The mode is put back because OpenTake changes it.
  ~StudioDocument() override {
    CReconstruct3D::Stop();
    CurrentAppMode = AppMode::kCapture;
    SetCurrentDocument(nullptr);
  }

  std::shared_ptr<CCameraBase> GetCamera(int n, SceneItemType, bool) override {
    return n < static_cast<int>(cameras.size()) ? cameras[n] : nullptr;
  }
  int GetCameraCount(SceneItemType, bool) override { return static_cast<int>(cameras.size()); }
  C2DStreamManager* Get2DTakes() override { return &takes_; }
  C3DMarkerSetStream* Get3DFrames() override { return &frames; }

  // What the cameras see of the studio at this frame.
  void Show(int number) {
    // The studio's points take the way of a camera group, so that the takes build the 2D frame
    // themselves and announce it as they would a live one.
    const auto frame = studio.MakeFrame(number);
    groups_.Begin(frame->GetTimeStamp());
    for (int camera = 0; camera < frame->GetCount(); ++camera) {
      std::vector<FrameGroupMaker::Blob> blobs;
      for (const s2DPoint& point : frame->GetAt(camera)->points) {
        blobs.push_back({point.x, point.y, point.area});
      }
      groups_.AddCamera(camera, number, blobs);
    }
    takes_.AddFrameGroup(groups_.Get());
  }

  // One reflection in one camera, which is no marker.
  void ShowReflection(int number) {
    // A single ray can't cross another, so this gives a 3D frame without markers although a camera
    // did see something.
    groups_.Begin(static_cast<float>(number) / SyntheticStudio::kFrameRate);
    groups_.AddCamera(0, number, {{100, 100, 20}});
    takes_.AddFrameGroup(groups_.Get());
  }

  // The group has a time but no camera in it, and still has to lead to a 3D frame.
  void ShowNothing(int number) {
    groups_.Begin(static_cast<float>(number) / SyntheticStudio::kFrameRate);
    takes_.AddFrameGroup(groups_.Get());
  }

  // Records one and plays it. The studio's frame 1 is its first.
  void OpenTake(int frame_count) {
    // Loading depends on the recording having been stopped, which the && below keeps in order.
    // Edit mode is what makes a later Start reconstruct the frame at which the take stands.
    ASSERT_TRUE(takes_.NewTake(true));
    for (int number = 1; number <= frame_count; ++number) Show(number);
    ASSERT_TRUE(takes_.StopRecording() && takes_.LoadTake(-1));
    CurrentAppMode = AppMode::kEdit;
  }

  // The takes need the camera itself, so they are told before the list lets go of it. The cameras
  // behind it move down by one slot.
  void RemoveCamera(int slot) {
    takes_.RemoveCamera(*cameras[slot]);
    cameras.erase(cameras.begin() + slot);
  }

  // The next 3D frame; null when none comes.
  std::shared_ptr<C3DMarkerSet> WaitForFrame() {
    // The long timeout only limits a failing test; a frame that arrives ends the wait at once.
    return frames.GetNewFrameEvent().Wait(seconds(20)) ? frames.GetFrame() : nullptr;
  }

  // No strays and full visibility let the tests expect exact marker counts.
  SyntheticStudio studio{{.cameras = 8, .markers = kMarkers, .visible = 1, .strays = 0}};
  std::vector<std::shared_ptr<CCameraBase>> cameras;
  C3DMarkerSetStream frames;

 private:
  C2DStreamManager takes_;
  FrameGroupMaker groups_;
};

// The count and the distances belong together: the count alone would accept markers in wrong
// places, the distances alone would accept additional ones. The tolerance is three millimetres.
void ExpectMarkers(const C3DMarkerSet& frame, const std::vector<CVector3>& truth) {
  EXPECT_EQ(frame.GetCount(), static_cast<int>(truth.size()));
  for (const CVector3& marker : truth) EXPECT_LT(frame.DistanceToNearest(marker), 0.003F);
}

TEST(Reconstruct3DConcurrency, MakesA3DFrameOfEveryNew2DFrame) {
  StudioDocument document;
  CReconstruct3D::Start();
  ASSERT_TRUE(CReconstruct3D::IsRunning());
  // Each result is awaited before the next group is shown, so nothing queues up here.
  for (int number = 1; number < 50; ++number) {
    document.Show(number);
    const auto frame = document.WaitForFrame();
    ASSERT_NE(frame, nullptr);
    EXPECT_FLOAT_EQ(frame->GetTimeStamp(),
                    static_cast<float>(number) / SyntheticStudio::kFrameRate);
    ExpectMarkers(*frame, document.studio.GetMarkers(number));
  }
  EXPECT_EQ(CReconstruct3D::GetPointCount(), kMarkers);
  CReconstruct3D::Stop();
  EXPECT_FALSE(CReconstruct3D::IsRunning());
}

// As after a moment in which the machine was busy with something else. A recording begins and ends
// in between.
TEST(Reconstruct3DConcurrency, MakesA3DFrameOfEachGroupThatComesAtOnceWithOthers) {
  constexpr int kGroups = 15;
  StudioDocument document;
  C2DStreamManager& takes = *document.Get2DTakes();
  CReconstruct3D::Start();
  // The groups are handed over without waiting, so that they can pile up before the thread.
  // Recording begins before group 5 and ends before group 10, and the groups 3, 8 and 13 are
  // empty.
  for (int number = 1; number <= kGroups; ++number) {
    ASSERT_TRUE(number != 5 || takes.NewTake(true));
    ASSERT_TRUE(number != 10 || takes.StopRecording());
    number % 5 == 3 ? document.ShowNothing(number) : document.Show(number);
  }
  // The total may grow by several at once, so the loop follows it instead of counting rounds. A
  // wait that times out returns the old total, and the ASSERT then ends the test.
  for (uint64_t total = 0; total < kGroups;) {
    const uint64_t before = std::exchange(total, document.frames.WaitForNewer(total, seconds(20)));
    ASSERT_GT(total, before);
  }
  // Leaves time for a surplus frame to show up, which the loop above would not have waited for.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(document.frames.GetTotal(), kGroups) << "some came twice";
  for (int number = 1; number <= kGroups; ++number) {
    const auto frame = document.frames.GetFrame(number);
    EXPECT_FLOAT_EQ(frame->GetTimeStamp(),
                    static_cast<float>(number) / SyntheticStudio::kFrameRate);
    EXPECT_EQ(frame->GetCount(), number % 5 == 3 ? 0 : kMarkers);
  }
}

TEST(Reconstruct3DConcurrency, CountsEmptyFramesTooAndTellsEveryoneWhoWaits) {
  StudioDocument document;
  CReconstruct3D::Start();
  for (uint64_t number = 1; number < 20; ++number) {
    // The numbers 1 and 2 are empty and 3 has markers, so empty frames follow both the start and
    // full ones.
    const bool empty = number % 3 != 0;
    const auto expect_it = [&](uint64_t total) {
      ASSERT_EQ(total, number);
      const auto frame = document.frames.GetFrame();
      EXPECT_EQ(frame->GetCount() == 0, empty);
      EXPECT_FLOAT_EQ(frame->GetTimeStamp(),
                      static_cast<float>(number) / SyntheticStudio::kFrameRate);
    };
    // Waiting for a total above number - 1 also works for a watcher that starts only after the
    // frame has come.
    const auto watch = [&] { expect_it(document.frames.WaitForNewer(number - 1, seconds(20))); };
    // They are joined at the end of the round, before the variables they refer to go and before
    // the next group could raise the total.
    const std::jthread watchers[] = {std::jthread(watch), std::jthread(watch)};
    const auto shown = static_cast<int>(number);
    empty ? document.ShowReflection(shown) : document.Show(shown);
    // Nobody has taken the event, and it doesn't come before its frame.
    ASSERT_TRUE(document.frames.GetNewFrameEvent().Wait(seconds(20)));
    expect_it(document.frames.GetTotal());
  }
}

TEST(Reconstruct3DConcurrency, TheMarkersGoWithTheLastCamera) {
  StudioDocument document;
  CReconstruct3D::Start();
  // The thread reads this each time before it waits, so it can be set after Start. While it is on,
  // two seconds without a frame make the thread add an empty one.
  CamerasRunning = true;
  for (const int number : {1, 2}) {
    const uint64_t before = document.frames.GetTotal();
    document.Show(number);
    // One frame has the markers and the second, after the silence, has none. An empty set isn't
    // replaced again, so the total then rests: the first round ends at 2 and the second at 4.
    EXPECT_EQ(document.frames.WaitForNewer(before + 1, seconds(20)), before + 2);
    EXPECT_EQ(document.frames.GetFrame()->GetCount(), 0);
  }
  // The document's destructor leaves this flag alone, and the tests that follow rely on its being
  // off.
  CamerasRunning = false;
}

TEST(Reconstruct3DConcurrency, TheMarkersStayWhenTheCamerasAreStopped) {
  StudioDocument document;
  CReconstruct3D::Start();
  CamerasRunning = true;
  const uint64_t before = document.frames.GetTotal();
  document.Show(1);
  EXPECT_EQ(document.frames.WaitForNewer(before, seconds(20)), before + 1);
  std::this_thread::sleep_for(std::chrono::milliseconds(100));  // it waits for the next frame
  // By now the thread should be within its two-second wait, begun while the cameras ran. It must
  // look at the flag again when that wait ends, or it would clear the markers.
  CamerasRunning = false;
  // Three seconds outlast the silence of two, and an unchanged total means that no empty frame was
  // added.
  EXPECT_EQ(document.frames.WaitForNewer(before + 1, seconds(3)), before + 1);
}

TEST(Reconstruct3DConcurrency, AFrameIsLiveOnlyWhileTheCamerasRun) {
  StudioDocument document;
  CReconstruct3D::Start();
  CamerasRunning = true;
  document.Show(1);
  // The flag may only be cleared after this frame has come, because the thread reads it after
  // reconstructing to decide whether the arrival stays.
  const auto live = document.WaitForFrame();
  CamerasRunning = false;
  // No new 2D frame is waiting, so the thread falls back on the current one.
  CReconstruct3D::ReloadCameras();  // as when a take is played, the same 2D frame comes once more
  const auto played = document.WaitForFrame();
  ASSERT_TRUE(live != nullptr && played != nullptr);
  EXPECT_TRUE(live->arrival);
  EXPECT_FALSE(played->arrival);
}

TEST(Reconstruct3DConcurrency, FollowsTheCamerasIntoAnotherFrameOfTheWorld) {
  StudioDocument document;
  CReconstruct3D::Start();
  document.Show(1);
  ASSERT_NE(document.WaitForFrame(), nullptr);

  // The thread works with copies of the parameters and sees none of this until ReloadCameras hands
  // it new ones.
  for (const auto& camera : document.cameras) camera->ApplyGroundPlane({}, 1, 0.5F);
  CReconstruct3D::ReloadCameras();
  const auto frame = document.WaitForFrame();
  ASSERT_NE(frame, nullptr);
  std::vector<CVector3> truth = document.studio.GetMarkers(1);
  // Moving the ground plane has lifted the world by half a metre, so a marker at a height of 1 is
  // now expected at 1.5.
  for (CVector3& marker : truth) marker.y += 0.5F;
  ExpectMarkers(*frame, truth);
}

TEST(Reconstruct3DConcurrency, KeepsTheMarkersOfTheLastFrameWhenACameraIsLeftOut) {
  StudioDocument document;
  CReconstruct3D::Start();
  document.Show(1);
  ASSERT_NE(document.WaitForFrame(), nullptr);

  // The current 2D frame was made with eight cameras and is now reconstructed with seven, so
  // points have to be matched to the right remaining cameras.
  document.RemoveCamera(2);
  CReconstruct3D::ReloadCameras();
  const auto frame = document.WaitForFrame();
  ASSERT_NE(frame, nullptr);
  ExpectMarkers(*frame, document.studio.GetMarkers(1));
  // The camera now in slot 2 was in slot 3 before, and the frame still keeps its points at index
  // 3.
  const auto points = document.Get2DTakes()->GetPointSet(2, -1);
  EXPECT_EQ(points.get(), document.Get2DTakes()->GetCurrentFrame()->GetAt(3));
}

TEST(Reconstruct3DConcurrency, AFrameThatStandsStillFollowsTheSettings) {
  // Declared before the document and therefore destroyed after it, when the thread has stopped.
  const SettingsGuard guard;
  StudioDocument document;
  CReconstruct3D::Start();
  document.Show(1);
  ASSERT_NE(document.WaitForFrame(), nullptr);

  // Keeps its own total from call to call and expects exactly one more frame each time. No 2D
  // frame arrives here; the thread notices the change when it compares the settings, about every
  // 50 milliseconds. Each change must be awaited before the next, or one frame could answer both.
  auto next_result = [&, before = document.frames.GetTotal()]() mutable {
    const uint64_t total = document.frames.WaitForNewer(before, seconds(20));
    EXPECT_EQ(total, ++before);
    return document.frames.GetFrame();
  };
  SetReconstructionSettings({.minimum_ray_count = 9});  // there are eight cameras
  EXPECT_EQ(next_result()->GetCount(), 0);
  SetReconstructionSettings({});
  EXPECT_EQ(next_result()->GetCount(), kMarkers);
  // Limits that leave out all the studio's markers.
  SetCaptureVolumeLimits({10, 9, 10, 9, 10, 9});
  EXPECT_EQ(next_result()->GetCount(), 0);
  SetCaptureVolumeLimits({});
  EXPECT_EQ(next_result()->GetAt(0)->rays.GetCount(), 0);
  // Asking for rays also has to make the standing frame anew, since the previous result was made
  // without them.
  SelectedRaysMask = 1;
  EXPECT_GE(next_result()->GetAt(0)->rays.GetCount(), 3);
}

// As after trajectorizing was cancelled: the timeline has been wound meanwhile.
TEST(Reconstruct3DConcurrency, BeginsWithTheFrameAtWhichATakeStands) {
  StudioDocument document;
  document.OpenTake(5);
  C2DStreamManager& takes = *document.Get2DTakes();
  // Take frames count from 0 and the studio's from 1, so take frame 3 shows the studio's frame 4.
  // Start discards queued frames, which is why the result must come from the current one.
  ASSERT_TRUE(takes.SeekTime(takes.GetTakeFrameTime(3)));
  CReconstruct3D::Start();
  const auto frame = document.WaitForFrame();
  ASSERT_NE(frame, nullptr);
  ExpectMarkers(*frame, document.studio.GetMarkers(4));
}

// As when playback makes up for a moment in which the windows were busy.
TEST(Reconstruct3DConcurrency, MakesA3DFrameOfEachThatATakeIsWoundToAtOnce) {
  constexpr int kFrames = 10;
  StudioDocument document;
  document.OpenTake(kFrames);
  C2DStreamManager& takes = *document.Get2DTakes();
  CReconstruct3D::Start();
  // The frame at which the take stands comes first and makes the total 1. The ten that are wound
  // to afterwards become the 3D frames 2 to 11, hence the frame + 2 below.
  ASSERT_NE(document.WaitForFrame(), nullptr);
  for (int frame = 0; frame < kFrames; ++frame) takes.SeekTime(takes.GetTakeFrameTime(frame));
  for (uint64_t total = 1; total <= kFrames;) {
    const uint64_t before = std::exchange(total, document.frames.WaitForNewer(total, seconds(20)));
    ASSERT_GT(total, before);
  }
  for (int frame = 0; frame < kFrames; ++frame) {
    EXPECT_EQ(document.frames.GetFrame(frame + 2)->GetTimeStamp(), takes.GetTakeFrameTime(frame));
  }
}

TEST(Reconstruct3DConcurrency, StartsStopsAndChangesCamerasWhileGroupsArrive) {
  StudioDocument document;
  std::atomic<int> shown = 0;
  // Declared after the document and the counter, so it is asked to stop and joined before either
  // of them goes.
  std::jthread cameras([&](const std::stop_token& ended) {
    while (!ended.stop_requested()) {
      document.Show(++shown);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  for (int round = 0; round < 30; ++round) {
    CReconstruct3D::Start();
    for (const auto& camera : document.cameras) {
      // Applying the calibration that a camera already has leaves the geometry alone but still
      // sends the thread through a change of cameras.
      camera->ApplyCalibResult(camera->calib_result);
      CReconstruct3D::ReloadCameras();
    }
    // Lets at least three more groups arrive, so that starts and stops fall between frames in use.
    for (const int seen = shown; shown < seen + 3;) std::this_thread::yield();
    // Only every third round stops, so the other rounds are followed by a Start while the thread
    // is still running.
    if (round % 3 == 0) CReconstruct3D::Stop();
  }
  CReconstruct3D::Start();
  // An event left over from the rounds would otherwise pass for a frame of this last start.
  document.frames.GetNewFrameEvent().Reset();
  EXPECT_NE(document.WaitForFrame(), nullptr);
}

// Recordings that are kept camera by camera come in by another way.
TEST(Reconstruct3DConcurrency, TakesInWhatIsPlayedCameraByCamera) {
  StudioDocument document;
  CReconstruct3D::Start();
  const auto seen = document.studio.MakeFrame(7);
  for (int i = 0; i < seen->GetCount(); ++i) {
    C2DMarkerSetStream stream;
    // The id, not the position in the frame, tells the reconstruction which camera the points
    // belong to, so it must be one of the document's.
    stream.camera_id = document.cameras[i]->GetId();
    C2DMarkerSet set;
    set.SetTimeStamp(seen->GetTimeStamp());
    set.Reserve(seen->GetAt(i)->GetCount());
    for (const s2DPoint& point : seen->GetAt(i)->points) set.AddMarker(point.id, point.x, point.y);
    EXPECT_GT(stream.FeedReconstruction(set), 0);
  }
  std::shared_ptr<C3DMarkerSet> frame;
  // The thread gathers points until none have come for a millisecond, so a pause between two
  // cameras can split them over several frames. The loop goes on until one has the full number of
  // markers.
  do {  // a slow machine also sees some cameras alone, or one, which gives no frame at all
    ASSERT_TRUE(document.frames.GetNewFrameEvent().Wait(seconds(20)));
    frame = document.frames.GetFrame();
  } while (frame == nullptr || frame->GetCount() < kMarkers);
  ExpectMarkers(*frame, document.studio.GetMarkers(7));
}

}  // namespace
