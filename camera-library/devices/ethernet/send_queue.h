#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/precision_time_base.h"

namespace Vistrel {

// A command on its way to an Ethernet device.
struct sPacketEthernetCommunication {
  std::vector<std::uint8_t> data;
  std::uint8_t sequence = 0;
  bool sent = false;
  int repeats = 0;
  cPrecisionTimeBase last_sent;
};

// Brings the commands of one connection to the device, in order and each one surely: only the first
// is in flight, and the next leaves when the device has acknowledged it.
//
// `send` runs under the queue's lock, on the thread that called.
class SendQueue {
 public:
  using Send = std::function<void(Bytes)>;

  // Takes wait until a device that times them runs and knows of the recording, so there whatever
  // stands before that is as urgent.
  explicit SendQueue(Send send, bool times_takes = false)
      : send_(std::move(send)), times_takes_(times_takes) {}

  // Appends a copy of the command and numbers it when its turn comes. False when the queue is
  // closed or the command has no header.
  bool Push(Bytes command);
  // Looks whether a datagram of the device acknowledges the command in flight; then the next one
  // leaves at once. True when that was the last one.
  bool TakeAcknowledgement(Bytes datagram);
  bool IsEmpty();
  // Sends the command in flight again when it has waited too long for its acknowledgement.
  void ResendOverdue();

  // Drops everything, now and later.
  void Close();
  // Waits until every command has arrived or the queue is closed.
  void WaitUntilEmpty(std::chrono::milliseconds limit);

 private:
  void SendNext();
  void DropHead();
  double Patience() const;

  const Send send_;
  const bool times_takes_;
  std::mutex mutex_;
  std::condition_variable emptied_;
  std::deque<sPacketEthernetCommunication> commands_;
  std::uint8_t next_sequence_ = 2;
  bool closed_ = false;
};

}  // namespace Vistrel
