#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <exception>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/core/frames/window.h"
#include "camera-library/core/toolkit/queue.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/blocking_mask.h"
#include "camera-library/devices/camera_frames.h"

namespace Core {
struct DistortionModel;
}

enum class eImagerGain : int {};
enum class eStatusLEDs : int {};

// How a USB camera hangs on a synchronisation hub.
enum class eJunctraConnectivity : int { kNone = 0, kHub = 1, kNewHub = 2 };

namespace Vistrel {

class CameraManager;
class cCameraCommand;
class cCommand_RegRead;
class cSyncFeatures;
struct sSyncSettings;

// Six tuning values of the device's own blob detection, sent to the device in this order.
struct sObjectModeSettings {
  std::array<int, 6> values{1, 56, 64, 255, 8, 2};
};

// One device: a camera, a camera bar, a synchronisation hub or a synchronisation device. This class
// is what they have in common, whatever they are connected by: who the device is, who uses it, its
// settings and the way of its commands. UsbCamera and CameraRev11 say what the commands are on the
// wire; each hardware revision has a class below one of them.
//
// - Setters never block: they store the wanted value where that is their rule and queue a command.
//   Only the command thread runs the Internal_ operations and writes to the device (FPGARegWrite,
//   WriteI2CData and Shutdown excepted, which run on the caller's thread).
// - A user takes a reference (the camera manager's lookups do) and gives it back with Release.
// - Device objects are freed with DeleteCamera or held by an OwnedCamera, which end the object's
//   threads before any of its parts goes. Only a class whose objects live elsewhere, as on a stack,
//   has to call EndCalls first in its destructor.
class Camera : public CameraFrames, public Window {
 public:
  // The revision that the class is made for. That of the device is known only once it answers.
  explicit Camera(int class_revision = 0);

  // ---- Identity and state ----
  std::string Name() const override;
  void SetName(std::string_view name);  // the first 127 characters count
  int Serial() const override { return serial_; }
  int Model() const { return model_; }
  int SubModel() const { return sub_model_; }
  int Revision() const override { return revision_; }
  int HardwareInterface() const { return hardware_interface_; }
  int UID() const { return uid_; }  // unique in the process
  eCameraState State() const override { return state_; }
  bool IsInitilized() const { return state_ == eCameraState::kInitialized; }
  bool IsDisconnected() const { return state_ == eCameraState::kDisconnected; }
  bool IsCameraRunning() const { return running_; }
  std::array<std::uint8_t, 4> FPGAVersion() const { return fpga_version_; }
  std::array<std::uint8_t, 4> FirmwareVersion() const { return firmware_version_; }
  bool CustomFPGABits() const override { return custom_fpga_bits_; }
  double CustomFPGABitDifference() const override { return custom_fpga_bit_difference_; }
  bool IsCustomFirmware() const { return custom_firmware_; }
  double CustomFirmwareDifference() const { return custom_firmware_difference_; }
  eJunctraConnectivity JunctraConnectivity() const { return junctra_connectivity_; }
  int LowPowerSetting() const { return low_power_setting_; }
  int SwitchState() const { return switch_state_; }
  virtual std::string DevicePath() const;
  virtual int ConnectionType() const;  // InputManager::ConnectionTypes
  bool IsCommandQueueEmpty() const { return command_queue_.IsEmpty(); }
  // The text of a register in the device's register map; null when there is none.
  const char* GetRegisterMap(int index) const;

  virtual bool IsCamera() const { return true; }
  virtual bool IsHub() const { return false; }
  virtual bool IsUSB() const { return false; }
  virtual bool IsTBar() const { return false; }  // a bar of several imagers
  virtual bool IsSyncAuthority() const { return false; }
  virtual cSyncFeatures SyncFeatures() const;
  // The manager gives this camera its number.
  virtual bool IsCameraIDAssigned() const { return false; }
  virtual void SetCameraID(int /*id*/) {}
  int CameraID() const override { return 0; }
  bool CameraIDValid() const override { return camera_id_valid_; }

  // ---- Users ----
  void AddRef() { ++reference_count_; }
  int RefCount() const { return reference_count_; }
  // The last user's Release puts the device back to an idle, freshly initialised state; the object
  // stays.
  void Release();
  // Ends everything that runs for the device, whoever still uses it, and lets its input go.
  void Shutdown();

  // ---- Settings ----
  int Exposure() const override { return exposure_; }
  void SetExposure(int value);
  int FrameRate() const override { return frame_rate_; }
  virtual void SetFrameRate(int frames_per_second);
  virtual int ActualFrameRate() const { return HardwareFrameRate(); }
  int Threshold() const override { return threshold_; }
  void SetThreshold(int value);
  int Intensity() const override { return intensity_; }
  virtual void SetIntensity(int value);
  int PrecisionCap() const { return precision_cap_; }
  void SetPrecisionCap(int value);
  int ShutterDelay() const override { return shutter_delay_; }
  void SetShutterDelay(int microseconds);
  virtual int FrameDecimation() const { return frame_decimation_; }
  virtual void SetFrameDecimation(int value);
  int GrayscaleDecimation() const { return grayscale_decimation_; }
  void SetGrayscaleDecimation(int value);
  eVideoMode VideoType() const { return video_type_; }
  virtual void SetVideoType(eVideoMode mode);
  eImagerGain ImagerGain() const { return imager_gain_; }
  void SetImagerGain(eImagerGain gain);
  bool AGC() const { return agc_; }
  void SetAGC(bool on);
  bool AEC() const { return aec_; }
  void SetAEC(bool on);
  virtual int MJPEGQuality() const { return mjpeg_quality_; }
  void SetMJPEGQuality(int quality);
  virtual int MJPEGQualityIndex() const { return 0; }
  bool IRFilter() const { return ir_filter_; }
  virtual void SetIRFilter(bool on);
  virtual bool ContinuousIR() const { return continuous_ir_; }
  virtual void SetContinuousIR(bool /*on*/) {}
  bool QuietMode() const { return quiet_mode_; }
  virtual void SetQuietMode(bool /*on*/) {}
  virtual bool HighPowerMode() const { return false; }
  virtual void SetHighPowerMode(bool /*on*/) {}
  sObjectModeSettings ObjectModeSettings() const;
  virtual void SetObjectModeSettings(const sObjectModeSettings& settings);
  virtual bool SetCameraParameter(std::string_view /*name*/, float /*value*/) { return false; }
  void SetLED(eStatusLEDs led, bool on);
  void SetAllLED(eStatusLEDs leds);
  void SetStatusIntensity(int value);
  void SetNumeric(bool on, int value);
  virtual void SetWindow(int left, int top, int right, int bottom);
  void ResetWindow();
  void FlashFirmware(const std::string& file_name);
  void Start();
  void Stop(bool clear_numeric = true);
  void SetEnableXACTAbortRestart(bool on) { restart_after_host_error_ = on; }

  // ---- What the device can do ----
  virtual bool IsFilterSwitchAvailable() const { return false; }
  virtual bool IsAGCAvailable() const { return false; }
  virtual bool IsAECAvailable() const { return false; }
  virtual bool IsImagerGainAvailable() const { return false; }
  virtual bool IsHighPowerModeAvailable() const { return false; }
  virtual bool IsHighPowerModeSupported() const { return false; }
  virtual bool IsMJPEGAvailable() const { return false; }
  virtual bool IsContinuousIRAvailable() const { return false; }
  virtual bool IsQuietModeAvailable() const { return false; }
  virtual bool IsWindowingSupporting() const { return false; }
  virtual int MinimumExposureValue() const { return 1; }
  virtual int MaximumExposureValue() const { return 399; }
  virtual int MinimumFrameRateValue() const { return traits_.frame_rates.lowest; }
  virtual int MaximumFrameRateValue() const { return traits_.frame_rates.highest; }
  virtual int MinimumThreshold() const { return 0; }
  virtual int MaximumThreshold() const { return 255; }
  virtual int MinimumIntensity() const { return 0; }
  virtual int MaximumIntensity() const { return 15; }
  virtual int HardwareFrameRate() const { return traits_.frame_rates.imager; }
  virtual float ImagerWidth() const { return traits_.imager.across; }        // millimetres
  virtual float ImagerHeight() const { return traits_.imager.down; }         // millimetres
  virtual float FocalLength() const { return traits_.imager.focal_length; }  // millimetres
  virtual int PhysicalPixelWidth() const { return physical_pixel_width_; }
  virtual int PhysicalPixelHeight() const { return physical_pixel_height_; }
  virtual int ImagerIndex() const { return 3; }
  // The lens that the model is sold with. Leaves `model` as it is when none is known.
  virtual void GetDistortionModel(Core::DistortionModel& model) const;
  // Changes the edges into those of the window that the device would deliver for them.
  virtual void CalcWindow(int& left, int& top, int& right, int& bottom) const;
  virtual bool IsCameraTempValid() const { return false; }
  virtual float CameraTemp() const { return 0; }  // Celsius
  virtual bool IsCameraFanSpeedValid() const { return false; }
  virtual float CameraFanSpeed() const { return 0; }
  // Every `FrameIDStep`th after the latest one; any while the camera is stopped.
  bool ExpectFrameID(int id) override;
  bool IsStarted() const override { return started_; }
  virtual int FrameRateFrameIDDelay() const { return 0; }
  virtual bool IsFrameRateInitialized() const { return true; }

  // ---- The device's permanent storage ----
  virtual int StorageMaxSize() const { return 0; }  // bytes
  virtual int LoadFile(std::string_view /*name*/, Core::cSerializer& /*destination*/) { return 0; }
  virtual int LoadFile(std::string_view /*name*/, std::span<std::uint8_t> /*buffer*/) { return 0; }
  virtual bool SaveFile(std::string_view /*name*/, Core::cSerializer& /*source*/) { return false; }
  virtual bool SaveFile(std::string_view /*name*/, Bytes /*data*/) { return false; }

  // ---- Packet test ----
  virtual void PacketTest(int /*count*/) {}
  virtual void BeginPacketTest(int /*count*/) {}
  virtual void Message(std::string_view /*text*/) {}
  virtual void PacketTestResults(int& successes, int& failures) const { successes = failures = 0; }

  // ---- Blocking mask; nothing happens, and sizes are 0, without a controller ----
  cBlockControlBase* BlockingController() const { return blocking_controller_.get(); }
  void AddBlockingRectangle(int x1, int y1, int x2, int y2);     // pixels
  void RemoveBlockingRectangle(int x1, int y1, int x2, int y2);  // pixels
  void SetBitMaskPixel(int x, int y, bool on);                   // cells
  void ClearBlockingMask();
  void GetBlockingMask(std::span<std::uint8_t> cells) const;
  void SetBlockingMask(Bytes cells);
  virtual void UpdateBlockingMask();
  void SetEnableBlockingMask(bool on);
  bool IsBlockingMaskEnabled() const { return blocking_mask_enabled_; }
  int BlockingMaskWidth() const;   // cells
  int BlockingMaskHeight() const;  // cells
  int BlockingGrid() const;        // pixels a cell
  bool IsBlocked(int x, int y) const override;

  // ---- Frames ----
  bool HasWaitingData() override;
  Window ImageWindow() const override { return *this; }

  // ---- Input ----
  // Binds the camera to its device and queues the initialisation.
  virtual void AttachInput(cInputBase* input);
  // The same for an input that another device object has opened.
  virtual void TransferInput(Camera* previous, cInputBase* input);
  cInputBase* Input() const { return input_; }
  // Both stand for the same device, as the imagers of a bar do.
  bool SharesInputWith(const Camera& other) const {
    return kept_input_ != nullptr && kept_input_ == other.kept_input_;
  }
  void PrepareForSuspend();
  void ResumeFromSuspend();

  void IncomingDisconnect() override;
  void SendVirtualConfigurationData(const cVirtualConfigurationData& data) override;
  void IncomingXACTError() override;

  // ---- Direct access to the device, on the caller's thread ----
  virtual void FPGARegWrite(int /*reg*/, int /*width_byte*/, int /*value*/, const char* /*name*/) {}
  // Waits for the answer, at most 200 ms; 0 when none came.
  virtual int FPGARegRead(int /*reg*/) { return 0; }
  // Queues the command and waits for the value, at most 200 ms; -1 when none came.
  virtual int AskRegister(const std::shared_ptr<cCommand_RegRead>& /*command*/) { return -1; }
  virtual void SPIRegWrite(int /*reg*/, int /*value*/) {}
  virtual void WriteI2CData(int /*a*/, int /*b*/, int /*c*/) {}
  virtual void WriteToInput(Bytes /*data*/) {}
  virtual void WriteToEthernetInput(Bytes /*data*/) {}

  // ---- Commands ----
  // Queues a command; never blocks. The first one starts the command thread. After the end of that
  // thread a command is complete at once, without having run.
  virtual void SendCommand(std::shared_ptr<cCameraCommand> command);

  // What the commands run on the command thread.
  virtual void Internal_Open(bool option);
  // Once in the camera's life.
  void CloseInput();
  virtual void Internal_Start();
  virtual void Internal_Stop(bool clear_numeric);
  // Runs on the caller's thread: puts the device to rest, ends the command thread, lets the input
  // go.
  virtual void Internal_Shutdown();
  virtual void Internal_TurnOffIllumination() {}
  virtual void Internal_SetExposure(int value) { exposure_ = value; }
  virtual void Internal_SetThreshold(int /*value*/) {}
  virtual void Internal_SetIntensity(int /*value*/) {}
  virtual void Internal_SetFrameRate(int /*frames_per_second*/) {}
  virtual void Internal_SetFrameDecimation(int /*value*/) {}
  virtual void Internal_SetGrayscaleDecimation(int /*value*/) {}
  virtual void Internal_SetPrecisionCap(int /*value*/) {}
  virtual void Internal_SetShutterDelay(int microseconds) { shutter_delay_ = microseconds; }
  virtual void Internal_SetVideoType(eVideoMode /*mode*/) {}
  virtual void Internal_SetImagerGain() {}
  virtual void Internal_SetGainControl() {}
  virtual void Internal_SetAGC(bool on);
  void Internal_SetAEC(bool on);
  virtual void Internal_SetMJPEGQuality(int /*quality*/) {}
  virtual void Internal_SetStatusIntensity(int /*value*/) {}
  virtual void Internal_SetCameraID(int /*id*/) {}
  virtual void Internal_SetIRFilter(bool /*on*/) {}
  virtual void Internal_SetContinuousIR(bool /*on*/) {}
  virtual void Internal_SetQuietMode(bool /*on*/) {}
  virtual void Internal_SetHighPowerMode(bool /*on*/) {}
  virtual void Internal_SetHibernation(bool /*on*/) {}
  virtual void Internal_SetLED(eStatusLEDs /*led*/, bool /*on*/) {}
  virtual void Internal_SetAllLED(eStatusLEDs /*leds*/) {}
  virtual void Internal_SetAUX(int /*value*/) {}
  virtual void Internal_SetNumeric(bool /*on*/, int /*value*/) {}
  virtual void Internal_SetWindow(int left, int top, int right, int bottom);
  void Internal_ResetWindow();
  virtual void Internal_SetObjectModeSettings(const sObjectModeSettings& /*settings*/) {}
  virtual void Internal_SetBlockingMaskChunk(int /*index*/, int /*word*/) {}
  virtual void Internal_ClearBlockingMask() {}
  virtual void Internal_EnableBlockingMask() {}
  virtual void Internal_DisableBlockingMask() {}
  virtual void Internal_SendBlockingUpdateChunk(int /*index*/,
                                                const std::vector<std::uint8_t>& /*data*/,
                                                bool /*last*/) {}
  virtual void Internal_StorageWriteChunk(int /*offset*/,
                                          const std::vector<std::uint8_t>& /*data*/) {}
  virtual void Internal_StorageReadChunk(int /*offset*/, int /*length*/) {}
  virtual void Internal_Echo(const std::vector<std::uint8_t>& /*data*/) {}
  virtual bool Internal_FlashFirmware(const std::string& /*file_name*/) { return false; }
  virtual void Internal_FlashSettings(int /*serial*/, int /*value*/, int /*flag*/) {}
  virtual void Internal_SoftReset() {}
  virtual void Internal_HardReset() {}
  virtual void Internal_AbortDataPipe();
  virtual void Internal_ResetDataPipe();

  virtual void Internal_ReadCameraStatus() {}
  virtual void Internal_ParseCameraStatus(Bytes /*reply*/) {}
  virtual void Internal_LoadFirmware() {}
  virtual void Internal_InitializeFPGA() {}
  virtual void Internal_InitializeCamera() {}
  // The initialisation's last command is done: state 6, unless the device has gone meanwhile.
  void Internal_InitializeCameraComplete();

  // Synchronisation; these run on the thread that changes the settings.
  virtual void Internal_PreviewSyncSettings(sSyncSettings& /*settings*/,
                                            const sSyncSettings& /*previous*/) {}
  virtual void Internal_ApplySyncSettings(const sSyncSettings& /*settings*/,
                                          const sSyncSettings& /*previous*/) {}
  virtual void Internal_SoftwareTrigger(const sSyncSettings& /*settings*/) {}
  virtual void Internal_ApplicationRecordingState(bool /*recording*/) {}

 protected:
  ~Camera() override;
  friend void DeleteCamera(Camera* camera);
  // The last call of an object: no other thread is in it afterwards, nor will be.
  virtual void EndCalls() { StopActivity(); }
  // Stops the command thread and detaches the camera from its input (which is closed when this
  // camera was its listener). Safe to call more than once and from several threads, all of which
  // return when it is done; never call it from a thread of the camera or its input.
  void StopActivity();
  // Stops the command thread after the commands that are queued, without waiting for replies.
  void StopCommandThread();
  // What the last user's Release does to the device. That user still counts meanwhile, so nobody
  // deletes the camera.
  virtual void PutToRest() {}
  // The last message before the input is closed.
  virtual void SendShutdownNotice() {}
  // Keeps an input whose manager shares it. To be called before anybody else knows the camera.
  void KeepInput(cInputBase& input);

  // The command thread.
  void CommandEngineProc(ThreadInfo& thread);
  // Runs one command and waits for its reply if need be.
  virtual void RunCommand(const std::shared_ptr<cCameraCommand>& command);
  template <typename Command, typename... Arguments>
  void Send(const Arguments&... arguments) {
    SendCommand(std::make_shared<Command>(arguments...));
  }
  // Runs one command and reports what it throws to the modules.
  void ExecuteCommand(cCameraCommand& command);
  // Runs an operation that a device may refuse. What it throws is reported to the modules; false
  // then.
  template <typename Operation>
  bool Attempt(Operation&& operation) {
    try {
      operation();
      return true;
    } catch (const std::exception& error) {
      IncomingDebugMsg(error.what());
      return false;
    }
  }
  // The device doesn't work. Its input is closed, so that it may be tried anew.
  void GiveDeviceUp();
  void ReportAlive();
  // A device is there that can answer.
  bool IsAnswering() const;

  // State 7 is final.
  void SetState(eCameraState state);
  // Null for a free-standing device object while there is no manager: it must not start a search.
  CameraManager* Manager() const;
  // Applies the manager's settings, so that nobody changes them meanwhile. A refusal is reported to
  // the modules.
  void ApplyManagerSyncSettings();
  // Of the cameras only those that run count for the sync devices' rate.
  void TellManagerOfStart();

  // The commands that follow the attaching of an input.
  virtual void QueueInitialization() {}
  // The device has fallen behind its own pace, so nobody should wait for it.
  virtual bool IsStalled() const { return false; }
  virtual bool DefersDataReaders() const { return false; }  // until the model starts them
  // The family's name, then " #" and the serial number.
  void SetModelName(std::string_view family);
  // Also makes the window the whole imager.
  void SetImagerSize(int width, int height);
  void TakeConfiguration(const cVirtualConfigurationData& data);
  // Recomputes the delivered window from the requested one.
  void UpdateImageWindow();

  std::optional<double> ArrivalTime() override;
  virtual void ProcessObjectOnlyCompressedFrame(Frame& frame, const CompressedFrame& compressed);

  // ---- Fields that the models set ----
  const CameraTraits& traits_;
  Setting<cInputBase*> input_{nullptr};
  Queue<std::shared_ptr<cCameraCommand>> command_queue_;
  Queue<std::shared_ptr<cCameraCommand>> response_queue_;  // sent, and waiting for a reply
  std::unique_ptr<cBlockControlBase> blocking_controller_;

  Setting<int> model_{0};
  Setting<int> sub_model_{0};
  Setting<int> serial_{0};
  Setting<int> revision_{0};
  Setting<int> configuration_byte_{0};
  Setting<int> hardware_interface_{0};
  Setting<int> physical_pixel_width_{0};
  Setting<int> physical_pixel_height_{0};
  Setting<int> exposure_{0};
  Setting<bool> agc_{false};
  Setting<bool> aec_{false};
  Setting<int> mjpeg_quality_{100};
  Setting<int> threshold_{0};
  Setting<int> intensity_{0};
  Setting<int> frame_rate_{100};
  Setting<int> precision_cap_{16000};
  Setting<int> shutter_delay_{0};  // microseconds
  Setting<int> frame_decimation_{0};
  Setting<int> grayscale_decimation_{0};
  Setting<eVideoMode> video_type_{eVideoMode::kNone};
  Setting<eImagerGain> imager_gain_{eImagerGain{1}};
  Setting<bool> running_{false};  // the device has been told to
  Setting<bool> custom_fpga_bits_{false};
  Setting<bool> custom_firmware_{false};
  Setting<double> custom_fpga_bit_difference_{0};
  Setting<double> custom_firmware_difference_{0};
  Setting<bool> blocking_mask_enabled_{true};
  Setting<int> switch_state_{0};
  Setting<int> camera_id_{0};
  Setting<bool> camera_id_valid_{false};
  Setting<bool> ir_filter_{true};
  Setting<bool> continuous_ir_{false};
  Setting<bool> quiet_mode_{false};
  Setting<eJunctraConnectivity> junctra_connectivity_{eJunctraConnectivity::kNone};
  Setting<int> low_power_setting_{0};
  Setting<std::array<std::uint8_t, 4>> fpga_version_{};
  Setting<std::array<std::uint8_t, 4>> firmware_version_{};
  std::array<const char*, 256> register_names_{};
  Window requested_window_;  // as last set on the device; command thread only

 private:
  static bool IsNews(Setting<int>& asked, const Setting<int>& stored, int value);
  void WaitForCompletion(cCameraCommand& command);
  void RestartDataPipe();

  std::shared_ptr<cInputBase> kept_input_;  // null for one that its manager keeps for good

  std::mutex engine_mutex_;      // guards the start of the command thread against its end
  bool engine_stopped_ = false;  // no thread starts and no command is queued any more
  ThreadInfo command_thread_;
  std::once_flag command_thread_stopped_;
  std::once_flag input_detached_;
  std::atomic<bool> input_closed_{false};

  mutable std::mutex text_mutex_;  // guards the name and the object-mode settings
  std::string name_;
  sObjectModeSettings object_mode_settings_;

  Setting<eCameraState> state_{eCameraState::kUninitialized};
  Setting<bool> started_{false};  // by its user
  Setting<int> reference_count_{0};
  // What the setters were last called with.
  static constexpr int kNothingAsked = std::numeric_limits<int>::min();
  Setting<int> asked_exposure_{kNothingAsked};
  Setting<int> asked_intensity_{kNothingAsked};
  Setting<int> asked_threshold_{kNothingAsked};
  Setting<int> asked_precision_cap_{kNothingAsked};
  Setting<int> asked_shutter_delay_{kNothingAsked};
  const int uid_;
  Setting<bool> host_error_pending_{false};
  Setting<bool> restart_after_host_error_{true};
};

// Ends the object's threads, then frees it; null is ignored.
void DeleteCamera(Camera* camera);

struct CameraDeleter {
  void operator()(Camera* camera) const { DeleteCamera(camera); }
};
using OwnedCamera = std::unique_ptr<Camera, CameraDeleter>;

}  // namespace Vistrel
