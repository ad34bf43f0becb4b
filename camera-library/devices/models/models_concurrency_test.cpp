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
  camera->Internal_SetWindow(0, 0, 15, 15);
  camera->AttachModule(&asker);
  {
    const std::jthread user([&] {
      for (int i = 0; i < 100; ++i) {
        camera->SetWindow(0, 0, 15, 15);
        CameraManager::X().ApplySyncSettings({});
      }
    });
    const auto packet = usb_packets::Kestrel(3, usb_packets::Packet(4 + 16 * 2, 1));
    for (int i = 0; i < 500; ++i) EXPECT_FALSE(camera->Receive(packet)->IsInvalid());
  }
  camera->RemoveModule(&asker);
}

// The sanitizers are the judge.
TEST_F(ModelThreads, TheCamerasOfABarMayBeFreedInAnyOrderWhileTheyWork) {
  for (int first = 0; first < 3; ++first) {
    ScriptedInput input;
    auto bar = std::make_unique<CameraRev16>();
    std::unique_ptr<Camera> cameras[3];
    for (const int imager : {1, 2}) {
      auto child = std::make_unique<CameraRev16Child>();
      bar->AddChild(*child, imager, input);
      cameras[imager] = std::move(child);
    }
    cameras[0] = std::move(bar);
    for (const auto& camera : cameras) {
      camera->SendCommand(std::make_shared<cCommand_InitializeCamera>());
      for (int i = 0; i < 50; ++i) camera->SetExposure(i);
    }
    for (int i = 0; i < 3; ++i) {
      cameras[(first + i) % 3].reset();
      if (i == 2) break;
      Camera& next = *cameras[(first + i + 1) % 3];
      next.Start();
      next.SetThreshold(77 + i);
    }
  }
}

}  // namespace
}  // namespace Vistrel
