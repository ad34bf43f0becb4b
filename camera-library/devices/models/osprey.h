/*
 * Adapts the base camera to two related models by overriding what it can do, how it is commanded
 * and how its packets are read. The commands that are defined in place are single 16-bit register
 * writes. Incoming packets become frames, and two things outlast a packet: the button's last state
 * and the rows collected from interleaved images. CameraRev27 takes all of this over and replaces
 * just its identity, its status parsing, its FPGA image and the way the upload begins.
 */
#pragma once

#include <mutex>
#include <vector>

#include "camera-library/devices/models/kestrel_r2.h"

namespace Vistrel {

// The Osprey: 1280 x 1024 pixels at 30 to 120 frames a second, with a readout window and a button.
// It counts every frame that it sends. Only the newer hubs have the power for its light.
class CameraRev21 : public CameraRev12 {
 public:
  explicit CameraRev21(int class_revision = 21);

  bool IsAGCAvailable() const override { return false; }
  bool IsAECAvailable() const override { return false; }
  bool IsImagerGainAvailable() const override { return true; }
  bool IsHighPowerModeAvailable() const override { return false; }
  bool IsHighPowerModeSupported() const override { return false; }
  bool IsWindowingSupporting() const override { return true; }
  int PhysicalPixelWidth() const override { return traits_.imager.width; }
  int PhysicalPixelHeight() const override { return traits_.imager.height; }
  // Follows the frame rate. At a rate of 0 it still gives 1.
  int MaximumExposureValue() const override;  // microseconds
  int ActualFrameRate() const override;
  int FrameRateFrameIDDelay() const override { return 0; }
  int FrameIDStep() const override;
  int FrameIDRate() const override { return FrameRate(); }
  int MJPEGQualityIndex() const override { return mjpeg_quality_index_; }

  void SetIntensity(int value) override;
  // Whole blocks of 8 x 8 pixels.
  void CalcWindow(int& left, int& top, int& right, int& bottom) const override;
  // Left and right may come swapped and beyond the image. SetWindow(2000, 10, 27, 1017) becomes 24
  // to 1279 by 8 to 1023: 2000 is cut to the last column, and the other edges move outwards to the
  // border of a block.
  void SetWindow(int left, int top, int right, int bottom) override;

  std::uint16_t Checksum(Bytes data) const override;
  void FPGARegWrite(int reg, int width_byte, int value, const char* name) override;

  void Internal_ReadConfigData() override;
  void Internal_PopulateKnownConfigInfo() override;
  void Internal_ParseCameraStatus(Bytes reply) override;
  void Internal_PostFPGAInitialize() override;
  void Internal_ValidateImagerConfig(Bytes reply) override;
  void Internal_InitializeCamera() override;

  void Internal_TurnVideoOn() override { WriteRegister(16, 16, 1); }
  void Internal_TurnVideoOff() override { WriteRegister(16, 16, 0); }
  virtual void Internal_TurnOnIllumination() { WriteRegister(39, 16, 1); }
  void Internal_TurnOffIllumination() override { WriteRegister(39, 16, 0); }
  void Internal_SetImagerRegister(int reg, int value) override;
  void Internal_SetExposure(int value) override;
  void Internal_SetIntensity(int value) override;
  void Internal_SetFrameRate(int frames_per_second) override;
  void Internal_SetFrameDecimation(int value) override;
  // Accepts the call and sends nothing to the camera.
  void Internal_SetPrecisionCap(int /*value*/) override {}
  void Internal_SetVideoType(eVideoMode mode) override;
  void Internal_SetImagerGain() override;
  void Internal_SetMJPEGQuality(int quality) override;
  void Internal_SetIRFilter(bool on) override;
  void Internal_SetWindow(int left, int top, int right, int bottom) override;
  void Internal_ClearBlockingMask() override;
  // 257 and 258 are 0x101 and 0x102, so the two commands differ in the low byte alone.
  void Internal_EnableBlockingMask() override { WriteRegister(kMaskRegister, 16, 257); }
  void Internal_DisableBlockingMask() override { WriteRegister(kMaskRegister, 16, 258); }
  void Internal_SendBlockingUpdateChunk(int index, const std::vector<std::uint8_t>& data,
                                        bool last) override;
  void Internal_ApplySyncSettings(const sSyncSettings& settings,
                                  const sSyncSettings& previous) override;

 protected:
  bool IsStalled() const override;
  ImageSource FPGAImage() const override { return {"camerarev21.sbit", 1486171}; }
  void BeginFPGAUpload() override;
  void SendShutdownNotice() override { WriteMessage({0x1B, 0x00, 0x02}); }

  void PacketJunction(Bytes data) override;
  void ReadSwitches(Bytes data) override;
  bool DecodePacket(Frame& frame, Bytes data) override;
  // Lets every payload pass, so an image of the wrong size has to be refused elsewhere.
  bool ValidateIncomingGrayscaleData(Bytes /*data*/) override { return true; }
  bool ProcessSegmentPayload(Frame& frame, Bytes data) override;
  void ProcessGrayscalePayload(Frame& frame, Bytes data) override;
  void ProcessObjectPacket(Frame& frame, Bytes data) override;
  void ProcessObjectPayload(Frame& frame, Bytes data) override;
  void ProcessPrecisionPacket(Frame& frame, Bytes data) override;
  void ProcessInterleavedGrayscale(Frame& frame, Bytes data) override;
  void ProcessObjectOnlyCompressedFrame(Frame& frame, const CompressedFrame& compressed) override;
  // The top two bits of the second byte select 25, 50, 75 or 100: a byte of 0x80 gives 25 + 25 * 2
  // = 75. The packet must have at least two bytes.
  int MJPEGPacketQuality(Bytes data) const override { return 25 + 25 * (data[1] >> 6); }
  ImageSize MJPEGImageSize() const override;

 private:
  static constexpr int kMaskRegister = 27;

  bool HasLight() const { return JunctraConnectivity() == eJunctraConnectivity::kNewHub; }
  void ClearInterleavedData();

  Setting<int> mjpeg_quality_index_{3};
  // Kept to tell a press from a button that is held: the states 1, 1, 0, 1 are two presses.
  bool button_down_ = false;  // of the packet thread
  std::mutex interleave_mutex_;
  // A packet brings the rows of one phase, and the frame takes the others from here. In a 16 x 16
  // window phase 2 fills row 10, while row 15 keeps what phase 7 left there.
  std::vector<std::uint8_t> interleaved_;  // the window's latest rows of every phase
};

// The Osprey's Wispen variant, which keeps its image.
class CameraRev27 : public CameraRev21 {
 public:
  CameraRev27() : CameraRev21(27) {}
  void Internal_PopulateKnownConfigInfo() override { SetIdentity("Osprey:Wispen"); }
  void Internal_ParseCameraStatus(Bytes reply) override;

 protected:
  ImageSource FPGAImage() const override { return {"camerarev27.bit", 880236}; }
  // Goes past CameraRev21's override straight to the UsbCamera version.
  void BeginFPGAUpload() override { UsbCamera::BeginFPGAUpload(); }
};

}  // namespace Vistrel
