#include "camera-library/devices/ethernet/network_adapters.h"

#include <net/if.h>

#include <memory>

#include "camera-library/devices/ethernet/socket.h"

namespace {

IPv4Address AddressOf(const sockaddr* address) {
  return FromSystem(*reinterpret_cast<const sockaddr_in*>(address)).address;
}

bool IsCandidate(const ifaddrs& entry) {
  if ((entry.ifa_flags & IFF_UP) == 0 || entry.ifa_netmask == nullptr) return false;
  if (entry.ifa_addr == nullptr || entry.ifa_addr->sa_family != AF_INET) return false;
  const IPv4Address address = AddressOf(entry.ifa_addr);
  return address != kAnyAddress && address != kLoopbackAddress;
}

NetworkAdapter Describe(const ifaddrs& entry) {
  NetworkAdapter adapter;
  adapter.interface_name = entry.ifa_name;
  // Further addresses of an interface may carry a label behind its name: "eth0:1".
  adapter.interface_name.resize(adapter.interface_name.find(':') == std::string::npos
                                    ? adapter.interface_name.size()
                                    : adapter.interface_name.find(':'));
  adapter.interface_index = static_cast<int>(if_nametoindex(adapter.interface_name.c_str()));
  adapter.address = AddressOf(entry.ifa_addr);
  adapter.subnet_mask = AddressOf(entry.ifa_netmask);
  return adapter;
}

}  // namespace

IPv4Address NetworkAdapter::BroadcastAddress() const {
  IPv4Address broadcast = address;
  for (std::size_t i = 0; i < broadcast.octets.size(); ++i) {
    broadcast.octets[i] |= static_cast<std::uint8_t>(~subnet_mask.octets[i]);
  }
  return broadcast;
}

bool NetworkAdapter::Answers(const IPv4Address& destination, int arrival_interface) const {
  if (arrival_interface != interface_index) return false;
  return (answers_subnet && destination == BroadcastAddress()) ||
         (answers_everyone && destination == kEveryoneAddress);
}

std::vector<NetworkAdapter> SelectNetworkAdapters(const ifaddrs* list) {
  std::vector<NetworkAdapter> adapters;
  for (const ifaddrs* entry = list; entry != nullptr; entry = entry->ifa_next) {
    if (!IsCandidate(*entry)) continue;
    NetworkAdapter adapter = Describe(*entry);
    for (const NetworkAdapter& earlier : adapters) {
      if (earlier.interface_name != adapter.interface_name) continue;
      adapter.answers_everyone = false;
      if (earlier.BroadcastAddress() == adapter.BroadcastAddress()) adapter.answers_subnet = false;
    }
    adapters.push_back(std::move(adapter));
  }
  return adapters;
}

std::optional<std::vector<NetworkAdapter>> ListNetworkAdapters() {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return std::nullopt;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owned(list, &freeifaddrs);
  return SelectNetworkAdapters(list);
}
