#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// An IPv4 address (first octet on top) and a UDP port.
struct Endpoint {
  std::uint32_t address = 0;
  std::uint16_t port = 0;
};

std::string AddressText(std::uint32_t address);
// Throws std::runtime_error when the text is no IPv4 address.
std::uint32_t ParseAddress(const std::string& text);

// A UDP socket that never waits, may broadcast and shares its port with others.
class UdpSocket {
 public:
  UdpSocket() = default;
  ~UdpSocket() { Close(); }
  UdpSocket(const UdpSocket&) = delete;
  UdpSocket& operator=(const UdpSocket&) = delete;

  // Closes what was open before. False when the address or port can't be had.
  bool Open(Endpoint own);
  void Close();

  bool is_open() const { return handle_ >= 0; }
  int handle() const { return handle_; }

  void Send(Endpoint to, ByteView datagram);

  // The datagram, a part of the buffer; empty when none is waiting. Empty datagrams are skipped.
  ByteView Receive(std::span<std::uint8_t> buffer, Endpoint& sender);

 private:
  int handle_ = -1;
};

}  // namespace simulated_cameras
