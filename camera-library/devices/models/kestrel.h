#pragma once

#include "camera-library/devices/blob_decoding.h"
#include "camera-library/devices/usb/usb_camera.h"

namespace Vistrel {

// The Kestrel: 640 x 480 pixels at 100 frames a second, and the base of all later USB cameras.
//
// Its packets have a header of eight bytes (camera number, type, two unused ones, a 24-bit frame
// counter, a check) and end with their length. The counter runs at the imager's rate, so at lower
// rates the camera skips IDs.
class CameraRev7 : public UsbCamera {
 public:
  explicit CameraRev7(int class_revision = 7);

  // Asks the device when no packet has told it yet, and waits up to 200 ms; 0 without an answer.
  int CameraID() const override;
  void SetCameraID(int id) override;

  bool IsAGCAvailable() const override { return true; }
  bool IsAECAvailable() const override { return true; }
  bool IsContinuousIRAvailable() const override { return true; }
  void SetContinuousIR(bool on) override;
  // The tuning of the automatic gain and exposure, each from 0 to 1.
  bool SetCameraParameter(std::string_view name, float value) override;

  int MaximumExposureValue() const override { return 480; }
  int ActualFrameRate() const override { return MaximumFrameRateValue() / Divider(); }
  int FrameRateFrameIDDelay() const override { return RateFactor() - 1; }
  int FrameIDStep() const override { return Divider(); }

  void Internal_ReadConfigData() override;
  void Internal_PopulateKnownConfigInfo() override;
  void Internal_ParseCameraStatus(Bytes reply) override;
  void Internal_InitializeFPGA() override;
  void Internal_PostFPGAInitialize() override;
  void Internal_InitializeCamera() override;

  void Internal_ResetFIFO() override {}
  // Only the value's low byte is sent.
  void Internal_SetImagerRegister(int reg, int value) override;
  void Internal_SetGainControl() override;
  void Internal_SetExposure(int value) override;
  void Internal_SetIntensity(int value) override;
  void Internal_SetShutterDelay(int microseconds) override;
  void Internal_SetPrecisionCap(int value) override;
  void Internal_SetVideoType(eVideoMode mode) override;
  virtual void Internal_Widescreen();
  virtual void Internal_ReduceFPNNoise();

 protected:
  static constexpr int kImagerAddress = 0x90;  // on the device's serial bus
  static constexpr int kImagerExposure = 0x0B;
  static constexpr int kImagerGainControl = 0xAF;

  ImageSource FPGAImage() const override { return {"camerarev7.bit", 169289}; }
  void WriteRegister(int reg, int width_byte, int value) {
    FPGARegWrite(reg, width_byte, value, "----");
  }
  // Changes only the bits of the mask; for the models whose FPGA can.
  void FPGAMaskedRegWrite(int reg, int mask, int value);
  virtual void WriteImagerWord(int reg, int value);
  // The FPGA leaves the imager's bus to us between these two.
  void BeginImagerWrites() { WriteRegister(kImagerAccess, 15, 1); }
  void EndImagerWrites() { WriteRegister(kImagerAccess, 15, 0); }

  int PacketHeaderSize() const override { return 8; }
  int PacketFrameID(Bytes data) const override;
  bool ValidateIncomingFrameData(Bytes data) override;
  bool ProcessSegmentPayload(Frame& frame, Bytes data) override;
  void ProcessPrecisionPacket(Frame& frame, Bytes data) override;
  PrecisionOverflow DecodePrecisionPacket(Frame& frame, Bytes data, const PrecisionFormat& format);
  int PrecisionIntensityLookup(std::uint8_t value) const override { return PrecisionWeight(value); }

 private:
  static constexpr int kImagerAccess = 20;

  int RateFactor() const;
  int Divider() const;  // of the imager's frame rate
};

// The Pointiva4 head mouse. It has no number, and its data pipe is read only once it is set up.
class CameraRev8 : public CameraRev7 {
 public:
  CameraRev8() : CameraRev7(8) {}

  int CameraID() const override { return 0; }
  bool CameraIDValid() const override { return false; }
  bool IsAGCAvailable() const override { return false; }
  bool IsAECAvailable() const override { return false; }

  void Internal_PopulateKnownConfigInfo() override { SetIdentity("Pointiva4"); }
  void Internal_InitializeCamera() override;
  void Internal_SetGainControl() override {}
  void Internal_Widescreen() override {}

 protected:
  bool DefersDataReaders() const override { return true; }
  ImageSource FPGAImage() const override;
  std::size_t FPGAChunkSize() const override { return 60; }
};

}  // namespace Vistrel
