/*
 * Runs the stream while clients, tracking and edits work on other threads, and checks that frames
 * and descriptions keep coming, that packets stay in order and that no threads or files are left
 * over. Repeatedly objects call their lambdas in the background, and two shared counters record
 * what clients receive. The test thread waits on those counters through Grows, so a round goes on
 * only after something new has arrived. Locals are destroyed in reverse order, so a Repeatedly has
 * to be declared after whatever its lambda uses.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "workstation/document/testing/tracks_for_tests.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/streaming/frame_builder.h"
#include "workstation/streaming/streaming.h"
#include "workstation/streaming/testing/streaming_for_tests.h"
#include "workstation/tracking/files/model_file.h"

namespace {

class StreamingConcurrencyTest : public StreamingTest {
 protected:
  // Marker positions are on by default, and unlabeled markers are only streamed together with
  // them.
  StreamingConcurrencyTest() {
    SetStreamingOptions(
        {.unlabeled_markers = true, .rigid_body_data = true, .rigid_body_marker_positions = true});
  }

  // A client's turn: it connects, asks, and counts what comes until descriptions do.
  void AskForDescriptions(const RawClient& client) {
    client.Send(kMessageConnect);
    client.Send(kMessageDescriptionsRequest);
    // Frames may come before the reply and are counted on the way. A negative id ends the turn
    // too, so a lost reply doesn't block it; the next turn asks again.
    for (int message = 0; message >= 0 && message != kMessageDescriptions;) {
      message = client.Receive(20).message_id;
      if (message == kMessageDescriptions) ++descriptions_;
      if (message == kMessageFrame) ++frames_;
    }
  }

  // The count is read when this is called, so earlier arrivals don't help: a counter that stands
  // at 7 has to reach 8.
  static bool Grows(const std::atomic<int>& counter) {
    return Eventually([&counter, before = counter.load()] { return counter > before; });
  }

  // Atomic because background threads raise them while the test thread reads them.
  std::atomic<int> descriptions_{0};
  std::atomic<int> frames_{0};
};

TEST_F(StreamingConcurrencyTest, StartsAndStopsFiftyTimesWhileClientsAskAndLeavesNothingBehind) {
  Add(MakeStreamedArm("Arm"));
  const auto builder = std::make_unique<FrameBuilder>();
  const RawClient impatient(ports_.command);
  const Repeatedly tracking([&] { builder->SendStreamingFrame(0, nullptr, 0); });
  const Repeatedly asking([&] { AskForDescriptions(client_); });
  // So that the server's thread is in the middle of a request when it is told to end.
  const Repeatedly pestering([&] {
    for (int i = 0; i < 20; ++i) impatient.Send(kMessageDescriptionsRequest);
  });
  // Counted once the clients and background threads exist, so that only what the rounds leave
  // behind can exceed these numbers.
  const int threads = CountOwn("task");
  const int open_files = CountOwn("fd");

  for (int round = 0; round < 50; ++round) {
    const StreamingLifetime lifetime;
    // The second start replaces a running server.
    for (const bool multicast : {true, false}) {
      SetStreamingConnection(Connection(multicast));
      ASSERT_EQ(StartStreaming(), "");
      // The multicast start waits for descriptions and the unicast start for a frame, so both
      // kinds of message have to come through in each round.
      ASSERT_TRUE(Grows(multicast ? descriptions_ : frames_));
    }
  }
  // The system lists a thread for a moment after it was joined, and others may open a file.
  EXPECT_TRUE(
      Eventually([&] { return CountOwn("task") <= threads && CountOwn("fd") <= open_files; }));
}

// The server's thread sends to many clients, the one that posts to few.
TEST_F(StreamingConcurrencyTest, PostedPacketsStayInOrderWhileClientsComeAndGo) {
  // Made directly, without the slot or a FrameBuilder, so the test itself decides what the packets
  // hold: ascending numbers.
  SkyvelServer server(SkyvelServer::kUnicast);
  ASSERT_EQ(server.Initialize("127.0.0.1", ports_.command.number(), ports_.data.number()), 0);
  client_.Ask(kMessageConnect);
  std::atomic<int> crowds = 0;
  const Repeatedly visiting([&] {
    std::vector<std::unique_ptr<RawClient>> crowd;
    for (int i = 0; i < 10; ++i) {
      crowd.push_back(std::make_unique<RawClient>(ports_.command));
      crowd.back()->Ask(kMessageConnect);
    }
    // Only frames show the server that the last crowd has left. When too many seem to be there, the
    // first client gets none any more.
    crowd.back()->Receive(100);
    // The crowd is destroyed right after this, so ten clients vanish and the next visit brings ten
    // new ones.
    ++crowds;
  });
  int latest = 0;
  const auto receive = [&](int patience) {
    const ReceivedPacket received = client_.Receive(patience);
    if (received.message_id != kMessageFrame) return false;
    const int number = std::stoi(received.payload);
    // Datagrams may get lost, so gaps are fine, but repeats and steps back aren't: after 41, 43
    // passes and 40 fails.
    EXPECT_GT(number, latest);
    latest = number;
    return true;
  };
  // Posts at least 999 packets, and goes on until 20 crowds have visited.
  for (int number = 1; number < 1000 || crowds < 20; ++number) {
    sPacket packet{kMessageFrame};
    // snprintf's result leaves out the terminating zero, so the packet's length covers the digits
    // only.
    packet.nDataBytes =
        static_cast<uint16_t>(std::snprintf(packet.payload, sizeof(packet.payload), "%d", number));
    server.PostPacket(&packet);
    // Emptying the client's socket after every fifth packet, without waiting, keeps its buffer
    // from overflowing.
    if (number % 5 == 0) {
      while (receive(0)) {
      }
    }
  }
  while (receive(1000)) {
  }
  // The last number is at least 999, so a few losses near the end pass, while a client that was
  // dropped early doesn't.
  EXPECT_GT(latest, 900);
}

TEST_F(StreamingConcurrencyTest, ModelsComeAndGoWhileTheyAreTrackedStreamedAndDescribed) {
  const std::string arm_file = folder_ / "arm.skl";
  WriteModelFile(arm_file, {"Arm", "", MakeStreamedArm("Arm")});
  const auto box = Add(MakeStreamedBox("Box"));

  // A take of one frame, which the tracker is told of again and again.
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  takes.ProcessTake(true, 0, 1);
  for (const auto& marker : box->GetMarkers()) marker->AssignMarker(marker.get());
  takes.AddFrame(0, 0, *box);
  takes.ProcessTake(false);
  CurrentAppMode = AppMode::kEdit;
  DocSet2DDataActive(false);
  DocSet3DDataActive(true);

  SetStreamingConnection(Connection(false));
  ASSERT_EQ(StartStreaming(), "");
  const Repeatedly playing([&] { takes.ShowFrameAnew(); });
  // Two clients, because a reply can be lost in the flood of frames.
  client_.Send(kMessageConnect);
  // The comparison adds 0 or 1, so messages other than frames don't count.
  const Repeatedly listening([&] { frames_ += client_.Receive(20).message_id == kMessageFrame; });
  const RawClient curious(ports_.command);
  const Repeatedly asking([&] {
    curious.Send(kMessageDescriptionsRequest);
    descriptions_ += curious.Receive(200).message_id == kMessageDescriptions;
  });
  for (int round = 0; round < 100; ++round) {
    document_->LoadFile(arm_file);
    DocListSkeleton(-1, StreamList::kBoth);
    ASSERT_TRUE(Grows(frames_));
    // Keeps models from piling up over the 100 rounds. The index goes through 1, 2 and 3, which
    // exist when there are more than three models: round 4 deletes 1 + 4 % 3 = 2.
    if (DocGetSkeletonCount() > 3) DocDeleteSkeleton(1 + round % 3);
    DocSet3DDataActive(true);
    ASSERT_TRUE(Grows(descriptions_));
  }
  document_->DeleteContents();
  // Requests still have to be answered when the document has been emptied under a running stream.
  EXPECT_TRUE(Grows(descriptions_));
}

TEST_F(StreamingConcurrencyTest, TrajectoriesAreEditedWhileTheyArePlayedTrackedAndStreamed) {
  constexpr int kFrames = 60;
  C3DTrackStreamArray& takes = AddDancingTake("dance", Add(MakeStageProp()), kFrames, 100);
  CurrentAppMode = AppMode::kEdit;
  DocSet2DDataActive(false);
  DocSet3DDataActive(true);
  GetTracker().Start();
  SetStreamingConnection(Connection(false));
  ASSERT_EQ(StartStreaming(), "");
  client_.Send(kMessageConnect);
  const Repeatedly playing([&] { takes.ShowFrameAnew(); });
  const Repeatedly listening([&] { frames_ += client_.Receive(20).message_id == kMessageFrame; });

  const std::vector<TrackBits> before = BitsOfTracks();
  for (int frame = 10; frame < 25; ++frame) {
    DocSetPlaybackTime(static_cast<float>(frame) / 100);
    // Three frames around the one being played: for frame 10 the run starts at 9 and ends at 11,
    // so the edits hit what is being tracked.
    const FrameSelection played = SelectRuns({{0, {frame - 1, 3}}});
    EXPECT_TRUE(DeleteSelection(played));
    // The kind of filling changes from round to round: frame 10 takes number 1, frame 11 number 2,
    // frame 12 number 0.
    EXPECT_TRUE(FillGaps({10, GapFill{frame % 3}, TrackChoice::kAll}));
    EXPECT_TRUE(MoveSelection(Axis::kY, 0.001F, played, true));
    EXPECT_TRUE(FixSwap(1, 2, {0, kFrames}));
    ASSERT_TRUE(Grows(frames_));
    // One undo for each of the four edits above. After 15 rounds the tracks must equal `before`,
    // so an edit that took more or fewer undo steps would show.
    for (int edit = 0; edit < 4; ++edit) DocUndo();
  }
  EXPECT_TRUE(BitsOfTracks() == before);
  // This edit isn't undone; it comes after the comparison and only has to leave the stream
  // running.
  EXPECT_TRUE(SmoothTracks(6, 0, -1, TrackChoice::kAll));
  EXPECT_TRUE(Grows(frames_));
}

}  // namespace
