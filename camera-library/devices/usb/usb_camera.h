#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string_view>
#include <vector>

#include "camera-library/core/toolkit/precision_time_base.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/device_images.h"

namespace Vistrel {

// A USB device, in the protocol that most models speak at least in part: its commands, the way from
// the first question to an initialised device, and its packets.
class UsbCamera : public Camera {
 public:
  using Camera::Camera;

  bool IsUSB() const override { return true; }

  Frame* IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) override;
  void IncomingData(Bytes data) override;
  void IncomingComm(Bytes data) override;

  // ---- Direct access to the device ----
  void FPGARegWrite(int reg, int width_byte, int value, const char* name) override;
  int FPGARegRead(int reg) override;
  int AskRegister(const std::shared_ptr<cCommand_RegRead>& command) override;
  void WriteI2CData(int a, int b, int c) override;
  void WriteToInput(Bytes data) override;

  // ---- On the command thread ----
  void Internal_Start() override;
  void Internal_Stop(bool clear_numeric) override;
  virtual void Internal_TurnVideoOn();
  virtual void Internal_TurnVideoOff();
  virtual void Internal_ResetFIFO();
  void Internal_TurnOffIllumination() override;
  void Internal_SetThreshold(int value) override;
  void Internal_SetIntensity(int value) override;
  void Internal_SetFrameRate(int frames_per_second) override;
  void Internal_SetFrameDecimation(int value) override;
  void Internal_SetGrayscaleDecimation(int value) override;
  void Internal_SetPrecisionCap(int value) override { precision_cap_ = value; }
  void Internal_SetVideoType(eVideoMode mode) override;
  void Internal_SetNumeric(bool on, int value) override;
  virtual void Internal_SetImagerRegister(int /*reg*/, int /*value*/) {}
  void Internal_SetBlockingMaskChunk(int index, int word) override;
  void Internal_ClearBlockingMask() override;
  void Internal_EnableBlockingMask() override;
  void Internal_DisableBlockingMask() override;

  // The initialisation, in its order. Replies shorter than these sizes are ignored.
  static constexpr std::size_t kConfigReplySize = 8;
  static constexpr std::size_t kStatusReplySize = 6;
  virtual void Internal_ReadConfigData();
  virtual void Internal_ParseConfigData(Bytes reply);
  virtual void Internal_PopulateKnownConfigInfo();
  void Internal_ReadCameraStatus() override;
  void Internal_ParseCameraStatus(Bytes reply) override;
  virtual bool TestFPGAChecksum(Bytes reply);
  void Internal_InitializeFPGA() override;
  virtual void Internal_ValidateFPGA(Bytes reply);
  virtual void Internal_PostFPGAInitialize() { ContinueInitialization(true); }
  virtual void Internal_ValidateImagerConfig(Bytes reply);
  virtual void Internal_PostImagerConfig() { ContinueInitialization(true); }
  void Internal_InitializeCamera() override;

  // The 16-bit sum by which FPGA images are compared.
  virtual std::uint16_t Checksum(Bytes data) const;

 protected:
  void PutToRest() override;
  // Stops the device, clears its mask and queues a new initialisation.
  virtual void Reinitialize();
  void QueueInitialization() override;

  // Writes the low byte of each value.
  void WriteMessage(std::initializer_list<int> values);
  // The blocking mask has two registers side by side: `offset` is 0 for its control, 1 for a word.
  virtual void WriteMaskRegister(int offset, int value);
  // Looks whether the device hangs on one of our hubs.
  void DetermineJunctraConnection();
  void StallTimerReset() { start_time_ = cPrecisionTimeBase(); }
  double StallTimerElapsed() const { return start_time_.load().Elapsed(); }  // seconds
  // The model's imager, and the family's name with the serial number.
  void SetIdentity(std::string_view family);

  // ---- The FPGA image ----
  virtual ImageSource FPGAImage() const { return {nullptr, 72745, "camera.bit"}; }
  virtual std::size_t FPGAChunkSize() const { return 255; }  // bytes of the image in one message
  virtual void BeginFPGAUpload();
  // The override file or the built-in image; CustomFPGABits tells which from then on.
  LoadedImage LoadFPGAImage();
  // State 2, the start message and the image.
  void SendFPGAImage();
  // Stores the checksum of a status reply; true when it is that of this or the built-in image.
  bool ReportsImage(Bytes status, Bytes image);
  bool ReportsBuiltInImage(Bytes status);
  // Queues the initialisation of the settings when the device has its image, else the upload.
  void ContinueInitialization(bool has_image);

  // ---- The packet junction: one packet to one frame ----
  virtual void PacketJunction(Bytes data);
  // Header and trailer have 12 bytes together.
  virtual int PacketHeaderSize() const { return 4; }
  virtual int PacketFrameID(Bytes data) const { return data[3]; }
  Bytes PayloadOf(Bytes data) const;
  // Takes the camera's number from the packet, and gives the cleared frame its type and ID.
  void BeginPacketFrame(Frame& frame, eVideoMode type, Bytes data);
  virtual bool IsPacketValid(Bytes data);
  // Reports a packet that failed its checks and makes its frame an empty, invalid one.
  void RefusePacket(Frame& frame, Bytes data);
  // Of a valid live packet.
  virtual void ReadSwitches(Bytes data);
  // False when the packet's type is unknown; the frame is untouched then.
  virtual bool DecodePacket(Frame& frame, Bytes data);
  virtual void DecodeStoredPacket(Frame& frame, Bytes data);
  virtual bool ValidateIncomingFrameData(Bytes data);
  virtual bool ValidateIncomingGrayscaleData(Bytes data);
  virtual bool ProcessSegmentPacket(Frame& frame, Bytes data);
  virtual void ProcessGrayscalePacket(Frame& frame, Bytes data);
  virtual void ProcessObjectPacket(Frame& frame, Bytes data);
  virtual void ProcessPrecisionPacket(Frame& frame, Bytes data);
  virtual void ProcessInterleavedGrayscale(Frame& /*frame*/, Bytes /*data*/) {}
  virtual void ProcessMJPEGPacket(Frame& /*frame*/, Bytes /*data*/) {}
  virtual bool ProcessSegmentPayload(Frame& frame, Bytes data);
  virtual void ProcessGrayscalePayload(Frame& frame, Bytes data);
  virtual void ProcessObjectPayload(Frame& frame, Bytes data);
  virtual int PrecisionIntensityLookup(std::uint8_t value) const { return value; }

  Setting<bool> threshold_option_a_{false};
  Setting<bool> threshold_option_b_{false};

 private:
  void RetryFPGA(int& retries);

  Setting<bool> fpga_status_flag_{false};
  Setting<std::uint16_t> reported_fpga_checksum_{0};
  int fpga_retries_ = 0;
  int imager_retries_ = 0;
  Setting<cPrecisionTimeBase> start_time_{cPrecisionTimeBase()};  // of the last start
};

}  // namespace Vistrel
