// The files in a camera bar's storage.
#include <algorithm>
#include <string>

#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/core/toolkit/utilities.h"
#include "camera-library/core/toolkit/zip_archive.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/models/camera_bar.h"

namespace Vistrel {
namespace {

constexpr const char* kBarCalibrationFile = "calibration.cal";

// Reads the storage as a zip archive, into which a bare calibration is put first.
bool ReadBarArchive(cDeviceDataStorageBase& storage, Core::cSerializer& archive) {
  // Fails only when the storage can't be read or the bare calibration can't be packed. Other bytes
  // are passed on unchecked, and a damaged archive shows up when a file is read from it or written
  // to it.
  if (Core::cSerializer stored; storage.ReadData(stored)) {
    std::vector<std::uint8_t> bytes(stored.Size());
    stored.ReadData(bytes.data(), bytes.size());
    // A zip archive begins with the letters PK, so these two bytes can't be mistaken for one. The
    // new archive exists in memory alone until SaveFile writes it.
    if (bytes.size() >= 2 && bytes[0] == 0xFF && bytes[1] == 0x88) {
      Core::cSerializer empty;
      return Core::WriteFileToZip(kBarCalibrationFile, empty, archive, stored);
    }
    archive.WriteData(bytes.data(), bytes.size());
    return true;
  }
  return false;
}

}  // namespace

int CameraRev16::LoadFile(std::string_view name, Core::cSerializer& destination) {
  std::lock_guard guard(storage_mutex_);
  Core::cSerializer archive;
  // The destination may hold data already, so the file's size is the growth.
  const std::size_t size_before = destination.Size();
  if (!ReadBarArchive(storage_, archive) ||
      !Core::ReadFileFromZip(std::string(name).c_str(), archive, destination)) {
    return 0;
  }
  return static_cast<int>(destination.Size() - size_before);
}

// Gives the size of the file, which may exceed that of the buffer. The other overload takes
// storage_mutex_, so it must not be held here.
int CameraRev16::LoadFile(std::string_view name, std::span<std::uint8_t> buffer) {
  Core::cSerializer file;
  const int size = LoadFile(name, file);
  file.ReadData(buffer.data(), buffer.size());
  return size;
}

// The new archive is complete in memory before the first write, so a failure up to then leaves the
// storage untouched.
bool CameraRev16::SaveFile(std::string_view name, Core::cSerializer& source) {
  std::lock_guard guard(storage_mutex_);
  Core::cSerializer archive, changed;
  if (!ReadBarArchive(storage_, archive) ||
      !Core::WriteFileToZip(std::string(name).c_str(), archive, changed, source) ||
      !storage_.WriteData(changed)) {
    return false;
  }
  // The barrier is queued behind the chunk writes, so its completion means that they have been
  // carried out. A failed write disconnects the bar, which is how the result learns of it.
  const auto written = std::make_shared<cCommand_Barrier>();
  SendCommand(written);
  while (!written->IsComplete()) Core::SleepMilliseconds(1);
  return !IsDisconnected();
}

bool CameraRev16::SaveFile(std::string_view name, Bytes data) {
  Core::cSerializer file;
  file.WriteData(data.data(), data.size());
  return SaveFile(name, file);
}

void CameraRev16::Internal_StorageReadChunk(int offset, int length) {
  WriteMessage({0x2A, offset >> 8, offset, length, offset >> 8, offset});
}

void CameraRev16::Internal_StorageWriteChunk(int offset, const std::vector<std::uint8_t>& data) {
  constexpr std::size_t kHeader = 3, kChunk = 32;  // bytes
  // The message has 35 bytes whatever the data: 5 bytes of data are followed by 27 zeros.
  std::array<std::uint8_t, kHeader + kChunk> message{0x2B, static_cast<std::uint8_t>(offset >> 8),
                                                     static_cast<std::uint8_t>(offset)};
  std::copy_n(data.begin(), std::min(data.size(), kChunk), message.begin() + kHeader);
  cInputBase* const input = input_;
  if (input == nullptr) return;
  ModuleOutgoingComm(message);
  // The input tells of a failed write on another thread, when SaveFile might have returned already.
  if (input->Write(message) == 0) IncomingDisconnect();
}

}  // namespace Vistrel
