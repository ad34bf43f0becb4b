/*
 * Turns the system's list of interface addresses into adapters and decides which of them answers a
 * broadcast. ListNetworkAdapters fetches the list, and the environment variable decides whether
 * its names or the list itself give the adapters. Both ways pass through Describe and AddAdapter,
 * where the order of arrival settles who answers. The adapters hold copies, so they outlive the
 * list.
 */
#include "camera-library/devices/ethernet/network_adapters.h"

#include <arpa/inet.h>
#include <net/if.h>

#include <charconv>
#include <cstdlib>
#include <memory>
#include <sstream>

#include "camera-library/devices/ethernet/socket.h"

namespace {

constexpr IPv4Address kEveryoneOnLoopback{{127, 255, 255, 255}};

// Right only for an AF_INET address, so IsUpWithAddress must have accepted the entry first.
IPv4Address AddressOf(const sockaddr* address) {
  return FromSystem(*reinterpret_cast<const sockaddr_in*>(address)).address;
}

bool IsUpWithAddress(const ifaddrs& entry) {
  // The system may list entries without address or mask and of other families such as IPv6, so all
  // this is checked before AddressOf reads one.
  if ((entry.ifa_flags & IFF_UP) == 0 || entry.ifa_netmask == nullptr) return false;
  if (entry.ifa_addr == nullptr || entry.ifa_addr->sa_family != AF_INET) return false;
  return AddressOf(entry.ifa_addr) != kAnyAddress;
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

void AddAdapter(NetworkAdapter adapter, std::vector<NetworkAdapter>& adapters) {
  for (const NetworkAdapter& earlier : adapters) {
    if (earlier.interface_name != adapter.interface_name) continue;
    adapter.answers_everyone = false;
    if (earlier.BroadcastAddress() == adapter.BroadcastAddress()) adapter.answers_subnet = false;
  }
  adapters.push_back(std::move(adapter));
}

// Address and mask of "127.13.0.1/24".
std::optional<NetworkAdapter> ParseAdapterName(const std::string& name) {
  const std::size_t slash = name.find('/');
  if (slash == std::string::npos) return std::nullopt;
  NetworkAdapter adapter;
  if (inet_pton(AF_INET, name.substr(0, slash).c_str(), adapter.address.octets.data()) != 1) {
    return std::nullopt;
  }
  int bits = 0;
  const char* const end = name.data() + name.size();
  // Without a number, or with one too large for an int, bits stays 0 and the range check refuses
  // it. "24x" is refused because reading stops before the end.
  if (std::from_chars(name.data() + slash + 1, end, bits).ptr != end || bits < 1 || bits > 32) {
    return std::nullopt;
  }
  // Fills each octet from its highest bit: 25 bits give 255.255.255.128.
  for (int bit = 0; bit < bits; ++bit) adapter.subnet_mask.octets[bit / 8] |= 0x80 >> bit % 8;
  return adapter;
}

// The entry that has the address; else the first one in whose network it lies.
std::optional<NetworkAdapter> FindInterfaceOf(const IPv4Address& address, const ifaddrs* list) {
  std::optional<NetworkAdapter> found;
  for (const ifaddrs* entry = list; entry != nullptr; entry = entry->ifa_next) {
    if (!IsUpWithAddress(*entry)) continue;
    const NetworkAdapter own = Describe(*entry);
    if (own.address == address) return own;
    // The search goes on after a match by network, since a later entry may have the very address.
    if (found || !own.IsInSubnet(address)) continue;
    found = own;
    found->address = address;
  }
  return found;
}

}  // namespace

IPv4Address NetworkAdapter::BroadcastAddress() const {
  IPv4Address broadcast = address;
  for (std::size_t i = 0; i < broadcast.octets.size(); ++i) {
    broadcast.octets[i] |= static_cast<std::uint8_t>(~subnet_mask.octets[i]);
  }
  return broadcast;
}

bool NetworkAdapter::IsInSubnet(const IPv4Address& other) const {
  // Both addresses get this adapter's mask, so their broadcast addresses are equal exactly when
  // their network bits are.
  NetworkAdapter neighbour = *this;
  neighbour.address = other;
  return neighbour.BroadcastAddress() == BroadcastAddress();
}

bool NetworkAdapter::Answers(const IPv4Address& destination, int arrival_interface) const {
  if (arrival_interface != interface_index) return false;
  return (answers_subnet && destination == BroadcastAddress()) ||
         (answers_everyone &&
          (destination == kEveryoneAddress || destination == kEveryoneOnLoopback));
}

std::vector<NetworkAdapter> SelectNetworkAdapters(const ifaddrs* list) {
  std::vector<NetworkAdapter> adapters;
  for (const ifaddrs* entry = list; entry != nullptr; entry = entry->ifa_next) {
    if (IsUpWithAddress(*entry) && AddressOf(entry->ifa_addr) != kLoopbackAddress) {
      AddAdapter(Describe(*entry), adapters);
    }
  }
  return adapters;
}

std::vector<NetworkAdapter> NamedNetworkAdapters(std::string_view names, const ifaddrs* list) {
  std::vector<NetworkAdapter> adapters;
  std::istringstream text{std::string(names)};
  for (std::string name; std::getline(text, name, ',');) {
    const std::optional<NetworkAdapter> named = ParseAdapterName(name);
    if (!named) continue;
    std::optional<NetworkAdapter> adapter = FindInterfaceOf(named->address, list);
    if (!adapter) continue;
    adapter->subnet_mask = named->subnet_mask;
    AddAdapter(*std::move(adapter), adapters);
  }
  return adapters;
}

std::optional<std::vector<NetworkAdapter>> ListNetworkAdapters() {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return std::nullopt;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owned(list, &freeifaddrs);
  const char* const names = std::getenv("VISTREL_NETWORK_ADAPTERS");
  // Once the variable is set, the system's own choice is never used, even if no name in it can be
  // read.
  return names != nullptr ? NamedNetworkAdapters(names, list) : SelectNetworkAdapters(list);
}
