#pragma once

// What the simulated libusb and the simulator say to each other, over a stream socket of this
// machine.

#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdint>
#include <cstdlib>
#include <string>

#include "tools/simulated-cameras/abstract_address.h"

namespace simulated_cameras {

// A device on the bus, as far as a host knows it without asking the device itself.
struct UsbNode {
  std::uint32_t id = 0;      // another one each time that it is plugged in
  std::uint32_t parent = 0;  // the id of its hub; 0 without one
  std::uint16_t vendor = 0;
  std::uint16_t product = 0;
  std::uint8_t root_port = 0;
  std::uint8_t hub_port = 0;  // 0 without a hub
  std::uint8_t pipe_count = 0;
  bool permitted = true;
  std::array<char, 16> serial_text{};  // ends with a zero
};

// Pipe 0 goes to the device, the others come from it.
inline constexpr std::uint8_t EndpointOfPipe(int pipe) {
  return static_cast<std::uint8_t>(pipe == 0 ? 0x01 : 0x81 + pipe);
}

enum class LinkMessage : std::uint16_t {
  // From the simulator.
  kNodes,    // all that are plugged in, hubs first; at the start and after each change
  kGranted,  // the answers to a claim
  kRefused,
  // From the host.
  kClaim,
  kRelease,
  // From both, once the device is claimed.
  kBlock,
};

struct LinkHeader {
  LinkMessage message;
  std::uint16_t pipe;
  std::uint32_t node;
  std::uint32_t size;  // of the bytes that follow
};

// Tests that share a network tell their simulators apart by this variable.
inline constexpr char kUsbSocketVariable[] = "KINETRA_SIMULATED_USB";

inline std::string UsbSocketName() {
  const char* name = std::getenv(kUsbSocketVariable);
  return name != nullptr ? name : "kinetra-simulated-usb";
}

// Anybody can reach or take the socket's name.
inline bool IsPeerOwnUser(int connection) {
  ucred peer{};
  socklen_t size = sizeof(peer);
  return getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid();
}

}  // namespace simulated_cameras
