#include "camera-library/devices/device_classes.h"

#include <algorithm>
#include <span>

#include "camera-library/devices/ethernet/ethernet_camera.h"
#include "camera-library/devices/ethernet/large_camera.h"
#include "camera-library/devices/ethernet/sync_device.h"
#include "camera-library/devices/models/camera_bar.h"
#include "camera-library/devices/models/head_trackers.h"
#include "camera-library/devices/models/hub.h"
#include "camera-library/devices/models/kestrel_r2.h"
#include "camera-library/devices/models/nodwise5.h"
#include "camera-library/devices/models/osprey.h"

namespace Vistrel {
namespace {

struct DeviceClass {
  int key;
  Camera* (*make)();
};

template <typename Class>
constexpr DeviceClass ClassFor(int key) {
  return {key, []() -> Camera* { return new Class; }};
}

constexpr int kKestrelR2Type = 9;
constexpr int kMerlinR2Type = 12;

constexpr DeviceClass kClassesByType[] = {
    ClassFor<Camera>(0),       ClassFor<CameraRev4>(1),   ClassFor<CameraRev5>(2),
    ClassFor<CameraRev6>(3),   ClassFor<CameraRev7>(4),   ClassFor<CameraRev8>(5),
    ClassFor<CameraRev9>(6),   ClassFor<CameraRev11>(8),  ClassFor<CameraRev12>(kKestrelR2Type),
    ClassFor<CameraRev13>(10), ClassFor<CameraRev14>(11), ClassFor<CameraRev15>(kMerlinR2Type),
    ClassFor<CameraRev16>(13), ClassFor<CameraRev17>(14), ClassFor<CameraRev18>(15),
    ClassFor<CameraRev21>(16), ClassFor<CameraRev23>(18), ClassFor<CameraRev24>(19),
    ClassFor<CameraRev25>(20), ClassFor<CameraRev26>(21), ClassFor<CameraRev27>(22),
};

constexpr DeviceClass kClassesByRevision[] = {
    ClassFor<CameraRev4>(4),   ClassFor<CameraRev5>(5),   ClassFor<CameraRev6>(6),
    ClassFor<CameraRev7>(7),   ClassFor<CameraRev8>(8),   ClassFor<CameraRev9>(9),
    ClassFor<CameraRev11>(11), ClassFor<CameraRev12>(12), ClassFor<CameraRev14>(14),
    ClassFor<CameraRev15>(15), ClassFor<CameraRev16>(16), ClassFor<CameraRev17>(17),
    ClassFor<CameraRev18>(18), ClassFor<CameraRev21>(21), ClassFor<CameraRev23>(23),
    ClassFor<CameraRev26>(26),
};

Camera* NewOfClass(std::span<const DeviceClass> classes, int key) {
  const auto found = std::ranges::find(classes, key, &DeviceClass::key);
  return found != classes.end() ? found->make() : nullptr;
}

// The bar stands after its first child.
std::vector<Camera*> WithChildren(CameraRev16& bar, cInputBase& input) {
  const auto child = [&](int imager) {
    auto* const made = new CameraRev16Child;
    bar.AddChild(*made, imager, input);
    return made;
  };
  if (bar.HasThirdImager()) return {child(1), &bar, child(2)};
  return {child(2), &bar};
}

}  // namespace

std::vector<Camera*> NewDevicesOfType(int device_type, bool alternate_firmware, cInputBase& input,
                                      const char* default_name) {
  if (device_type == kKestrelR2Type && alternate_firmware) device_type = kMerlinR2Type;
  Camera* const device = NewOfClass(kClassesByType, device_type);
  if (device == nullptr) return {};
  auto* const bar = dynamic_cast<CameraRev16*>(device);
  const std::vector<Camera*> devices =
      bar != nullptr ? WithChildren(*bar, input) : std::vector{device};
  device->SetName(default_name);
  device->AttachInput(&input);
  return devices;
}

Camera* NewCameraOfRevision(int revision) { return NewOfClass(kClassesByRevision, revision); }

}  // namespace Vistrel
