#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/core/modules/jpeg_decompressor.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/device_images.h"
#include "camera-library/devices/ethernet/packet_aggregator.h"

namespace Vistrel {

// The Ethernet camera. Its commands are datagrams that the input numbers and repeats until the
// device has acknowledged them, so the command thread never waits for a reply; its frames arrive in
// fragments.
class CameraRev11 : public Camera {
 public:
  static constexpr int kImagePixels = TraitsOf(11).imager.width;  // in both directions

  CameraRev11();

  // ---- What the camera is and can do ----
  bool IsEthernet() const override { return true; }
  bool IsMJPEGAvailable() const override { return true; }
  bool IsQuietModeAvailable() const override { return true; }
  bool IsContinuousIRAvailable() const override { return true; }
  bool IsFilterSwitchAvailable() const override { return true; }
  bool IsCameraIDAssigned() const override { return true; }
  bool CameraIDValid() const override { return true; }
  int CameraID() const override { return assigned_id_; }
  void SetCameraID(int id) override;
  int ActualFrameRate() const override { return FrameRate(); }
  int MinimumExposureValue() const override { return 10; }  // microseconds
  int MaximumExposureValue() const override;                // microseconds
  int MJPEGQualityIndex() const override { return mjpeg_quality_index_; }
  // All Ethernet cameras count at the rate of the fastest one that runs; slower ones skip IDs.
  int FrameIDStep() const override;
  int FrameIDRate() const override;
  // Ignores what is no rate, or exposure and light would find none to go with.
  void SetFrameRate(int frames_per_second) override;
  void SetContinuousIR(bool on) override;
  void SetQuietMode(bool on) override;

  // The greatest LED brightness (0 to 100) up to `wanted` that the camera's supply and its cooling
  // allow at a frame rate (frames per second) and an exposure (microseconds).
  static int compute_brightness(float frame_rate, int exposure, int wanted);

  // ---- Telemetry ----
  std::array<std::uint8_t, 4> BootLoaderVersion() const { return boot_loader_version_; }
  bool IsCameraTempValid() const override { return temperature_valid_; }
  float CameraTemp() const override { return temperature_; }
  bool IsCameraFanSpeedValid() const override { return fan_speed_valid_; }
  float CameraFanSpeed() const override { return fan_speed_; }
  int TelemetryPacketsAccepted() const { return data_aggregator_.Accepted(); }
  int TelemetryPacketsRejected() const { return data_aggregator_.Rejected(); }
  int TelemetryPacketAggregationSuccesses() const { return data_aggregator_.Successes(); }
  int TelemetryPacketAggregationFailures() const { return data_aggregator_.Failures(); }
  float TelemetryGoodDataRate() const { return data_aggregator_.GoodRate(); }
  float TelemetryBadDataRate() const { return data_aggregator_.BadRate(); }
  float TelemetryOutOfBandDataRate() const { return out_of_band_rate_.Calculate(); }

  // ---- Connection ----
  void AttachInput(cInputBase* input) override;
  void WriteToEthernetInput(Bytes data) override;
  void IncomingData(Bytes data) override;
  void IncomingComm(Bytes data) override;
  void IncomingDisconnect() override;
  void CommandsArrived() override;
  void IncomingTelemetryFanSpeed(float speed) override;
  void IncomingTelemetryCameraTemp(float celsius) override;
  Frame* IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) override;
  void LateProcessMJPEGPacket(Frame* frame) override;

  // ---- Maintenance ----
  void FPGARegWrite(int reg, int width_byte, int value, const char* name) override;
  int FPGARegRead(int reg) override;
  void SPIRegWrite(int reg, int value) override;
  void BeginPacketTest(int count) override;
  void Message(std::string_view text) override;
  void PacketTestResults(int& successes, int& failures) const override;
  void UpdateBlockingMask() override;

  // ---- On the command thread ----
  void Internal_Start() override;
  void Internal_Stop(bool clear_numeric) override;
  void Internal_TurnOffIllumination() override;
  void Internal_SetExposure(int value) override;
  void Internal_SetFrameRate(int frames_per_second) override;
  void Internal_SetIntensity(int value) override;
  void Internal_SetThreshold(int value) override;
  void Internal_SetVideoType(eVideoMode mode) override;
  void Internal_SetMJPEGQuality(int quality) override;
  void Internal_SetIRFilter(bool on) override;
  void Internal_SetNumeric(bool on, int value) override;
  void Internal_SetHibernation(bool on) override;
  void Internal_SetContinuousIR(bool on) override;
  void Internal_SetQuietMode(bool on) override;
  void Internal_SetCameraID(int id) override { assigned_id_ = id; }
  void Internal_SetObjectModeSettings(const sObjectModeSettings& settings) override;
  void Internal_SendBlockingUpdateChunk(int index, const std::vector<std::uint8_t>& data,
                                        bool last) override;
  void Internal_ClearBlockingMask() override;
  void Internal_EnableBlockingMask() override;
  void Internal_DisableBlockingMask() override;
  void Internal_ApplicationRecordingState(bool recording) override;
  void Internal_ApplySyncSettings(const sSyncSettings& settings,
                                  const sSyncSettings& previous) override;
  void Internal_ReadCameraStatus() override;
  void Internal_ParseCameraStatus(Bytes reply) override;
  void Internal_LoadFirmware() override;
  void Internal_InitializeFPGA() override;
  void Internal_InitializeCamera() override;
  // Throws Vistrel::Error when the file can't be used.
  bool Internal_FlashFirmware(const std::string& file_name) override;
  void Internal_FlashSettings(int serial, int value, int flag) override;
  void Internal_HardReset() override;
  void Internal_SoftReset() override;
  void Internal_Echo(const std::vector<std::uint8_t>& data) override;
  // The three depend on each other, so the device always gets them together, from the stored
  // settings.
  virtual void Internal_SetFrameRateExposureIntensity();

 protected:
  // What the devices that speak this camera's protocol differ in, beside their traits.
  struct Hardware {
    ImageSource firmware;
    ImageSource fpga;
    std::size_t longest_message = 0;  // bytes, of a frame
  };
  CameraRev11(int class_revision, const Hardware& hardware);

  // The two halves of the initialisation. Between them a derived class takes its own name and
  // serial, which everybody may read from the second on.
  void SetUpDevice();
  void AnnounceDevice();  // as soon as it has all that was sent

  struct Timing {
    float frame_rate;  // frames per second
    int exposure;      // microseconds
    int brightness;    // 0 to 100
  };
  // The stored settings as far as they go together. A rate too high for the video type is lowered
  // for good.
  Timing LimitTiming();
  void SendMessage(std::uint16_t type, std::int32_t value);

  void PutToRest() override;
  void QueueInitialization() override;
  void RunCommand(const std::shared_ptr<cCameraCommand>& command) override;

  // Makes a frame of a complete message.
  virtual void PacketJunction(Bytes message);
  virtual bool HasDecoder(Bytes message) const;
  // Decodes a message of a type with a decoder.
  virtual void Decode(Frame& frame, Bytes message);

 private:
  void Upload(std::uint16_t type, Bytes image);
  void ReportRate(int frame_rate);

  void SendMessage(std::uint16_t type, std::int32_t first, std::int32_t second);
  void SendReset(std::int32_t kind);

  void HandleResponse(Bytes datagram);
  void HandleTelemetry(Bytes datagram);
  void HandleFragment(Bytes datagram);
  void HandleGrayscaleFragment(Bytes datagram);
  // Hands a complete message on and begins the next one.
  void FinishMessage(cPacketAggregator& aggregator);

  void BeginFrame(Frame& frame, eVideoMode type, Bytes message);
  void ProcessSegmentPacket(Frame& frame, Bytes message);
  void ProcessObjectPacket(Frame& frame, Bytes message);
  void ProcessGrayscalePacket(Frame& frame, Bytes message);
  void ProcessPrecisionPacket(Frame& frame, Bytes message);
  void ProcessMJPEGPacket(Frame& frame, Bytes message);
  void DecodeMJPEG(Frame& frame, Bytes message);

  const Hardware hardware_;
  cModuleIJGDecompressor decompressor_;
  cPacketAggregator data_aggregator_;
  std::int32_t message_frame_id_ = 0;  // of what data_aggregator_ is putting together
  std::unique_ptr<cPacketAggregator> grayscale_aggregator_;  // while grey images arrive
  cDataRateCalculator out_of_band_rate_;

  Setting<bool> announcement_due_{false};
  Setting<int> assigned_id_{0};
  Setting<int> mjpeg_quality_index_{3};
  Setting<eVideoMode> sent_video_type_{eVideoMode::kNone};  // as the device has it
  Setting<bool> application_records_{false};
  Setting<int> echo_successes_{0};
  Setting<int> echo_failures_{0};
  Setting<std::array<std::uint8_t, 4>> boot_loader_version_{};
  Setting<float> temperature_{0};  // Celsius
  Setting<bool> temperature_valid_{false};
  Setting<float> fan_speed_{0};
  Setting<bool> fan_speed_valid_{false};
};

}  // namespace Vistrel
