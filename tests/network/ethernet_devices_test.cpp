/*
 * Tests the camera library against devices that are simulated on a loopback network. The bench
 * runs the simulation in a thread and then starts the camera manager, which finds the devices as
 * it would on a real network; orders to the simulation change what a device does, and its events
 * tell what the device received. The tests cover the synchronisation device, the large camera and
 * a single small one. Frames and groups are counted references, so the code that fetches one also
 * releases it.
 */
#include <gmock/gmock.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <thread>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/devices/startup_settings.h"
#include "camera-library/devices/sync_settings.h"
#include "tests/usb/testing/usb_bench.h"
#include "tools/simulated-cameras/frame_clock.h"
#include "tools/simulated-cameras/simulation.h"

namespace {

using Vistrel::CameraManager;

class EthernetBench : public UsbBench {
 protected:
  static constexpr std::uint32_t kSyncDevice = 2001;  // of the scene "sync"
  static constexpr std::uint32_t kLargeCamera = 3001;

  // The manager goes first, while the devices can still answer it. The write to stop_ then ends
  // Run(), and only after the join may the descriptor be closed, because the thread uses it until
  // then. A test that never played a scene has no thread to join.
  ~EthernetBench() override {
    CameraManager::DestroyInstance();
    eventfd_write(stop_, 1);
    if (player_.joinable()) player_.join();
    close(stop_);
  }

  void PlayOnEthernet(sim::Scene scene) {
    scene_ = std::move(scene);
    simulation_.emplace(scene_, sim::kUsualBroadcastAddress, Reporter());
    player_ = std::thread([this] { simulation_->Run(-1, stop_); });
    // The adapter and the setting have to be in place before the manager comes up in the last
    // line, and the simulated devices are started before it too.
    setenv("VISTREL_NETWORK_ADAPTERS", "127.13.0.1/24", 1);
    cVistrelStartupSettings::X().EnableEthernetDevices(true);
    CameraManager::X();
  }

  void Tell(const std::string& order) {
    EXPECT_EQ(sim::SendOrder(order, sim::kUsualBroadcastAddress), "") << order;
  }

  // The device has got a built-in firmware of this size, and the override file for its FPGA.
  void ExpectImages(std::uint32_t serial, int firmware_size) {
    // A failed assertion leaves only this helper; the calling test goes on. The firmware comes
    // first and the override file second, which is recognised by its checksum.
    ASSERT_TRUE(Eventually([&] { return Events("upload", serial).size() == 2; }));
    const std::vector<nlohmann::json> uploads = Events("upload", serial);
    EXPECT_EQ(uploads[0]["length"], firmware_size);
    EXPECT_EQ(uploads[1]["crc32"], crc32(0, image_.data(), image_.size()));
  }

  // Waits for a frame of which that is true.
  template <typename Condition>
  static bool Shows(Vistrel::Camera& device, Condition&& condition) {
    // Polls until a frame meets the condition; having no frame yet is no failure. The result is
    // kept before the release, since the frame mustn't be touched after it, and the release
    // happens whether the condition was met or not.
    return Eventually([&] {
      Vistrel::Frame* const frame = device.GetLatestFrame();
      if (frame == nullptr) return false;
      const bool met = condition(*frame);
      frame->Release();
      return met;
    });
  }

  const sim::Bytes image_ = RandomBytes(5000);

 private:
  const int stop_ = eventfd(0, EFD_CLOEXEC);
  std::optional<sim::Simulation> simulation_;
  std::thread player_;
};

class SyncDeviceBench : public EthernetBench {
 protected:
  SyncDeviceBench() {
    // The file must lie there before the manager meets the device. image_ belongs to the base
    // class and is therefore filled already.
    WriteFile("camerarev23.ebit", image_);
    sim::Scene scene = ShippedScene("sync");
    scene.cameras.resize(2);
    PlayOnEthernet(scene);
  }
};

TEST_F(SyncDeviceBench, ItIsTheAuthorityAndTellsTimecodeAndRecording) {
  // The library knows the device by its serial number with the two top bits set, here 0xC00007D1,
  // while the simulation's orders and events use the plain 2001.
  HeldCamera device(0xC0000000 | kSyncDevice);
  EXPECT_EQ(device->Name(), "Tempolink HM2001");
  ExpectImages(kSyncDevice, 41088);
  CameraManager& manager = CameraManager::X();
  EXPECT_EQ(Vistrel::HardwareDeviceList().Count(), 1);
  EXPECT_EQ(manager.SyncDeviceName(), "Tempolink HM2001");
  EXPECT_TRUE(manager.GetSyncFeatures().inputMonitor);
  const HeldCamera first(1001), second(1002);
  EXPECT_TRUE(Eventually([&] { return device->FrameRate() == 120 && device->Exposure() == 500; }));

  device.LeaveFramesToOthers();
  device->Start();
  // The value 2^30 stands here as long as no signal has been put on the input; the next test sees
  // a real period in its place.
  EXPECT_TRUE(Shows(*device, [](auto& frame) {
    return frame.IsSynchInfoValid() && !frame.IsTimeCodeValid() && !frame.IsExternalLocked() &&
           !frame.IsRecording() && frame.SyncInputPeriod(2) == 1u << 30;
  }));
  Tell("timecode 2001 01:02:03:04");
  // Each part of the timecode takes one byte, with the hours in the highest.
  EXPECT_TRUE(
      Shows(*device, [](auto& frame) { return frame.TimeCode().timeCodeWord == 0x01020304; }));

  const auto records = [](auto& frame) { return frame.IsRecording(); };
  manager.UpdateRecordingBit(true);
  EXPECT_TRUE(Shows(*device, records));
  // With a trigger source chosen, the bit that the program has set no longer counts, so the
  // recording ends until the device itself is told to record.
  manager.ApplySyncSettings({.mode = eSyncMode::kCustom, .recordTriggerSource = 11});
  EXPECT_TRUE(Shows(*device, std::not_fn(records)));
  Tell("record 2001 on");
  EXPECT_TRUE(Shows(*device, records));
}

TEST_F(SyncDeviceBench, ItAndTheCamerasFormGroupsAtTheRateOfTheChosenInput) {
  HeldCamera device(0xC0000000 | kSyncDevice), first(1001), second(1002);
  Tell("input 2001 lo-z 50");
  CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kCustom, .inputSource = 9});
  ASSERT_TRUE(Eventually([&] { return Events("synchronisation", kSyncDevice).size() == 3; }));
  Vistrel::cModuleSync synchroniser;
  synchroniser.SetFrameRate(50);
  for (HeldCamera* held : {&device, &first, &second}) {
    held->LeaveFramesToOthers();
    // The second argument comes back with each frame of a group: 1 marks the synchronisation
    // device, 0 the cameras.
    synchroniser.AddCamera(&**held, held == &device);
    (*held)->Start();
  }

  const auto present_frame = [] { return sim::FrameAt(std::chrono::steady_clock::now(), 50); };
  const std::uint64_t start = present_frame() - 1;
  int in_a_row = 0, last_id = 0;
  EXPECT_TRUE(Eventually([&] {
    Vistrel::FrameGroup* const group = synchroniser.GetFrameGroup();
    if (group == nullptr) return false;
    const bool whole = group->Count() == 3 && group->Mode() == Vistrel::FrameGroup::kHardware;
    for (int i = 0; i < group->Count(); ++i) {
      Vistrel::Frame* const frame = group->GetFrame(i);
      if (group->GetFrameUserData(i) == 1) {
        // At 50 Hz a period lasts 20 ms, so 2000000 means steps of 10 ns.
        EXPECT_EQ(frame->SyncInputPeriod(2), 2000000u);
        EXPECT_TRUE(frame->IsExternalLocked());
        EXPECT_EQ(frame->LockFrequency(), 50);
        // Counts groups without a gap, judged by the device's frame. After number 7, number 8 adds
        // one, but a 10 after it sets the count back to 0, as does a group that lacks a camera or
        // wasn't formed by hardware.
        in_a_row = whole && frame->FrameID() == last_id + 1 ? in_a_row + 1 : 0;
        last_id = frame->FrameID();
      }
      // GetFrame() gives a reference of its own, to be released besides the group's.
      frame->Release();
    }
    group->Release();
    return in_a_row == 15;
  }));
  // Frame numbers start again after kFrameNumbers, hence the remainder. The last frame may be no
  // further from the start than the clock has moved since, so no frame is numbered ahead of its
  // time.
  EXPECT_LE((last_id - start) % sim::kFrameNumbers, present_frame() - start);
  synchroniser.RemoveAllCameras();
}

// A photograph takes several hundred kilobytes, many times what the markers take on black.
TEST_F(EthernetBench, TheLargeCameraShowsALitRoom) {
  sim::SceneCamera large;
  large.serial = kLargeCamera;
  large.revision = 26;
  large.model.lens = {2048, 2048, 740, 740, 1024, 1024, 0, 0, 0};
  large.model.light = 1;
  const sim::Scene scene = SceneOfSpots({large});
  WriteFile("camerarev26.ebit", image_);
  PlayOnEthernet(scene);
  // Drawn with the same light as the camera model has, 1, and from the same spots. Put through the
  // same lossy compression, it can be compared with the camera's picture byte for byte.
  sim::SpotImage picture(2048, 2048, 1);
  for (const sim::Sighting& spot : TrueSpots(scene, large)) picture.Draw(spot);

  HeldCamera camera(kLargeCamera);
  camera->SetFrameRate(30);
  camera->SetVideoType(eVideoMode::kMJPEG);
  camera->SetMJPEGQuality(100);
  camera->Start();
  const sim::Bytes expected = ThroughJpegPrograms(picture, Vistrel::MJPEGHighQualityQuantTable);
  EXPECT_TRUE(camera.Watch([&](const SeenFrame& frame) { return frame.pixels == expected; }));
}

TEST_F(EthernetBench, TheLargeCameraUsesAllOfItsPixels) {
  sim::SceneCamera large;
  large.serial = kLargeCamera;
  large.revision = 26;
  large.model.lens = {2048, 2048, 740, 740, 1024, 1024, 0, 0, 0};
  sim::Scene scene = SceneOfSpots({large});
  // The lens has a focal length of 740 pixels and its centre at 1024. A marker at a depth of 1.85
  // m has to be 976 / 740 * 1.85 = 2.44 m off the axis to appear at pixel 2000, close to the edge
  // at 2047.
  constexpr double kCorner = (2000 - 1024) / 740.0 * 1.85;  // metres
  std::get<sim::Body>(scene.items[0].shape).markers.back() = {kCorner, -kCorner, 1.85};
  std::vector<sim::Sighting> spots = TrueSpots(scene, large);
  ASSERT_NEAR(spots.back().centre.y, 2000, 0.01);
  WriteFile("camerarev26.ebit", image_);
  PlayOnEthernet(scene);

  HeldCamera camera(kLargeCamera);
  EXPECT_EQ(camera->Name(), "Gyrfalcon FS #3001");
  EXPECT_EQ(camera->PhysicalPixelWidth(), 2048);
  ExpectImages(kLargeCamera, 56040);
  camera->SetFrameRate(30);
  camera->Start();
  // Frames of the earlier mode may still be under way, so it waits for one of the mode just set.
  const auto next = [&](eVideoMode mode) {
    camera->SetVideoType(mode);
    return camera.Next(mode);
  };
  EXPECT_TRUE(ShowsSpots(next(eVideoMode::kObject), spots, 0.1));
  EXPECT_TRUE(ShowsSpots(next(eVideoMode::kPrecision), spots, 0.1));
  EXPECT_TRUE(ShowsSpots(next(eVideoMode::kSegment), spots, 0.5));

  sim::SpotImage picture(2048, 2048);
  for (const sim::Sighting& spot : spots) picture.Draw(spot);
  EXPECT_TRUE(next(eVideoMode::kMJPEG).pixels ==
              ThroughJpegPrograms(picture, Vistrel::MJPEGStandardQualityQuantTable));
  camera->SetVideoType(eVideoMode::kGrayscale);
  // A busy machine may lose a piece of one image, which then has a white stripe.
  EXPECT_TRUE(camera.Watch(
      [&](const SeenFrame& frame) { return std::ranges::equal(frame.pixels, picture.pixels()); }));

  // This camera's blobs aren't tested against the mask here, so only the device can hide one.
  next(eVideoMode::kSegment);
  // The rectangle reaches 10 pixels to each side of (2000, 2000) and so hides the marker moved
  // there. That one is last in the list, which is why the last spot is dropped from those
  // expected.
  camera->AddBlockingRectangle(1990, 1990, 2010, 2010);
  camera->UpdateBlockingMask();
  spots.pop_back();
  // Watches several frames, because those taken before the mask arrived still show the marker.
  EXPECT_TRUE(
      camera.Watch([&](const SeenFrame& frame) { return !!ShowsSpots(frame, spots, 0.5); }));
}

class OneCamera : public EthernetBench {
 protected:
  static constexpr std::uint32_t kSerial = 1001;

  OneCamera() {
    sim::Scene scene = ShippedScene("small");
    scene.cameras.resize(1);
    PlayOnEthernet(scene);
  }
};

TEST_F(OneCamera, IsInitializedWhenItHasItsImagesThoughAcknowledgementsAreLost) {
  Tell("lose-acknowledgement 1001 2");
  ASSERT_TRUE(
      Eventually([] { return IsListed(kSerial) && CameraManager::X().AreCamerasInitialized(); }));
  // There is one upload for each of the two images; an image whose acknowledgement was lost
  // mustn't count as a further one.
  EXPECT_EQ(Events("upload", kSerial).size(), 2u);
}

// The device compresses its whole image.
TEST_F(OneCamera, ShowsCompressedPicturesWhateverItsWindow) {
  HeldCamera camera(kSerial);
  camera.LeaveFramesToOthers();
  camera->SetWindow(100, 200, 599, 479);
  camera->SetVideoType(eVideoMode::kMJPEG);
  camera->Start();
  EXPECT_TRUE(Shows(*camera, [](Vistrel::Frame& frame) {
    constexpr int kSide = 832;
    if (frame.FrameType() != eVideoMode::kMJPEG) return false;
    Vistrel::Bitmap shown(kSide, kSide, kSide, Vistrel::Bitmap::kDepth8);
    frame.Rasterize(shown);
    const std::uint8_t* const image = frame.GetGrayscaleData();
    const std::uint8_t* const end = image + frame.GetGrayscaleDataSize();
    // Two black pictures would be equal as well, so a bright pixel is required first. The
    // comparison covers the whole image and not just the window set above.
    return *std::max_element(image, end) > 200 && std::equal(image, end, shown.GetBits());
  }));
}

TEST_F(OneCamera, DeliversAsSoonAsARunningOneIsAddedToASynchroniser) {
  Vistrel::Camera* camera = nullptr;
  ASSERT_TRUE(Eventually([&] {
    camera = CameraManager::X().GetCameraBySerial(kSerial);
    return camera != nullptr;
  }));
  camera->Start();
  Vistrel::cModuleSync synchroniser;
  for (int i = 0; i < 2; ++i) {
    // The camera runs without anybody taking its frames, until none is left to fill. This is the
    // state in which it is added, and from which delivery has to recover.
    EXPECT_TRUE(Eventually([&] { return camera->AvailableFrames() == 0; }))
        << "nobody fetches them";
    // The second round adds the camera again after its removal, when it has run dry once more.
    synchroniser.AddCamera(camera, 0);
    int groups = 0;
    EXPECT_TRUE(Eventually([&] {
      if (Vistrel::FrameGroup* const group = synchroniser.GetFrameGroup()) {
        ++groups;
        group->Release();
      }
      return groups == 50;
    }));
    synchroniser.RemoveCamera(camera);
  }
  synchroniser.ReclaimDanglingReferences();
  // The reference came from GetCameraBySerial() directly, so it is given back by hand.
  camera->Release();
}

}  // namespace
