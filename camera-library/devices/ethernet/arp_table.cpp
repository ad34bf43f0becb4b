#include "camera-library/devices/ethernet/arp_table.h"

#include <arpa/inet.h>
#include <net/if_arp.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

namespace {

std::optional<MacAddress> ParseMac(const std::string& text) {
  MacAddress mac{};
  const int count = std::sscanf(text.c_str(), "%hhx:%hhx:%hhx:%hhx:%hhx:%hhx", &mac[0], &mac[1],
                                &mac[2], &mac[3], &mac[4], &mac[5]);
  if (count != 6) return std::nullopt;
  return mac;
}

// Columns: address, hardware type, flags, hardware address, mask, interface.
std::optional<sARPEntry> ParseRow(const std::string& row, const std::string& interface_name) {
  std::istringstream columns(row);
  std::string address, type, flags, mac_text, mask, interface;
  if (!(columns >> address >> type >> flags >> mac_text >> mask >> interface)) return std::nullopt;
  if (interface != interface_name) return std::nullopt;
  // A row without this flag is a question that nobody has answered.
  if ((std::strtoul(flags.c_str(), nullptr, 16) & ATF_COM) == 0) return std::nullopt;
  sARPEntry entry;
  const std::optional<MacAddress> mac = ParseMac(mac_text);
  if (!mac || inet_pton(AF_INET, address.c_str(), entry.address.octets.data()) != 1) {
    return std::nullopt;
  }
  entry.mac = *mac;
  return entry;
}

}  // namespace

std::vector<sARPEntry> cARPManager::ReadTable() const {
  std::vector<sARPEntry> entries;
  std::ifstream table(table_path_);
  for (std::string row; std::getline(table, row);) {
    if (const auto entry = ParseRow(row, interface_name_)) entries.push_back(*entry);
  }
  return entries;
}

cAddressTable::cAddressTable(const NetworkAdapter& adapter, cARPManager arp)
    : adapter_address_(adapter.address), arp_(std::move(arp)) {
  for (const int octet : {0, 1, 2, 3, 255}) octets_[octet].state = eState::kReserved;
  octets_[adapter_address_.octets[3]].state = eState::kReserved;
  // In a subnet smaller than 256 addresses this computer could not reach the others.
  const int mask = adapter.subnet_mask.octets[3];
  for (int octet = 0; octet < 256; ++octet) {
    const bool in_subnet = ((octet ^ adapter_address_.octets[3]) & mask) == 0;
    const int host_part = octet & ~mask & 0xFF;
    const bool names_subnet = mask != 0 && (host_part == 0 || host_part == (~mask & 0xFF));
    if (!in_subnet || names_subnet) octets_[octet].state = eState::kReserved;
  }
}

std::optional<IPv4Address> cAddressTable::ChooseAddress(const MacAddress& device) {
  const std::vector<sARPEntry> neighbours = arp_.ReadTable();

  std::vector<int> candidates;  // in order of preference
  for (const sARPEntry& neighbour : neighbours) {
    const int octet = neighbour.address.octets[3];
    if (neighbour.mac == device && neighbour.address == WithLastOctet(octet)) {
      candidates.push_back(octet);
    }
  }
  for (int octet = 0; octet < 256; ++octet) {
    if (octets_[octet].state == eState::kAssigned) candidates.push_back(octet);
  }
  for (int octet = 0; octet < 256; ++octet) candidates.push_back(octet);

  const auto chosen = std::find_if(candidates.begin(), candidates.end(),
                                   [&](int octet) { return CanHave(device, octet, neighbours); });
  if (chosen == candidates.end()) return std::nullopt;
  octets_[*chosen] = {eState::kAssigned, device};
  return WithLastOctet(*chosen);
}

IPv4Address cAddressTable::WithLastOctet(int octet) const {
  IPv4Address address = adapter_address_;
  address.octets[3] = static_cast<std::uint8_t>(octet);
  return address;
}

bool cAddressTable::CanHave(const MacAddress& device, int octet,
                            const std::vector<sARPEntry>& neighbours) const {
  const Octet& entry = octets_[octet];
  if (entry.state == eState::kReserved) return false;
  if (entry.state == eState::kAssigned && entry.device != device) return false;
  return std::none_of(neighbours.begin(), neighbours.end(), [&](const sARPEntry& neighbour) {
    return neighbour.address == WithLastOctet(octet) && neighbour.mac != device;
  });
}
