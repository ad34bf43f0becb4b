#include "camera-library/devices/ethernet/input_ethernet.h"

#include <algorithm>
#include <array>
#include <utility>

#include "camera-library/core/toolkit/library_clock.h"

namespace {

constexpr double kSilenceLimit = 2.0;        // seconds, once the device has sent something
constexpr double kFirstSilenceLimit = 15.0;  // seconds, before
constexpr std::chrono::milliseconds kDrainLimit{1000};
constexpr std::size_t kLargestDatagram = 2048;
constexpr double kSameMoment = 0.001;  // seconds
constexpr int kSyncDeviceRevision = 23;

}  // namespace

cInputEthernet::cInputEthernet(const Vistrel::Discovery::DeviceMessage& announcement,
                               const IPv4Address& device_address, cSocket data_socket,
                               int device_port)
    : announcement_(announcement),
      device_{device_address, device_port},
      device_path_("Device://" + device_address.Text() + ':' + std::to_string(data_socket.Port()) +
                   '/' + Vistrel::Discovery::Text(announcement.identity)),
      data_socket_(std::move(data_socket)),
      send_queue_([this](Bytes datagram) { Send(datagram); },
                  announcement.revision == kSyncDeviceRevision) {}

cInputEthernet::~cInputEthernet() { Close(); }

void cInputEthernet::Open() {
  std::lock_guard guard(thread_lock_);
  if (close_requested_ || opened_.exchange(true)) return;
  last_received_.CatchUp();
  receive_thread_.StartThread([this](ThreadInfo&) { ReceiveProc(); });
  receive_thread_.SetHighestPropriority();
}

void cInputEthernet::Close() {
  if (receive_thread_id_ == std::this_thread::get_id()) {
    close_requested_ = true;
    return;
  }
  std::lock_guard guard(thread_lock_);
  if (receive_thread_.IsThreadRunning()) send_queue_.WaitUntilEmpty(kDrainLimit);
  close_requested_ = true;
  {
    std::lock_guard socket_guard(socket_lock_);
    data_socket_.EndWaits();
  }
  receive_thread_.StopThread();
  EndConnection();
}

int cInputEthernet::Write(Bytes data) {
  return send_queue_.Push(data) ? static_cast<int>(data.size()) : 0;
}

int cInputEthernet::WriteDirect(Bytes data) {
  Send(data);
  return static_cast<int>(data.size());
}

std::optional<double> cInputEthernet::ArrivalTime() {
  // Two clocks are read, which says nothing when the thread was held up in between.
  double now, arrival;
  do {
    now = Vistrel::LibraryTime();
    arrival = now - data_socket_.AgeOfLatestDatagram();
  } while (Vistrel::LibraryTime() - now > kSameMoment);
  // The system stamps datagrams by the time of day, which somebody may set. Their order is certain.
  last_arrival_ = std::clamp(arrival, std::min(last_arrival_, now), now);
  return last_arrival_;
}

bool cInputEthernet::HasWaitingData(int /*imager*/) {
  std::lock_guard guard(socket_lock_);
  return data_socket_.IsOpen() && data_socket_.HasWaitingData();
}

int cInputEthernet::DeviceAddressInfo() const {
  const std::uint32_t octet = device_.address.octets[3];
  return static_cast<int>(octet << 24 | (octet == 1 ? 1 : 0));
}

bool cInputEthernet::IsWaitingForDeviceObject() const {
  // The listener's lock is busy only while the receive thread runs.
  return !opened_ && !close_requested_ && Listener() == nullptr;
}

bool cInputEthernet::IsOpen() {
  std::lock_guard guard(socket_lock_);
  return data_socket_.IsOpen();
}

void cInputEthernet::ReceiveProc() {
  receive_thread_id_ = std::this_thread::get_id();
  const bool device_gone = ReceiveUntilSilent();
  EndConnection();
  if (device_gone) {
    ToListener([](cInputListener& listener) { listener.IncomingDisconnect(); });
    loss_notice_ = true;
  }
  receive_thread_id_ = std::thread::id();  // another thread may get the same one
}

bool cInputEthernet::ReceiveUntilSilent() {
  std::array<std::uint8_t, kLargestDatagram> buffer;
  while (!close_requested_) {
    IPv4Endpoint sender;
    const int length = BoundedReceive(data_socket_, buffer, sender);
    if (close_requested_) break;
    if (length > 0 && sender.address == device_.address) {
      data_seen_ = true;
      last_received_.CatchUp();
      const Bytes datagram(buffer.data(), static_cast<std::size_t>(length));
      if (send_queue_.TakeAcknowledgement(datagram)) {
        ToListener([](cInputListener& listener) { listener.CommandsArrived(); });
      }
      ToListener([datagram](cInputListener& listener) { listener.IncomingData(datagram); });
      LetOthersCatchUp();
    } else if (IsSilent()) {
      return true;
    }
    send_queue_.ResendOverdue();
  }
  return false;
}

// Without any lock during the naps, so that whoever asks something of the camera isn't held up.
void cInputEthernet::LetOthersCatchUp() {
  constexpr std::chrono::milliseconds kNap{1};
  const auto should_wait = [this] {
    bool waits = false;
    ToListener([&waits](cInputListener& listener) { waits = listener.ShouldDataWait(); });
    return waits;
  };
  while (!close_requested_ && should_wait()) std::this_thread::sleep_for(kNap);
}

bool cInputEthernet::IsSilent() const {
  return last_received_.Elapsed() > (data_seen_ ? kSilenceLimit : kFirstSilenceLimit);
}

void cInputEthernet::EndConnection() {
  send_queue_.Close();
  std::lock_guard guard(socket_lock_);
  data_socket_.Close();
}

void cInputEthernet::Send(Bytes datagram) {
  std::lock_guard guard(socket_lock_);
  // What the system refuses is lost like a datagram on the way; the send queue makes it good.
  if (data_socket_.IsOpen()) data_socket_.SendTo(datagram, device_);
}
