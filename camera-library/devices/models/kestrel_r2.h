/*
 * Declares the R2 camera and the Merlins that derive from it. CameraRev12 holds nearly all of the
 * behaviour and replaces the Kestrel's imager messages, intensity, video modes and setup. The
 * derived classes answer questions about image, filter switch and power through small overrides,
 * which the shared code calls while it sets a camera up. MerlinCamera adds the light and the
 * output that two of them share.
 */
#pragma once

#include "camera-library/core/modules/jpeg_decompressor.h"
#include "camera-library/devices/models/kestrel.h"

namespace Vistrel {

// The Kestrel R2: a Kestrel with MJPEG video, a switchable IR filter, and more light when it hangs
// on a synchronisation hub.
class CameraRev12 : public CameraRev7 {
 public:
  explicit CameraRev12(int class_revision = 12) : CameraRev7(class_revision) {}

  bool IsFilterSwitchAvailable() const override { return SubModel() == 3; }
  bool IsMJPEGAvailable() const override { return true; }
  bool IsHighPowerModeSupported() const override { return true; }
  // The answer depends on the hub connection that Internal_InitializeCamera looks up, so it means
  // little before then.
  bool IsHighPowerModeAvailable() const override {
    return JunctraConnectivity() != eJunctraConnectivity::kNone;
  }
  // What was granted, not what was asked for: without a hub it stays false after
  // SetHighPowerMode(true).
  bool HighPowerMode() const override { return high_power_; }
  void SetHighPowerMode(bool on) override;
  void LateProcessMJPEGPacket(Frame* frame) override;

  void Internal_ParseConfigData(Bytes reply) override;
  void Internal_PopulateKnownConfigInfo() override;
  void Internal_ParseCameraStatus(Bytes reply) override;
  void Internal_InitializeFPGA() override;
  void Internal_InitializeCamera() override;

  void Internal_SetHighPowerMode(bool on) override;
  void Internal_SetGainControl() override;
  void Internal_SetMJPEGQuality(int quality) override;
  void Internal_SetIntensity(int value) override;
  void Internal_SetVideoType(eVideoMode mode) override;
  void Internal_SetFrameRate(int frames_per_second) override;
  void Internal_SetIRFilter(bool on) override;
  void Internal_ApplySyncSettings(const sSyncSettings& settings,
                                  const sSyncSettings& previous) override;

 protected:
  struct ImageSize {
    int width;
    int height;
  };

  ImageSource FPGAImage() const override { return {"camerarev12.bit", 153859}; }
  // The Kestrel's exposure and gain writes come through here. Internal_SetImagerRegister doesn't,
  // as it names the Kestrel's version.
  void WriteImagerWord(int reg, int value) override { WriteWordAt(kImagerAddress, reg, value); }
  void WriteWordAt(int address, int reg, int value);
  static bool IsFilterSwitchEnabled();

  void ProcessMJPEGPacket(Frame& frame, Bytes data) override;
  // The top bit of the second header byte tells the quality, the same two steps that
  // Internal_SetMJPEGQuality can choose.
  virtual int MJPEGPacketQuality(Bytes data) const { return data[1] & 0x80 ? 100 : 50; }
  // Both the frame buffer and the decoder take their size from here, so an override changes them
  // together.
  virtual ImageSize MJPEGImageSize() const { return {PhysicalPixelWidth(), traits_.imager.height}; }

 private:
  void DecodeMJPEG(Frame& frame, Bytes data, ImageSize size);

  Setting<bool> high_power_{false};
  // Selects the formula for high power; set from the serial number at the start of the setup.
  Setting<bool> newer_board_{false};
  // The last power byte that went to the device. It starts at 0, so the first other value is
  // always sent.
  Setting<std::uint8_t> sent_power_{0};
  // Used for pictures that no module has taken.
  cModuleIJGDecompressor decompressor_;
};

// The Merlin R2: the same device with an image that runs it at 120 frames a second.
class CameraRev15 : public CameraRev12 {
 public:
  CameraRev15() : CameraRev12(15) {}
  void Internal_PopulateKnownConfigInfo() override;

 protected:
  ImageSource FPGAImage() const override { return {"camerarev15.bit", 154955}; }
};

// What the first Merlins have in common: one status light and an auxiliary output.
class MerlinCamera : public CameraRev12 {
 public:
  using CameraRev12::CameraRev12;
  void Internal_SetLED(eStatusLEDs led, bool on) override;
  void Internal_SetAllLED(eStatusLEDs leds) override;
  void Internal_SetAUX(int value) override;

 protected:
  // Shared by CameraRev25 and the Orvanta form of CameraRev14, which run the same image.
  static constexpr ImageSource kOrvantaImage{"camerarev14xr.bit", 152353};
};

// The Merlin in its Wispen and Orvanta forms.
class CameraRev14 : public MerlinCamera {
 public:
  CameraRev14() : MerlinCamera(14) {}
  // Replaces the test for sub-model 3: here every form but the Orvanta has the switch.
  bool IsFilterSwitchAvailable() const override { return !IsOrvanta(); }
  void Internal_PopulateKnownConfigInfo() override;
  void Internal_ApplySyncSettings(const sSyncSettings& settings,
                                  const sSyncSettings& previous) override;

 protected:
  ImageSource FPGAImage() const override;

 private:
  // Decides the image, the name, the filter switch and whether sync settings are applied.
  bool IsOrvanta() const { return SubModel() == 5; }
};

// The Orvanta Merlin that has USB ids of its own.
class CameraRev25 : public MerlinCamera {
 public:
  CameraRev25() : MerlinCamera(25) {}
  bool IsFilterSwitchAvailable() const override { return false; }
  // False even on a hub, so Internal_SetHighPowerMode chooses the low power whatever it is asked.
  bool IsHighPowerModeAvailable() const override { return false; }
  bool IsHighPowerModeSupported() const override { return false; }
  void Internal_PopulateKnownConfigInfo() override { SetIdentity("Orvanta Merlin"); }

 protected:
  ImageSource FPGAImage() const override { return kOrvantaImage; }
};

}  // namespace Vistrel
