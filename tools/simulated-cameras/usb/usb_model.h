#pragma once

#include <cstdint>

namespace simulated_cameras {

// Revisions that speak alike.
enum class UsbFamily {
  kWholePixelTracker,  // words of segments in blocks of 64 bytes
  kHalfPixelTracker,   // the same in half pixels
  kGoshawk,            // segments between a header and a footer
  kNodwise,            // a header of 4 bytes, and bit-packed segments
  kKestrel,            // a header of 8 bytes
  kKestrelR2,          // with MJPEG
  kBar,                // two or three of these behind one FPGA
  kOsprey,
  kHub,
};

// What all devices of one hardware revision share.
struct UsbModel {
  std::uint8_t revision;
  UsbFamily family;
  int width;   // pixels
  int height;  // pixels
  int rate;    // frames that it counts in a second, unless something paces it
  std::uint16_t vendor;
  std::uint16_t product;
};

// Null when no USB device has the revision.
const UsbModel* FindUsbModel(std::uint8_t revision);
// Throws std::runtime_error then.
const UsbModel& UsbModelOf(std::uint8_t revision);

// The product id of the USB hub inside a synchronisation hub, which has that one's vendor id.
inline constexpr std::uint16_t kHubChipProduct = 0x1000;

}  // namespace simulated_cameras
