/*
 * Checks that a video pane reads the 2D recording behind a trajectory take only once it is shown.
 * The recording is written with as many points in a frame as the frame's number, so a window's
 * object count tells which frame it displays.
 */
#include "workstation/base/archive.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/cameras/windows/camera_window.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/document/items/current_take.h"
#include "workstation/editing/testing/assets_for_tests.h"
#include "workstation/shell/timeline/timeline.h"

namespace {

using CameraWindowsOfTakes = AssetsTest;

// Frame n shows n points.
void WriteCalibratedTake(const std::string& path, int frames) {
  C2DRecordedTake take;
  take.cameras = {{.serial = 7, .number = 1, .width = 832, .height = 832}};
  for (int frame = 0; frame < frames; ++frame) {
    // Frame 12 is stamped 12 / 100 = 0.12, and the last of 20 frames leaves the take's duration at
    // 0.19.
    take.duration = static_cast<float>(frame) / 100;
    auto points = std::make_unique<CS2DPointSet>(frame, take.duration);
    points->AddPoints(frame);
    take.frames.push_back(std::make_shared<C2DPointSetArray>(1));
    take.frames.back()->SetTimeStamp(take.duration);
    take.frames.back()->SetAt(0, std::move(points));
  }
  const SyntheticCamera camera({4, 2, 0}, {0, 1, 0}, SyntheticCamera::Optics());
  // The same serial as that of the take's only camera above.
  const std::vector cameras = {camera.MakeCamera(7)};
  CArchive block(&take.setup.camera_block);
  StoreTakeCameras(block, cameras, {});
  block.Close();
  CMoCapArchive archive(path, CArchive::store);
  take.StoreFile(archive, "walk", "");
}

TEST_F(CameraWindowsOfTakes, LoadTheRecordingOfTrajectoriesOnceTheyAreShown) {
  OpenTakes(DataKind::k2DTake, 1);
  WriteCalibratedTake(folder_ / "walk.pt2", 20);
  document_.LoadFile(Write3DTakeFile(folder_ / "walk.pt3", "walk", 20));
  document_.LoadFile(folder_ / "walk.pt2", 1, false);
  SetCurrentTake(DataKind::k2DTake, 0);
  SetCurrentTake(DataKind::k3DTake, 0);
  Timeline::Get().SetCurrentFrame(12);

  CVideoPane pane;
  pane.CreateCameraWindows();
  ASSERT_EQ(pane.GetWindows().size(), 1U);
  const auto& stream = document_.Get2DTakes()->GetTakeStream();
  pane.SetTime(0);
  // SetTime on a hidden pane must leave the recording unread.
  EXPECT_TRUE(stream.IsEmpty());
  pane.show();
  pane.SetTime(0);
  EXPECT_EQ(stream.GetCount(), 20);
  // Twelve points mean frame 12: the window follows the timeline's current frame, although SetTime
  // was given 0.
  EXPECT_EQ(pane.GetWindows().front()->GetObjectCount(), 12);
  // Loading the recording must not make it the played take in place of the trajectories.
  EXPECT_TRUE(IsPlayedTake(DataKind::k3DTake, 0));
}

}  // namespace
