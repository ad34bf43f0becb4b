/*
 * Feeds hand-made datagrams to a CameraProtocol and checks what it sends and reports through a
 * port that merely records. Time is a variable that moves when Pass is called, so periods are
 * tested exactly and without waiting. The fixture gives each command the next sequence number, as
 * a host would, and most tests begin with Assign, because an unassigned camera ignores ordinary
 * commands. Message types and kinds are largely written as plain numbers, so a changed constant in
 * the protocol makes the tests fail.
 */
#include "tools/simulated-cameras/camera_protocol.h"

#include <gtest/gtest.h>

#include <bit>
#include <nlohmann/json.hpp>
#include <string>
#include <vector>

namespace simulated_cameras {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t kHostAddress = 0x7F0D0001;
// Belongs to the serial 1003 that the fixture gives its camera; the two must change together.
constexpr char kIdentity[] = "HM1003";

// Records the traffic in the order of the calls. An address of 0 means that the camera holds none.
struct FakePort : CameraPort {
  bool TakeAddress(std::uint32_t wanted) override {
    if (address_is_free) address = wanted;
    return address_is_free;
  }
  void LeaveAddress() override { address = 0; }
  void Broadcast(Bytes datagram) override { broadcasts.push_back(std::move(datagram)); }
  void SendToHost(Endpoint to, Bytes datagram) override {
    host = to;
    sent.push_back(std::move(datagram));
  }
  void Report(const char* event, nlohmann::json details) override {
    events.push_back(event);
    last_details = std::move(details);
  }

  bool address_is_free = true;
  std::uint32_t address = 0;
  Endpoint host;
  std::vector<Bytes> broadcasts;
  std::vector<Bytes> sent;
  std::vector<std::string> events;
  nlohmann::json last_details;
};

Bytes WithIdentity(Bytes message, std::size_t offset, const std::string& identity = kIdentity) {
  std::copy(identity.begin(), identity.end(), message.begin() + offset);
  return message;
}

Bytes AssignMessage(const std::string& identity = kIdentity) {
  Bytes message(48);
  message[0] = 4;
  message[2] = 0x10;
  message[4] = 2;
  // Written lowest byte first, this puts 7F 0D 00 04 into the message, which the camera reads as
  // 0x7F0D0004.
  Write32(message, 8, 0x04000D7F);  // 127.13.0.4, first octet first
  Write32(message, 32, 13100);
  return WithIdentity(std::move(message), 12, identity);
}

class CameraProtocolTest : public testing::Test {
 protected:
  void Assign() { camera.HearBroadcast(AssignMessage(), kHostAddress, now); }

  // A size other than the type's proper one makes a command that the camera must report as
  // misread.
  void Command(std::uint16_t type, std::uint32_t value, std::size_t size = 8) {
    Bytes command(size);
    Write16(command, 0, type);
    Write32(command, 4, value);
    Send(std::move(command));
  }
  void Send(Bytes command) {
    command[2] = Read16(command, 0) == 23 ? 0x10 : 0x12;
    command[3] = sequence;
    // Skips 0 when it wraps, to match the ring of 255 numbers in IsRepeat.
    sequence = sequence == 255 ? 1 : sequence + 1;
    camera.Receive(command, now);
  }
  // Sends a start, the pieces and an end, with kinds 1, 2 and 3. The start and end take 12 bytes
  // for type 2 and 8 for the others, as CommandSize demands.
  void Upload(std::uint16_t type, const std::string& content) {
    const std::size_t border_size = type == 2 ? 12 : 8;
    Command(type, 1, border_size);
    for (std::size_t at = 0; at < content.size(); at += 1448) {
      const std::string piece = content.substr(at, 1448);
      Bytes chunk(16);
      Write16(chunk, 0, type);
      Write32(chunk, 4, 2);
      Write32(chunk, 12, static_cast<std::uint32_t>(piece.size()));
      chunk.insert(chunk.end(), piece.begin(), piece.end());
      Send(std::move(chunk));
    }
    Command(type, 3, border_size);
  }
  void Pass(std::chrono::milliseconds time) {
    // Chores run at the starting moment and every 50 ms after it, but not at the end; that one
    // belongs to the next call.
    for (const TimePoint end = now + time; now < end; now += 50ms) camera.DoChores(now);
  }

  FakePort port;
  TimePoint now{1h};
  std::uint8_t sequence = 2;
  CameraProtocol camera{1003, 11, port};
};

TEST_F(CameraProtocolTest, AnnouncesItselfUntilItIsAssigned) {
  Pass(2500ms);
  // Sent at 0, 1000 and 2000 ms.
  ASSERT_EQ(port.broadcasts.size(), 3u);
  const Bytes& announcement = port.broadcasts[0];
  ASSERT_EQ(announcement.size(), 48u);
  EXPECT_EQ(Read16(announcement, 0), 4);
  EXPECT_EQ(Read32(announcement, 4), 1u);
  EXPECT_STREQ(reinterpret_cast<const char*>(&announcement[12]), kIdentity);
  EXPECT_EQ(announcement[28], 11);

  Bytes request(48);
  request[0] = 23;
  request[4] = 1;
  camera.HearBroadcast(request, kHostAddress, now);
  EXPECT_EQ(port.broadcasts.size(), 4u);

  // A beginning of this camera's identity must not be enough to match it.
  camera.HearBroadcast(AssignMessage("HM100"), kHostAddress, now);
  EXPECT_EQ(port.address, 0u) << "another camera's assignment";
  Assign();
  EXPECT_EQ(port.address, 0x7F0D0004u);
  EXPECT_EQ(Read32(port.broadcasts.back(), 4), 3u);
  Assign();  // the host missed the answer
  EXPECT_EQ(port.broadcasts.size(), 6u);
  camera.HearBroadcast(request, kHostAddress, now);
  // Once assigned, the camera no longer answers a request for announcements.
  EXPECT_EQ(port.broadcasts.size(), 6u);

  Pass(100ms);
  // The first telemetry is due at the assignment and the second 500 ms later, so 100 ms show just
  // one.
  ASSERT_EQ(port.sent.size(), 1u);
  EXPECT_EQ(port.sent[0].size(), 32u);
  EXPECT_EQ(port.host.address, kHostAddress);
  EXPECT_EQ(port.host.port, 13100);
}

TEST_F(CameraProtocolTest, KeepsAnnouncingWhenTheAddressCannotBeHad) {
  port.address_is_free = false;
  Assign();
  EXPECT_TRUE(port.broadcasts.empty());
  Pass(1500ms);
  // Sent at 0 and 1000 ms: the refusal neither stops nor delays the announcements.
  EXPECT_EQ(port.broadcasts.size(), 2u);
}

TEST_F(CameraProtocolTest, AppliesARepeatedCommandOnceButAcknowledgesItAgain) {
  Assign();
  Bytes piece(16 + 100, 'x');
  Command(22, 1);
  Write16(piece, 0, 22);
  Write32(piece, 4, 2);
  Write32(piece, 12, 100);
  for (int i = 0; i < 3; ++i) {
    // Send has moved the number on, so it is set back to make each copy a true repeat. Afterwards
    // it stands at 4 for the end of the upload.
    sequence = 3;
    Send(piece);
  }
  Command(22, 3);
  // Applying every copy would have given 300.
  EXPECT_EQ(port.last_details["length"], 100);
  // One for the start, three for the copies of the piece and one for the end; index 3 is that of
  // the last copy.
  ASSERT_EQ(port.sent.size(), 5u);
  for (const Bytes& acknowledgement : port.sent) EXPECT_EQ(acknowledgement[2], 0x28);
  EXPECT_EQ(port.sent[3][3], 3);
}

TEST_F(CameraProtocolTest, StreamsOnceStartedWithBothImagesWhateverTheOrder) {
  Assign();
  const std::string firmware(58344, 'f');
  Upload(22, firmware);
  EXPECT_EQ(port.last_details["length"], firmware.size());
  Command(6, 1);
  // Started with the firmware alone: the order is remembered but nothing runs yet.
  EXPECT_FALSE(camera.stream().running);
  Upload(2, std::string(300000, 'g'));  // takes the sequence numbers around once
  EXPECT_EQ(port.last_details["length"], 300000);
  EXPECT_EQ(port.last_details["image"], "fpga");
  EXPECT_TRUE(camera.stream().running);

  // Goes out with sequence number 1. The firmware took 43 commands (41 pieces and two borders),
  // the start one and the FPGA image 210, which used up the numbers from 2 to 255.
  Command(10, std::bit_cast<std::uint32_t>(250.0f));
  Command(17, 0x1005);
  Command(33, 0);
  EXPECT_EQ(camera.stream().rate, 250);
  EXPECT_EQ(camera.stream().format.type, kObjectFrame);
  EXPECT_TRUE(camera.stream().running);
  Command(6, 0);
  EXPECT_FALSE(camera.stream().running);
}

TEST_F(CameraProtocolTest, AnswersEchoesInFull) {
  Assign();
  Bytes echo{0, 0, 0, 0, 9, 8, 7};
  Send(echo);
  ASSERT_EQ(port.sent.size(), 2u);
  EXPECT_EQ(port.sent[1].size(), echo.size());
  // Bit 0x08, which the acknowledgement's 0x28 has, must be missing from the response.
  EXPECT_EQ(port.sent[1][2] & 0xA8, 0xA0) << "a response, and no second acknowledgement";
  EXPECT_EQ(port.sent[1][6], 7);
}

TEST_F(CameraProtocolTest, CallsForAResetWhenItsHostFallsSilent) {
  Assign();
  for (int i = 0; i < 5; ++i) {
    Pass(2s);
    // A receipt every 2 s stays within the patience of 3 s, so no event follows the assignment.
    camera.Receive(Bytes{7, 0, 0x90, 0}, now);
  }
  EXPECT_EQ(port.events, std::vector<std::string>{"assigned"});
  port.broadcasts.clear();
  Pass(5s);
  EXPECT_EQ(port.events.back(), "beacon");
  // Telemetry still goes out 3 s after the last receipt, as the silence must exceed the patience.
  // The beacons follow at 3.5 and 4.5 s.
  ASSERT_EQ(port.broadcasts.size(), 2u);
  EXPECT_EQ(Read32(port.broadcasts[0], 4), 6u);

  Bytes reset(48);
  reset[0] = 23;
  reset[4] = 4;
  camera.HearBroadcast(WithIdentity(reset, 8, "HM1004"), kHostAddress, now);
  EXPECT_NE(port.address, 0u);
  camera.HearBroadcast(WithIdentity(reset, 8), kHostAddress, now);
  EXPECT_EQ(port.address, 0u);
  // The reset camera announces itself at once, without waiting for a chore.
  EXPECT_EQ(Read32(port.broadcasts.back(), 4), 1u);
}

TEST_F(CameraProtocolTest, ReportsWhatNoHostShouldSend) {
  Assign();
  const auto misread = [&] {
    const bool result = port.events.back() == "misread";
    // Covers the event just looked at, so that an old report can't pass for a new one in the next
    // check.
    port.events.push_back("");
    return result;
  };
  Command(99, 0);
  EXPECT_TRUE(misread());
  Command(6, 1, 12);
  EXPECT_TRUE(misread());
  Command(17, 4);
  EXPECT_TRUE(misread());
  Command(10, 120);  // an integer instead of a float
  EXPECT_TRUE(misread());
  Command(13, 200);
  EXPECT_FALSE(misread());
}

TEST_F(CameraProtocolTest, HidesWhatItsMaskBlocks) {
  Assign();
  const auto send_runs = [&](std::initializer_list<std::uint16_t> values) {
    Bytes command{16, 0, 0, 0, 2, 0, 0, 0};
    for (const std::uint16_t value : values) Append16(command, value);
    Send(std::move(command));
  };
  // stream() returns a copy, so it is asked anew for each point to see the mask as it is now.
  const auto hides = [&](double x, double y) { return camera.stream().mask.Hides({{x, y}, 20}); };

  Command(16, 1);
  // Row 7 with the columns 10 to 20 and then 40 alone; both ends of a run are hidden. The next
  // message adds row 9 to the same update.
  send_runs({0x8007, 10, 20, 0x8007, 40, 40});
  send_runs({0x8009, 0, 831});
  EXPECT_FALSE(hides(15, 7)) << "the update isn't complete yet";
  Command(16, 3);
  // Centres count by their nearest pixel: 9.6 belongs to column 10 and 20.4 to column 20, while
  // 9.4 and 20.6 fall just outside the run.
  for (const double x : {9.6, 20.4, 40.0}) EXPECT_TRUE(hides(x, 7.4)) << x;
  for (const double x : {9.4, 20.6, 41.0}) EXPECT_FALSE(hides(x, 7.4)) << x;
  EXPECT_FALSE(hides(15, 8));
  EXPECT_TRUE(hides(500, 9));

  Command(16, 5);  // disable
  EXPECT_FALSE(hides(15, 7));
  Command(16, 4);  // enable
  // Disabling kept the mask, so enabling it needs no new data.
  EXPECT_TRUE(hides(15, 7));

  Command(16, 1);
  send_runs({0x8008, 10, 20});
  Command(16, 3);
  // A completed update replaces the former mask instead of adding to it.
  EXPECT_FALSE(hides(15, 7));
  EXPECT_TRUE(hides(15, 8));
  Command(16, 6);  // clear
  EXPECT_FALSE(hides(15, 8));
}

}  // namespace
}  // namespace simulated_cameras
