#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "camera-library/devices/usb/usb_ids.h"

// What Camera::DevicePath gives for a USB device: "usb:1-2.3#vid_6b41&pid_000c".
namespace Vistrel {

// Where a device is plugged in.
struct UsbPlace {
  int bus = 0;
  std::vector<int> ports;  // the computer's own first, then that of each hub on the way
};

std::string UsbPlaceText(const UsbPlace& place);  // "1-2.3"
std::string UsbIDText(UsbID id);                  // "vid_6b41&pid_000c"
std::string UsbPath(const UsbPlace& place, UsbID id);
// Empty for the path of a device that isn't on USB.
std::optional<UsbPlace> ParseUsbPath(std::string_view path);

}  // namespace Vistrel
