#include "camera-library/devices/ethernet/discovery_messages.h"

#include <algorithm>

#include "camera-library/devices/ethernet/wire.h"

namespace Vistrel::Discovery {
namespace {

constexpr std::uint16_t kDiscoveryType = 4;

enum eHostMessage : std::uint32_t { kRequest = 1, kAssign = 2, kSoftReset = wire::kSoftReset };

Message HostMessage(std::uint16_t type, std::uint16_t flags, eHostMessage kind) {
  Message message{};
  WriteLittle(message, 0, type);
  WriteLittle(message, 2, flags);
  WriteLittle<std::uint32_t>(message, 4, kind);
  return message;
}

template <typename Field>
void Place(Message& message, std::size_t offset, const Field& field) {
  std::copy(field.begin(), field.end(), message.begin() + offset);
}

bool IsDeviceMessage(std::uint32_t kind) {
  switch (static_cast<eDeviceMessage>(kind)) {
    case eDeviceMessage::kAnnounce:
    case eDeviceMessage::kReady:
    case eDeviceMessage::kBeacon:
      return true;
  }
  return false;
}

}  // namespace

std::string Text(const Identity& identity) {
  return {identity.begin(), std::find(identity.begin(), identity.end(), '\0')};
}

std::optional<DeviceMessage> DecodeDeviceMessage(Bytes datagram) {
  if (datagram.size() < kMessageSize) return std::nullopt;
  const auto kind = ReadLittle<std::uint32_t>(datagram, 4);
  if (ReadLittle<std::uint16_t>(datagram, 0) != kDiscoveryType || !IsDeviceMessage(kind)) {
    return std::nullopt;
  }
  DeviceMessage message;
  message.kind = static_cast<eDeviceMessage>(kind);
  std::copy_n(datagram.begin() + 12, message.identity.size(), message.identity.begin());
  message.revision = datagram[28];
  message.sub_model = datagram[29];
  message.variant = datagram[30] != 0;
  std::copy_n(datagram.begin() + 36, message.mac.size(), message.mac.begin());
  return message;
}

Message RequestMessage() { return HostMessage(wire::kDeviceLevel, 0, kRequest); }

Message AssignMessage(const Identity& identity, const IPv4Address& device_address, int data_port,
                      const IPv4Address& subnet_mask) {
  Message message = HostMessage(kDiscoveryType, 0x0010, kAssign);
  Place(message, 8, device_address.octets);
  Place(message, 12, identity);
  WriteLittle<std::int32_t>(message, 32, data_port);
  Place(message, 42, subnet_mask.octets);
  return message;
}

Message SoftResetMessage(const Identity& identity) {
  Message message = HostMessage(wire::kDeviceLevel, 0, kSoftReset);
  Place(message, 8, identity);
  return message;
}

}  // namespace Vistrel::Discovery
