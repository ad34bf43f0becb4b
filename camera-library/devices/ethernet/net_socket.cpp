#include "camera-library/devices/ethernet/net_socket.h"

#include <sys/socket.h>

#include <utility>
#include <vector>

namespace {

constexpr std::size_t kReceiveSize = 32768;

cSocket CreateStreamSocket() { return cSocket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

cSocket OpenListener(const IPv4Endpoint& local) {
  cSocket listener = CreateStreamSocket();
  // Without it the port stays taken for a minute after the program has ended.
  listener.SetOption(SOL_SOCKET, SO_REUSEADDR, 1);
  const sockaddr_in address = ToSystem(local);
  if (bind(listener.Handle(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0 ||
      listen(listener.Handle(), 5) != 0) {
    listener.Close();
  }
  return listener;
}

bool ConnectTo(const cSocket& socket, const IPv4Endpoint& host) {
  const sockaddr_in address = ToSystem(host);
  return connect(socket.Handle(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) ==
         0;
}

}  // namespace

cNetSocket::~cNetSocket() {
  {
    std::lock_guard guard(socket_lock_);
    thread_.RequestStop();
    socket_.EndWaits();
  }
  {
    std::lock_guard guard(event_lock_);
    event_taken_.notify_all();
  }
  thread_.StopThread();
}

void cNetSocket::Listen(int port, const IPv4Address& local_address) {
  thread_.StartThread(
      [this, local = IPv4Endpoint{local_address, port}](ThreadInfo&) { ServeClient(local); });
}

void cNetSocket::Connect(const std::string& host_name, int port) {
  thread_.StartThread([this, host_name, port](ThreadInfo&) { TalkToHost(host_name, port); });
}

std::optional<cNetSocket::Event> cNetSocket::NextEvent() {
  std::lock_guard guard(event_lock_);
  if (events_.empty()) return std::nullopt;
  Event event = std::move(events_.front());
  events_.pop_front();
  event_taken_.notify_all();
  return event;
}

void cNetSocket::Send(std::string_view text) {
  std::lock_guard guard(socket_lock_);
  if (connected_) send(socket_.Handle(), text.data(), text.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
}

void cNetSocket::ServeClient(const IPv4Endpoint& local) {
  cSocket listener = OpenListener(local);
  if (listener.IsOpen() && Adopt(std::move(listener), false)) {
    Post(kListening);
    // The destructor ends the wait. Adopting the client closes the listening socket.
    cSocket client(accept4(socket_.Handle(), nullptr, nullptr, SOCK_CLOEXEC));
    if (client.IsOpen() && Adopt(std::move(client), true)) ReceiveUntilClosed();
  }
  EndConnection();
}

void cNetSocket::TalkToHost(const std::string& host_name, int port) {
  Post(kConnecting);
  const std::optional<IPv4Endpoint> host = HostAddress(host_name, port);
  if (host && Adopt(CreateStreamSocket(), false) && ConnectTo(socket_, *host)) {
    {
      std::lock_guard guard(socket_lock_);
      connected_ = true;
    }
    ReceiveUntilClosed();
  }
  EndConnection();
}

void cNetSocket::ReceiveUntilClosed() {
  Post(kConnected);
  std::vector<std::uint8_t> buffer(kReceiveSize);
  while (!thread_.StopRequested()) {
    const int length = socket_.Receive(buffer);
    if (length <= 0) break;
    Post(kDataReceived, {buffer.begin(), buffer.begin() + length});
    std::unique_lock guard(event_lock_);
    event_taken_.wait(guard, [this] { return events_.empty() || thread_.StopRequested(); });
  }
}

void cNetSocket::EndConnection() {
  {
    std::lock_guard guard(socket_lock_);
    connected_ = false;
    socket_.Close();
  }
  Post(kDisconnected);
}

bool cNetSocket::Adopt(cSocket socket, bool connected) {
  std::lock_guard guard(socket_lock_);
  if (thread_.StopRequested()) return false;
  socket_ = std::move(socket);
  connected_ = connected;
  return true;
}

void cNetSocket::Post(eEvent code, std::string data) {
  std::lock_guard guard(event_lock_);
  events_.push_back({code, std::move(data)});
}
