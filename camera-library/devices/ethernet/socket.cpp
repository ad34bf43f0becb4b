#include "camera-library/devices/ethernet/socket.h"

#include <linux/sockios.h>
#include <netdb.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <cstring>
#include <utility>

namespace {

constexpr int kLongestWait = 1000;  // milliseconds; the callers look at their stop flags in between

int ReceiveWaiting(const cSocket& socket, std::span<std::uint8_t> buffer, IPv4Endpoint& sender) {
  sockaddr_in from{};
  socklen_t from_size = sizeof(from);
  const auto length = recvfrom(socket.Handle(), buffer.data(), buffer.size(), MSG_DONTWAIT,
                               reinterpret_cast<sockaddr*>(&from), &from_size);
  if (length <= 0) return 0;
  sender = FromSystem(from);
  return static_cast<int>(length);
}

}  // namespace

cSocket::cSocket(cSocket&& other) noexcept : handle_(std::exchange(other.handle_, -1)) {}

cSocket& cSocket::operator=(cSocket&& other) noexcept {
  if (this != &other) {
    Close();
    handle_ = std::exchange(other.handle_, -1);
  }
  return *this;
}

void cSocket::Close() {
  if (IsOpen()) close(std::exchange(handle_, -1));
}

void cSocket::EndWaits() const {
  // For an unconnected datagram socket the call reports an error, and wakes the waiting thread all
  // the same.
  if (IsOpen()) shutdown(handle_, SHUT_RD);
}

bool cSocket::SetOption(int level, int name, int value) const {
  return setsockopt(handle_, level, name, &value, sizeof(value)) == 0;
}

int cSocket::Port() const {
  sockaddr_in local{};
  socklen_t size = sizeof(local);
  if (getsockname(handle_, reinterpret_cast<sockaddr*>(&local), &size) != 0) return 0;
  return FromSystem(local).port;
}

bool cSocket::HasWaitingData() const {
  pollfd wait{handle_, POLLIN, 0};
  return poll(&wait, 1, 0) > 0;
}

double cSocket::AgeOfLatestDatagram() const {
  using std::chrono::system_clock;
  timespec stamp{};
  if (ioctl(handle_, SIOCGSTAMPNS, &stamp) != 0 || stamp.tv_sec == 0) return 0;
  const auto arrival = std::chrono::seconds(stamp.tv_sec) + std::chrono::nanoseconds(stamp.tv_nsec);
  return std::chrono::duration<double>(system_clock::now().time_since_epoch() - arrival).count();
}

int cSocket::Receive(std::span<std::uint8_t> buffer) const {
  return static_cast<int>(recv(handle_, buffer.data(), buffer.size(), 0));
}

int cSocket::SendText(std::string_view text) const {
  std::size_t sent = 0;
  while (sent < text.size()) {
    const auto count = send(handle_, text.data() + sent, text.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) break;
    sent += static_cast<std::size_t>(count);
  }
  return static_cast<int>(sent);
}

bool cSocket::SendTo(Bytes datagram, const IPv4Endpoint& receiver) const {
  const sockaddr_in to = ToSystem(receiver);
  return sendto(handle_, datagram.data(), datagram.size(), MSG_NOSIGNAL,
                reinterpret_cast<const sockaddr*>(&to), sizeof(to)) >= 0;
}

cSocket BindDatagramSocket(const IPv4Endpoint& local, bool share_port) {
  cSocket socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (share_port) socket.SetOption(SOL_SOCKET, SO_REUSEADDR, 1);
  const sockaddr_in address = ToSystem(local);
  if (bind(socket.Handle(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
    socket.Close();
  }
  return socket;
}

void WaitForData(std::initializer_list<const cSocket*> sockets) {
  std::array<pollfd, 4> waits{};
  nfds_t count = 0;
  for (const cSocket* socket : sockets) {
    if (count < waits.size()) waits[count++] = {socket->Handle(), POLLIN, 0};
  }
  poll(waits.data(), count, kLongestWait);
}

int BoundedReceive(const cSocket& socket, std::span<std::uint8_t> buffer, IPv4Endpoint& sender) {
  if (!socket.IsOpen()) return 0;
  // In a burst the next datagram is there already, and waiting for it would cost a second call.
  if (const int length = ReceiveWaiting(socket, buffer, sender); length > 0) return length;
  WaitForData({&socket});
  return ReceiveWaiting(socket, buffer, sender);
}

std::optional<IPv4Endpoint> HostAddress(const std::string& name, int port) {
  addrinfo hints{};
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(name.c_str(), nullptr, &hints, &found) != 0) return std::nullopt;
  IPv4Endpoint host = FromSystem(*reinterpret_cast<const sockaddr_in*>(found->ai_addr));
  freeaddrinfo(found);
  host.port = port;
  return host;
}

sockaddr_in ToSystem(const IPv4Endpoint& endpoint) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(endpoint.port));
  std::memcpy(&address.sin_addr, endpoint.address.octets.data(), sizeof(address.sin_addr));
  return address;
}

IPv4Endpoint FromSystem(const sockaddr_in& address) {
  IPv4Endpoint endpoint;
  std::memcpy(endpoint.address.octets.data(), &address.sin_addr, sizeof(address.sin_addr));
  endpoint.port = ntohs(address.sin_port);
  return endpoint;
}
