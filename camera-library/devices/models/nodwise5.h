#pragma once

#include <mutex>
#include <vector>

#include "camera-library/devices/blob_decoding.h"
#include "camera-library/devices/usb/usb_camera.h"

namespace Vistrel {

// The Nodwise5 head tracker: 640 x 480 pixels at 120 frames a second, with status lights but
// without a numeric display. Its mask works in the library alone.
//
// Its packets have a header of four bytes (an 8-bit frame counter, an unused one, the type, a
// check) and end with the length of their payload.
class CameraRev9 : public UsbCamera {
 public:
  explicit CameraRev9(int class_revision = 9);

  int FrameIDBits() const override { return 8; }
  Frame* IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) override;

  void Internal_ReadConfigData() override;
  void Internal_PopulateKnownConfigInfo() override;
  void Internal_ParseCameraStatus(Bytes reply) override;
  void Internal_InitializeCamera() override;

  void Internal_TurnVideoOff() override;
  void Internal_TurnOffIllumination() override { WriteMessage({0x10, 0x00, 0x80}); }
  void Internal_SetExposure(int value) override;
  void Internal_SetIntensity(int value) override;
  void Internal_SetVideoType(eVideoMode mode) override;
  void Internal_SetLED(eStatusLEDs led, bool on) override;
  void Internal_SetAllLED(eStatusLEDs leds) override;
  void Internal_SetStatusIntensity(int value) override;
  void Internal_SetNumeric(bool /*on*/, int /*value*/) override {}
  void Internal_SetGrayscaleDecimation(int /*value*/) override {}
  void Internal_SetBlockingMaskChunk(int /*index*/, int /*word*/) override {}
  void Internal_ClearBlockingMask() override {}
  void Internal_EnableBlockingMask() override {}
  void Internal_DisableBlockingMask() override {}

 protected:
  ImageSource FPGAImage() const override { return {"camerarev9.bit", 36076}; }
  std::size_t FPGAChunkSize() const override { return 60; }
  void SendShutdownNotice() override { WriteMessage({0x1B}); }

  bool IsPacketValid(Bytes data) override;
  bool ValidateIncomingFrameData(Bytes data) override;
  void ReadSwitches(Bytes /*data*/) override {}
  // A packet of an unknown type gives an invalid frame.
  bool DecodePacket(Frame& frame, Bytes data) override;
  void DecodeStoredPacket(Frame& frame, Bytes data) override;
  bool ProcessSegmentPacket(Frame& frame, Bytes data) override;
  void ProcessBitPackedPacket(Frame& frame, Bytes data);
  void ProcessInterleavedGrayscale(Frame& frame, Bytes data) override;
  void ProcessPrecisionPacket(Frame& frame, Bytes data) override;
  int PrecisionIntensityLookup(std::uint8_t value) const override { return PrecisionWeight(value); }

 private:
  void WriteStatusLights();

  Setting<int> lights_{0};
  Setting<int> light_dimming_{0};          // 0 to 3
  std::mutex interleave_mutex_;            // stored packets may be decoded on any thread
  std::vector<std::uint8_t> interleaved_;  // while interleaved packets arrive
};

// The same with another FPGA.
class CameraRev18 : public CameraRev9 {
 public:
  CameraRev18() : CameraRev9(18) {}

 protected:
  ImageSource FPGAImage() const override { return {"camerarev18.bit", 36145}; }
};

}  // namespace Vistrel
