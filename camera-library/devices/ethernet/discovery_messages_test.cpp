#include "camera-library/devices/ethernet/discovery_messages.h"

#include <gtest/gtest.h>

#include <vector>

#include "camera-library/devices/testing/fake_wire_device.h"

namespace Vistrel::Discovery {
namespace {

constexpr Identity kIdentity{'H', 'R', '1', '2', '3', '4', '5'};

Message WithBytes(std::initializer_list<std::pair<int, std::vector<std::uint8_t>>> fields) {
  Message message{};
  for (const auto& [offset, bytes] : fields) {
    std::copy(bytes.begin(), bytes.end(), message.begin() + offset);
  }
  return message;
}

TEST(DiscoveryMessages, HostMessagesHaveTheirLayout) {
  const std::vector<std::uint8_t> identity = {'H', 'R', '1', '2', '3', '4', '5'};
  EXPECT_EQ(RequestMessage(), WithBytes({{0, {23}}, {4, {1}}}));
  EXPECT_EQ(SoftResetMessage(kIdentity), WithBytes({{0, {23}}, {4, {4}}, {8, identity}}));
  EXPECT_EQ(AssignMessage(kIdentity, {{10, 0, 7, 4}}, 13100, {{255, 255, 255, 0}}),
            WithBytes({{0, {4, 0, 0x10, 0, 2}},
                       {8, {10, 0, 7, 4}},
                       {12, identity},
                       {32, {0x2C, 0x33}},
                       {42, {255, 255, 255}}}));
}

TEST(DiscoveryMessages, ReadsAnAnnouncement) {
  std::vector<std::uint8_t> datagram = DeviceDatagram(eDeviceMessage::kAnnounce, "HR1234567", 23);
  datagram[29] = 3;
  datagram[30] = 1;
  const auto message = DecodeDeviceMessage(datagram);
  ASSERT_TRUE(message);
  EXPECT_EQ(message->kind, eDeviceMessage::kAnnounce);
  EXPECT_EQ(Text(message->identity), "HR1234567");
  EXPECT_EQ(message->revision, 23);
  EXPECT_EQ(message->sub_model, 3);
  EXPECT_TRUE(message->variant);
  EXPECT_EQ(message->mac, (MacAddress{'2', '3', '4', '5', '6', '7'}));
}

TEST(DiscoveryMessages, IgnoresWhatNoDeviceSends) {
  EXPECT_FALSE(DecodeDeviceMessage(RequestMessage()));
  EXPECT_FALSE(DecodeDeviceMessage(AssignMessage(kIdentity, {}, 13100, {})));
  EXPECT_FALSE(DecodeDeviceMessage(SoftResetMessage(kIdentity)));
  const auto announcement = DeviceDatagram(eDeviceMessage::kAnnounce, "HR1234567");
  EXPECT_FALSE(DecodeDeviceMessage(Bytes(announcement).first(47)));
  EXPECT_FALSE(DecodeDeviceMessage({}));
}

}  // namespace
}  // namespace Vistrel::Discovery
