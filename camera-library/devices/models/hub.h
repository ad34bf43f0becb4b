#pragma once

#include <mutex>

#include "camera-library/devices/sync_settings.h"
#include "camera-library/devices/usb/usb_camera.h"

namespace Vistrel {

// The Junctra synchronisation hub. It sends no frames: it paces the cameras on its ports, and all
// that the library does with it is to write registers that follow from the sync settings.
class CameraRev13 : public UsbCamera {
 public:
  explicit CameraRev13(int class_revision = 13) : UsbCamera(class_revision) {}

  bool IsCamera() const override { return false; }
  bool IsHub() const override { return true; }
  bool IsSyncAuthority() const override { return true; }
  cSyncFeatures SyncFeatures() const override;
  // The last ones that the hub took, with the values that it put in place of unusable ones.
  sSyncSettings AppliedSyncSettings() const;

  // Rates of 0 and below are ignored.
  void SetFrameRate(int frames_per_second) override;
  bool IsFrameRateInitialized() const override { return frame_rate_initialized_; }

  void Internal_PopulateKnownConfigInfo() override;
  void Internal_ParseCameraStatus(Bytes reply) override;
  bool TestFPGAChecksum(Bytes reply) override;
  void Internal_InitializeFPGA() override;
  void Internal_InitializeCamera() override { ApplyManagerSyncSettings(); }

  void Internal_SetExposure(int /*value*/) override {}
  void Internal_SetIntensity(int /*value*/) override {}
  void Internal_TurnOffIllumination() override {}
  void Internal_SetFrameRate(int frames_per_second) override;

  void Internal_PreviewSyncSettings(sSyncSettings& settings,
                                    const sSyncSettings& previous) override;
  // Throws Vistrel::Error for goggles that it can't pace.
  void Internal_ApplySyncSettings(const sSyncSettings& settings,
                                  const sSyncSettings& previous) override;
  void Internal_SoftwareTrigger(const sSyncSettings& settings) override;

 protected:
  void Reinitialize() override;
  ImageSource FPGAImage() const override { return {"camerarev13.bit", 36884}; }
  std::size_t FPGAChunkSize() const override { return 60; }

 private:
  bool IsOspreyPresent() const;
  bool RunsAlternateFirmware() const;  // the cameras do
  void Write(int reg, int value) { FPGARegWrite(reg, 16, value, "----"); }

  void ApplyDefaultMode();
  void ApplyCustomMode(sSyncSettings& settings);
  void WriteKestrelExposureTiming(sSyncSettings& settings);
  void ApplyGoggleMode(const sSyncSettings& settings);
  double KestrelGoggleOffset(const sSyncSettings& settings);

  mutable std::mutex settings_mutex_;
  sSyncSettings settings_;
  Setting<bool> frame_rate_initialized_{false};
};

class CameraRev24 : public CameraRev13 {
 public:
  CameraRev24() : CameraRev13(24) {}
  void Internal_PopulateKnownConfigInfo() override;
};

}  // namespace Vistrel
