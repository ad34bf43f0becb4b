/*
 * Writes a device's place and ids as a path, and reads the place back from it; the ids are not
 * parsed.
 */
#include "camera-library/devices/usb/usb_path.h"

#include <charconv>
#include <cstdio>

namespace Vistrel {
namespace {

constexpr std::string_view kUsbScheme = "usb:";

}  // namespace

std::string UsbPlaceText(const UsbPlace& place) {
  std::string text = std::to_string(place.bus);
  char separator = '-';
  for (const int port : place.ports) {
    text += separator;
    text += std::to_string(port);
    separator = '.';
  }
  return text;
}

std::string UsbIDText(UsbID id) {
  char text[32];
  std::snprintf(text, sizeof text, "vid_%04x&pid_%04x", id.vendor, id.product);
  return text;
}

std::string UsbPath(const UsbPlace& place, UsbID id) {
  return std::string(kUsbScheme) + UsbPlaceText(place) + '#' + UsbIDText(id);
}

std::optional<UsbPlace> ParseUsbPath(std::string_view path) {
  if (!path.starts_with(kUsbScheme)) return std::nullopt;
  const char* const end = path.data() + path.size();
  UsbPlace place;
  auto read = std::from_chars(path.data() + kUsbScheme.size(), end, place.bus);
  // Each round skips one separator, whichever it is, and reads a port. For
  // usb:1-2.3#vid_6b41&pid_000c that gives bus 1 and ports 2 and 3, and ends at the '#'. Without
  // digits after a separator from_chars fails, and the result is empty.
  while (read.ec == std::errc() && read.ptr != end && *read.ptr != '#') {
    read = std::from_chars(read.ptr + 1, end, place.ports.emplace_back());
  }
  if (read.ec != std::errc()) return std::nullopt;
  return place;
}

}  // namespace Vistrel
