#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <iterator>
#include <string>
#include <thread>

#include "camera-library/devices/ethernet/input_manager_ethernet.h"
#include "camera-library/devices/testing/eventually.h"
#include "camera-library/devices/testing/fake_wire_device.h"

namespace {

using namespace std::chrono_literals;
using Vistrel::Discovery::eDeviceMessage;

// Nothing on the loopback network can be broadcast in every environment. But the adapter's
// broadcast address is an ordinary one there, so that a device can take it.
const IPv4Address kBroadcastAddress{{127, 0, 0, 255}};

NetworkAdapter LoopbackAdapter() {
  NetworkAdapter adapter;
  adapter.interface_name = "lo";
  adapter.address = kLoopbackAddress;
  adapter.subnet_mask = {{255, 255, 255, 0}};
  return adapter;
}

// Does what the owner of the device objects does: binds and opens every new connection, on the
// thread that tells of it.
class Owner : public cInputManagerListener, public cInputListener {
 public:
  explicit Owner(InputManager& manager) : manager_(manager) {}
  void DeviceConnected() override {
    for (int i = 0; i < manager_.GetInputCount(); ++i) {
      cInputObject info;
      manager_.GetInputInfo(i, info);
      cInputBase* input = manager_.GetInput(i);
      if (input == nullptr) continue;
      input->SetListener(this);
      input->Open();
      device_type = info.deviceType;
      last_input = input;
      ++connected;
    }
  }
  void DeviceRemoved() override {
    last_input.load()->Close();
    DeviceConnected();
    ++removed;
  }
  void DeviceExpected() override { ++expected; }
  void IncomingData(Bytes /*data*/) override { ++datagrams; }

  std::atomic<int> connected{0};
  std::atomic<int> removed{0};
  std::atomic<int> expected{0};
  std::atomic<int> datagrams{0};
  std::atomic<int> device_type{0};
  std::atomic<cInputBase*> last_input{nullptr};

 private:
  InputManager& manager_;
};

class EthernetDiscovery : public testing::Test {
 protected:
  EthernetDiscovery()
      : manager_(std::make_unique<InputManagerEthernet>(
            [] { return std::vector{LoopbackAdapter()}; }, unassigned_.Port())),
        owner_(*manager_) {
    manager_->Attach(&owner_);
  }

  void SetUp() override {
    ASSERT_FALSE(HostMessage(23).empty()) << "nobody asks the devices to announce themselves";
  }

  void TearDown() override {
    manager_.reset();
    if (cInputBase* input = owner_.last_input) input->Close();
  }

  // The next message of the type that reaches devices without an address.
  std::vector<std::uint8_t> HostMessage(int type, int seconds = 10) {
    std::vector<std::uint8_t> message;
    do {
      message = unassigned_.Receive(seconds);
    } while (!message.empty() && message[0] != type);
    return message;
  }
  // Announces a device until it is given an address, as devices do: the host ignores it when other
  // programs have taken many data ports in a row.
  std::vector<std::uint8_t> Announce(const char* identity, int revision = 11) {
    std::vector<std::uint8_t> assignment;
    for (int attempt = 0; attempt < 20 && assignment.empty(); ++attempt) {
      SendToHost(DeviceDatagram(eDeviceMessage::kAnnounce, identity, revision));
      assignment = HostMessage(4, 1);
    }
    return assignment;
  }
  void SendToHost(const std::vector<std::uint8_t>& datagram) {
    unassigned_.Send(datagram, {kLoopbackAddress, unassigned_.Port()});
  }
  // Takes a device through the handshake; returns the host's port for its data.
  int Connect(const char* identity, int revision, const IPv4Address& expected_address) {
    const std::vector<std::uint8_t> assignment = Announce(identity, revision);
    if (assignment.size() != Vistrel::Discovery::kMessageSize) return 0;
    EXPECT_TRUE(std::equal(expected_address.octets.begin(), expected_address.octets.end(),
                           assignment.begin() + 8));
    SendToHost(DeviceDatagram(eDeviceMessage::kReady, identity));
    return ReadLittle<int>(assignment, 32);
  }

  FakeWireDevice unassigned_{kBroadcastAddress};
  std::unique_ptr<InputManagerEthernet> manager_;
  Owner owner_;
};

TEST_F(EthernetDiscovery, GivesADeviceAnAddressAndAConnection) {
  const IPv4Address device_address{{127, 0, 0, 4}};
  const int data_port = Connect("HR0000001", 23, device_address);
  ASSERT_TRUE(Eventually([&] { return owner_.connected == 1; }));
  EXPECT_EQ(owner_.device_type, 18);
  EXPECT_EQ(manager_->GetInput(0), nullptr) << "a connection must be offered only once";

  FakeWireDevice device(device_address, unassigned_.Port());
  device.Send(std::array<std::uint8_t, 4>{7}, {kLoopbackAddress, data_port});
  EXPECT_TRUE(Eventually([&] { return owner_.datagrams == 1; }));
  owner_.last_input.load()->Write(std::array<std::uint8_t, 8>{10});
  EXPECT_EQ(device.Receive().size(), 8u) << "the discovery takes the device's commands away";

  // A device that has gone is never offered again. It comes back with a new connection.
  EXPECT_TRUE(Eventually([&] { return owner_.removed == 1; }));
  EXPECT_EQ(owner_.connected, 1);
  Connect("HR0000001", 11, device_address);
  EXPECT_TRUE(Eventually([&] { return owner_.connected == 2; }));
  EXPECT_EQ(manager_->GetInputCount(), 2);
  EXPECT_EQ(owner_.device_type, 8);
}

TEST_F(EthernetDiscovery, AnswersOnlyWhatIsDue) {
  SendToHost(DeviceDatagram(eDeviceMessage::kReady, "HR0000009"));  // never announced
  const std::vector<std::uint8_t> first = Announce("HR0000001");
  SendToHost(DeviceDatagram(eDeviceMessage::kAnnounce, "HR0000001"));
  EXPECT_EQ(HostMessage(4), first) << "repeated until the device confirms, with the same address";
  SendToHost(DeviceDatagram(eDeviceMessage::kReady, "HR0000001"));
  SendToHost(DeviceDatagram(eDeviceMessage::kReady, "HR0000001"));
  ASSERT_TRUE(Eventually([&] { return owner_.connected > 0; }));
  EXPECT_EQ(manager_->GetInputCount(), 1);

  for (int beacon = 0; beacon < 4; ++beacon) {
    SendToHost(DeviceDatagram(eDeviceMessage::kBeacon, "HR0000002"));
    std::this_thread::sleep_for(400ms);
  }
  const std::vector<std::uint8_t> reset = HostMessage(23);
  ASSERT_FALSE(reset.empty());
  EXPECT_EQ(reset[4], 4);
  EXPECT_TRUE(Eventually([&] { return owner_.expected == 4; }));
}

TEST_F(EthernetDiscovery, NobodyElseHasADeviceReset) {
  const IPv4Address device_address{{127, 0, 0, 4}};
  const int data_port = Connect("HR0000001", 11, device_address);
  ASSERT_TRUE(Eventually([&] { return owner_.connected == 1; }));
  FakeWireDevice device(device_address, unassigned_.Port());
  FakeWireDevice outsider(IPv4Address{{127, 0, 1, 9}});
  for (int beacon = 0; beacon < 6; ++beacon) {
    device.Send(std::array<std::uint8_t, 4>{7}, {kLoopbackAddress, data_port});
    ASSERT_TRUE(Eventually([&] { return owner_.datagrams > beacon; }));
    SendToHost(DeviceDatagram(eDeviceMessage::kBeacon, "HR0000001"));  // while it delivers
    outsider.Send(DeviceDatagram(eDeviceMessage::kBeacon, "HR0000002"),
                  {kLoopbackAddress, unassigned_.Port()});
    std::this_thread::sleep_for(300ms);
  }
  EXPECT_TRUE(HostMessage(23, 1).empty());
  EXPECT_EQ(owner_.expected, 0);
}

// Whatever somebody else on the network makes up, the program needs its files for other things.
TEST_F(EthernetDiscovery, DevicesThatDoNotExistCostFewSocketsAndOnlyForSeconds) {
  const auto count_open_files = [] {
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return std::distance(begin(files), end(files));
  };
  const auto assignment_of = [this](const std::string& identity) {
    SendToHost(DeviceDatagram(eDeviceMessage::kAnnounce, identity));
    for (int message = 0; message < 1000; ++message) {
      const std::vector<std::uint8_t> assignment = HostMessage(4, 1);
      if (assignment.empty()) break;
      if (std::search(assignment.begin(), assignment.end(), identity.begin(), identity.end()) !=
          assignment.end()) {
        return true;
      }
    }
    return false;
  };
  const auto before = count_open_files();
  char identity[16];
  for (int device = 0; device < 400; ++device) {
    const bool has_own_mac = device >= 200;
    std::snprintf(identity, sizeof(identity), "%03d%06d", device, has_own_mac ? device : 7);
    SendToHost(DeviceDatagram(eDeviceMessage::kAnnounce, identity));
    SendToHost(DeviceDatagram(eDeviceMessage::kReady, has_own_mac ? "nobody" : identity));
    if (device % 20 == 0) std::this_thread::sleep_for(20ms);
  }
  std::this_thread::sleep_for(500ms);
  EXPECT_EQ(manager_->GetInputCount(), 1) << "they have one address";
  EXPECT_LT(count_open_files() - before, 100);
  EXPECT_TRUE(Eventually([&] { return assignment_of("HR0000001"); }));
  EXPECT_TRUE(Eventually([&] { return count_open_files() - before < 10; }));
}

TEST_F(EthernetDiscovery, ConnectionsOutliveTheManager) {
  const IPv4Address device_address{{127, 0, 0, 4}};
  Connect("HR0000001", 11, device_address);
  ASSERT_TRUE(Eventually([&] { return owner_.connected == 1; }));
  manager_.reset();
  FakeWireDevice device(device_address, unassigned_.Port());
  cInputBase* input = owner_.last_input;
  input->Write(std::array<std::uint8_t, 8>{12});  // "light off"
  EXPECT_EQ(device.Receive().size(), 8u);
}

}  // namespace
