#pragma once

#include <cstddef>
#include <cstdint>

// The datagrams between the host and an assigned Ethernet camera. All fields are little-endian.
// Each datagram begins with its type (16 bits), flags and a sequence number.
namespace wire {

constexpr std::size_t kHeaderSize = 4;
constexpr std::size_t kFlagsOffset = 2;
constexpr std::size_t kValueOffset = 4;  // of most host messages: one 32-bit value
constexpr std::size_t kIdentitySize = 16;

enum Flags : std::uint8_t {
  // Both bits: the command with the datagram's sequence number has arrived.
  kAcknowledgement = 0x28,
  // Both bits: an answer to the oldest command that waits for one.
  kResponse = 0xA0,
  kFromHost = 0x80,
  kReceipt = 0x90,
};

// Host to camera.
enum HostMessage : std::uint16_t {
  kEcho = 0,
  kLoadFPGA = 2,
  kFactorySettings = 5,
  kRun = 6,
  kFrameRate = 10,
  kExposure = 11,
  kBrightness = 12,
  kThreshold = 13,
  kNumeric = 14,
  kIRFilter = 15,
  kBlockingMask = 16,
  kVideoType = 17,
  kWriteRegister = 18,
  kReadRegister = 19,
  kFlashFirmware = 21,
  kLoadFirmware = 22,
  kDeviceLevel = 23,
  kQuietMode = 24,
  kStatusRequest = 28,
  kConsoleLine = 30,
  kMJPEGQuality = 31,
  kHibernation = 33,
  kWriteSPI = 35,
  kFirstObjectModeSetting = 36,
  kContinuousIR = 43,
  kExternalSync = 44,
  kSyncSettings = 51,
  kRecordingState = 52,
};

// Camera to host.
enum DeviceMessage : std::uint16_t {
  kTelemetry = 7,
  kDebugText = 25,
  kButton = 27,
  kLastResponseType = 99,
  kSegmentFrame = 0x1000,
  kGrayscaleFrame = 0x1001,
  kPrecisionFrame = 0x1002,
  kMJPEGFrame = 0x1003,
  kObjectFrame = 0x1005,
  kWholeMessage = 0x2000,
  kSyncDeviceStatus = 0x3000,
};

// The steps of an upload, and of a blocking-mask update.
enum UploadStep : std::int32_t { kBegin = 1, kData = 2, kEnd = 3 };
constexpr std::size_t kUploadHeaderSize = 16;
constexpr std::size_t kUploadChunkSize = 1448;

enum MaskStep : std::int32_t { kEnableMask = 4, kDisableMask = 5, kClearMask = 6 };
enum ResetKind : std::int32_t { kHardReset = 2, kSoftReset = 4 };

// Constants that the device's firmware expects.
constexpr std::uint32_t kQuietModeGuard = 0x51A7C0DE;
constexpr std::uint32_t kFPGAUploadMarker = 0x4B4E5452;
constexpr std::size_t kLargestMarkedFPGAImage = 1464320;

// Telemetry.
constexpr std::size_t kTelemetrySize = 32;
constexpr std::size_t kTelemetryMasterMAC = 4;
constexpr std::size_t kTelemetryIsMaster = 10;
constexpr std::size_t kTelemetryTemperature = 12;
constexpr std::size_t kTelemetryFanSpeed = 16;  // in eighths
constexpr std::size_t kTelemetryBootLoader = 20;
constexpr std::size_t kTelemetryFirmware = 24;
constexpr std::size_t kTelemetryFPGA = 28;

// The synchronisation device's status. Periods count in 10 ns.
constexpr std::size_t kStatusSize = 64;
constexpr std::size_t kStatusLength = 2;  // 16 bits; all other fields have 32
constexpr std::size_t kStatusFrameID = 4;
constexpr std::size_t kStatusLocked = 8;
constexpr std::size_t kStatusTimeCodeValid = 12;
constexpr std::size_t kStatusTimeCode = 16;
constexpr std::size_t kStatusSubFrame = 20;
constexpr std::size_t kStatusInputPeriods = 24;  // six of them
constexpr std::size_t kStatusRecording = 48;
constexpr std::size_t kStatusLockSource = 52;
constexpr std::size_t kStatusLockPeriod = 56;
constexpr std::size_t kStatusRatesUpdated = 60;

// Frame data comes in fragments: a word with the fragment's index, and in its top bit alone the
// mark of the last one.
constexpr std::uint16_t kLastFragment = 0x8000;
constexpr std::uint16_t kFragmentIndex = 0x7FFF;
constexpr std::size_t kFragmentWordOffset = 18;
constexpr std::size_t kFrameIDOffset = 20;
constexpr std::size_t kFragmentHeaderSize = 24;
constexpr std::size_t kGrayscaleFragmentWordOffset = 2;
constexpr std::size_t kGrayscaleFragmentHeaderSize = 22;

}  // namespace wire
