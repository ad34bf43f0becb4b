#pragma once

// For tests: the device's end of the wire, on the loopback network.

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/devices/ethernet/discovery_messages.h"
#include "camera-library/devices/ethernet/socket.h"

class FakeWireDevice {
 public:
  // Port 0 takes a free one.
  explicit FakeWireDevice(const IPv4Address& address = kLoopbackAddress, int port = 0)
      : socket_(BindDatagramSocket({address, port}, true)) {}

  int Port() const { return socket_.Port(); }
  // Where the last received datagram came from.
  const IPv4Endpoint& Host() const { return host_; }

  // Empty when nothing comes for so many seconds.
  std::vector<std::uint8_t> Receive(int seconds = 10) {
    std::array<std::uint8_t, 2048> buffer;
    int length = 0;
    while (length == 0 && seconds-- > 0) length = BoundedReceive(socket_, buffer, host_);
    return {buffer.begin(), buffer.begin() + length};
  }

  void Send(Bytes datagram, const IPv4Endpoint& receiver) { socket_.SendTo(datagram, receiver); }

  void Acknowledge(Bytes command) {
    const std::array<std::uint8_t, 4> acknowledgement = {command[0], command[1], 0x28, command[3]};
    Send(acknowledgement, host_);
  }

 private:
  cSocket socket_;
  IPv4Endpoint host_;
};

// What a device broadcasts on its way to an address.
inline std::vector<std::uint8_t> DeviceDatagram(Vistrel::Discovery::eDeviceMessage kind,
                                                std::string_view identity, int revision = 11) {
  std::vector<std::uint8_t> datagram(Vistrel::Discovery::kMessageSize);
  WriteLittle<std::uint16_t>(datagram, 0, 4);
  WriteLittle(datagram, 4, static_cast<std::uint32_t>(kind));
  std::copy(identity.begin(), identity.end(), datagram.begin() + 12);
  datagram[28] = static_cast<std::uint8_t>(revision);
  // The last characters of the identity serve as the MAC address.
  std::copy(identity.end() - 6, identity.end(), datagram.begin() + 36);
  return datagram;
}
