#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/devices/ethernet/network_adapters.h"
#include "camera-library/devices/ethernet/network_address.h"

// A neighbour that this computer has talked to.
struct sARPEntry {
  IPv4Address address;
  MacAddress mac{};
};

// Reads the system's table of neighbours for one network interface.
class cARPManager {
 public:
  explicit cARPManager(std::string interface_name, std::string table_path = "/proc/net/arp")
      : interface_name_(std::move(interface_name)), table_path_(std::move(table_path)) {}

  // The neighbours that have answered; none when the table can't be read.
  std::vector<sARPEntry> ReadTable() const;

 private:
  std::string interface_name_;
  std::string table_path_;
};

// Chooses the devices' addresses on an adapter's network: the adapter's own address with another
// last octet.
class cAddressTable {
 public:
  cAddressTable(const NetworkAdapter& adapter, cARPManager arp);

  // The address that the device had before, if it still can have it, or else the first that nobody
  // uses. Empty when there is none. An address stays with its device until it is released.
  std::optional<IPv4Address> ChooseAddress(const MacAddress& device);
  void Release(const IPv4Address& address) { octets_[address.octets[3]] = {}; }

 private:
  enum class eState { kFree, kReserved, kAssigned };
  struct Octet {
    eState state = eState::kFree;
    MacAddress device{};  // to which it is assigned
  };

  IPv4Address WithLastOctet(int octet) const;
  bool CanHave(const MacAddress& device, int octet, const std::vector<sARPEntry>& neighbours) const;

  IPv4Address adapter_address_;
  std::array<Octet, 256> octets_;
  cARPManager arp_;
};
