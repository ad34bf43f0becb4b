#pragma once

#include "camera-library/devices/ethernet/ethernet_camera.h"

namespace Vistrel {

// The Ethernet camera with 2048 x 2048 pixels. Its greyscale images arrive in pieces of the small
// camera's rows, and are too long for a frame's packet copy.
class CameraRev26 : public CameraRev11 {
 public:
  static constexpr int kImagePixels = 2048;  // in both directions

  CameraRev26()
      : CameraRev11({{"camerarev26.ebin", 56040}, {"camerarev26.ebit", 304048}, kImagePixels}) {}
  ~CameraRev26() override { StopActivity(); }

  void Internal_PopulateKnownConfigInfo() override {}
  void Internal_InitializeCamera() override {
    SetUpDevice();
    SetModelName(IsFilterSwitchAvailable() ? "Gyrfalcon FS" : "Gyrfalcon");
    AnnounceDevice();
  }
};

}  // namespace Vistrel
