/*
 * Tests starting, stopping, failing and remembering with real servers and clients on this
 * computer, and then the streaming block of project files. Connection() supplies working settings,
 * which a test changes where it needs to before it starts the stream and looks at the answer, the
 * flag, the server or the stored addresses. For the block, the second fixture writes the bytes
 * field by field without StreamingBlock, so that loading and storing are checked against an
 * independent layout.
 */
#include "workstation/streaming/streaming.h"

#include <gmock/gmock.h>

#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/streaming/frame_builder.h"
#include "workstation/streaming/server_slot.h"
#include "workstation/streaming/testing/streaming_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST_F(StreamingTest, AMarkerAQuarterOfAMetreToTheRightArrivesAsMinus250) {
  Add(MakeStreamedBox("Box", {0.125F, 1, 0.5F}));
  SetStreamingOptions({.rigid_body_data = true, .rigid_body_marker_positions = true});
  const auto builder = std::make_unique<FrameBuilder>();
  // Sends the same frame over and over, so it doesn't matter when the client begins to listen.
  const Repeatedly tracking([&] { builder->SendStreamingFrame(0.25F, nullptr, 0); });
  for (const bool multicast : {true, false}) {
    SetStreamingConnection(Connection(multicast));
    ASSERT_EQ(StartStreaming(), "");
    // Metres become millimetres and x is negated: the body's 0.125 arrives as -125.0, and its qx
    // of 0 as -0.0. The id is model 1 in the high and bone 1 in the low 16 bits, 1 * 65536 + 1 =
    // 65537. The latency is the 0.25 given to SendStreamingFrame.
    EXPECT_THAT(AskIndependentClient(ports_, !multicast, "frame"),
                ElementsAre(testing::EndsWith(
                    ",'marker_sets':[{'name':'All','markers':[[-250.0,1000.0,500.0],"
                    "[-125.0,1125.0,500.0],[-125.0,1000.0,625.0]]}],'other_markers':[],"
                    "'rigid_bodies':[{'id':65537,'position':[-125.0,1000.0,500.0],"
                    "'rotation':[-0.0,0.0,0.0,1.0],'markers':[[-250.0,1000.0,500.0],"
                    "[-125.0,1125.0,500.0],[-125.0,1000.0,625.0]],'ids':[0,0,0],"
                    "'sizes':[0.0,0.0,0.0],'error':0.0}],'skeletons':[],'labelled_markers':[],'"
                    "latency':0.25,"
                    "'timecode':0,'sub_frame':0}")));
  }
}

TEST_F(StreamingTest, GoesOnAnsweringWhenItIsStoppedAndEndsWithItsLifetime) {
  {
    // The inner block ends the lifetime before the slot is examined: stopping alone must leave the
    // server answering, and only the lifetime's end removes it.
    const StreamingLifetime lifetime;
    ASSERT_EQ(StartStreaming(), "");
    StopStreaming();
    EXPECT_FALSE(StreamingStarted);
    EXPECT_EQ(client_.Ask(kMessageDescriptionsRequest).message_id, kMessageDescriptions);
  }
  EXPECT_EQ(ServerSlot().server, nullptr);
}

TEST_F(StreamingTest, SaysInOneSentenceWhyItCannotStart) {
  const ReservedPort taken(true);
  const std::string in_use = "another program is using port " + taken.text();
  const struct {
    // A pointer to the member, so that each case can spoil a single field of an otherwise working
    // connection.
    std::string StreamingConnection::*field;
    std::string text;
    std::string why;
  } cases[] = {
      {&StreamingConnection::command_port, taken.text(), in_use},
      {&StreamingConnection::data_port, taken.text(), in_use},
      {&StreamingConnection::local_address, " 203.0.113.77 ",
       "this computer doesn't have the address 203.0.113.77"},
      {&StreamingConnection::local_address, "studio", "\"studio\" isn't an IP address"},
      {&StreamingConnection::multicast_address, "239.255.42.999",
       "\"239.255.42.999\" isn't a multicast address"},
  };
  for (const auto& [field, text, why] : cases) {
    StreamingConnection connection = Connection();
    SetStreamingConnection(connection);
    // A good start comes first, so the failing one has a set flag to clear and a running server to
    // replace.
    ASSERT_EQ(StartStreaming(), "");
    connection.*field = text;
    SetStreamingConnection(connection);
    EXPECT_EQ(StartStreaming(), "Streaming can't start: " + why + ".");
    EXPECT_FALSE(StreamingStarted);
    // Still the address of the good start: one that failed must not be remembered.
    EXPECT_EQ(GetSettings().GetString("SkyvelServer", ""), "127.0.0.1");
  }
}

TEST_F(StreamingTest, TakesTheBroadcastAddressOfANetworkForAGroup) {
  StreamingConnection connection = Connection();
  connection.multicast_address = "127.255.255.255";
  // The connection is passed in directly, so is_address_refused is false and only the address's
  // form is checked. IsGroupAddress judges groups that come from a project file.
  EXPECT_EQ(CreateStreamingServer(connection), "");
}

TEST_F(StreamingTest, TakesTheDefaultForAPortThatIsNone) {
  for (const char* text : {"", "port", "0", "-1", "70000"}) {
    StreamingConnection connection = Connection(false);
    connection.local_address = "127.77.0.1";  // where no other program has the default port
    connection.data_port = text;
    ASSERT_EQ(CreateStreamingServer(connection), "");
    char address[SkyvelServer::kMulticastTextSize];
    int data_port = 0, port = 0;
    // Only the data port matters here, so the other results share one buffer and one variable.
    ServerSlot().server->GetSocketInfo(address, &data_port, address, &port, address, &port);
    EXPECT_EQ(data_port, 1511) << text;
  }
}

TEST_F(StreamingTest, RemembersEachAddressOnceAndTheLatestFirst) {
  StreamingConnection connection = Connection(false);
  // By last digit, the stored list becomes 2;1, then 3;2;1, then 2;3;1. The repeated address
  // changes nothing, and the empty one isn't kept.
  for (const char* address : {"127.0.0.2", "127.0.0.3", "127.0.0.2", "127.0.0.2", ""}) {
    connection.local_address = address;
    SetStreamingConnection(connection);
    ASSERT_EQ(StartStreaming(), "");
  }
  EXPECT_EQ(GetSettings().GetString("SkyvelServer", ""), "127.0.0.2;127.0.0.3;127.0.0.1");
  // The connection's present address is the empty one. It isn't among the stored three, so it
  // stands before them.
  EXPECT_THAT(GetLocalAddressChoices(), ElementsAre("", "127.0.0.2", "127.0.0.3", "127.0.0.1"));

  SetStreamingOptions({.scale_percent = 1, .rigid_body_data = true});
  ResetStreamingSettings();
  EXPECT_FALSE(StreamingStarted);
  EXPECT_EQ(GetStreamingOptions(), StreamingOptions());
  // The reset finds this computer's address among the choices and takes it, while unicast and the
  // ports stay.
  EXPECT_EQ(GetStreamingConnection(), Connection(false));
}

class StreamingBlockTest : public StreamingTest {
 protected:
  // The block of a project file of this version, field by field.
  std::vector<uint8_t> Block(int version, bool started, const std::string& address) const {
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    archive.Write<int32_t>(started);
    archive.WriteString(address);
    // Scale 250 and reduction 9, then six flags in the block's order; the ones set are the local
    // marker positions and the rigid body data.
    for (const int32_t value : {250, 9, 0, 0, 1, 0, 1, 0}) archive.Write<int32_t>(value);
    // This field stands in the middle, before the two pause flags, and not at the end of the
    // block.
    if (version >= 9) archive.Write<int32_t>(1);
    for (const int32_t value : {0, 1}) archive.Write<int32_t>(value);
    if (version >= 6) {
      // The command port is stored first, so these texts swap the fixture's two ports. A server
      // started from this block therefore takes requests on ports_.data.
      archive.WriteString(ports_.data.text());
      archive.WriteString(ports_.command.text());
      archive.Write<uint8_t>(0);
      archive.WriteString("239.1.2.3");
      archive.Write<int32_t>(1);
    }
    archive.Close();
    return bytes;
  }
  static void Load(std::span<const uint8_t> bytes, int version) {
    CMoCapArchive archive(bytes);
    archive.version = version;
    SerializeStreamingSettings(archive);
    // A field that was skipped by mistake would leave bytes over.
    EXPECT_EQ(archive.BytesLeft(), 0U);
  }
  static std::vector<uint8_t> Store() {
    std::vector<uint8_t> bytes;
    CMoCapArchive archive(&bytes);
    SerializeStreamingSettings(archive);
    archive.Close();
    return bytes;
  }
};

TEST_F(StreamingBlockTest, LoadsWhatEachVersionHasAndStoresAll) {
  StreamingOptions options{.scale_percent = 250,
                           .frame_rate_reduction = 9,
                           .right_handed = false,
                           .marker_positions = false,
                           .local_marker_positions = true,
                           .rigid_body_data = true,
                           .pause_when_rigid_body_fails = true};
  // Version 5 has no transport fields, so the fixture's connection must survive the load.
  Load(Block(5, false, "127.0.0.1"), 5);
  EXPECT_EQ(GetStreamingOptions(), options);
  EXPECT_EQ(GetStreamingConnection(), Connection());

  // Version 8 has the transport and the skeleton flag, but not yet the bodies' marker positions.
  Load(Block(8, false, ""), 8);
  options.skeleton_as_rigid_bodies = true;
  EXPECT_EQ(GetStreamingOptions(), options);
  EXPECT_EQ(
      GetStreamingConnection(),
      (StreamingConnection{"", ports_.data.text(), ports_.command.text(), false, "239.1.2.3"}));

  Load(Block(9, false, ""), 9);
  options.rigid_body_marker_positions = true;
  EXPECT_EQ(GetStreamingOptions(), options);
  // The local address was loaded empty, but is stored as this computer's.
  EXPECT_EQ(Store(), Block(9, false, "127.0.0.1"));
}

TEST_F(StreamingBlockTest, ChangesNothingWhenItIsCutShort) {
  const std::vector<uint8_t> before = Store();
  const std::vector<uint8_t> block = Block(9, true, "127.0.0.1");
  // Only the last byte is missing, so nearly all fields, the set start flag among them, have been
  // read when the exception comes. None of them may reach the settings.
  EXPECT_THROW(Load(std::span(block).first(block.size() - 1), 9), ArchiveError);
  EXPECT_EQ(Store(), before);
}

TEST_F(StreamingBlockTest, StreamsAgainOrSaysWhyNot) {
  Add(MakeStreamedBox("Box"));
  Load(Block(9, true, "127.0.0.1"), 9);
  EXPECT_EQ(Store(), Block(9, true, "127.0.0.1"));
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kBodies), 1);
  // Asks on ports_.data because Block stores that number as the command port.
  EXPECT_EQ(RawClient(ports_.data).Ask(kMessageConnect).message_id, kMessageServerInformation);

  Load(Block(9, true, "127.0.0.2"), 9);
  EXPECT_TRUE(StreamingStarted);
  EXPECT_EQ(GetSettings().GetString("SkyvelServer", ""), "127.0.0.1") << "nobody has chosen it";

  Load(Block(9, true, "203.0.113.77"), 9);
  EXPECT_FALSE(StreamingStarted);
  // Exactly one message, so the two loads before it started without a complaint.
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("doesn't have the address 203.0.113.77")));
}

}  // namespace
