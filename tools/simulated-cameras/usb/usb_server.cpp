#include "tools/simulated-cameras/usb/usb_server.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <stdexcept>

#include "tools/simulated-cameras/priority.h"

namespace simulated_cameras {

UsbServer::UsbServer(const Scene& scene, const std::string& socket_name, Reporter report,
                     Markers markers)
    : bus_(scene, std::move(report)),
      markers_(std::move(markers)),
      listener_(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {
  const sockaddr_un address = AbstractAddress(socket_name);
  if (bind(listener_, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0 ||
      listen(listener_, SOMAXCONN) != 0) {
    close(listener_);
    throw std::runtime_error("Other simulated USB devices are on this computer; end them first.");
  }
  wake_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
}

UsbServer::~UsbServer() {
  thread_.request_stop();
  Wake();
  if (thread_.joinable()) thread_.join();
  for (const Host& host : hosts_) close(host.connection);
  close(wake_);
  close(listener_);
}

void UsbServer::Start() {
  thread_ = std::jthread([this](std::stop_token stop) { Serve(stop); });
}

bool UsbServer::Obey(const std::string& verb, std::uint32_t serial, std::istream& arguments) {
  std::lock_guard lock(mutex_);
  Wake();
  return bus_.Obey(verb, serial, arguments);
}

Bytes UsbServer::StorageOf(std::uint32_t serial) {
  std::lock_guard lock(mutex_);
  return bus_.StorageOf(serial);
}

int UsbServer::FrameRate() {
  std::lock_guard lock(mutex_);
  return bus_.FrameRate();
}

void UsbServer::Serve(std::stop_token stop) {
  NeverWaitForOthers();
  // Every marker is computed once per frame, not once per camera.
  std::optional<std::uint32_t> markers_frame;
  std::vector<Marker> markers;
  const MarkerSource source = [&](std::uint32_t frame) -> const std::vector<Marker>& {
    if (std::exchange(markers_frame, frame) != frame) markers = markers_(frame);
    return markers;
  };
  while (!stop.stop_requested()) {
    Accept();
    hosts_.remove_if([this](Host& host) { return !Hear(host); });
    std::unique_lock lock(mutex_);
    const TimePoint next = bus_.SendDue(std::chrono::steady_clock::now(), source,
                                        std::bind_front(&UsbServer::Deliver, this));
    for (Host& host : hosts_) {
      if (std::exchange(host.known_changes, bus_.changes()) == bus_.changes()) continue;
      const std::vector<UsbNode> nodes = bus_.Nodes();
      Put(host, LinkMessage::kNodes, 0, 0,
          {reinterpret_cast<const std::uint8_t*>(nodes.data()), nodes.size() * sizeof(UsbNode)});
    }
    lock.unlock();
    for (Host& host : hosts_) Flush(host);
    Wait(next);
  }
}

void UsbServer::Wait(TimePoint until) {
  using std::chrono::nanoseconds;
  std::vector<pollfd> files = {{wake_, POLLIN, 0}, {listener_, POLLIN, 0}};
  for (const Host& host : hosts_) {
    const short events = host.outgoing.empty() ? POLLIN : POLLIN | POLLOUT;
    files.push_back({host.connection, events, 0});
  }
  const nanoseconds wait = std::clamp<nanoseconds>(until - std::chrono::steady_clock::now(), {},
                                                   nanoseconds(999'999'999));
  const timespec patience{0, wait.count()};
  ppoll(files.data(), files.size(), &patience, nullptr);
  eventfd_t wakes;
  if (files[0].revents) eventfd_read(wake_, &wakes);
}

void UsbServer::Wake() const { eventfd_write(wake_, 1); }

void UsbServer::Accept() {
  const int connection = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
  if (connection < 0) return;
  if (IsPeerOwnUser(connection)) {
    hosts_.emplace_back().connection = connection;
  } else {
    close(connection);
  }
}

// False when the host has gone.
bool UsbServer::Hear(Host& host) {
  std::array<std::uint8_t, 65536> buffer;
  const ssize_t length = recv(host.connection, buffer.data(), buffer.size(), 0);
  if (length < 0 && (errno == EAGAIN || errno == EINTR)) return true;
  if (length <= 0) {
    close(host.connection);
    return false;
  }
  host.incoming.insert(host.incoming.end(), buffer.begin(), buffer.begin() + length);
  ByteView rest = host.incoming;
  LinkHeader header;
  while (rest.size() >= sizeof(header)) {
    std::memcpy(&header, rest.data(), sizeof(header));
    if (rest.size() - sizeof(header) < header.size) break;
    Answer(host, header, rest.subspan(sizeof(header), header.size));
    rest = rest.subspan(sizeof(header) + header.size);
  }
  host.incoming.erase(host.incoming.begin(), host.incoming.end() - rest.size());
  return true;
}

void UsbServer::Answer(Host& host, const LinkHeader& header, ByteView bytes) {
  if (header.message == LinkMessage::kClaim) {
    const bool free = std::ranges::none_of(
        hosts_, [&](const Host& other) { return other.claimed.contains(header.node); });
    if (free) host.claimed.insert(header.node);
    Put(host, free ? LinkMessage::kGranted : LinkMessage::kRefused, header.node, 0, {});
  } else if (header.message == LinkMessage::kRelease) {
    host.claimed.erase(header.node);
  } else if (host.claimed.contains(header.node)) {
    std::lock_guard lock(mutex_);
    bus_.Write(header.node, bytes, std::bind_front(&UsbServer::Deliver, this));
  }
}

void UsbServer::Deliver(std::uint32_t node, const UsbBlock& block) {
  // A camera loses the frames that its host doesn't fetch.
  constexpr std::size_t kMostWaiting = 16 << 20;  // bytes
  const bool is_frame = block.pipe > 1;
  for (Host& host : hosts_) {
    if (!host.claimed.contains(node)) continue;
    if (is_frame && host.outgoing.size() > kMostWaiting) return;
    Put(host, LinkMessage::kBlock, node, block.pipe, block.bytes);
  }
}

void UsbServer::Put(Host& host, LinkMessage message, std::uint32_t node, int pipe, ByteView bytes) {
  const LinkHeader header{message, static_cast<std::uint16_t>(pipe), node,
                          static_cast<std::uint32_t>(bytes.size())};
  const auto* first = reinterpret_cast<const std::uint8_t*>(&header);
  host.outgoing.insert(host.outgoing.end(), first, first + sizeof(header));
  host.outgoing.insert(host.outgoing.end(), bytes.begin(), bytes.end());
}

// A host that has gone is noticed by Hear.
void UsbServer::Flush(Host& host) {
  while (host.sent < host.outgoing.size()) {
    const ssize_t length = send(host.connection, host.outgoing.data() + host.sent,
                                host.outgoing.size() - host.sent, MSG_NOSIGNAL);
    if (length <= 0) break;
    host.sent += length;
  }
  // Not for every piece, since that moves all the rest.
  if (2 * host.sent < host.outgoing.size()) return;
  host.outgoing.erase(host.outgoing.begin(), host.outgoing.begin() + std::exchange(host.sent, 0));
  // What a busy host was late for may have taken megabytes, and tests count what they have in use.
  constexpr std::size_t kUsualRoom = 1 << 20;  // bytes
  if (host.outgoing.empty() && host.outgoing.capacity() > kUsualRoom) host.outgoing.shrink_to_fit();
}

}  // namespace simulated_cameras
