#include "camera-library/devices/ethernet/ethernet_adapter.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "camera-library/devices/ethernet/port_authority.h"

namespace {

using Vistrel::Discovery::DeviceMessage;
using Vistrel::Discovery::eDeviceMessage;
using Vistrel::Discovery::Identity;

constexpr double kAssignAgainAfter = 2.0;  // seconds
constexpr double kConfirmWithin = 10.0;    // seconds; a device does it at once
constexpr std::size_t kMostPending = 64;
constexpr int kDataPortAttempts = 11;
constexpr std::size_t kLargestDiscoveryDatagram = 2048;

// The system cuts it down to what it allows. Every camera sends its frame at the same instant, so
// the more of it fits, the longer a receive thread may be kept waiting: 65,536 bytes are the least
// that does.
constexpr int kReceiveBufferSize = 4 << 20;

// The next datagram that waits, with its sender, the address that it was sent to and the interface
// on which it came; empty when there is none.
struct Arrival {
  Bytes datagram;
  IPv4Address sender;
  IPv4Address destination;
  int interface_index = 0;
};

Arrival ReceiveArrival(const cSocket& socket, std::span<std::uint8_t> buffer) {
  iovec part{buffer.data(), buffer.size()};
  alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(in_pktinfo))> control{};
  sockaddr_in sender{};
  msghdr message{};
  message.msg_name = &sender;
  message.msg_namelen = sizeof(sender);
  message.msg_iov = &part;
  message.msg_iovlen = 1;
  message.msg_control = control.data();
  message.msg_controllen = control.size();
  const auto length = recvmsg(socket.Handle(), &message, MSG_DONTWAIT);
  Arrival arrival;
  if (length <= 0) return arrival;
  for (cmsghdr* header = CMSG_FIRSTHDR(&message); header; header = CMSG_NXTHDR(&message, header)) {
    if (header->cmsg_level != IPPROTO_IP || header->cmsg_type != IP_PKTINFO) continue;
    in_pktinfo info;
    std::memcpy(&info, CMSG_DATA(header), sizeof(info));
    std::memcpy(arrival.destination.octets.data(), &info.ipi_addr, sizeof(info.ipi_addr));
    arrival.interface_index = info.ipi_ifindex;
  }
  arrival.sender = FromSystem(sender).address;
  arrival.datagram = buffer.first(static_cast<std::size_t>(length));
  return arrival;
}

// Bound to the next free port for device data; closed when many in a row are taken.
cSocket OpenDataSocket() {
  for (int attempt = 0; attempt < kDataPortAttempts; ++attempt) {
    // Not shared: a second program on the same port would take this one's data.
    cSocket socket = BindDatagramSocket({kAnyAddress, cPortAuthority::X().TakePort()}, false);
    if (!socket.IsOpen()) continue;
    socket.SetOption(SOL_SOCKET, SO_RCVBUF, kReceiveBufferSize);
    return socket;
  }
  return {};
}

}  // namespace

cEthernetAdapter::cEthernetAdapter(const NetworkAdapter& adapter, ConfirmedHandler confirmed,
                                   ExpectedHandler expected, int device_port)
    : adapter_(adapter),
      confirmed_(std::move(confirmed)),
      expected_(std::move(expected)),
      device_port_(device_port),
      discovery_socket_(BindDatagramSocket({adapter.address, device_port}, true)),
      broadcast_socket_(BindDatagramSocket({kAnyAddress, device_port}, true)),
      addresses_(adapter, cARPManager(adapter.interface_name)) {
  if (!IsListening()) return;
  discovery_socket_.SetOption(SOL_SOCKET, SO_BROADCAST, 1);
  broadcast_socket_.SetOption(IPPROTO_IP, IP_PKTINFO, 1);
  discovery_thread_.StartThread([this](ThreadInfo& thread) { DiscoveryProc(thread); });
}

cEthernetAdapter::~cEthernetAdapter() {
  discovery_thread_.RequestStop();
  discovery_socket_.EndWaits();
  discovery_thread_.StopThread();
}

void cEthernetAdapter::DiscoveryProc(ThreadInfo& thread) {
  Broadcast(Vistrel::Discovery::RequestMessage());
  std::array<std::uint8_t, kLargestDiscoveryDatagram> buffer;
  while (!thread.StopRequested()) {
    WaitForData({&discovery_socket_, &broadcast_socket_});
    // Anybody may write to this computer, but a broadcast stays in its network. Devices need those:
    // they have no address yet, or one of another network from an earlier session.
    const Arrival direct = ReceiveArrival(discovery_socket_, buffer);
    if (adapter_.IsInSubnet(direct.sender)) HandleDatagram(direct.datagram);
    const Arrival broadcast = ReceiveArrival(broadcast_socket_, buffer);
    if (adapter_.Answers(broadcast.destination, broadcast.interface_index)) {
      HandleDatagram(broadcast.datagram);
    }
    ForgetUnconfirmed();
    RepeatAssignments();
  }
}

void cEthernetAdapter::HandleDatagram(Bytes datagram) {
  const auto message = Vistrel::Discovery::DecodeDeviceMessage(datagram);
  if (!message) return;
  switch (message->kind) {
    case eDeviceMessage::kAnnounce:
      return HandleAnnouncement(*message);
    case eDeviceMessage::kReady:
      return HandleConfirmation(message->identity);
    case eDeviceMessage::kBeacon:
      return HandleBeacon(message->identity);
  }
}

void cEthernetAdapter::HandleAnnouncement(const DeviceMessage& announcement) {
  if (FindPending(announcement.identity) != pending_.end()) return;
  if (pending_.size() >= kMostPending) return;
  const std::optional<IPv4Address> address = addresses_.ChooseAddress(announcement.mac);
  if (!address || HasConnection(*address)) return;
  cSocket data_socket = OpenDataSocket();
  if (!data_socket.IsOpen()) return;
  const int data_port = data_socket.Port();
  pending_.push_back({announcement.identity,
                      *address,
                      data_port,
                      std::make_unique<cInputEthernet>(announcement, *address,
                                                       std::move(data_socket), device_port_),
                      {},
                      {}});
  SendAssignment(pending_.back());
}

void cEthernetAdapter::HandleConfirmation(const Identity& identity) {
  const auto device = FindPending(identity);
  if (device == pending_.end()) return;
  std::unique_ptr<cInputEthernet> connection = std::move(device->connection);
  confirmed_connections_[device->address.octets[3]] = connection.get();
  pending_.erase(device);
  confirmed_(std::move(connection));
}

void cEthernetAdapter::HandleBeacon(const Identity& identity) {
  if (IsDelivering(identity)) return;  // somebody else pretends to be it
  if (beacons_.NeedsReset(identity, clock_.Elapsed())) {
    Broadcast(Vistrel::Discovery::SoftResetMessage(identity));
  }
  expected_();
}

std::vector<cEthernetAdapter::PendingDevice>::iterator cEthernetAdapter::FindPending(
    const Identity& identity) {
  return std::find_if(pending_.begin(), pending_.end(),
                      [&](const PendingDevice& device) { return device.identity == identity; });
}

bool cEthernetAdapter::HasConnection(const IPv4Address& address) {
  if (std::ranges::count(pending_, address, &PendingDevice::address) > 0) return true;
  const auto connection = confirmed_connections_.find(address.octets[3]);
  if (connection == confirmed_connections_.end()) return false;
  // One that nobody has opened can't tell that its device has started anew.
  if (connection->second->IsWaitingForDeviceObject()) connection->second->Close();
  return connection->second->IsOpen();
}

bool cEthernetAdapter::IsDelivering(const Identity& identity) const {
  return std::ranges::any_of(confirmed_connections_, [&](const auto& entry) {
    return entry.second->Identity() == identity && entry.second->IsDelivering();
  });
}

void cEthernetAdapter::ForgetUnconfirmed() {
  std::erase_if(pending_, [this](const PendingDevice& device) {
    if (device.announced.Elapsed() <= kConfirmWithin) return false;
    // A device that confirmed before keeps its address.
    if (!confirmed_connections_.contains(device.address.octets[3])) {
      addresses_.Release(device.address);
    }
    return true;
  });
}

void cEthernetAdapter::SendAssignment(PendingDevice& device) {
  Broadcast(Vistrel::Discovery::AssignMessage(device.identity, device.address, device.data_port,
                                              adapter_.subnet_mask));
  device.last_assigned.CatchUp();
}

void cEthernetAdapter::RepeatAssignments() {
  for (PendingDevice& device : pending_) {
    if (device.last_assigned.Elapsed() > kAssignAgainAfter) SendAssignment(device);
  }
}

void cEthernetAdapter::Broadcast(const Vistrel::Discovery::Message& message) {
  discovery_socket_.SendTo(message, {adapter_.BroadcastAddress(), device_port_});
}
