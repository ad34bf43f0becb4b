#include "camera-library/devices/device_images.h"

namespace Vistrel {

std::vector<std::uint8_t> DeviceImage(std::string_view name, std::size_t size) {
  std::uint32_t state = 2166136261u;
  for (const char letter : name) state = (state ^ static_cast<std::uint8_t>(letter)) * 16777619u;
  std::vector<std::uint8_t> image(size);
  for (std::uint8_t& byte : image) {
    state = state * 1664525u + 1013904223u;
    byte = static_cast<std::uint8_t>(state >> 24);
  }
  return image;
}

}  // namespace Vistrel
