#pragma once

#include <netinet/in.h>

#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/devices/ethernet/network_address.h"

// A socket that closes itself.
//
// Only one thread may wait on it. Any other may end that wait with EndWaits, but the socket must
// not be closed before the waiting thread has left it.
class cSocket {
 public:
  cSocket() = default;
  explicit cSocket(int handle) : handle_(handle) {}
  ~cSocket() { Close(); }
  cSocket(cSocket&& other) noexcept;
  cSocket& operator=(cSocket&& other) noexcept;

  bool IsOpen() const { return handle_ >= 0; }
  int Handle() const { return handle_; }
  void Close();

  // Ends a wait for data, a client or a connection, and every later one. A datagram socket can
  // still send.
  void EndWaits() const;

  bool SetOption(int level, int name, int value) const;
  int Port() const;  // the local one; 0 when there is none

  // Whether something has come that nobody has received yet.
  bool HasWaitingData() const;
  // How long ago the datagram that was received last reached this computer, in seconds. The system
  // knows it from the first call on, and until then it is 0.
  double AgeOfLatestDatagram() const;

  // Waits for data without a time limit. 0 when the other side has ended, negative on an error.
  int Receive(std::span<std::uint8_t> buffer) const;
  // Sends all of the text; returns what was sent, which is less only after an error.
  int SendText(std::string_view text) const;
  // Sends one datagram; false when the system refuses it.
  bool SendTo(Bytes datagram, const IPv4Endpoint& receiver) const;

 private:
  int handle_ = -1;
};

// A datagram socket on a local port; a closed one when the port is taken. Sockets that share their
// port can be bound side by side, also by several programs.
cSocket BindDatagramSocket(const IPv4Endpoint& local, bool share_port);

// Waits until one of the sockets has something to read, at most a second.
void WaitForData(std::initializer_list<const cSocket*> sockets);

// Waits at most a second for a datagram and returns its length; 0 when none came. What doesn't fit
// into the buffer is lost.
int BoundedReceive(const cSocket& socket, std::span<std::uint8_t> buffer, IPv4Endpoint& sender);

// The first address of a host; empty when the name doesn't resolve.
std::optional<IPv4Endpoint> HostAddress(const std::string& name, int port);

sockaddr_in ToSystem(const IPv4Endpoint& endpoint);
IPv4Endpoint FromSystem(const sockaddr_in& address);
