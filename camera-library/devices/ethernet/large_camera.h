#pragma once

#include "camera-library/devices/ethernet/ethernet_camera.h"

namespace Vistrel {

// The Ethernet camera with 2048 x 2048 pixels. Its greyscale images arrive in pieces of the small
// camera's rows, and are too long for a frame's packet copy.
class CameraRev26 : public CameraRev11 {
 public:
  static constexpr int kImagePixels = TraitsOf(26).imager.width;  // in both directions

  // A photograph of a lit room takes up to half a megabyte.
  CameraRev26()
      : CameraRev11(26, {.firmware = {"camerarev26.ebin", 56040},
                         .fpga = {"camerarev26.ebit", 304048},
                         .longest_message = Frame::kMaxPacketBytes}) {}

  void Internal_InitializeCamera() override {
    SetUpDevice();
    SetModelName(IsFilterSwitchAvailable() ? "Gyrfalcon FS" : "Gyrfalcon");
    AnnounceDevice();
  }
};

}  // namespace Vistrel
