#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "camera-library/core/toolkit/library_clock.h"
#include "camera-library/devices/ethernet/input_ethernet.h"
#include "camera-library/devices/testing/eventually.h"
#include "camera-library/devices/testing/fake_wire_device.h"

namespace {

using namespace std::chrono_literals;

constexpr std::array<std::uint8_t, 8> kCommand = {10, 0, 0, 0, 1, 2, 3, 4};
constexpr std::array<std::uint8_t, 8> kFrameData = {0, 0x10, 0, 0, 5, 6, 7, 8};

class Listener : public cInputListener {
 public:
  void IncomingData(Bytes data) override {
    last_type = ReadLittle<std::uint16_t>(data, 0);
    ++datagrams;  // for which tests wait
    if (on_data) on_data();
  }
  void IncomingDisconnect() override { disconnected = true; }

  std::function<void()> on_data;
  std::atomic<int> datagrams{0};
  std::atomic<int> last_type{-1};
  std::atomic<bool> disconnected{false};
};

class EthernetConnection : public testing::Test {
 protected:
  EthernetConnection() {
    cSocket data_socket = BindDatagramSocket({kAnyAddress, 0}, false);
    data_port_ = data_socket.Port();
    Vistrel::Discovery::DeviceMessage announcement;
    announcement.identity = {'H', 'R', '7'};
    input_ = std::make_unique<cInputEthernet>(announcement, kLoopbackAddress,
                                              std::move(data_socket), device_.Port());
    input_->SetListener(&listener_);
  }
  void SendToHost(Bytes datagram) { device_.Send(datagram, {kLoopbackAddress, data_port_}); }

  FakeWireDevice device_;
  Listener listener_;
  int data_port_ = 0;
  std::unique_ptr<cInputEthernet> input_;
};

TEST_F(EthernetConnection, EveryAcknowledgementSendsTheNextChunkOfAnUpload) {
  constexpr int kChunks = 730;
  // The receive thread gets no further than each acknowledgement until the next chunk has come, so
  // that nothing else can have sent it.
  std::atomic<int> arrived = 0;
  std::atomic<bool> over = false;
  listener_.on_data = [&] { Eventually([&] { return over || arrived > listener_.datagrams; }); };
  input_->Open();
  std::vector<std::uint8_t> chunk(1464, 7);
  WriteLittle<std::uint16_t>(chunk, 0, 22);
  for (int i = 0; i < kChunks; ++i) {
    WriteLittle(chunk, 4, i);
    EXPECT_EQ(input_->Write(chunk), 1464);
  }
  while (arrived < kChunks) {
    const std::vector<std::uint8_t> received = device_.Receive();
    if (received.size() != chunk.size() || ReadLittle<int>(received, 4) > arrived) break;
    if (ReadLittle<int>(received, 4) < arrived) continue;  // sent again on a busy machine
    ++arrived;
    device_.Acknowledge(received);
  }
  over = true;
  EXPECT_EQ(arrived, kChunks) << "chunks wait for something other than their acknowledgement";
  EXPECT_TRUE(Eventually([&] { return listener_.datagrams == kChunks; }))
      << "the device object sees acknowledgements too";
  input_->Close();
}

TEST_F(EthernetConnection, ALostAcknowledgementIsMadeGood) {
  input_->Open();
  input_->Write(kCommand);
  const std::vector<std::uint8_t> first = device_.Receive();
  ASSERT_EQ(first.size(), kCommand.size());
  const std::jthread alive([this](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(50ms)) SendToHost(kFrameData);
  });
  EXPECT_EQ(device_.Receive(), first);
}

TEST_F(EthernetConnection, OnlyTheDevicesOwnAddressCounts) {
  input_->Open();
  input_->Write(kCommand);
  const std::vector<std::uint8_t> command = device_.Receive();
  ASSERT_FALSE(command.empty());

  FakeWireDevice stranger(IPv4Address{{127, 0, 0, 9}});
  const std::array<std::uint8_t, 4> acknowledgement = {10, 0, 0x28, command[3]};
  stranger.Send(acknowledgement, {kLoopbackAddress, data_port_});
  SendToHost(kFrameData);
  ASSERT_TRUE(Eventually([&] { return listener_.datagrams > 0; }));
  EXPECT_EQ(listener_.datagrams, 1);
  EXPECT_EQ(listener_.last_type, 0x1000);
}

// The system needs a moment until it stamps what comes.
TEST_F(EthernetConnection, DataIsStampedWhenItCameAndNotWhenItIsRead) {
  double data_waits_since = 0;
  std::atomic<bool> stamped = false;
  listener_.on_data = [&] {
    stamped = input_->ArrivalTime().value() <= data_waits_since;
    if (stamped) return;
    SendToHost(kFrameData);
    Eventually([&] { return input_->HasWaitingData(0); });
    data_waits_since = Vistrel::LibraryTime();
  };
  input_->Open();
  SendToHost(kFrameData);
  EXPECT_TRUE(Eventually([&] { return stamped.load(); }));
  input_->Close();
  EXPECT_FALSE(input_->HasWaitingData(0));
}

TEST_F(EthernetConnection, ClosingLetsTheLastCommandsArrive) {
  input_->Open();
  input_->Write(kCommand);
  input_->Write(kCommand);
  auto closed = std::async(std::launch::async, [&] { input_->Close(); });
  for (int i = 0; i < 2; ++i) {
    const std::vector<std::uint8_t> command = device_.Receive();
    ASSERT_FALSE(command.empty()) << "command " << i << " was dropped";
    device_.Acknowledge(command);
  }
  closed.get();
  EXPECT_FALSE(listener_.disconnected);
  EXPECT_EQ(input_->Write(kCommand), 0);
  EXPECT_TRUE(BindDatagramSocket({kAnyAddress, data_port_}, false).IsOpen())
      << "the closed connection keeps its port";
}

TEST_F(EthernetConnection, ClosingDoesNotWaitOutAReceive) {
  cSocket socket = BindDatagramSocket({kAnyAddress, 0}, false);
  const int port = socket.Port();
  pollfd same_socket{.fd = dup(socket.Handle()), .events = POLLIN, .revents = 0};
  cInputEthernet input({}, kLoopbackAddress, std::move(socket), device_.Port());
  // The receive thread waits on its socket for much longer than it does by itself.
  bool woken = false;
  listener_.on_data = [&] { woken = poll(&same_socket, 1, 60'000) == 1; };
  input.SetListener(&listener_);
  input.Open();
  device_.Send(kFrameData, {kLoopbackAddress, port});
  EXPECT_TRUE(Eventually([&] { return listener_.datagrams == 1; }));
  input.Close();
  EXPECT_TRUE(woken);
  close(same_socket.fd);
}

TEST_F(EthernetConnection, TheListenerMayCloseIt) {
  listener_.on_data = [this] { input_->Close(); };
  input_->Open();
  SendToHost(kFrameData);
  SendToHost(kFrameData);
  ASSERT_TRUE(Eventually([&] { return listener_.datagrams > 0; }));
  input_->Close();
  EXPECT_EQ(listener_.datagrams, 1);
  EXPECT_FALSE(listener_.disconnected);
}

TEST_F(EthernetConnection, ASilentDeviceIsGone) {
  cInputEthernet never_heard({}, kLoopbackAddress, BindDatagramSocket({kAnyAddress, 0}, false),
                             device_.Port());
  Listener patient;
  never_heard.SetListener(&patient);
  never_heard.Open();
  input_->Open();
  input_->Write(kCommand);
  EXPECT_FALSE(input_->TakeLossNotice());
  SendToHost(kFrameData);

  EXPECT_TRUE(Eventually([&] { return input_->TakeLossNotice(); }));
  EXPECT_TRUE(listener_.disconnected);
  EXPECT_FALSE(input_->TakeLossNotice());
  EXPECT_EQ(input_->Write(kCommand), 0);
  EXPECT_FALSE(patient.disconnected) << "a device that hasn't spoken yet has more time";
}

TEST_F(EthernetConnection, TellsWhoItsDeviceIs) {
  EXPECT_EQ(input_->DevicePath(), "Device://127.0.0.1:" + std::to_string(data_port_) + "/HR7");
  EXPECT_EQ(input_->DeviceSerialText(), "HR7");
  EXPECT_EQ(static_cast<unsigned>(input_->DeviceAddressInfo()), 0x01000001u);
}

}  // namespace
