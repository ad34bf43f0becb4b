#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace Vistrel {

struct UsbID {
  std::uint16_t vendor = 0;
  std::uint16_t product = 0;
  bool operator==(const UsbID&) const = default;
};

struct UsbProduct {
  UsbID id;
  int device_type;  // CameraManager chooses the device class by it
  const char* name;
};

// The types of the USB hub chips inside the synchronisation hubs. They get no device object; a
// camera only asks whether it hangs on one.
constexpr int kJunctraPorts = -1;
constexpr int kOrvantaPorts = -2;

// Every USB device that the library ever opens. To use a real device, enter the ids that lsusb
// shows for it, and install 70-kinetra.rules anew, which the build makes from these lines. Nobody
// else has the two vendor ids.
inline constexpr UsbProduct kUsbProducts[] = {
    {{0x6b41, 0x0007}, 4, "Kestrel"},
    {{0x6b41, 0x0006}, 3, "Goshawk"},
    {{0x6b41, 0x0008}, 5, "Pointiva4"},
    {{0x6b41, 0x0004}, 1, "Nodwise3"},
    {{0x6b41, 0x0104}, 1, "Pointiva3"},
    {{0x6b41, 0x0204}, 1, "Lumora3"},
    {{0x6b41, 0x0005}, 2, "Nodwise4"},
    {{0x6b41, 0x0009}, 6, "Nodwise5"},
    {{0x6b41, 0x0012}, 15, "Nodwise5"},
    {{0x6b41, 0x000c}, 9, "Kestrel:R2"},
    {{0x6b41, 0x000d}, 10, "Junctra"},
    {{0x6b41, 0x000e}, 11, "Merlin:Wispen"},
    {{0x6b41, 0x0010}, 13, "Merlin:Ondrel"},
    {{0x6b41, 0x0011}, 14, "Merlin:Gemel"},
    {{0x6b41, 0x0015}, 16, "Osprey"},
    {{0x6b41, 0x001b}, 22, "Osprey:Wispen"},
    {{0x6b42, 0x0018}, 19, "Orvanta Hub"},
    {{0x6b42, 0x0019}, 20, "Orvanta Merlin"},
    {{0x6b41, 0x1000}, kJunctraPorts, "Ports of a Junctra"},
    {{0x6b42, 0x1000}, kOrvantaPorts, "Ports of an Orvanta Hub"},
};

// Null for other people's devices.
inline const UsbProduct* FindUsbProduct(UsbID id) {
  const auto found = std::ranges::find(kUsbProducts, id, &UsbProduct::id);
  return found != std::end(kUsbProducts) ? found : nullptr;
}

}  // namespace Vistrel
