#include "tools/simulated-cameras/udp_socket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>

namespace simulated_cameras {
namespace {

sockaddr_in SocketAddress(Endpoint endpoint) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(endpoint.address);
  address.sin_port = htons(endpoint.port);
  return address;
}

}  // namespace

std::string AddressText(std::uint32_t address) {
  char text[INET_ADDRSTRLEN] = {};
  const in_addr bytes{htonl(address)};
  inet_ntop(AF_INET, &bytes, text, sizeof(text));
  return text;
}

std::uint32_t ParseAddress(const std::string& text) {
  in_addr bytes{};
  if (inet_pton(AF_INET, text.c_str(), &bytes) != 1) {
    throw std::runtime_error(text + " is no IPv4 address");
  }
  return ntohl(bytes.s_addr);
}

bool UdpSocket::Open(Endpoint own) {
  Close();
  handle_ = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  const int on = 1;
  setsockopt(handle_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
  setsockopt(handle_, SOL_SOCKET, SO_BROADCAST, &on, sizeof(on));
  const sockaddr_in address = SocketAddress(own);
  if (bind(handle_, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0) return true;
  Close();
  return false;
}

void UdpSocket::Close() {
  if (handle_ >= 0) close(handle_);
  handle_ = -1;
}

// A datagram that can't be sent is lost like any other on a network.
void UdpSocket::Send(Endpoint to, ByteView datagram) {
  const sockaddr_in address = SocketAddress(to);
  sendto(handle_, datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&address),
         sizeof(address));
}

ByteView UdpSocket::Receive(std::span<std::uint8_t> buffer, Endpoint& sender) {
  for (;;) {
    sockaddr_in address{};
    socklen_t size = sizeof(address);
    const ssize_t length = recvfrom(handle_, buffer.data(), buffer.size(), 0,
                                    reinterpret_cast<sockaddr*>(&address), &size);
    if (length < 0) return {};
    if (length == 0) continue;
    sender = {ntohl(address.sin_addr.s_addr), ntohs(address.sin_port)};
    return buffer.first(static_cast<std::size_t>(length));
  }
}

}  // namespace simulated_cameras
