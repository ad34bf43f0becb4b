/*
 * Checks how cameras turn from finding markers to filming and back, on devices that the library's
 * factory makes without hardware. Each test adds cameras through the fixture, and the order of
 * adding gives the slots that the calls under test take. The tests then compare grayscale mode,
 * settings and recording options, which are read partly from the camera and partly from the
 * document functions. Revision 11 stands for cameras that compress their images and revision 7 for
 * those that send them raw and have fixed frame rates.
 */
#include "workstation/cameras/scene_camera.h"

#include "workstation/base/archive.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_page_settings.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/cameras/kept_cameras.h"
#include "workstation/cameras/testing/capture_for_tests.h"

namespace {

class SceneCamera : public CaptureTest {
 protected:
  // Goes through the whole path of a camera in use: the camera manager gets the device first,
  // because Bind looks it up by its UID, and only the bound and initialised camera joins the
  // document and then the frame listener. The document keeps a shared pointer, so the returned
  // reference outlives this call.
  CLumoraCam& AddCameraOfRevision(int revision, int serial) {
    Vistrel::Camera* const device = Vistrel::CameraManager::CameraFactory(revision, true, serial);
    Vistrel::CameraManager::X().AddCamera(device);
    auto camera = std::make_shared<CLumoraCam>();
    EXPECT_TRUE(camera->Bind(device->UID()));
    camera->Initialize();
    AddCamera(camera);
    CCameraFrameListener::Get().AddCamera(*camera);
    return *camera;
  }
  // As the main window does.
  int SendMessage(HostMessage message, int first, int second) override {
    if (message == HostMessage::kFrameRate) ApplyFrameRate(first, second != 0);
    return 0;
  }
};

TEST_F(SceneCamera, SendsImagesAsWellAsItCan) {
  // Takes slot 0 without a device, which is why the real cameras are in slots 1 and 2.
  AddCamera(std::make_shared<CCameraBase>(7));
  const CLumoraCam& compressing = AddCameraOfRevision(11, 2001);
  const CLumoraCam& raw = AddCameraOfRevision(7, 2002);
  EXPECT_FALSE(MakeSceneCamera(0)) << "it has no device";
  ASSERT_TRUE(MakeSceneCamera(1) && MakeSceneCamera(2));
  EXPECT_TRUE(compressing.IsVirtual() && raw.IsVirtual());
  EXPECT_EQ(compressing.GetGrayscaleMode(), CLumoraCam::kMJPEG);
  EXPECT_EQ(raw.GetGrayscaleMode(), 2);
  // Raw images are cut down to half the width and height in one frame of four, a sixteenth of the
  // pixels; compressed ones stay whole in every frame.
  for (const auto& [id, size, frames] : {std::array{2001, 1, 1}, {2002, 2, 4}}) {
    EXPECT_TRUE(DocIsGrayscaleRecordingEnabled(id));
    EXPECT_EQ(DocGetCameraGrayscaleSizeDecimation(id), size);
    EXPECT_EQ(DocGetCameraGrayscaleFrameDecimation(id), frames);
  }
}

TEST_F(SceneCamera, FindsMarkersAgainAsBeforeButAtTheOthersRate) {
  CLumoraCam& camera = AddCameraOfRevision(11, 2001);
  CLumoraCam& other = AddCameraOfRevision(11, 2002);
  // Two exposures tell the modes apart: 400 belongs to finding markers and 5000 to filming, so the
  // 400 after reverting can only come from what was kept.
  camera.SetExposure(400);
  ASSERT_TRUE(MakeSceneCamera(0));
  camera.SetExposure(5000);
  // The rate is the exception to going back: it reaches the other camera too, and reverting leaves
  // both at 50.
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
  // 15000 is too long for 200 frames per second. The test doesn't call FitSceneCameraExposure
  // itself, so the change of rate alone has to shorten it to 4800.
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
  // 50 is a rate that the old model knows as well, so it stays at 25 because its rate is the
  // user's choice and not because it couldn't follow.
  ApplyFrameRate(50, true);
  EXPECT_EQ(other.GetFrameRate(), 50);
  EXPECT_EQ(camera.GetFrameRate(), 25);
}

// Two results are equal only if the page would store the same in a project, which lets the tests
// compare projects byte by byte. The archive is closed before its bytes are handed out.
std::vector<uint8_t> Save(CameraPageSettings& page) {
  std::vector<uint8_t> project;
  CArchive archive(&project);
  page.Serialize(archive);
  archive.Close();
  return project;
}

TEST_F(SceneCamera, FilmsAgainWhenItsProjectIsOpened) {
  CLumoraCam& compressing = AddCameraOfRevision(11, 2001);
  CLumoraCam& other = AddCameraOfRevision(11, 2002);
  CLumoraCam& raw = AddCameraOfRevision(7, 2003);
  const std::array cameras{&compressing, &other, &raw};
  // Puts eight numbers per camera into one vector, flags as 0 or 1, so that a single comparison
  // covers all three cameras, the one that never films included.
  const auto get_state = [&] {
    std::vector<std::array<int, 8>> state;
    for (const CLumoraCam* camera : cameras) {
      const int32_t id = camera->GetId();
      const CameraSettings& now = camera->GetSettings();
      state.push_back({camera->GetGrayscaleMode(), now.exposure, now.ir_filter, now.agc,
                       now.frame_rate, DocIsGrayscaleRecordingEnabled(id),
                       DocGetCameraGrayscaleSizeDecimation(id),
                       DocGetCameraGrayscaleFrameDecimation(id)});
    }
    return state;
  };
  // The exposure for finding markers, which has to come back at the very end by way of the
  // project.
  for (CLumoraCam* const camera : cameras) camera->SetExposure(400);
  const auto finding_markers = get_state();
  ASSERT_TRUE(MakeSceneCamera(0) && MakeSceneCamera(2));
  compressing.SetExposure(5000);
  compressing.SetIRFilter(false);
  compressing.SetAGC(true);
  // MakeSceneCamera has switched recording on, so this switches it off. The project has to keep
  // values that differ from those a new scene camera gets, or the test couldn't tell them apart.
  DocToggleGrayscaleRecording(2001);
  DocSetCameraGrayscaleFrameDecimation(2001, 2);
  SetSceneCameraFrameRate(raw, 25);
  SetSceneCameraSizeDecimation(raw, 4);
  const auto filming = get_state();
  CameraPageSettings page;
  // The page takes over the cameras' present state here; saving comes after it.
  page.FollowCameras();
  const std::vector<uint8_t> project = Save(page);

  // The next morning they are marker cameras at first, and one isn't there yet.
  for (const int slot : {0, 2}) ASSERT_TRUE(RevertSceneCamera(slot));
  // Overwrites the 400 in all cameras. When finding_markers is matched later, its exposure must
  // therefore have come from the project.
  for (CLumoraCam* const camera : cameras) camera->SetExposure(55);
  // Only the listener loses the camera, while the document still lists it: that is enough for it
  // to count as not in use, and its filming has to wait.
  CCameraFrameListener::Get().RemoveCamera(raw);
  CArchive archive(std::span<const uint8_t>(project), {});
  page = {};
  page.Serialize(archive);
  EXPECT_TRUE(compressing.IsVirtual());
  EXPECT_FALSE(raw.IsVirtual() || other.IsVirtual());
  // Saving while one camera is still waiting must not lose its setup.
  EXPECT_EQ(Save(page), project);
  CCameraFrameListener::Get().AddCamera(raw);
  page.FollowCameras();
  EXPECT_EQ(get_state(), filming);

  // A calibration needs them all.
  {
    // While this object lives, the scene cameras find markers, but the page still saves them as
    // filming. Both changes take effect with the call of FollowCameras that comes after them.
    const KeptCameras kept;
    page.FollowCameras();
    EXPECT_EQ(get_state(), finding_markers);
    EXPECT_EQ(Save(page), project);
  }
  page.FollowCameras();
  EXPECT_EQ(get_state(), filming);

  for (const int slot : {0, 2}) ASSERT_TRUE(RevertSceneCamera(slot));
  EXPECT_EQ(get_state(), finding_markers);
}

TEST_F(SceneCamera, FilmsOnWhenACalibrationIsOpened) {
  const CLumoraCam& camera = AddCameraOfRevision(11, 2001);
  const std::vector<std::shared_ptr<CCameraBase>> cameras = known_.GetAll();
  std::vector<uint8_t> file;
  CArchive stored(&file);
  // Stored before the camera films, so the file describes a marker camera. Applying everything in
  // it must still not end the filming.
  StoreCalibrationFile(stored, cameras, {});
  stored.Close();
  ASSERT_TRUE(MakeSceneCamera(0));
  CArchive opened(std::span<const uint8_t>(file), {});
  ApplyCalibrationProfile(*LoadCalibrationProfile(opened), cameras, ProfileUse::kEverything);
  EXPECT_TRUE(camera.IsVirtual());
  EXPECT_TRUE(camera.SendsImages());
}

TEST_F(SceneCamera, RawImagesShareTheirControllerWithNobody) {
  CLumoraCam& raw = AddCameraOfRevision(7, 1);
  CLumoraCam& compressing = AddCameraOfRevision(11, 2);
  CLumoraCam& other = AddCameraOfRevision(7, 3);
  EXPECT_FALSE(WouldCrowdUsbController(0)) << "neither hangs on one";
  // The question is about the asking camera's own images: the raw one would crowd the controller,
  // while the compressing one on the same controller gets no for an answer.
  raw.usb_path = compressing.usb_path = "USB EHCI 1\\";
  other.usb_path = "USB EHCI 2\\";
  EXPECT_TRUE(WouldCrowdUsbController(0));
  EXPECT_FALSE(WouldCrowdUsbController(1));
  EXPECT_FALSE(WouldCrowdUsbController(2));
  // Differs from the first path only in case and has to count as the same controller.
  other.usb_path = "usb ehci 1\\";
  EXPECT_TRUE(WouldCrowdUsbController(2));
}

}  // namespace
