/*
 * Checks the packet writers by the sizes of their packets and by integers at known offsets. The
 * records are filled by hand and need no server. One test covers the lists that each client
 * version gets, the others what is left when the records hold more than one packet takes.
 */
#include "workstation/streaming/server/packets.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

int32_t PayloadInt(const sPacket& packet, size_t offset) {
  int32_t value;
  std::memcpy(&value, packet.payload + offset, sizeof(value));
  return value;
}

TEST(WriteFrame, WritesTheListsThatTheClientsVersionKnows) {
  // An empty frame takes 4 bytes for its number, 4 for each list's count and 16 for the trailer: 4
  // + 3 * 4 + 16 = 32 with three lists, and 40 with five.
  const struct {
    StreamVersion client;
    int size;
  } cases[] = {{{0, 0, 0, 0}, 40}, {{0, 9, 0, 0}, 40}, {{1, 4, 0, 0}, 32}, {{2, 0, 9, 9}, 32},
               {{2, 1, 0, 0}, 36}, {{2, 2, 0, 0}, 36}, {{2, 3, 0, 0}, 40}, {{3, 0, 0, 0}, 40}};
  const auto frame = std::make_unique<sFrameOfMocapData>();
  for (const auto& [client, size] : cases) {
    sPacket packet;
    EXPECT_TRUE(WriteFrame(*frame, client, packet));
    EXPECT_EQ(packet.nDataBytes, size) << +client[0] << "." << +client[1];
  }
}

TEST(WriteFrame, KeepsWholeEntriesAndTheTrailerOfAFrameThatIsTooLarge) {
  const std::vector<StreamPosition> positions(6000);  // more bytes than 16 bits can count
  const auto frame = std::make_unique<sFrameOfMocapData>();
  frame->marker_set_count = 1;
  frame->marker_sets[0] = {"All", 6000, positions.data()};
  frame->rigid_body_count = 5000;  // more than the record holds
  frame->skeleton_count = 1;
  frame->skeletons[0] = {1, 2, frame->rigid_bodies};
  frame->timecode = 77;

  sPacket packet;
  EXPECT_FALSE(WriteFrame(*frame, kProtocolVersion, packet));
  // 16 bytes stand before the bodies and 24 are kept behind them, which leaves 19960 / 40 = 499.
  constexpr int kBodies = 499;  // of 40 bytes each, which fill the packet to the last byte
  ASSERT_EQ(packet.nDataBytes, 20000);
  EXPECT_EQ(PayloadInt(packet, 4), 0);  // marker sets
  EXPECT_EQ(PayloadInt(packet, 12), kBodies);
  EXPECT_EQ(PayloadInt(packet, 16 + kBodies * 40), 0);  // skeletons
  EXPECT_EQ(PayloadInt(packet, 20000 - 12), 77);
}

TEST(WriteDescriptions, LeavesOutWhatDoesNotFitAndGoesOn) {
  const std::string name(127, 'm');
  // With their zeros, 200 names of 128 bytes make 25600, so the marker set can't fit and is left
  // out.
  const std::vector<const char*> names(200, name.c_str());
  const MarkerSetDescription markers{"All", 200, names.data()};
  const auto skeleton = std::make_unique<SkeletonDescription>();
  std::memset(skeleton->name, 's', sizeof(skeleton->name));  // without an end
  skeleton->rigid_body_count = 201;

  sDataDescriptions descriptions;
  descriptions.count = 3;
  descriptions.descriptions[0].marker_set = &markers;
  descriptions.descriptions[1].type = DescriptionType::kSkeleton;
  descriptions.descriptions[1].skeleton = skeleton.get();
  descriptions.descriptions[2].type = DescriptionType{5};

  sPacket packet;
  EXPECT_FALSE(WriteDescriptions(descriptions, kProtocolVersion, packet));
  EXPECT_EQ(PayloadInt(packet, 0), 2);
  EXPECT_EQ(PayloadInt(packet, 4 + 4 + 256 + 4), 200);
  // A bone without a name takes 21 bytes: the zero, two ids and the offset. The last 4 are the
  // unknown type's number.
  ASSERT_EQ(packet.nDataBytes, 4 + (4 + 256 + 8 + 200 * 21) + 4);
  EXPECT_EQ(PayloadInt(packet, packet.nDataBytes - 4), 5);
}

}  // namespace
