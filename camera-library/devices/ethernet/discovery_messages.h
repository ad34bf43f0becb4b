#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/devices/ethernet/network_address.h"

// The datagrams by which devices without an address and this computer find each other.
namespace Vistrel::Discovery {

// Devices and this computer listen on it for discovery; a device with an address also takes its
// commands there.
inline constexpr int kDevicePort = 13013;

inline constexpr std::size_t kMessageSize = 48;
using Message = std::array<std::uint8_t, kMessageSize>;

// Two characters, then the device's serial number in decimal; zeros fill the rest.
using Identity = std::array<char, 16>;
std::string Text(const Identity& identity);

enum class eDeviceMessage : std::uint32_t {
  kAnnounce = 1,  // has no address yet
  kReady = 3,     // has taken the address that it was given
  kBeacon = 6,    // has an address, but no computer talks to it
};

struct DeviceMessage {
  eDeviceMessage kind{};
  Identity identity{};
  // Only announcements carry the rest.
  int revision = 0;
  int sub_model = 0;
  bool variant = false;
  MacAddress mac{};
};

// Empty for everything that no device sends. That includes this computer's own messages, which it
// hears too: their sender tells nothing, since a simulated device may share its address and port.
std::optional<DeviceMessage> DecodeDeviceMessage(Bytes datagram);

// Asks every device to announce itself.
Message RequestMessage();
// Gives a device its address, and the port of this computer to which it is to send.
Message AssignMessage(const Identity& identity, const IPv4Address& device_address, int data_port,
                      const IPv4Address& subnet_mask);
// Makes a device forget its address and announce itself again.
Message SoftResetMessage(const Identity& identity);

}  // namespace Vistrel::Discovery
