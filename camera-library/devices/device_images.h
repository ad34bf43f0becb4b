#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace Vistrel {

// The firmware and FPGA images that devices load at start are their maker's and don't come with
// this library. This makes what is sent in their place: bytes of the image's exact size, always the
// same for one name, so that sizes, chunks and checksums are those of a real upload. A device that
// needs its real image gets it from the override file of its model.
std::vector<std::uint8_t> DeviceImage(std::string_view name, std::size_t size);

}  // namespace Vistrel
