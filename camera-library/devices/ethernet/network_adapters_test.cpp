/*
 * Checks the choice of adapters, and who answers a broadcast, on made-up interface lists.
 * SystemList links its entries as getifaddrs would and passes the first to the functions under
 * test, so the addresses of the computer that runs the tests don't matter. Only the interface
 * indexes come from the real system.
 */
#include "camera-library/devices/ethernet/network_adapters.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <net/if.h>

#include <deque>

#include "camera-library/devices/ethernet/socket.h"

namespace {

using testing::ElementsAre;

constexpr IPv4Address kMask24{{255, 255, 255, 0}};

// A list as the system would give it.
class SystemList {
 public:
  // Keeps the pointer to the name, which must therefore outlive the list; string literals do.
  void Add(const char* name, const IPv4Address& address, unsigned flags = IFF_UP,
           const IPv4Address& mask = kMask24) {
    addresses_.push_back(ToSystem({address, 0}));
    masks_.push_back(ToSystem({mask, 0}));
    ifaddrs entry{};
    entry.ifa_name = const_cast<char*>(name);
    entry.ifa_flags = flags;
    entry.ifa_addr = reinterpret_cast<sockaddr*>(&addresses_.back());
    entry.ifa_netmask = reinterpret_cast<sockaddr*>(&masks_.back());
    entries_.push_back(entry);
    // Links the entry before to the new one. The last ifa_next stays null, which ends the list.
    if (entries_.size() > 1) entries_[entries_.size() - 2].ifa_next = &entries_.back();
  }

  std::vector<std::string> SelectedAddresses() const {
    std::vector<std::string> selected;
    // Needs at least one Add before, because front() of an empty deque is undefined.
    for (const NetworkAdapter& adapter : SelectNetworkAdapters(&entries_.front())) {
      selected.push_back(adapter.address.Text());
    }
    return selected;
  }
  std::vector<NetworkAdapter> Select() const { return SelectNetworkAdapters(&entries_.front()); }
  std::vector<NetworkAdapter> Named(const char* names) const {
    return NamedNetworkAdapters(names, &entries_.front());
  }

 private:
  // The entries point into these deques and at each other. A deque doesn't move its elements when
  // it grows at the end; a vector would, and leave the pointers dangling.
  std::deque<sockaddr_in> addresses_;
  std::deque<sockaddr_in> masks_;
  std::deque<ifaddrs> entries_;
};

TEST(NetworkAdapters, ListsEveryAddressWhereDevicesMayBe) {
  SystemList list;
  list.Add("lo", kLoopbackAddress);
  list.Add("lo", {{127, 13, 0, 1}});
  list.Add("eth0", {{192, 168, 1, 7}});
  list.Add("eth0:1", {{10, 0, 0, 7}});
  list.Add("eth1", kAnyAddress);
  list.Add("eth2", {{10, 0, 9, 7}}, 0);  // switched off
  EXPECT_THAT(list.SelectedAddresses(), ElementsAre("127.13.0.1", "192.168.1.7", "10.0.0.7"));
}

TEST(NetworkAdapters, HasOnlyThoseThatAreNamed) {
  SystemList list;
  // With this mask every 127.x.x.x address lies in the network of "lo", also those that the list
  // doesn't have.
  list.Add("lo", kLoopbackAddress, IFF_UP, {{255, 0, 0, 0}});
  list.Add("eth0", {{192, 168, 1, 7}});
  list.Add("eth1", {{192, 168, 1, 8}});
  const std::pair<const char*, std::string> cases[] = {
      {"127.13.0.1/24", "lo 127.13.0.1 127.13.0.255;"},
      {"192.168.1.8/25,127.13.0.1/16",
       "eth1 192.168.1.8 192.168.1.127;lo 127.13.0.1 127.13.255.255;"},
      // A slip never brings the real networks back.
      {"", ""},
      {"127.13.0.1,127.13.0.1/,127.13.0.1/33,127.13.0.1/24x,lo/24,10.0.0.1/24", ""},
  };
  for (const auto& [names, expected] : cases) {
    std::string found;
    for (const NetworkAdapter& adapter : list.Named(names)) {
      found += adapter.interface_name + ' ' + adapter.address.Text() + ' ' +
               adapter.BroadcastAddress().Text() + ';';
    }
    EXPECT_EQ(found, expected) << names;
  }
}

TEST(NetworkAdapters, ExactlyOneAddressOfAnInterfaceAnswersABroadcast) {
  SystemList list;
  list.Add("lo", {{127, 13, 0, 1}});
  list.Add("lo", {{127, 13, 0, 2}});
  list.Add("lo", {{127, 14, 0, 1}});
  const std::vector<NetworkAdapter> adapters = list.Select();
  // Describe asks the system in the same way, so both numbers agree whatever the index is.
  const int interface = static_cast<int>(if_nametoindex("lo"));

  const struct {
    IPv4Address destination;
    int interface;
    std::vector<std::string> answering;
  } cases[] = {
      {{{127, 13, 0, 255}}, interface, {"127.13.0.1"}},
      {{{127, 14, 0, 255}}, interface, {"127.14.0.1"}},
      {kEveryoneAddress, interface, {"127.13.0.1"}},
      {{{127, 255, 255, 255}}, interface, {"127.13.0.1"}},
      {{{127, 13, 0, 255}}, interface + 1, {}},
      {{{127, 13, 0, 4}}, interface, {}},  // a simulated device's own address
  };
  for (const auto& broadcast : cases) {
    std::vector<std::string> answering;
    for (const NetworkAdapter& adapter : adapters) {
      if (adapter.Answers(broadcast.destination, broadcast.interface)) {
        answering.push_back(adapter.address.Text());
      }
    }
    EXPECT_EQ(answering, broadcast.answering) << broadcast.destination.Text();
  }
}

}  // namespace
