#include "camera-library/devices/ethernet/send_queue.h"

#include <algorithm>
#include <cmath>

#include "camera-library/devices/ethernet/wire.h"

namespace Vistrel {
namespace {

// Until a command is sent again, in seconds. One that a take waits for is repeated soon at first.
constexpr double kUsualPatience = 2.0;
constexpr double kShortestPatience = 0.1;

// Of what this computer sends.
constexpr std::uint8_t kDeviceLevelFlags = 0x10;
constexpr std::uint8_t kCommandFlags = 0x12;

std::uint16_t Type(Bytes datagram) { return ReadLittle<std::uint16_t>(datagram, 0); }

bool IsAwaitedByTakes(const sPacketEthernetCommunication& command) {
  const std::uint16_t type = Type(command.data);
  return type == wire::kRun || type == wire::kRecordingState;
}

bool Acknowledges(Bytes datagram, std::uint8_t sequence) {
  if (datagram.size() < wire::kHeaderSize) return false;
  // These two carry other things where all others have their flags and sequence number.
  const std::uint16_t type = Type(datagram);
  if (type == wire::kGrayscaleFrame || type == wire::kSyncDeviceStatus) return false;
  return (datagram[2] & wire::kAcknowledgement) == wire::kAcknowledgement &&
         datagram[3] == sequence;
}

}  // namespace

bool SendQueue::Push(Bytes command) {
  if (command.size() < wire::kHeaderSize) return false;
  std::lock_guard guard(mutex_);
  if (closed_) return false;
  sPacketEthernetCommunication packet;
  packet.data.assign(command.begin(), command.end());
  packet.data[2] = Type(command) == wire::kDeviceLevel ? kDeviceLevelFlags : kCommandFlags;
  commands_.push_back(std::move(packet));
  SendNext();
  return true;
}

bool SendQueue::TakeAcknowledgement(Bytes datagram) {
  std::lock_guard guard(mutex_);
  if (commands_.empty() || !Acknowledges(datagram, commands_.front().sequence)) return false;
  DropHead();
  SendNext();
  return commands_.empty();
}

bool SendQueue::IsEmpty() {
  std::lock_guard guard(mutex_);
  return commands_.empty();
}

void SendQueue::ResendOverdue() {
  std::lock_guard guard(mutex_);
  if (commands_.empty()) return;
  sPacketEthernetCommunication& head = commands_.front();
  if (head.last_sent.Elapsed() <= Patience()) return;
  ++head.repeats;
  head.last_sent.CatchUp();
  send_(head.data);
}

// Of the command in flight.
double SendQueue::Patience() const {
  const sPacketEthernetCommunication& head = commands_.front();
  const bool is_awaited =
      IsAwaitedByTakes(head) || (times_takes_ && std::ranges::any_of(commands_, IsAwaitedByTakes));
  return is_awaited ? std::min(std::ldexp(kShortestPatience, head.repeats), kUsualPatience)
                    : kUsualPatience;
}

void SendQueue::Close() {
  std::lock_guard guard(mutex_);
  closed_ = true;
  commands_.clear();
  emptied_.notify_all();
}

void SendQueue::WaitUntilEmpty(std::chrono::milliseconds limit) {
  std::unique_lock guard(mutex_);
  emptied_.wait_for(guard, limit, [this] { return commands_.empty(); });
}

// Sends the head unless it is in flight already.
void SendQueue::SendNext() {
  while (!commands_.empty() && !commands_.front().sent) {
    sPacketEthernetCommunication& head = commands_.front();
    head.sequence = next_sequence_;
    head.data[3] = next_sequence_;
    head.sent = true;
    head.last_sent.CatchUp();
    next_sequence_ = next_sequence_ == 255 ? 1 : next_sequence_ + 1;
    send_(head.data);
    // The device may restart on such a message, so nothing will ever acknowledge it.
    if (Type(head.data) != wire::kDeviceLevel) break;
    DropHead();
  }
}

void SendQueue::DropHead() {
  commands_.pop_front();
  if (commands_.empty()) emptied_.notify_all();
}

}  // namespace Vistrel
