#include "workstation/cameras/scene_camera.h"

#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/testing/capture_for_tests.h"

namespace {

class SceneCamera : public CaptureTest {
 protected:
  CLumoraCam& AddCameraOfRevision(int revision, int serial) {
    Vistrel::Camera* const device = Vistrel::CameraManager::CameraFactory(revision, true, serial);
    Vistrel::CameraManager::X().AddCamera(device);
    auto camera = std::make_shared<CLumoraCam>();
    EXPECT_TRUE(camera->Bind(device->UID()));
    camera->Initialize();
    AddCamera(camera);
    return *camera;
  }
  // As the main window does.
  int SendMessage(HostMessage message, int first, int second) override {
    if (message == HostMessage::kFrameRate) ApplyFrameRate(first, second != 0);
    return 0;
  }
};

TEST_F(SceneCamera, SendsImagesAsWellAsItCan) {
  AddCamera(std::make_shared<CCameraBase>(7));
  const CLumoraCam& compressing = AddCameraOfRevision(11, 2001);
  const CLumoraCam& raw = AddCameraOfRevision(7, 2002);
  EXPECT_FALSE(MakeSceneCamera(0)) << "it has no device";
  ASSERT_TRUE(MakeSceneCamera(1) && MakeSceneCamera(2));
  EXPECT_TRUE(compressing.IsVirtual() && raw.IsVirtual());
  EXPECT_EQ(compressing.GetGrayscaleMode(), CLumoraCam::kMJPEG);
  EXPECT_EQ(raw.GetGrayscaleMode(), 2);
  for (const auto& [id, size, frames] : {std::array{2001, 1, 1}, {2002, 2, 4}}) {
    EXPECT_TRUE(DocIsGrayscaleRecordingEnabled(id));
    EXPECT_EQ(DocGetCameraGrayscaleSizeDecimation(id), size);
    EXPECT_EQ(DocGetCameraGrayscaleFrameDecimation(id), frames);
  }
}

TEST_F(SceneCamera, FindsMarkersAgainAsBeforeButAtTheOthersRate) {
  CLumoraCam& camera = AddCameraOfRevision(11, 2001);
  CLumoraCam& other = AddCameraOfRevision(11, 2002);
  camera.SetExposure(400);
  ASSERT_TRUE(MakeSceneCamera(0));
  camera.SetExposure(5000);
  SetSceneCameraFrameRate(camera, 50);
  EXPECT_EQ(other.GetFrameRate(), 50);

  ASSERT_TRUE(RevertSceneCamera(0));
  EXPECT_FALSE(camera.IsVirtual());
  EXPECT_EQ(camera.GetGrayscaleMode(), 0);
  EXPECT_EQ(camera.GetSettings().exposure, 400);
  EXPECT_EQ(camera.GetFrameRate(), 50);
  EXPECT_FALSE(DocIsGrayscaleRecordingEnabled(2001));
}

TEST_F(SceneCamera, ExposureFollowsItsFrameRate) {
  CLumoraCam& camera = AddCameraOfRevision(11, 2001);
  ASSERT_TRUE(MakeSceneCamera(0));
  SetSceneCameraFrameRate(camera, 50);
  camera.SetExposure(15000);
  SetSceneCameraFrameRate(camera, 200);
  EXPECT_EQ(camera.GetSettings().exposure, 4800);
}

TEST_F(SceneCamera, WithFixedRatesFilmsOnAtItsOwnWhenTheOthersGetAnother) {
  CLumoraCam& camera = AddCameraOfRevision(7, 2001);
  const CLumoraCam& other = AddCameraOfRevision(11, 2002);
  ASSERT_TRUE(MakeSceneCamera(0));
  SetSceneCameraFrameRate(camera, 25);
  EXPECT_EQ(other.GetFrameRate(), 100);
  ApplyFrameRate(50, true);
  EXPECT_EQ(other.GetFrameRate(), 50);
  EXPECT_EQ(camera.GetFrameRate(), 25);
}

TEST_F(SceneCamera, RawImagesShareTheirControllerWithNobody) {
  CLumoraCam& raw = AddCameraOfRevision(7, 1);
  CLumoraCam& compressing = AddCameraOfRevision(11, 2);
  CLumoraCam& other = AddCameraOfRevision(7, 3);
  EXPECT_FALSE(WouldCrowdUsbController(0)) << "neither hangs on one";
  raw.usb_path = compressing.usb_path = "USB EHCI 1\\";
  other.usb_path = "USB EHCI 2\\";
  EXPECT_TRUE(WouldCrowdUsbController(0));
  EXPECT_FALSE(WouldCrowdUsbController(1));
  EXPECT_FALSE(WouldCrowdUsbController(2));
  other.usb_path = "usb ehci 1\\";
  EXPECT_TRUE(WouldCrowdUsbController(2));
}

}  // namespace
