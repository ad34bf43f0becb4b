/*
 * Passes orders and answers between processes as datagrams on Unix sockets. An OrderBox binds a
 * name made from the broadcast address, which also keeps a second box off the same network.
 * SendOrder connects to that name, sends one message and waits for one back. Answer takes one
 * waiting message, hands it to obey if the sender runs as the same user, and replies to the
 * sender's name.
 */
#include "tools/simulated-cameras/order_box.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <system_error>

#include "tools/simulated-cameras/abstract_address.h"
#include "tools/simulated-cameras/udp_socket.h"

namespace simulated_cameras {
namespace {

using OrderBuffer = std::array<char, 8192>;  // holds any path

sockaddr_un BoxAddress(std::uint32_t broadcast_address) {
  return AbstractAddress("kinetra-simulated-cameras-" + AddressText(broadcast_address));
}

// With this option the system names the sender of each message, and gives a sender without a name
// one to be answered by.
int OpenOrderSocket() {
  const int handle = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  setsockopt(handle, SOL_SOCKET, SO_PASSCRED, &on, sizeof(on));
  return handle;
}

bool IsFromOwnUser(msghdr& message) {
  const cmsghdr* header = CMSG_FIRSTHDR(&message);
  // A message that comes without credentials counts as another user's.
  if (header == nullptr || header->cmsg_type != SCM_CREDENTIALS) return false;
  ucred sender;
  // The payload need not be aligned for a ucred, so it is copied out.
  std::memcpy(&sender, CMSG_DATA(header), sizeof(sender));
  return sender.uid == getuid();
}

}  // namespace

OrderBox::OrderBox(std::uint32_t broadcast_address) : handle_(OpenOrderSocket()) {
  const sockaddr_un address = BoxAddress(broadcast_address);
  if (bind(handle_, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0) return;
  // The destructor does not run when the constructor throws, so the socket is closed here. errno
  // is saved first because close may change it.
  const int error = errno;
  close(handle_);
  if (error != EADDRINUSE) throw std::system_error(error, std::generic_category(), "No socket");
  throw std::runtime_error("Another simulated run is under way on this computer; end it first.");
}

OrderBox::~OrderBox() { close(handle_); }

void OrderBox::Answer(const std::function<std::string(const std::string&)>& obey) {
  OrderBuffer buffer;
  iovec part{buffer.data(), buffer.size()};
  sockaddr_un sender{};
  alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(ucred))> control{};
  msghdr message{};
  message.msg_name = &sender;
  message.msg_namelen = sizeof(sender);
  message.msg_iov = &part;
  message.msg_iovlen = 1;
  message.msg_control = control.data();
  message.msg_controllen = control.size();
  const ssize_t length = recvmsg(handle_, &message, MSG_DONTWAIT);
  if (length < 0) return;
  const std::string answer =
      IsFromOwnUser(message) ? obey(std::string(buffer.data(), static_cast<std::size_t>(length)))
                             : "The simulated cameras that are running are another user's.";
  // recvmsg has set msg_namelen to the true length of the sender's name. The length is part of an
  // abstract name, so passing the size of the whole structure could address somebody else.
  sendto(handle_, answer.data(), answer.size(), MSG_DONTWAIT,
         reinterpret_cast<const sockaddr*>(&sender), message.msg_namelen);
}

std::optional<std::string> SendOrder(const std::string& order, std::uint32_t broadcast_address) {
  const int handle = OpenOrderSocket();
  // Sending and receiving are limited separately, so a call can take about ten seconds in the
  // worst case.
  const timeval patience{.tv_sec = 5, .tv_usec = 0};
  setsockopt(handle, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof(patience));
  setsockopt(handle, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
  const sockaddr_un address = BoxAddress(broadcast_address);
  const bool sent =
      connect(handle, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0 &&
      send(handle, order.data(), order.size(), 0) >= 0;
  OrderBuffer buffer;
  const ssize_t length = sent ? recv(handle, buffer.data(), buffer.size(), 0) : -1;
  close(handle);
  // An empty datagram has length 0 and is a real answer, the one that means the order was obeyed;
  // a negative length means that no answer came.
  if (length < 0) return std::nullopt;
  return std::string(buffer.data(), static_cast<std::size_t>(length));
}

}  // namespace simulated_cameras
