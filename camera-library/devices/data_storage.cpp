#include "camera-library/devices/data_storage.h"

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_command.h"

// The memory starts with a header: the bytes 1, 0, 0, 0 and the length of the data.
namespace {

constexpr std::size_t kHeaderSize = 8;
constexpr std::uint32_t kFormat = 1;
constexpr std::size_t kWriteChunk = 32;  // bytes
constexpr std::size_t kReadChunk = 128;  // bytes

// The bytes of one chunk of the memory; false when the device didn't answer.
bool ReadChunk(Vistrel::Camera& camera, std::size_t offset,
               std::array<std::uint8_t, kReadChunk>& chunk) {
  const auto command = std::make_shared<Vistrel::cCommand_StorageReadChunk>(
      static_cast<int>(offset), static_cast<int>(kReadChunk));
  camera.SendCommand(command);
  while (!command->IsComplete()) Core::SleepMilliseconds(1);
  if (!command->HasData()) return false;
  std::copy_n(command->Data().begin(), kReadChunk, chunk.begin());
  return true;
}

}  // namespace

int cDeviceDataStorageUSB::MaximumSize() const { return camera_.StorageMaxSize(); }

bool cDeviceDataStorageUSB::WriteData(Core::cSerializer& source) {
  const std::size_t size = source.Remaining();
  if (size > static_cast<std::size_t>(std::max(MaximumSize(), 0))) return false;

  std::vector<std::uint8_t> image((kHeaderSize + size + kWriteChunk - 1) / kWriteChunk *
                                  kWriteChunk);
  WriteLittle<std::uint32_t>(image, 0, kFormat);
  WriteLittle(image, 4, static_cast<std::uint32_t>(size));
  source.ReadData(image.data() + kHeaderSize, size);
  for (std::size_t offset = 0; offset < image.size(); offset += kWriteChunk) {
    const auto chunk = image.begin() + static_cast<std::ptrdiff_t>(offset);
    camera_.SendCommand(std::make_shared<Vistrel::cCommand_StorageWriteChunk>(
        static_cast<int>(offset), std::vector<std::uint8_t>(chunk, chunk + kWriteChunk)));
  }
  return !camera_.IsDisconnected();
}

bool cDeviceDataStorageUSB::ReadData(Core::cSerializer& destination) {
  const std::size_t maximum = static_cast<std::size_t>(std::max(MaximumSize(), 0));
  if (destination.Size() >= maximum) return false;

  // The stored length is known from the first chunk on.
  std::size_t end = kHeaderSize;
  std::vector<std::uint8_t> data;
  std::array<std::uint8_t, kReadChunk> chunk;
  for (std::size_t offset = 0; offset < end; offset += kReadChunk) {
    if (!ReadChunk(camera_, offset, chunk)) return false;
    if (offset == 0) {
      end += std::min<std::size_t>(ReadLittle<std::uint32_t>(chunk, 4), maximum);
    }
    data.insert(data.end(), chunk.begin(), chunk.end());
  }
  destination.WriteData(data.data() + kHeaderSize, end - kHeaderSize);
  return true;
}
