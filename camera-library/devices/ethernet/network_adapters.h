#pragma once

#include <ifaddrs.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "camera-library/devices/ethernet/network_address.h"

// One address of this computer on a network where devices may be.
struct NetworkAdapter {
  std::string interface_name;
  int interface_index = 0;
  IPv4Address address;
  IPv4Address subnet_mask;
  // An interface can have several addresses, also in one subnet. Only the first of each answers
  // what devices broadcast, or they would be given several addresses.
  bool answers_subnet = true;    // what is sent to the subnet's broadcast address
  bool answers_everyone = true;  // what is sent to 255.255.255.255, or on loopback 127.255.255.255

  bool operator==(const NetworkAdapter&) const = default;

  IPv4Address BroadcastAddress() const;
  bool IsInSubnet(const IPv4Address& other) const;
  // Whether a broadcast to `destination` that came in through the interface is for this adapter.
  bool Answers(const IPv4Address& destination, int arrival_interface) const;
};

// The adapters that are up, in the system's order; empty when the system can't tell. 127.0.0.1 is
// never among them, but other addresses of the loopback interface are: simulated devices live
// there.
//
// With the environment variable VISTREL_NETWORK_ADAPTERS there are only those that it names.
std::optional<std::vector<NetworkAdapter>> ListNetworkAdapters();

// The same from a list that the system gave.
std::vector<NetworkAdapter> SelectNetworkAdapters(const ifaddrs* list);

// The adapters that a text such as "127.13.0.1/24,192.168.1.7/24" names, each on the interface of
// the list in whose network it lies. So any address of the loopback network will do, set up or not.
// What can't be read or lies in no network is left out.
std::vector<NetworkAdapter> NamedNetworkAdapters(std::string_view names, const ifaddrs* list);
