/*
 * Runs cameras on several threads at once, to bring out crashes, hangs and whatever the sanitizers
 * report. One test changes an Osprey's window and the synchronisation while packets are decoded;
 * the others free cameras, alone or joined in a bar, while their commands may still be running.
 */
#include <thread>

#include "camera-library/devices/models/camera_bar.h"
#include "camera-library/devices/models/osprey.h"
#include "camera-library/devices/testing/model_test.h"

namespace Vistrel {
namespace {

using ModelThreads = ModelTest;

// A module may ask which frames to expect while the manager is writing to the same camera.
TEST_F(ModelThreads, AnOspreyDeliversWhileItsWindowAndSynchronisationChange) {
  struct Asker : cCameraModule {
    void PrePostFrame(FrameCamera* camera, Frame*) override { camera->ExpectFrameID(1); }
  } asker;
  auto* const camera = Make<CameraRev21>().release();
  CameraManager::X().AddCamera(camera);
  camera->Internal_InitializeCameraComplete();
  // Set directly, so that the window of 16 x 16 holds before the first packet. The thread asks for
  // the same one, and the packet's size keeps matching.
  camera->Internal_SetWindow(0, 0, 15, 15);
  camera->AttachModule(&asker);
  {
    const std::jthread user([&] {
      for (int i = 0; i < 100; ++i) {
        camera->SetWindow(0, 0, 15, 15);
        CameraManager::X().ApplySyncSettings({});
      }
    });
    // Four bytes, then the two rows of 16 pixels that one phase brings to a window of 16 rows.
    const auto packet = usb_packets::Kestrel(3, usb_packets::Packet(4 + 16 * 2, 1));
    for (int i = 0; i < 500; ++i) EXPECT_FALSE(camera->Receive(packet)->IsInvalid());
  }
  // The asker is a local object, so the camera has to let go of it before the test returns.
  camera->RemoveModule(&asker);
}

// The sanitizers are the judge.
TEST_F(ModelThreads, ACameraMayBeFreedWhileItsCommandsRun) {
  for (const int revision : {5, 6, 9, 11, 15, 17, 21, 26}) {
    const OwnedCamera camera(CameraManager::CameraFactory(revision, true, 1));
    for (int i = 0; i < 50; ++i) camera->SetExposure(i);
  }
}

// Here, too.
TEST_F(ModelThreads, TheCamerasOfABarMayBeFreedInAnyOrderWhileTheyWork) {
  for (int first = 0; first < 3; ++first) {
    ScriptedInput input;
    auto* const bar = new CameraRev16;
    OwnedCamera cameras[3];
    cameras[0].reset(bar);
    for (const int imager : {1, 2}) {
      auto* const child = new CameraRev16Child;
      bar->AddChild(*child, imager, input);
      cameras[imager].reset(child);
    }
    for (const auto& camera : cameras) {
      camera->SendCommand(std::make_shared<cCommand_InitializeCamera>());
      for (int i = 0; i < 50; ++i) camera->SetExposure(i);
    }
    for (int i = 0; i < 3; ++i) {
      cameras[(first + i) % 3].reset();
      if (i == 2) break;
      // The survivor has to take new commands after its neighbour has gone.
      Camera& next = *cameras[(first + i + 1) % 3];
      next.Start();
      next.SetThreshold(77 + i);
    }
  }
}

}  // namespace
}  // namespace Vistrel
