#pragma once

#include <array>
#include <memory>
#include <mutex>

#include "camera-library/devices/data_storage.h"
#include "camera-library/devices/models/kestrel_r2.h"
#include "camera-library/devices/models/tether.h"

// A camera bar is one USB device with two or three imagers, calibrated in the factory. The bar
// object is the camera of imager 0 and owns the device; imagers 1 and 2 are children, cameras in
// their own right whose commands go through the bar. A two-imager bar has no imager 1.
//
// Bar and children may be freed in any order.
namespace Vistrel {

class CameraRev16;
class CameraRev16Child;

// What a camera does with its own imager, be it the bar's or a child's.
class BarImager : public CameraRev12 {
 public:
  using CameraRev12::CameraRev12;

  bool IsTBar() const override { return true; }
  bool IsAECAvailable() const override { return false; }
  bool IsHighPowerModeSupported() const override { return false; }
  bool SetCameraParameter(std::string_view /*name*/, float /*value*/) override { return false; }
  // Imagers in MJPEG mode take turns.
  int FrameIDStep() const override;

  void Internal_Start() override { SetRunning(true); }
  void Internal_Stop(bool /*clear_numeric*/) override { SetRunning(false); }
  void Internal_SetExposure(int value) override;
  void Internal_SetThreshold(int value) override;
  // All imagers share one light.
  void Internal_SetIntensity(int value) override;
  void Internal_TurnOffIllumination() override { Internal_SetIntensity(0); }
  void Internal_SetContinuousIR(bool on) override;
  void Internal_SetMJPEGQuality(int quality) override;
  void Internal_SetAGC(bool on) override;
  void Internal_SetVideoType(eVideoMode mode) override;
  void Internal_SetGrayscaleDecimation(int value) override;
  void Internal_SetShutterDelay(int /*microseconds*/) override {}

 protected:
  // Null when the bar is gone.
  virtual std::shared_ptr<CameraRev16> Bar() const = 0;
  void WriteMaskRegister(int offset, int value) override;
  // What bar and children both do after the steps of a Kestrel R2.
  void InitializeImager();

 private:
  void SetRunning(bool running);
  // Sets this imager's three bits of a register that all share.
  void WriteField(CameraRev16& bar, int reg, int value) const;
};

// The three-imager bar, Merlin Ondrel.
class CameraRev16 : public BarImager {
 public:
  explicit CameraRev16(int class_revision = 16);

  virtual bool HasThirdImager() const { return true; }
  // Makes the child the camera of imager 1 or 2. To be called before the input is attached.
  void AddChild(CameraRev16Child& child, int imager, cInputBase& input);

  int ImagerIndex() const override { return 0; }
  bool IsFilterSwitchAvailable() const override { return false; }
  bool IsSyncAuthority() const override { return true; }
  cSyncFeatures SyncFeatures() const override;
  void IncomingDisconnect() override;

  // The storage holds a zip archive or, in older bars, nothing but "calibration.cal". These wait
  // for the device. Loading gives the file's size, 0 when it can't be read. Saving leaves the
  // storage as it is when that can't be read whole, is damaged, or has no room.
  int StorageMaxSize() const override { return 5628; }
  int LoadFile(std::string_view name, Core::cSerializer& destination) override;
  int LoadFile(std::string_view name, std::span<std::uint8_t> buffer) override;
  bool SaveFile(std::string_view name, Core::cSerializer& source) override;
  bool SaveFile(std::string_view name, Bytes data) override;

  void Internal_PopulateKnownConfigInfo() override;
  void Internal_InitializeFPGA() override { CameraRev7::Internal_InitializeFPGA(); }
  void Internal_InitializeCamera() override;
  void Internal_Shutdown() override;
  void Internal_SetVideoType(eVideoMode mode) override;
  void Internal_SetFrameRate(int /*frames_per_second*/) override {}  // the sync settings pace it
  void Internal_SetIRFilter(bool on) override;
  void Internal_StorageWriteChunk(int offset, const std::vector<std::uint8_t>& data) override;
  void Internal_StorageReadChunk(int offset, int length) override;
  // Throws Vistrel::Error for goggles that it can't pace.
  void Internal_ApplySyncSettings(const sSyncSettings& settings,
                                  const sSyncSettings& previous) override;

 protected:
  std::shared_ptr<CameraRev16> Bar() const override;
  ImageSource FPGAImage() const override { return {"camerarev16.bit", 267788}; }
  std::size_t FPGAChunkSize() const override { return 60; }
  void EndCalls() override;

 private:
  friend class BarImager;
  friend class CameraRev16Child;

  struct Imager {
    std::weak_ptr<CameraRev16Child> child;  // none for imager 0
    Setting<int> exposure{0};
    Setting<bool> running{false};
    Setting<eVideoMode> video_type{eVideoMode::kNone};
    int sent_exposure = -1;  // under the settings mutex
  };

  const char* FamilyName() const { return HasThirdImager() ? "Merlin:Ondrel" : "Merlin:Gemel"; }
  std::string ImagerName(int imager) const;
  bool HasImager(int imager) const { return imager != 1 || HasThirdImager(); }
  template <typename Visit>
  void ForEachChild(Visit&& visit);
  int MJPEGImagerCount() const;

  void WriteFilter(bool on);
  // Sends what has changed of the exposures, and of the light that follows from them.
  void UpdateSharedSettings();
  void WriteLightLevels(int exposure, int intensity);
  void ApplyGoggleMode(const sSyncSettings& settings);

  Tether<CameraRev16> tether_{this};
  std::array<Imager, 3> imagers_;

  std::mutex settings_mutex_;  // one update of the shared settings at a time
  std::array<int, 2> sent_light_levels_{-1, -1};
  int sent_light_switches_ = 0;

  std::mutex storage_mutex_;  // one load or save at a time
  cDeviceDataStorageUSB storage_{*this};
};

// The two-imager bar, Merlin Gemel.
class CameraRev17 : public CameraRev16 {
 public:
  CameraRev17() : CameraRev16(17) {}
  bool HasThirdImager() const override { return false; }
};

// Imager 1 or 2 of a bar. It gets its frames from the bar's input, but has none of its own: it
// never writes to the device, waits for a reply or closes the input. It learns its number from its
// frames alone, and stays uninitialised until the bar initialises it.
class CameraRev16Child : public BarImager {
 public:
  CameraRev16Child() : BarImager(16) {}

  int ImagerIndex() const override { return imager_; }
  bool IsFilterSwitchAvailable() const override { return imager_ == 1; }
  std::string DevicePath() const override;
  int ConnectionType() const override;
  void SendVirtualConfigurationData(const cVirtualConfigurationData& data) override {
    TakeConfiguration(data);
  }

  // These belong to the whole bar.
  int FrameDecimation() const override;
  void SetFrameDecimation(int value) override;
  int Intensity() const override;
  void SetIntensity(int value) override;
  int MJPEGQuality() const override;
  bool ContinuousIR() const override;
  void SetContinuousIR(bool on) override;

  void WriteToInput(Bytes /*data*/) override {}
  bool HasWaitingData() override {
    return shared_input_ != nullptr && shared_input_->HasWaitingData(imager_);
  }
  void Internal_PopulateKnownConfigInfo() override;
  void Internal_InitializeCamera() override;
  void Internal_SetIRFilter(bool on) override;

 protected:
  std::shared_ptr<CameraRev16> Bar() const override { return bar_.lock(); }
  void PutToRest() override;
  void EndCalls() override;

 private:
  friend class CameraRev16;

  Tether<CameraRev16Child> tether_{this};
  std::weak_ptr<CameraRev16> bar_;
  int imager_ = 2;
  cInputBase* shared_input_ = nullptr;
};

}  // namespace Vistrel
