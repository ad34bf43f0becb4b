#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <thread>

#include "camera-library/core/toolkit/precision_time_base.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/ethernet/discovery_messages.h"
#include "camera-library/devices/ethernet/send_queue.h"
#include "camera-library/devices/ethernet/socket.h"
#include "camera-library/devices/input.h"

// The connection to one Ethernet device.
//
// It ends when the device falls silent or when it is closed, and then stays closed: a device that
// comes back gets a new connection.
//
// The receive thread calls the listener under the lock of cInputBase and no other. Of the locks
// here, it takes only those of the socket and the send queue, which nobody holds while waiting. So
// Close, which waits for that thread, can only be held up by what the listener itself waits for.
class cInputEthernet final : public cInputBase {
 public:
  // The device sends to the data socket's port, and only what comes from its address counts.
  cInputEthernet(const Vistrel::Discovery::DeviceMessage& announcement,
                 const IPv4Address& device_address, cSocket data_socket,
                 int device_port = Vistrel::Discovery::kDevicePort);
  ~cInputEthernet() override;

  void Open() override;
  // Gives the commands that are still queued up to a second to arrive. On the receive thread itself
  // it waits for nothing, and the thread ends after the call that it is in.
  void Close() override;
  int Write(Bytes data) override;
  int WriteDirect(Bytes data) override;
  bool HasCommandsOnTheWay() override { return !send_queue_.IsEmpty(); }
  bool IsDisconnected() const override { return false; }  // the device object is told instead
  std::optional<double> ArrivalTime() override;
  bool HasWaitingData(int imager) override;
  int ConnectionType() const override { return InputManager::kEthernet; }
  std::string DevicePath() const override { return device_path_; }
  int DeviceRevision() const override { return announcement_.revision; }
  int DeviceSubModel() const override { return announcement_.sub_model; }
  bool DeviceFlag() const override { return announcement_.variant; }
  std::string DeviceSerialText() const override {
    return Vistrel::Discovery::Text(announcement_.identity);
  }
  int DeviceAddressInfo() const override;

  // False as soon as a device object is bound, and for good once the connection was opened or
  // closed. Never waits for the receive thread.
  bool IsWaitingForDeviceObject() const;

  // Until it has ended. Never waits for the receive thread.
  bool IsOpen();
  // From the device's first datagram until it falls silent. Never waits either.
  bool IsDelivering() { return data_seen_ && IsOpen(); }
  const Vistrel::Discovery::Identity& Identity() const { return announcement_.identity; }

  // True once after the device has fallen silent and the listener has heard of it.
  bool TakeLossNotice() { return loss_notice_.exchange(false); }

 private:
  void ReceiveProc();
  // False when it ended because the connection was closed.
  bool ReceiveUntilSilent();
  // Leaves its data to the system while the camera is ahead of others.
  void LetOthersCatchUp();
  bool IsSilent() const;
  void EndConnection();
  void Send(Bytes datagram);

  const Vistrel::Discovery::DeviceMessage announcement_;
  const IPv4Endpoint device_;
  std::string device_path_;

  std::mutex socket_lock_;  // taken inside the send queue's lock
  cSocket data_socket_;
  Vistrel::SendQueue send_queue_;

  // Of the receive thread.
  cPrecisionTimeBase last_received_;
  double last_arrival_ = 0;  // in the library's time, seconds

  std::atomic<bool> opened_{false};
  std::atomic<bool> data_seen_{false};
  std::atomic<bool> close_requested_{false};
  std::atomic<bool> loss_notice_{false};
  std::atomic<std::thread::id> receive_thread_id_{};

  std::mutex thread_lock_;  // for starting and joining; the receive thread never takes it
  ThreadInfo receive_thread_;
};
