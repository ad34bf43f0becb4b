#pragma once

// Where a device stands between being found and being gone.
enum class eCameraState : int {
  kUninitialized = 0,
  kLoadingFirmware = 1,
  kInitializingFPGA = 2,
  kInitializingSettings = 3,
  kInitialized = 6,
  kDisconnected = 7,
  kShutdown = 8,
};

namespace Vistrel {

// The state as a user reads it; "Unknown" for a state without a text of its own.
const char* CameraStateText(eCameraState state);

}  // namespace Vistrel
