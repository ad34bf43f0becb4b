#pragma once

#include "camera-library/devices/ethernet/ethernet_camera.h"

namespace Vistrel {

// The Ethernet camera with 2048 x 2048 pixels. Its greyscale images arrive in pieces of the small
// camera's rows, and are too long for a frame's packet copy.
class CameraRev26 : public CameraRev11 {
 public:
  static constexpr int kImagePixels = 2048;  // in both directions

  // Its lens is taken to see as much as the small camera's. A photograph of a lit room takes up to
  // half a megabyte.
  CameraRev26()
      : CameraRev11({.firmware = {"camerarev26.ebin", 56040},
                     .fpga = {"camerarev26.ebit", 304048},
                     .image_pixels = kImagePixels,
                     .focal_length = 1910,
                     .longest_message = Frame::kMaxPacketBytes}) {}
  ~CameraRev26() override { StopActivity(); }

  void Internal_PopulateKnownConfigInfo() override {}
  void Internal_InitializeCamera() override {
    SetUpDevice();
    SetModelName(IsFilterSwitchAvailable() ? "Gyrfalcon FS" : "Gyrfalcon");
    AnnounceDevice();
  }
};

}  // namespace Vistrel
