#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Vistrel {

// The firmware and FPGA images that devices load at start are their maker's and don't come with
// this library. This makes what is sent in their place: bytes of the image's exact size, always the
// same for one name, so that sizes, chunks and checksums are those of a real upload. A device that
// needs its real image gets it from the override file of its model.
std::vector<std::uint8_t> DeviceImage(std::string_view name, std::size_t size);

// The image of one model.
struct ImageSource {
  const char* override_file;         // in the working directory; null when the model has none
  std::size_t size;                  // bytes of the built-in image
  const char* name = override_file;  // of the built-in image
};

struct LoadedImage {
  std::vector<std::uint8_t> bytes;
  bool custom;        // from the override file
  double difference;  // from the built-in image, as a share of its bytes
};

// An empty file counts as none.
bool HasOverrideFile(const ImageSource& source);
// The override file, or else the built-in image.
LoadedImage LoadDeviceImage(const ImageSource& source);
// Empty when the file can't be read.
std::vector<std::uint8_t> ReadImageFile(const std::string& file_name);

}  // namespace Vistrel
