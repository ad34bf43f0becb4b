#include "camera-library/devices/device_images.h"

#include <filesystem>
#include <utility>

#include "camera-library/core/toolkit/utilities.h"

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

bool HasOverrideFile(const ImageSource& source) {
  return source.override_file != nullptr && !ReadImageFile(source.override_file).empty();
}

LoadedImage LoadDeviceImage(const ImageSource& source) {
  std::vector<std::uint8_t> built_in = DeviceImage(source.name, source.size);
  std::vector<std::uint8_t> custom;
  if (source.override_file != nullptr) custom = ReadImageFile(source.override_file);
  if (custom.empty()) return {std::move(built_in), false, 0};
  const double difference =
      Core::CalculateDifference(custom.data(), custom.size(), built_in.data(), built_in.size());
  return {std::move(custom), true, difference};
}

std::vector<std::uint8_t> ReadImageFile(const std::string& file_name) {
  std::error_code error;
  const std::uintmax_t size = std::filesystem::file_size(file_name, error);
  if (error) return {};
  std::vector<std::uint8_t> bytes(size);
  if (Core::LoadFile(file_name.c_str(), bytes.data(), bytes.size()) != Core::kFileLoaded) return {};
  return bytes;
}

}  // namespace Vistrel
