#include "camera-library/devices/device_classes.h"

#include <algorithm>
#include <iterator>

#include "camera-library/core/frames/camera_traits.h"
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
  int revision;
  Camera* (*make)();
};

template <typename Class>
constexpr DeviceClass ClassFor(int revision) {
  return {revision, []() -> Camera* { return new Class; }};
}

constexpr DeviceClass kClasses[] = {
    ClassFor<UsbCamera>(0),    ClassFor<CameraRev4>(4),   ClassFor<CameraRev5>(5),
    ClassFor<CameraRev6>(6),   ClassFor<CameraRev7>(7),   ClassFor<CameraRev8>(8),
    ClassFor<CameraRev9>(9),   ClassFor<CameraRev11>(11), ClassFor<CameraRev12>(12),
    ClassFor<CameraRev13>(13), ClassFor<CameraRev14>(14), ClassFor<CameraRev15>(15),
    ClassFor<CameraRev16>(16), ClassFor<CameraRev17>(17), ClassFor<CameraRev18>(18),
    ClassFor<CameraRev21>(21), ClassFor<CameraRev23>(23), ClassFor<CameraRev24>(24),
    ClassFor<CameraRev25>(25), ClassFor<CameraRev26>(26), ClassFor<CameraRev27>(27),
};

Camera* NewOfRevision(int revision) {
  const auto found = std::ranges::find(kClasses, revision, &DeviceClass::revision);
  return found != std::end(kClasses) ? found->make() : nullptr;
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
  const auto traits = std::ranges::find(kCameraTraits, device_type, &CameraTraits::device_type);
  if (traits == std::end(kCameraTraits)) return {};
  const bool is_alternate = alternate_firmware && traits->alternate_revision != 0;
  Camera* const device =
      NewOfRevision(is_alternate ? traits->alternate_revision : traits->revision);
  if (device == nullptr) return {};
  auto* const bar = dynamic_cast<CameraRev16*>(device);
  const std::vector<Camera*> devices =
      bar != nullptr ? WithChildren(*bar, input) : std::vector{device};
  device->SetName(default_name);
  device->AttachInput(&input);
  return devices;
}

Camera* NewCameraOfRevision(int revision) {
  return TraitsOf(revision).stands_alone ? NewOfRevision(revision) : nullptr;
}

}  // namespace Vistrel
