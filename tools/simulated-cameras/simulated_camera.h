#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

#include "tools/simulated-cameras/camera_line.h"
#include "tools/simulated-cameras/camera_protocol.h"
#include "tools/simulated-cameras/faults.h"
#include "tools/simulated-cameras/frame_encoder.h"
#include "tools/simulated-cameras/scene.h"
#include "tools/simulated-cameras/sync/sync_device.h"
#include "tools/simulated-cameras/udp_socket.h"

namespace simulated_cameras {

// What all cameras of the test network share. The sockets stay open while any camera lives.
struct Network {
  Endpoint everyone;  // where the cameras broadcast to
  // Hears those of the host, and sends for cameras without an address of their own.
  UdpSocket broadcasts;
  UdpSocket interloper;    // an address that belongs to no camera
  SyncDevice sync_device;  // never locked when the scene has none
  // At which all cameras count frames; the sending thread's own.
  float count_rate = Stream().rate;
};

// Called with one event at a time by any thread.
using Reporter = std::function<void(const nlohmann::json&)>;

// The markers of a frame number.
using MarkerSource = std::function<const std::vector<Marker>&(std::uint32_t frame)>;

// One camera on the network, or the synchronisation device, whose frames are its status. One thread
// hears the host and does the chores, another one sends the frames; the two meet in this class
// only.
class SimulatedCamera final : private CameraPort {
 public:
  SimulatedCamera(const SceneCamera& camera, Network& network, const Reporter& report);

  std::uint32_t serial() const { return serial_; }

  // The socket that the hearing thread watches; -1 without an address.
  int handle() const;
  void HearBroadcast(ByteView datagram, std::uint32_t sender, TimePoint now);
  void ReceiveAll(TimePoint now);
  // Returns when the next chore is due.
  TimePoint DoChores(TimePoint now);
  // False when the order makes no sense.
  bool Obey(const std::string& verb, std::istream& arguments);

  // Of its pictures. Without `resting` 0 while it takes none.
  float FrameRate(bool resting) const;

  // Sends what is due, the frame of this time included, and returns when there is more.
  TimePoint SendDue(TimePoint frame_time, const MarkerSource& markers);

 private:
  bool TakeAddress(std::uint32_t address) override;
  void LeaveAddress() override;
  void Broadcast(Bytes datagram) override;
  void SendToHost(Endpoint host, Bytes datagram) override;
  void Synchronise(ByteView command) override;
  void Report(const char* event, nlohmann::json details) override;

  float RateOf(const Stream& stream) const;
  void Put(Endpoint to, Bytes datagram);
  void SendWaiting();
  std::vector<Bytes> EncodeFrame(const Stream& stream, std::uint32_t frame_id,
                                 const std::vector<Marker>& markers);
  void SendFrame(std::vector<Bytes> fragments, std::uint32_t frame_id);

  const std::uint32_t serial_;
  const bool is_sync_device_;
  const CameraModel model_;
  Network& network_;
  const Reporter& report_;

  // The sending thread's own.
  FrameEncoder encoder_;
  std::uint64_t last_frame_ = 0;  // count since the clock's start

  mutable std::mutex mutex_;  // guards what follows
  UdpSocket socket_;
  CameraLine line_;
  Faults faults_;
  CameraProtocol protocol_;
};

}  // namespace simulated_cameras
