#include "tools/simulated-cameras/usb/usb_model.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace simulated_cameras {

const UsbModel* FindUsbModel(std::uint8_t revision) {
  using enum UsbFamily;
  static constexpr UsbModel kModels[] = {
      {4, kWholePixelTracker, 353, 288, 100, 0x6b41, 0x04},
      {5, kHalfPixelTracker, 353, 288, 120, 0x6b41, 0x05},
      {6, kGoshawk, 353, 288, 120, 0x6b41, 0x06},
      {7, kKestrel, 640, 480, 100, 0x6b41, 0x07},
      {8, kKestrel, 640, 480, 100, 0x6b41, 0x08},
      {9, kNodwise, 640, 480, 120, 0x6b41, 0x09},
      {12, kKestrelR2, 640, 480, 100, 0x6b41, 0x0c},
      {13, kHub, 0, 0, 0, 0x6b41, 0x0d},
      {14, kKestrelR2, 640, 480, 120, 0x6b41, 0x0e},
      {15, kKestrelR2, 640, 480, 120, 0x6b41, 0x0c},  // revision 12 with another FPGA image
      {16, kBar, 640, 480, 120, 0x6b41, 0x10},
      {17, kBar, 640, 480, 120, 0x6b41, 0x11},
      {18, kNodwise, 640, 480, 120, 0x6b41, 0x12},
      {21, kOsprey, 1280, 1024, 120, 0x6b41, 0x15},
      {24, kHub, 0, 0, 0, 0x6b42, 0x18},
      {25, kKestrelR2, 640, 480, 120, 0x6b42, 0x19},
      {27, kOsprey, 1280, 1024, 120, 0x6b41, 0x1b},
  };
  const auto model = std::ranges::find(kModels, revision, &UsbModel::revision);
  return model != std::end(kModels) ? model : nullptr;
}

const UsbModel& UsbModelOf(std::uint8_t revision) {
  if (const UsbModel* const model = FindUsbModel(revision)) return *model;
  throw std::runtime_error("No USB device has the revision " + std::to_string(revision) + ".");
}

}  // namespace simulated_cameras
