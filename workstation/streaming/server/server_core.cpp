#include "workstation/streaming/server/server_core.h"

#include <arpa/inet.h>
#include <linux/errqueue.h>
#include <linux/filter.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <memory>
#include <utility>

#include "workstation/base/log.h"
#include "workstation/base/settings.h"
#include "workstation/base/text.h"
#include "workstation/streaming/server/skyvel_helper.h"
#include "workstation/streaming/server/socket_errors.h"

namespace {

constexpr int kDefaultTimeToLive = 2;  // multicast packets pass one router

// Whatever the header claims, nothing behind the packet is sent.
int DatagramSize(const sPacket& packet) {
  return static_cast<int>(sPacket::kHeaderSize +
                          std::min<size_t>(packet.nDataBytes, sPacket::kCapacity));
}

// What the network can't take is dropped: nobody waits for it.
int SendWithoutWaiting(const cSocket& socket, const sPacket& packet, const sockaddr_in& receiver) {
  return static_cast<int>(sendto(socket.Handle(), &packet, DatagramSize(packet),
                                 MSG_NOSIGNAL | MSG_DONTWAIT,
                                 reinterpret_cast<const sockaddr*>(&receiver), sizeof(receiver)));
}

// For a socket that nobody reads: what is sent to it would fill its receive buffer, in which the
// system also keeps the reports of unreachable ports.
void RefuseDatagrams(int socket) {
  sock_filter nothing = BPF_STMT(BPF_RET | BPF_K, 0);
  SetTracedSocketOption(socket, SOL_SOCKET, SO_ATTACH_FILTER, sock_fprog{1, &nothing});
  while (recv(socket, nullptr, 0, MSG_DONTWAIT) >= 0) continue;  // what has come until then
}

// What only servers send. The answer to a forged one would go back and forth between two servers,
// or from one to itself, for ever.
bool IsFromServer(const sPacket& packet) {
  switch (packet.message_id) {
    case kMessageServerInformation:
    case kMessageNamedResponse:
    case kMessageDescriptions:
    case kMessageFrame:
    case kMessageUnrecognised:
      return true;
    default:
      return false;
  }
}

int TracedSocketError(int system_error) {
  errno = system_error;
  return SkyvelHelper::ProcessSocketError();
}

void TraceRequest(const sPacket& request, const sockaddr_in& sender) {
  const auto octets = FromSystem(sender).address.octets;
  char text[128];
  std::snprintf(text, sizeof(text),
                "[Server] Received command from %d.%d.%d.%d: Command=%d, nDataBytes=%d", octets[0],
                octets[1], octets[2], octets[3], request.message_id, request.nDataBytes);
  SkyvelHelper::TraceMessage(4, text);
}

}  // namespace

// Starting and stopping.

int ServerCore::Initialize(const char* local_address, uint16_t command_port, uint16_t data_port) {
  if (in_addr group; inet_aton(GetMulticastAddress().c_str(), &group) == 0) {
    Uninitialize();
    return TracedSocketError(EINVAL);
  }
  const int error = OpenSockets(local_address, command_port, data_port,
                                &SkyvelHelper::CreateSocketForBroadcasting);
  if (error != 0) return error;
  ConfigureMulticast();
  StartThreads();
  WriteServerInformation(kProtocolName, kProtocolVersion, announcement_);
  SendPacket(announcement_);
  return 0;
}

int ServerCore::OpenSockets(const char* local_address, uint16_t command_port, uint16_t data_port,
                            SocketMaker make_socket) {
  Uninitialize();
  SkyvelHelper::InitializeWinsock();
  if (command_port != 0) command_port_ = command_port;
  if (data_port != 0) data_port_ = data_port;
  if (SkyvelHelper::IPAddress_StringToLong(local_address, &local_interface_) == -1) {
    return TracedSocketError(EADDRNOTAVAIL);
  }
  // In this order, because of two sockets on one port the later one gets the requests.
  cSocket data(make_socket(local_interface_, data_port_));
  if (!data.IsOpen()) return SocketErrorFromSystem(errno);
  cSocket command(make_socket(local_interface_, command_port_));
  if (!command.IsOpen()) return SocketErrorFromSystem(errno);
  data_socket_ = std::move(data);
  command_socket_ = std::move(command);
  return 0;
}

void ServerCore::ConfigureMulticast() {
  const int socket = data_socket_.Handle();
  SetTracedSocketOption(socket, IPPROTO_IP, IP_MULTICAST_IF, in_addr{local_interface_});
  SetTracedSocketOption(socket, IPPROTO_IP, IP_MULTICAST_TTL,
                        GetSettings().GetInt("TTL", kDefaultTimeToLive, "Skyvel"));
  // A frame is often larger than what the network carries in one piece.
  SetTracedSocketOption(socket, IPPROTO_IP, IP_MTU_DISCOVER, int{IP_PMTUDISC_DONT});
}

void ServerCore::StartThreads() {
  stop_requested_ = false;
  posted_.Clear();
  listener_ = std::thread(&ServerCore::Listen, this);
  sender_ = std::thread(&ServerCore::SendPostedPackets, this);
}

int ServerCore::Uninitialize() {
  if (listener_.joinable()) {
    stop_requested_ = true;
    posted_event_.Set();
    command_socket_.EndWaits();
    listener_.join();
    sender_.join();
  }
  // Only now, or the threads might use a handle that has become somebody else's.
  command_socket_.Close();
  data_socket_.Close();
  return SkyvelHelper::UninitializeWinsock();
}

// Requests.

void ServerCore::Listen() {
  while (!stop_requested_) {
    sockaddr_in sender{};
    if (!ReceiveRequest(sender)) continue;
    TraceRequest(request_, sender);
    if (const auto version = ReadClientVersion(request_)) client_version_ = *version;
    if (request_.message_id == kMessageConnect) OnConnect(sender);
    BuildReply();
    SendWithoutWaiting(command_socket_, reply_, sender);
  }
}

bool ServerCore::ReceiveRequest(sockaddr_in& sender) {
  char* const bytes = reinterpret_cast<char*>(&request_);
  socklen_t sender_size = sizeof(sender);
  const ssize_t length = recvfrom(command_socket_.Handle(), bytes, sizeof(request_), 0,
                                  reinterpret_cast<sockaddr*>(&sender), &sender_size);
  if (stop_requested_) return false;
  if (length < 0 && errno != EINTR) SkyvelHelper::ProcessSocketError();
  if (length < static_cast<ssize_t>(sPacket::kHeaderSize)) return false;
  // Nothing of an earlier request may pass for the rest of a short one.
  std::memset(bytes + length, 0, sizeof(request_) - length);
  return !IsFromServer(request_);
}

void ServerCore::BuildReply() {
  std::unique_lock guard(lock_);
  const SkyvelServer::ResponseCallback callback = response_callback_;
  void* const user_value = user_value_;
  guard.unlock();

  WriteServerInformation(kProtocolName, kProtocolVersion, reply_);
  const bool answered = callback != nullptr && callback(&request_, &reply_, user_value) != 0;
  if (!answered && request_.message_id != kMessageConnect) WriteUnrecognised(reply_);
  reply_.nDataBytes = std::min<uint16_t>(reply_.nDataBytes, sPacket::kCapacity);
}

void ServerCore::SetResponseCallback(SkyvelServer::ResponseCallback callback, void* user_value) {
  std::lock_guard guard(lock_);
  response_callback_ = callback;
  user_value_ = user_value;
}

// Data.

void ServerCore::PacketizeFrame(const sFrameOfMocapData& frame, sPacket& packet) {
  if (!WriteFrame(frame, client_version_, packet) && !cut_frame_logged_.exchange(true)) {
    LogWarning("A frame is too large for one packet: clients don't get all markers and bodies.");
  }
}

void ServerCore::PacketizeDescriptions(const sDataDescriptions& descriptions, sPacket& packet) {
  if (!WriteDescriptions(descriptions, client_version_, packet) &&
      !cut_descriptions_logged_.exchange(true)) {
    LogWarning("The descriptions are too large for one packet: clients don't get all of them.");
  }
}

int ServerCore::SendPacket(const sPacket& packet) {
  sockaddr_in group{};
  group.sin_family = AF_INET;
  group.sin_port = htons(data_port_);
  if (inet_aton(GetMulticastAddress().c_str(), &group.sin_addr) == 0) {
    TracedSocketError(EINVAL);
    return -1;
  }
  if (!data_socket_.IsOpen()) return 0;
  const int sent = SendWithoutWaiting(data_socket_, packet, group);
  if (sent < 0) SkyvelHelper::ProcessSocketError();
  return sent;
}

// At once where that is quick: another thread would have to wake up first.
void ServerCore::PostPacket(const sPacket& packet) {
  {
    const std::unique_lock sending(sending_lock_, std::try_to_lock);
    if (sending && !is_any_waiting_ && SendQuickly(packet)) return;
  }
  auto posted = std::make_shared<sPacket>();
  std::memcpy(posted.get(), &packet, DatagramSize(packet));
  posted_.Add(std::move(posted));
  is_any_waiting_ = true;
  posted_event_.Set();
}

bool ServerCore::SendQuickly(const sPacket& packet) {
  SendPacket(packet);
  return true;
}

void ServerCore::SendPostedPackets() {
  while (!stop_requested_) {
    posted_event_.Wait();
    std::lock_guard sending(sending_lock_);
    is_any_waiting_ = false;  // before the last look at them
    while (const std::shared_ptr<sPacket> packet = posted_.Take()) {
      if (stop_requested_) return;
      SendPacket(*packet);
    }
  }
}

void ServerCore::SetMulticastAddress(const char* address) {
  std::lock_guard guard(lock_);
  multicast_address_ = std::string_view(address != nullptr ? address : "")
                           .substr(0, SkyvelServer::kMulticastTextSize - 1);
}

std::string ServerCore::GetMulticastAddress() const {
  std::lock_guard guard(lock_);
  return multicast_address_;
}

// Unicast.

int UnicastServerCore::Initialize(const char* local_address, uint16_t command_port,
                                  uint16_t data_port) {
  const int error =
      OpenSockets(local_address, command_port, data_port, &SkyvelHelper::CreateUDPSocket);
  if (error != 0) return error;
  // Frames for a computer that has gone wait in the send buffer while the system looks for it, and
  // would leave no room in one of the usual size for those of the other clients.
  SetTracedSocketOption(GetDataSocket().Handle(), SOL_SOCKET, SO_SNDBUF, kLargeSocketBuffer);
  SetTracedSocketOption(GetDataSocket().Handle(), IPPROTO_IP, IP_RECVERR, 1);
  RefuseDatagrams(GetDataSocket().Handle());
  StartThreads();
  return 0;
}

void UnicastServerCore::OnConnect(const sockaddr_in& client) {
  std::lock_guard guard(client_lock_);
  // Only reports from before it came back are on whoever had this port until now.
  TakeReportsOfUnreachablePorts();
  ForgetUnreachableClients();
  if (std::ranges::count(clients_, FromSystem(client), FromSystem) > 0) return;
  clients_.push_back(client);
  if (clients_.size() <= kMostClients) {
    refusal_logged_ = false;
    return;
  }
  const auto left_out = FindClientToLeaveOut();
  if (!std::exchange(refusal_logged_, true)) {
    char address[SkyvelHelper::kAddressTextSize];
    SkyvelHelper::IPAddress_LongToString(left_out->sin_addr.s_addr, address);
    LogWarning(Format("A client on %s gets no frames: %d are the most that are streamed to.",
                      address, static_cast<int>(kMostClients))
                   .c_str());
  }
  clients_.erase(left_out);
}

// Many firewalls keep back the report that a port is gone. So the computer with the most clients
// loses its first one, which has probably left; the newest is refused when all have but one.
std::vector<sockaddr_in>::iterator UnicastServerCore::FindClientToLeaveOut() {
  const auto computer = [](const sockaddr_in& client) { return client.sin_addr.s_addr; };
  const auto count = [&](const sockaddr_in& client) {
    return std::ranges::count(clients_, computer(client), computer);
  };
  const auto first_of_most = std::ranges::max_element(clients_, {}, count);
  return count(*first_of_most) > 1 ? first_of_most : std::prev(clients_.end());
}

int UnicastServerCore::SendPacket(const sPacket& packet) {
  if (!GetDataSocket().IsOpen()) return 0;
  std::lock_guard guard(client_lock_);
  return SendToClients(packet);
}

bool UnicastServerCore::SendQuickly(const sPacket& packet) {
  constexpr size_t kFewClients = 4;
  const std::unique_lock guard(client_lock_, std::try_to_lock);
  if (!guard || clients_.size() > kFewClients) return false;
  if (GetDataSocket().IsOpen()) SendToClients(packet);
  return true;
}

int UnicastServerCore::SendToClients(const sPacket& packet) {
  TakeReportsOfUnreachablePorts();
  int result = 0;
  for (const sockaddr_in& client : clients_) {
    const int sent = SendToClient(packet, client);
    if (sent < 0) SkyvelHelper::ProcessSocketError();
    if (result >= 0) result = sent;
  }
  ForgetUnreachableClients();
  return result;
}

void UnicastServerCore::ForgetUnreachableClients() {
  std::erase_if(clients_, [this](const sockaddr_in& client) {
    return std::ranges::count(gone_, FromSystem(client)) > 0;
  });
  gone_.clear();
}

// What the network reports on one client fails the next packet, whoever that is for.
int UnicastServerCore::SendToClient(const sPacket& packet, const sockaddr_in& client) {
  const int sent = SendWithoutWaiting(GetDataSocket(), packet, client);
  if (sent >= 0 || errno == EAGAIN) return sent;
  TakeReportsOfUnreachablePorts();
  return SendWithoutWaiting(GetDataSocket(), packet, client);
}

void UnicastServerCore::TakeReportsOfUnreachablePorts() {
  while (true) {
    sockaddr_in client{};
    alignas(cmsghdr) char control[512];
    msghdr message{};
    message.msg_name = &client;
    message.msg_namelen = sizeof(client);
    message.msg_control = control;
    message.msg_controllen = sizeof(control);
    if (recvmsg(GetDataSocket().Handle(), &message, MSG_ERRQUEUE | MSG_DONTWAIT) < 0) return;
    for (cmsghdr* part = CMSG_FIRSTHDR(&message); part != nullptr;
         part = CMSG_NXTHDR(&message, part)) {
      if (part->cmsg_level != IPPROTO_IP || part->cmsg_type != IP_RECVERR) continue;
      sock_extended_err error;
      std::memcpy(&error, CMSG_DATA(part), sizeof(error));
      if (error.ee_errno == ECONNREFUSED) gone_.push_back(FromSystem(client));
    }
  }
}
