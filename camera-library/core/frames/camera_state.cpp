/*
 * Maps a device's state to a string literal, which the caller must not free; kLoadingFirmware has
 * no case here and reads "Unknown", as does a number outside the enumeration.
 */
#include "camera-library/core/frames/camera_state.h"

namespace Vistrel {

const char* CameraStateText(eCameraState state) {
  switch (state) {
    case eCameraState::kUninitialized:
      return "Uninitialized";
    case eCameraState::kInitializingFPGA:
      return "Initializing FPGA";
    case eCameraState::kInitializingSettings:
      return "Initializing Settings";
    case eCameraState::kInitialized:
      return "Initialized";
    case eCameraState::kDisconnected:
      return "Disconnected";
    case eCameraState::kShutdown:
      return "Shutdown";
    default:
      return "Unknown";
  }
}

}  // namespace Vistrel
