/*
 * Drives a SendQueue whose send function only records or counts what leaves, so the tests play the
 * device and no network is needed. Push and Acknowledge build small datagrams with the type in
 * bytes 0 and 1, the flags in byte 2 and the sequence number in byte 3. Repeats depend on elapsed
 * time, so two tests really sleep and leave room for a slow computer.
 */
#include "camera-library/devices/ethernet/send_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

namespace Vistrel {
namespace {

using testing::ElementsAre;

class SendQueueTest : public testing::Test {
 protected:
  void Push(int type) {
    std::array<std::uint8_t, 8> command{};
    WriteLittle(command, 0, static_cast<std::uint16_t>(type));
    EXPECT_TRUE(queue_.Push(command));
  }
  // The default flags make an acknowledgement; 0x20 alone doesn't.
  void Acknowledge(int sequence, int type = 0, int flags = 0x28) {
    std::array<std::uint8_t, 4> datagram{0, 0, static_cast<std::uint8_t>(flags),
                                         static_cast<std::uint8_t>(sequence)};
    WriteLittle(datagram, 0, static_cast<std::uint16_t>(type));
    queue_.TakeAcknowledgement(datagram);
  }

  // Must stand before queue_, whose send function appends to it, so that it is built first and
  // destroyed last.
  std::vector<std::vector<int>> sent_;  // type, flags and sequence number of each datagram
  SendQueue queue_{[this](Bytes datagram) {
    sent_.push_back({datagram[0], datagram[2], datagram[3]});
  }};
};

TEST_F(SendQueueTest, TheNextCommandLeavesWhenTheOneBeforeIsAcknowledged) {
  Push(10);
  Push(11);
  Push(12);
  EXPECT_THAT(sent_, ElementsAre(ElementsAre(10, 0x12, 2)));

  Acknowledge(3);                // a command that hasn't left
  Acknowledge(2, 0, 0x20);       // a response
  // All flag bits are set and the number fits, so only the type keeps these two from counting.
  Acknowledge(2, 0x1001, 0xFF);  // frame data
  Acknowledge(2, 0x3000, 0xFF);
  EXPECT_EQ(sent_.size(), 1u);

  Acknowledge(2);
  // The head is now command 11 with number 3, so the repeated 2 must not release command 12.
  Acknowledge(2);  // heard twice
  EXPECT_THAT(sent_, ElementsAre(testing::_, ElementsAre(11, 0x12, 3)));
}

TEST_F(SendQueueTest, SequenceNumbersSkipZero) {
  // These 254 commands use up the numbers 2 to 255. The next gets 1, and the one after it 2.
  for (int sequence = 2; sequence <= 255; ++sequence) {
    Push(10);
    Acknowledge(sequence);
  }
  Push(10);
  EXPECT_EQ(sent_.back()[2], 1);
  Acknowledge(1);
  Push(10);
  EXPECT_EQ(sent_.back()[2], 2);
}

TEST_F(SendQueueTest, DeviceLevelMessagesWaitForNoAcknowledgement) {
  Push(10);
  Push(23);
  Push(11);
  // Releases 23, which is dropped as soon as it is sent, so 11 leaves in the same call. 23 still
  // uses up number 3.
  Acknowledge(2);
  EXPECT_THAT(sent_, ElementsAre(ElementsAre(10, 0x12, 2), ElementsAre(23, 0x10, 3),
                                 ElementsAre(11, 0x12, 4)));
}

// A take waits for them.
TEST_F(SendQueueTest, RepeatsRunAndRecordingSoonAndThenMoreAndMoreSeldom) {
  constexpr int kRecordingState = 52;
  const cPrecisionTimeBase since;
  Push(kRecordingState);
  double last = 0;  // seconds; what is sent leaves after it was asked for
  // The patience of 0.1 seconds doubles with each repeat: 0.1, 0.2, 0.4.
  for (const double pause : {0.1, 0.2, 0.4}) {
    const std::size_t before = sent_.size();
    double asked = 0;
    while (sent_.size() == before) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      // Read before the call, so it is never later than the sending itself. Measured from it, the
      // next pause can't seem too short.
      asked = since.Elapsed();
      queue_.ResendOverdue();
    }
    EXPECT_GE(since.Elapsed() - last, pause);
    EXPECT_LT(asked - last, pause + 2);
    last = asked;
  }
  // A repeat keeps its sequence number, so an acknowledgement of any copy will do.
  EXPECT_THAT(sent_, testing::Each(ElementsAre(kRecordingState, 0x12, 2)));
}

TEST_F(SendQueueTest, GivesADeviceTwoSecondsForWhatNoTakeWaitsFor) {
  enum : std::uint8_t { kRun = 6, kFrameRate = 10, kUpload = 22, kRecordingState = 52 };
  // Urgency is that of the first command, the one in flight. A value ahead of run is hurried only
  // where times_takes is set, because run can't leave before it.
  struct Case {
    const char* what;
    std::vector<std::uint8_t> types;
    bool times_takes;
    bool is_urgent;
    int sent = 0;
    std::unique_ptr<SendQueue> queue = {};
  } cases[] = {
      {"a value", {kFrameRate}, false, false},
      {"an upload", {kUpload}, true, false},
      {"run", {kRun}, false, true},
      {"a value before run", {kFrameRate, kRun}, false, false},
      {"the same on the device that times takes", {kFrameRate, kRun}, true, true},
      {"a value before recording", {kFrameRate, kFrameRate, kRecordingState}, true, true},
  };
  const cPrecisionTimeBase since;
  for (Case& each : cases) {
    each.queue = std::make_unique<SendQueue>([&each](Bytes) { ++each.sent; }, each.times_takes);
    for (const std::uint8_t type : each.types) {
      each.queue->Push(std::array<std::uint8_t, 8>{type});
    }
  }
  const auto resend = [&](bool urgent) {
    for (Case& each : cases) {
      if (each.is_urgent == urgent) each.queue->ResendOverdue();
    }
  };
  // Half a second is more than the first urgent patience of 0.1 and less than the usual 2.
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  resend(true);
  // Skipped if the sleep took far too long, since a repeat might then be due.
  if (since.Elapsed() < 1) resend(false);
  for (const Case& each : cases) EXPECT_EQ(each.sent, each.is_urgent ? 2 : 1) << each.what;
  // Together at least 2.1 seconds, so now the others are overdue as well.
  std::this_thread::sleep_for(std::chrono::milliseconds(1600));
  resend(false);
  for (const Case& each : cases) EXPECT_EQ(each.sent, 2) << each.what;
}

TEST_F(SendQueueTest, RefusesCommandsAfterClosing) {
  Push(10);
  queue_.Close();
  EXPECT_FALSE(queue_.Push(std::array<std::uint8_t, 8>{}));
  // Command 10 was never acknowledged, but Close dropped it, so this returns at once instead of
  // after an hour.
  queue_.WaitUntilEmpty(std::chrono::hours(1));
  EXPECT_EQ(sent_.size(), 1u);
}

}  // namespace
}  // namespace Vistrel
