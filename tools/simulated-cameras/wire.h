#pragma once

// The cameras' side of the wire: message numbers, flags and little-endian fields.
// Nothing here is shared with the host's code, so that a slip on either side shows.

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace simulated_cameras {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

// Cameras and host both use it: the host for discovery, an assigned camera for everything.
inline constexpr std::uint16_t kDevicePort = 13013;

enum MessageType : std::uint16_t {
  kEcho = 0,
  kFpgaUpload = 2,
  kDiscovery = 4,
  kFactorySettings = 5,
  kStartStop = 6,
  kTelemetry = 7,
  kFrameRate = 10,
  kThreshold = 13,
  kBlockingMask = 16,
  kVideoType = 17,
  kRegisterWrite = 18,
  kFirmwareFlash = 21,
  kFirmwareUpload = 22,
  kDeviceLevel = 23,
  kQuietMode = 24,
  kStatusRequest = 28,
  kConsoleLine = 30,
  kMjpegQuality = 31,
  kStatusResponse = 32,
  kHibernation = 33,
  kSerialBusWrite = 35,
  kExternalRate = 44,
  kSynchronisation = 51,
  kRecordingState = 52,
  kSegmentFrame = 0x1000,
  kGreyscaleFrame = 0x1001,
  kPrecisionFrame = 0x1002,
  kMjpegFrame = 0x1003,
  kObjectFrame = 0x1005,
  kSyncStatus = 0x3000,
};

// Values at offset 4 of discovery messages.
enum DiscoveryKind : std::uint32_t { kAnnounce = 1, kAssign = 2, kReady = 3, kBeacon = 6 };

// Values at offset 4 of device-level messages.
enum DeviceLevelKind : std::uint32_t { kAnnounceRequest = 1, kHardReset = 2, kSoftReset = 4 };

// Values at offset 4 of upload messages.
enum UploadStep : std::uint32_t { kUploadBegin = 1, kUploadChunk = 2, kUploadEnd = 3 };

// Values at offset 4 of blocking-mask messages.
enum MaskStep : std::uint32_t {
  kMaskBegin = 1,
  kMaskData = 2,
  kMaskEnd = 3,
  kMaskEnable = 4,
  kMaskDisable = 5,
  kMaskClear = 6,
};

inline constexpr std::uint8_t kHostFlag = 0x10;  // set in whatever a host sends to a camera
inline constexpr std::uint8_t kReceiptFlags = 0x90;
inline constexpr std::uint8_t kAcknowledgeFlags = 0x28;
inline constexpr std::uint8_t kResponseFlags = 0xA0;

inline constexpr std::size_t kDiscoverySize = 48;
inline constexpr std::size_t kIdentitySize = 16;

// Frames per second that a device can run at.
inline bool IsFrameRate(float rate) { return rate >= 1 && rate <= 1000; }

// Fields that lie beyond the end of a datagram read as 0.
template <typename Integer>
Integer ReadInteger(ByteView bytes, std::size_t offset) {
  Integer value = 0;
  for (std::size_t i = 0; i < sizeof(Integer) && offset + i < bytes.size(); ++i) {
    value |= static_cast<Integer>(static_cast<Integer>(bytes[offset + i]) << (8 * i));
  }
  return value;
}
inline std::uint16_t Read16(ByteView bytes, std::size_t offset) {
  return ReadInteger<std::uint16_t>(bytes, offset);
}
inline std::uint32_t Read32(ByteView bytes, std::size_t offset) {
  return ReadInteger<std::uint32_t>(bytes, offset);
}

// The field must lie within the bytes.
template <typename Integer>
void WriteInteger(std::span<std::uint8_t> bytes, std::size_t offset, Integer value) {
  for (std::size_t i = 0; i < sizeof(Integer); ++i) {
    bytes[offset + i] = static_cast<std::uint8_t>(value >> (8 * i));
  }
}
inline void Write16(std::span<std::uint8_t> bytes, std::size_t offset, std::uint16_t value) {
  WriteInteger(bytes, offset, value);
}
inline void Write32(std::span<std::uint8_t> bytes, std::size_t offset, std::uint32_t value) {
  WriteInteger(bytes, offset, value);
}

inline void Append16(Bytes& bytes, std::uint16_t value) {
  bytes.resize(bytes.size() + 2);
  Write16(bytes, bytes.size() - 2, value);
}
inline void Append32(Bytes& bytes, std::uint32_t value) {
  bytes.resize(bytes.size() + 4);
  Write32(bytes, bytes.size() - 4, value);
}

}  // namespace simulated_cameras
