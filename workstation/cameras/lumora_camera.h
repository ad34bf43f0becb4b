#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "workstation/data/greyscale/grayscale_stream.h"
#include "workstation/data/scene/camera_base.h"

namespace Vistrel {
class Camera;
}

// What a user sets on a camera.
struct CameraSettings {
  int threshold = 150;
  int exposure = 55;  // in the device's unit
  int intensity = 15;
  int frame_rate = 100;  // frames per second
  int video_type = 2;    // 0 segments, 2 objects found by the hardware, 4 precision greyscale
  bool leds_on = true;
  bool leds_strobed = true;  // else they shine all the time
  bool ir_filter = true;     // lets only infrared light through
  bool high_power = false;
  bool agc = false;  // automatic gain control
  bool aec = false;  // automatic exposure control

  bool operator==(const CameraSettings&) const = default;
};

// A camera that is bound to a device of the camera library.
//
// Setters clamp to what the device can do and keep the value. The device gets it at once while it
// runs, else when it starts. They are for the user interface's thread; any thread may ask for the
// device.
class CLumoraCam final : public CCameraBase, public ImageSource {
 public:
  enum class RunState : int { kIdle = 0, kRunning = 1, kCollecting = 2 };

  // For the setters of exposure, intensity and frame rate: what suits the device.
  static constexpr int kDefault = -1;

  CLumoraCam() = default;
  ~CLumoraCam() override { Release(); }
  SceneItemType GetTypeCode() const override { return SceneItemType::kLumoraCam; }

  // Takes the device with this UID, its serial number as the id, and its number and name. False
  // when there is no such device that is initialised.
  bool Bind(int uid);
  // Takes the device with this UID in place of the one that was lost, in the same slot of the
  // frames, with all settings and the mask, and running if the camera runs. False when it isn't
  // initialised any more.
  bool Rejoin(int uid);
  // Null when the camera isn't bound. Whoever holds the device keeps it from being deleted.
  std::shared_ptr<Vistrel::Camera> GetDevice() const;
  // Takes the size of the device's images and gives it the settings.
  void Initialize();
  // Puts the device to rest and lets it go. The camera stays as it is.
  void Release();
  // From a camera that was bound, or of which a file tells, also all its settings.
  void CopySettings(const CCameraBase& other) override;

  void Start();
  void Stop();
  bool IsRunning() const { return run_state_ != RunState::kIdle; }
  // While wand data is recorded for the calibration; the seconds are how long that will take.
  void BeginCalibrationCollection(int seconds);
  // A camera that was stopped meanwhile stays so.
  void EndCalibrationCollection() {
    if (run_state_ == RunState::kCollecting) run_state_ = RunState::kRunning;
  }

  const CameraSettings& GetSettings() const { return settings_; }
  void SetThreshold(int value);
  void SetExposure(int value);
  void SetIntensity(int value);
  int GetFrameRate() const override { return settings_.frame_rate; }
  // Also tells the synchroniser.
  void SetFrameRate(int frames_per_second) override;
  void SetLEDMode(bool on, bool strobed);
  void SetIRFilter(bool on);
  void SetHighPower(bool on);
  // All of the above but the frame rate.
  void SetImageSettings(const CameraSettings& settings);
  void SetAGC(bool on);
  void SetAEC(bool on);
  // kDefault means 2. Ends greyscale video.
  void SetVideoType(int type);
  // 0 low, 1 medium, 2 high; for devices without automatic controls.
  void SetImagerGain(int step);
  int GetImagerGain() const;
  // Its number on the device's own display, or nothing.
  void ShowNumber(bool on);
  bool ShowsNumber() const { return shows_number_; }

  // Greyscale video in place of markers: 0 none, kMJPEG compressed, else the factor by which the
  // images are smaller. They need other light and exposure, so what was set for markers is put
  // aside, and comes back with them. The frame rate, which all cameras share, stays as it is then,
  // unless the camera has filmed the scene.
  static constexpr int kMJPEG = -1;
  void SetGrayscaleMode(int mode);
  int GetGrayscaleMode() const { return grayscale_mode_; }
  bool HasKeptMarkerSettings() const { return marker_settings_.has_value(); }
  // What was put aside, else what is set.
  const CameraSettings& GetMarkerSettings() const {
    return marker_settings_ ? *marker_settings_ : settings_;
  }

  // What the device can do with its present settings.
  void GetExposureRange(int& minimum, int& maximum) const;
  // For sliders, which end at 125; SetFrameRate takes whatever the device can do.
  void GetFrameRateRange(int& minimum, int& maximum) const;
  // Brings the exposure into its range, which depends on the frame rate.
  void FitExposure();
  bool IsFilterSwitchAvailable() const;
  bool IsHighPowerModeAvailable() const;
  // Neither automatic gain nor automatic exposure control.
  bool IsWithoutAutomaticControl() const;
  bool SupportsMJPEG() const override;
  bool SendsImages() const override { return grayscale_mode_ != 0; }
  DecoderCamera::Model GetDecoderModel() const override;
  int GetRevision() const;  // of the hardware
  // The library knows the model by name, which it doesn't of the oldest ones.
  bool HasNamedModel() const;

  // Masks these parts of the image, as far as there is room for more rectangles.
  void AddBlockingRectangles(std::span<const BlockingRectangle> rectangles);
  void ClearBlocking();

  // Such a model is bright enough with less intensity.
  bool low_intensity_model = false;

 private:
  int DefaultIntensity() const { return low_intensity_model ? 13 : 15; }
  // The device while it runs, else null.
  std::shared_ptr<Vistrel::Camera> GetRunningDevice() const;
  void ApplySettings(Vistrel::Camera& device) const;
  void ApplyLEDs(Vistrel::Camera& device) const;
  void ApplyVideoMode(Vistrel::Camera& device) const;

  mutable std::mutex device_lock_;
  std::shared_ptr<Vistrel::Camera> device_;  // under the lock
  int default_exposure_ = 55;

  CameraSettings settings_;
  int grayscale_mode_ = 0;
  std::optional<CameraSettings> marker_settings_;  // while it sends images
  RunState run_state_ = RunState::kIdle;
  bool shows_number_ = false;
};
