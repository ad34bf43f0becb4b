/*
 * Provokes faults on simulated devices and checks that the library reports them, recovers from
 * them and keeps other cameras capturing. Devices that cannot be opened are followed through the
 * manager's list of unavailable devices, which has to empty again once the cause is gone. The
 * capture tests hold, abort or damage a running stream and compare the frames that arrive with
 * what the simulation sent. Conditions that depend on the library's or the simulator's threads are
 * polled with Eventually.
 */
#include <gmock/gmock.h>
#include <libusb.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "tests/usb/testing/usb_bench.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using Vistrel::CameraManager;

class UsbFaults : public UsbBench {
 protected:
  // Nothing is plugged meanwhile: a scan alone finds the device.
  static bool ComesUpWhenLookedFor(int serial) {
    // Each attempt scans, gives the scan 10 ms and looks the serial up. A lookup that succeeds
    // hands out a reference, which is released at once so that the check itself does not keep the
    // camera held.
    return Eventually([=] {
      CameraManager::X().ScanForCameras();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      Vistrel::Camera* const camera = CameraManager::X().GetCameraBySerial(serial);
      if (camera != nullptr) camera->Release();
      return camera != nullptr;
    });
  }
};

TEST_F(UsbFaults, ADeviceWithoutPermissionGetsOneSentenceAndTheOthersCapture) {
  Play(SceneOfSpots({BenchCamera(1, 12), BenchCamera(2, 21)}), {"deny 2"});
  HeldCamera other(1);
  other->Start();
  EXPECT_FALSE(other.Unbroken(5).empty());
  EXPECT_TRUE(Eventually([] { return !CameraManager::X().UnavailableDevices().empty(); }));
  // The denied device is met by one more scan. ElementsAre with a single matcher accepts exactly
  // one entry, so a sentence added a second time would fail.
  CameraManager::X().ScanForCameras();
  EXPECT_THAT(CameraManager::X().UnavailableDevices(),
              ElementsAre(AllOf(HasSubstr("Osprey"), HasSubstr("permission"),
                                HasSubstr("70-kinetra.rules"))));

  Order("unplug", 2);
  EXPECT_TRUE(Eventually([] { return CameraManager::X().UnavailableDevices().empty(); }));
  Order("allow", 2);
  Order("plug", 2);
  EXPECT_EQ(HeldCamera(2)->Name(), "Osprey #2");
}

TEST_F(UsbFaults, ADeviceThatAnotherProgramHoldsGetsItsSentence) {
  Play(SceneOfSpots({BenchCamera(1, 12)}));
  // The manager has to let go of the device first, otherwise the second libusb context below could
  // not claim its interface.
  CameraManager::DestroyInstance();
  libusb_context* other_program = nullptr;
  libusb_device** list = nullptr;
  libusb_device_handle* handle = nullptr;
  ASSERT_EQ(libusb_init(&other_program), 0);
  // Exactly one device is expected, which makes list[0] the camera of this scene.
  ASSERT_EQ(libusb_get_device_list(other_program, &list), 1);
  ASSERT_EQ(libusb_open(list[0], &handle), 0);
  // Dropping the list's references is possible here because the open handle keeps its own
  // reference to the device.
  libusb_free_device_list(list, 1);
  ASSERT_TRUE(Eventually([&] { return libusb_claim_interface(handle, 0) == 0; }));

  // Using X() again after DestroyInstance brings the manager back while the interface is still
  // claimed elsewhere.
  EXPECT_TRUE(Eventually([] { return !CameraManager::X().UnavailableDevices().empty(); }));
  EXPECT_THAT(CameraManager::X().UnavailableDevices(),
              ElementsAre(AllOf(HasSubstr("Kestrel"), HasSubstr("nother program"))));
  Order("deny", 1);
  EXPECT_TRUE(Eventually([] {
    CameraManager::X().ScanForCameras();
    return testing::Matches(ElementsAre(HasSubstr("permission")))(
        CameraManager::X().UnavailableDevices());
  })) << "the reason is the present one";
  Order("allow", 1);
  // Closing the handle also ends its claim, so with permission restored nothing stands in the way
  // of the next scan.
  libusb_close(handle);
  EXPECT_TRUE(ComesUpWhenLookedFor(1));
  libusb_exit(other_program);
}

TEST_F(UsbFaults, ADeviceForWhichTheSystemHasNoRoomGetsItsSentenceAndAnotherTry) {
  constexpr std::uint32_t kMostCameras = 28;  // whose reads fit into 16 MB
  // The loop stops at 29 entries, one more than fit, with serials 1 to 29.
  std::vector<sim::SceneCamera> cameras;
  while (cameras.size() <= kMostCameras) cameras.push_back(BenchCamera(cameras.size() + 1, 12));
  Play(SceneOfSpots(cameras));
  EXPECT_TRUE(Eventually([] { return !CameraManager::X().UnavailableDevices().empty(); }));
  // Two that are opened at once can take the last room from each other.
  EXPECT_THAT(CameraManager::X().UnavailableDevices(),
              testing::Each(AllOf(HasSubstr("Kestrel"), HasSubstr("no room"))));
  // One camera less leaves 28, which all fit, so the list of unavailable devices must become empty
  // without a scan from here.
  Order("unplug", 1);
  EXPECT_TRUE(Eventually([] { return CameraManager::X().UnavailableDevices().empty(); }));
}

TEST_F(UsbFaults, ADeviceThatNeverAnswersIsDisconnectedWhileTheOthersCapture) {
  Play(SceneOfSpots({BenchCamera(1, 12), BenchCamera(2, 12)}), {"mute 2"});
  // The mute camera is listed at first and disappears later, so the count goes from 2 to 1 while
  // the other one captures.
  EXPECT_EQ(Vistrel::CameraList().Count(), 2);
  HeldCamera other(1);
  other->Start();
  EXPECT_FALSE(other.Unbroken(5).empty());
  EXPECT_TRUE(Eventually([] { return Vistrel::CameraList().Count() == 1; }));
  EXPECT_FALSE(other.Unbroken(5).empty());

  Order("unmute", 2);
  EXPECT_TRUE(ComesUpWhenLookedFor(2));
  HeldCamera late(2);
  late->Start();
  EXPECT_FALSE(late.Unbroken(5).empty());
}

// The Pointiva4 starts its readers anew with every initialisation.
TEST_F(UsbFaults, ACameraOutlivesAnAbortedDataPipeAndItsLastRelease) {
  Play(SceneOfSpots({BenchCamera(1, 8), BenchCamera(2, 12)}));
  // Each serial comes twice, and the handle ends with each pass, so the second turn opens a camera
  // that had already been released after an abort.
  for (const std::uint32_t serial : {1, 2, 1, 2}) {
    HeldCamera camera(serial);
    camera->Start();
    EXPECT_FALSE(camera.Unbroken(3).empty()) << camera->Name();
    camera->Internal_AbortDataPipe();
    camera->Internal_ResetDataPipe();
    EXPECT_FALSE(camera.Unbroken(3).empty()) << camera->Name();
  }
}

// Holds a camera back, as the synchroniser does with one that has got ahead of the others.
struct HoldingModule : Vistrel::cCameraModule {
  bool IsAhead(Vistrel::FrameCamera* /*camera*/) override { return holds; }
  void PrePostFrame(Vistrel::FrameCamera* /*camera*/, Vistrel::Frame* frame) override {
    // Reduced to 0 to 255 to be comparable with the numbers from SentFrames; frame 260 is kept as
    // 4.
    ids.push_back(frame->FrameID() % 256);
    ++frames;
  }

  std::atomic<bool> holds = false;
  std::atomic<int> frames = 0;
  std::vector<int> ids;  // the camera's thread's, until the module is removed
};

TEST_F(UsbFaults, ACameraThatIsAheadWaitsAndLosesNothing) {
  Play(SceneOfSpots(
      {BenchCamera(1, 12), BenchCamera(2, 16), BenchCamera(2, 16, 1), BenchCamera(2, 16, 2)}));
  for (const sim::SceneCamera& entry : scene_.cameras) {
    HeldCamera camera(entry.serial);
    camera->Start();
    EXPECT_FALSE(camera.Unbroken(3).empty());
    HoldingModule module;
    camera->AttachModule(&module);
    module.holds = true;
    int seen = 0;
    // The hold has taken effect once no frame arrives during 50 ms although data is waiting. The
    // count is noted anew in each attempt, so frames already on their way merely cause another
    // try.
    EXPECT_TRUE(Eventually([&] {
      seen = module.frames;
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      return module.frames == seen && camera->HasWaitingData();
    })) << camera->Name();
    module.holds = false;
    EXPECT_TRUE(Eventually([&] { return module.frames > seen + 10; }));
    // The ids are a plain vector filled by the camera's thread, so the module must be removed
    // before they are read.
    camera->RemoveModule(&module);
    const std::vector<int> sent = SentFrames();
    // The received ids must occur in the sent ones as one unbroken run. With 4, 5, 6, 7 sent,
    // receiving 4, 5, 7 finds no match, and search returns an empty range.
    EXPECT_FALSE(std::ranges::search(sent, module.ids).empty()) << camera->Name();
  }
}

TEST_F(UsbFaults, ADamagedBlockGivesAnInvalidFrameAndTheNextOneIsWhole) {
  Play(
      SceneOfSpots({BenchCamera(1, 6), BenchCamera(2, 9), BenchCamera(3, 12), BenchCamera(4, 21)}));
  for (const sim::SceneCamera& entry : scene_.cameras) {
    HeldCamera camera(entry.serial);
    // Without this the damaged frame would not be delivered, and the wait for it below would have
    // nothing to find.
    camera->SendInvalidFrames(true);
    camera->SetVideoType(eVideoMode::kSegment);
    Order("damage", entry.serial, "1000000");
    camera->Start();
    EXPECT_TRUE(camera.Next(eVideoMode::kNone).invalid) << camera->Name();
    Order("damage", entry.serial, "0");
    EXPECT_TRUE(ShowsSpots(camera.Next(eVideoMode::kSegment), TrueSpots(scene_, entry), 0.5));
  }
}

}  // namespace
