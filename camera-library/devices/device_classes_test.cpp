#include <gtest/gtest.h>

#include <set>

#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"

namespace Vistrel {
namespace {

TEST(CameraFactory, MakesCamerasThatWorkWithoutADeviceOrAManager) {
  for (const int revision : {4, 5, 6, 7, 8, 9, 12, 14, 15, 16, 17, 18, 21, 23, 26}) {
    const OwnedCamera camera(CameraManager::CameraFactory(revision, true, 5));
    ASSERT_NE(camera, nullptr) << revision;
    EXPECT_EQ(camera->Name(), "CameraRev" + std::to_string(revision) + " #5");
    EXPECT_EQ(camera->Width(), 640);
    const bool short_counter = revision <= 6 || revision == 9 || revision == 18;
    EXPECT_EQ(camera->FrameIDBits(), short_counter ? 8 : 24) << revision;
    camera->SetFrameRate(50);
    camera->SetFrameDecimation(1);
  }
  for (const int revision : {0, 13, 24, 25, 27}) {
    EXPECT_EQ(CameraManager::CameraFactory(revision, true, 5), nullptr);
  }
  EXPECT_FALSE(CameraManager::IsActive());
}

TEST(CameraFactory, HasAClassForEveryRevisionAndARevisionForEveryUsbDevice) {
  std::set<int> types;
  for (const CameraTraits& traits : kCameraTraits) {
    EXPECT_TRUE(types.insert(traits.device_type).second) << traits.revision;
    const OwnedCamera camera(CameraManager::CameraFactory(traits.revision, false, 0));
    EXPECT_EQ(camera != nullptr, traits.stands_alone) << traits.revision;
  }
  for (const UsbProduct& product : kUsbProducts) {
    EXPECT_TRUE(product.device_type < 0 || types.contains(product.device_type)) << product.name;
  }
}

}  // namespace
}  // namespace Vistrel
