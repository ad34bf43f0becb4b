#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/devices/usb/usb_camera.h"

// What a camera's command thread does, one command at a time. A setter builds a command and hands
// it to Camera::SendCommand; whoever wants the result keeps its own std::shared_ptr and polls
// IsComplete.
namespace Vistrel {

class cCameraCommand {
 public:
  virtual ~cCameraCommand() = default;

  // The command thread goes on only when the command is complete.
  virtual bool WaitForCompletion() const { return false; }
  virtual bool IsComplete() { return true; }
  virtual bool IsExpectingResponse() const { return ExpectedResponsePacketType() != 0; }
  // High nibble of the reply's type byte; 0 when no reply is expected.
  virtual int ExpectedResponsePacketType() const { return 0; }
  // A USB device's reply that is shorter, in bytes without the packet's first one, is ignored.
  virtual std::size_t MinimumReplySize() const { return 0; }
  // Gets the reply without its first byte (USB devices) or the whole datagram (Ethernet devices).
  virtual void CameraResponse(Bytes /*reply*/) {}
  // A waiting command that is complete when the command queue has run empty: the commands behind it
  // run first.
  virtual bool CompletesWithEmptyQueue() const { return false; }
  virtual void Execute() {}

  void ForceComplete() { complete_ = true; }
  void SetCameraReference(Camera* camera) { camera_ = camera; }
  void SetReferenceID(std::uint8_t id) { reference_id_ = id; }
  std::uint8_t ReferenceID() const { return reference_id_; }

 protected:
  Camera* camera_ = nullptr;  // set before the command runs
  std::atomic<bool> complete_{false};

 private:
  std::uint8_t reference_id_ = 0;
};

// A command that waits: it is complete when somebody says so.
class cWaitingCommand : public cCameraCommand {
 public:
  bool WaitForCompletion() const override { return true; }
  bool IsComplete() override { return complete_; }
};

// The camera as the class whose operation is given. Throws std::bad_cast when it is none.
template <typename Class, typename Result, typename... Parameters>
Class& OwnerOf(Result (Class::*)(Parameters...), Camera& camera) {
  return dynamic_cast<Class&>(camera);
}

// Runs one operation of the camera with the arguments it was made with.
template <auto Operation, typename... Arguments>
class cCommand_Call : public cCameraCommand {
 public:
  explicit cCommand_Call(Arguments... arguments) : arguments_(std::move(arguments)...) {}
  void Execute() override {
    auto& owner = OwnerOf(Operation, *camera_);
    std::apply([&](const Arguments&... values) { (owner.*Operation)(values...); }, arguments_);
  }

 private:
  std::tuple<Arguments...> arguments_;
};

// The same for a long operation that the command thread finishes before it goes on.
template <auto Operation, typename... Arguments>
class cCommand_LongCall : public cCommand_Call<Operation, Arguments...> {
 public:
  using cCommand_Call<Operation, Arguments...>::cCommand_Call;
  bool WaitForCompletion() const override { return true; }
  bool IsComplete() override { return this->complete_; }
  void Execute() override {
    cCommand_Call<Operation, Arguments...>::Execute();
    this->ForceComplete();
  }
};

using cCommand_Open = cCommand_Call<&Camera::Internal_Open, bool>;
using cCommand_CloseInput = cCommand_Call<&Camera::CloseInput>;
using cCommand_TurnVideoOff = cCommand_Call<&UsbCamera::Internal_TurnVideoOff>;
using cCommand_Start = cCommand_Call<&Camera::Internal_Start>;
using cCommand_Stop = cCommand_Call<&Camera::Internal_Stop, bool>;
using cCommand_SetExposure = cCommand_Call<&Camera::Internal_SetExposure, int>;
using cCommand_SetThreshold = cCommand_Call<&Camera::Internal_SetThreshold, int>;
using cCommand_SetIntensity = cCommand_Call<&Camera::Internal_SetIntensity, int>;
using cCommand_SetFrameRate = cCommand_Call<&Camera::Internal_SetFrameRate, int>;
using cCommand_SetFrameDecimation = cCommand_Call<&Camera::Internal_SetFrameDecimation, int>;
using cCommand_SetGrayscaleDecimation =
    cCommand_Call<&Camera::Internal_SetGrayscaleDecimation, int>;
using cCommand_SetPrecisionCap = cCommand_Call<&Camera::Internal_SetPrecisionCap, int>;
using cCommand_SetShutterDelay = cCommand_Call<&Camera::Internal_SetShutterDelay, int>;
using cCommand_SetMJPEGQuality = cCommand_Call<&Camera::Internal_SetMJPEGQuality, int>;
using cCommand_SetStatusIntensity = cCommand_Call<&Camera::Internal_SetStatusIntensity, int>;
using cCommand_SetCameraID = cCommand_Call<&Camera::Internal_SetCameraID, int>;
using cCommand_SetVideoType = cCommand_Call<&Camera::Internal_SetVideoType, eVideoMode>;
using cCommand_SetAGC = cCommand_Call<&Camera::Internal_SetAGC, bool>;
using cCommand_SetAEC = cCommand_Call<&Camera::Internal_SetAEC, bool>;
using cCommand_SetIRFilter = cCommand_Call<&Camera::Internal_SetIRFilter, bool>;
using cCommand_SetContinuousIR = cCommand_Call<&Camera::Internal_SetContinuousIR, bool>;
using cCommand_SetQuietMode = cCommand_Call<&Camera::Internal_SetQuietMode, bool>;
using cCommand_SetHighPowerMode = cCommand_Call<&Camera::Internal_SetHighPowerMode, bool>;
using cCommand_SetImagerGain = cCommand_Call<&Camera::Internal_SetImagerGain>;
using cCommand_SetAllLED = cCommand_Call<&Camera::Internal_SetAllLED, eStatusLEDs>;
using cCommand_SetLED = cCommand_Call<&Camera::Internal_SetLED, eStatusLEDs, bool>;
using cCommand_SetNumeric = cCommand_Call<&Camera::Internal_SetNumeric, bool, int>;
using cCommand_SetWindow = cCommand_Call<&Camera::Internal_SetWindow, int, int, int, int>;
using cCommand_SetImagerRegister = cCommand_Call<&UsbCamera::Internal_SetImagerRegister, int, int>;
using cCommand_SetObjectModeSettings =
    cCommand_Call<&Camera::Internal_SetObjectModeSettings, sObjectModeSettings>;
using cCommand_SetBlockingMaskChunk =
    cCommand_Call<&Camera::Internal_SetBlockingMaskChunk, int, int>;
using cCommand_ClearBlockingMask = cCommand_Call<&Camera::Internal_ClearBlockingMask>;
using cCommand_EnableBlockingMask = cCommand_Call<&Camera::Internal_EnableBlockingMask>;
using cCommand_DisableBlockingMask = cCommand_Call<&Camera::Internal_DisableBlockingMask>;
using cCommand_SendBlockingUpdateChunk =
    cCommand_Call<&Camera::Internal_SendBlockingUpdateChunk, int, std::vector<std::uint8_t>, bool>;
using cCommand_StorageWriteChunk =
    cCommand_Call<&Camera::Internal_StorageWriteChunk, int, std::vector<std::uint8_t>>;
using cCommand_InitializeFPGA = cCommand_LongCall<&Camera::Internal_InitializeFPGA>;
using cCommand_LoadFirmware = cCommand_LongCall<&Camera::Internal_LoadFirmware>;
using cCommand_FlashFirmware = cCommand_LongCall<&Camera::Internal_FlashFirmware, std::string>;

// Does nothing; once it is complete, the commands before it have run or were given up.
class cCommand_Barrier : public cWaitingCommand {
 public:
  void Execute() override { ForceComplete(); }
};

// Asks the device for its configuration; the reply fills the camera's identity.
class cCommand_ReadConfigData : public cWaitingCommand {
 public:
  int ExpectedResponsePacketType() const override { return 0x40; }
  std::size_t MinimumReplySize() const override { return UsbCamera::kConfigReplySize; }
  void Execute() override;
  void CameraResponse(Bytes reply) override;
};

// Reads the device's status, from which the initialisation goes on.
class cCommand_ReadCameraStatus : public cWaitingCommand {
 public:
  int ExpectedResponsePacketType() const override { return 0x20; }
  std::size_t MinimumReplySize() const override { return UsbCamera::kStatusReplySize; }
  void Execute() override;
  void CameraResponse(Bytes reply) override;
};

class cCommand_ValidateFPGA : public cCommand_ReadCameraStatus {
 public:
  void CameraResponse(Bytes reply) override;
};

class cCommand_ValidateImagerConfig : public cCommand_ReadCameraStatus {
 public:
  void CameraResponse(Bytes reply) override;
};

// The end of a camera's initialisation: the camera counts as initialised when its queue first
// empties.
class cCommand_InitializeCamera : public cWaitingCommand {
 public:
  bool CompletesWithEmptyQueue() const override { return true; }
  bool IsComplete() override;
  void Execute() override;
};

class cCommand_StorageReadChunk : public cWaitingCommand {
 public:
  // At most 256 bytes.
  cCommand_StorageReadChunk(int offset, int length);
  int ExpectedResponsePacketType() const override { return 0x70; }
  std::size_t MinimumReplySize() const override;
  void Execute() override;
  void CameraResponse(Bytes reply) override;
  // True when the device has answered; a command completed by a disconnect has no data.
  bool HasData() const { return has_data_; }
  Bytes Data() const { return Bytes(data_).first(length_); }

 private:
  int ReplyLength() const;  // data bytes

  int offset_;
  int length_;
  std::atomic<bool> has_data_{false};
  std::array<std::uint8_t, 256> data_{};
};

class cCommand_RegRead : public cWaitingCommand {
 public:
  explicit cCommand_RegRead(int reg) : register_(reg) {}
  int ExpectedResponsePacketType() const override { return 0x20; }
  std::size_t MinimumReplySize() const override { return 5; }
  void Execute() override;
  void CameraResponse(Bytes reply) override;
  int Value() const { return value_; }  // -1 before the reply

 private:
  int register_;
  std::atomic<int> value_{-1};
};

// The number that the device shows, which it keeps in a register.
class cCommand_CameraID : public cCommand_RegRead {
 public:
  static constexpr int kCameraIDRegister = 7;
  cCommand_CameraID() : cCommand_RegRead(kCameraIDRegister) {}
};

// Sends bytes that the device returns, to test the connection.
class cCommand_Echo : public cWaitingCommand {
 public:
  explicit cCommand_Echo(std::vector<std::uint8_t> data) : data_(std::move(data)) {}
  bool IsExpectingResponse() const override { return true; }
  void Execute() override;
  void CameraResponse(Bytes reply) override;

 private:
  std::vector<std::uint8_t> data_;
};

}  // namespace Vistrel
