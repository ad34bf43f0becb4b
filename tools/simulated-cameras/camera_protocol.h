#pragma once

#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>

#include "tools/simulated-cameras/blocking_mask.h"
#include "tools/simulated-cameras/camera_line.h"
#include "tools/simulated-cameras/frame_encoder.h"
#include "tools/simulated-cameras/image_upload.h"
#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// What a camera's protocol needs of the machine that it runs on.
class CameraPort {
 public:
  virtual ~CameraPort() = default;
  // From now on the camera sends from the address and hears what is sent to it.
  // False when the address can't be had.
  virtual bool TakeAddress(std::uint32_t address) = 0;
  virtual void LeaveAddress() = 0;
  virtual void Broadcast(Bytes datagram) = 0;
  virtual void SendToHost(Endpoint host, Bytes datagram) = 0;
  // A command of the type kSynchronisation or kRecordingState. Cameras ignore them.
  virtual void Synchronise(ByteView /*command*/) {}
  // An event for whoever watches the simulation.
  virtual void Report(const char* event, nlohmann::json details) = 0;
};

// What the host has ordered of the camera's frames.
struct Stream {
  bool running = false;
  float rate = 120;                  // frames per second
  bool follows_sync_device = false;  // while that is locked, its rate counts instead
  FrameFormat format;
  BlockingMask mask;
};

// One camera's course from its first announcement to its reset, apart from its frames.
// It has no clock and no sockets of its own.
class CameraProtocol {
 public:
  CameraProtocol(std::uint32_t serial, std::uint8_t revision, CameraPort& port);

  // A datagram from the network's broadcast address.
  void HearBroadcast(ByteView datagram, std::uint32_t sender, TimePoint now);
  // A datagram sent to the camera's own address.
  void Receive(ByteView datagram, TimePoint now);

  // Sends the announcement, telemetry or beacon that is due.
  void DoChores(TimePoint now);
  TimePoint next_chore() const { return next_chore_; }

  // Running only while a host is there, has started the camera and has loaded both its images.
  Stream stream() const;
  Endpoint host() const { return host_; }

 private:
  enum class State {
    kUnassigned,  // announces itself
    kAssigned,    // has an address and a host
    kAbandoned,   // its host has fallen silent; it calls for a reset
  };

  bool IsFor(ByteView message, std::size_t identity_offset) const;
  Bytes DiscoveryMessage(DiscoveryKind kind) const;
  void Announce(TimePoint now);
  void TakeAssignment(ByteView message, std::uint32_t sender, TimePoint now);
  void SendTelemetry();
  void DoDeviceLevel(ByteView message, TimePoint now);
  void StartAgain(const char* kind, TimePoint now);

  bool IsRepeat(std::uint8_t sequence) const;
  void Apply(ByteView command, TimePoint now);
  void TakeUpload(const char* name, ImageUpload& upload, ByteView command);
  void SetRunning(bool running);
  void Respond(MessageType type, ByteView command, std::size_t size);
  void ReportMisread(const std::string& what);

  std::uint32_t serial_;
  std::uint8_t revision_;
  std::uint8_t identity_[kIdentitySize] = {};
  std::uint8_t mac_[6];
  CameraPort& port_;

  State state_ = State::kUnassigned;
  TimePoint next_chore_{};    // announces itself at once
  TimePoint last_receipt_{};  // of telemetry
  std::uint32_t own_address_ = 0;
  Endpoint host_;
  std::optional<std::uint8_t> last_sequence_;  // of the newest command applied
  Stream stream_;
  ImageUpload firmware_;
  ImageUpload fpga_;
  ImageUpload flash_;
};

}  // namespace simulated_cameras
