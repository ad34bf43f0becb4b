#include "workstation/streaming/server/skyvel_server.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "camera-library/devices/testing/eventually.h"
#include "workstation/streaming/server/skyvel_helper.h"
#include "workstation/streaming/server/socket_errors.h"
#include "workstation/streaming/testing/clients_for_tests.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;

// Records with one of everything, in which no two values are alike.
struct FullRecords {
  FullRecords() {
    frame.frame_number = 1;
    frame.marker_set_count = 1;
    frame.marker_sets[0] = {"All", 2, positions};
    frame.other_marker_count = 1;
    frame.OtherMarkers = positions + 2;
    frame.rigid_body_count = 1;
    frame.rigid_bodies[0] = {11, {12, 13, 14}, 15, 16, 17, 18, 2, positions, ids, sizes, 23};
    frame.skeleton_count = 1;
    frame.skeletons[0] = {24, 1, &bone};
    frame.labelled_marker_count = 1;
    frame.labelled_markers[0] = {33, {34, 35, 36}, 37};
    frame.latency = 0.5F;
    frame.timecode = 0x81020304;
    frame.timecode_sub_frame = 38;

    descriptions.count = 3;
    descriptions.descriptions[0].marker_set = &marker_set;
    descriptions.descriptions[1].type = DescriptionType::kRigidBody;
    descriptions.descriptions[1].rigid_body = &body;
    descriptions.descriptions[2].type = DescriptionType::kSkeleton;
    descriptions.descriptions[2].skeleton = &skeleton;
  }

  StreamPosition positions[3] = {{2, 3, 4}, {5, 6, 7}, {8, 9, 10}};
  int32_t ids[2] = {19, 20};
  float sizes[2] = {21, 22};
  RigidBodyRecord bone{25, {26, 27, 28}, 29, 30, 31, 32, 1, positions + 2};
  sFrameOfMocapData frame;

  const char* names[2] = {"Left", "Right"};
  MarkerSetDescription marker_set{"All", 2, names};
  RigidBodyDescription body{"Box", 1, 2, {3, 4, 5}};
  SkeletonDescription skeleton{"Ann", 6, 1, {{"Hip", 7, 8, {9, 10, 11}}}};
  sDataDescriptions descriptions;
};

// What the independent client makes of them.
std::string FullFrameAsSeen(const std::string& version) {
  const bool is_short = version == "1.4";
  std::string text =
      "{'number':1,'marker_sets':[{'name':'All','markers':[[2.0,3.0,4.0],[5.0,6.0,7.0]]}],"
      "'other_markers':[[8.0,9.0,10.0]],'rigid_bodies':[{'id':11,'position':[12.0,13.0,14.0],"
      "'rotation':[15.0,16.0,17.0,18.0],'markers':[[2.0,3.0,4.0],[5.0,6.0,7.0]]";
  text += is_short ? "}]," : ",'ids':[19,20],'sizes':[21.0,22.0],'error':23.0}],";
  if (!is_short) {
    text +=
        "'skeletons':[{'id':24,'bones':[{'id':25,'position':[26.0,27.0,28.0],"
        "'rotation':[29.0,30.0,31.0,32.0],'markers':[[8.0,9.0,10.0]],'ids':[0],'sizes':[0.0],"
        "'error':0.0}]}],";
  }
  if (!is_short && version != "2.1") {
    text += "'labelled_markers':[{'id':33,'position':[34.0,35.0,36.0],'size':37.0}],";
  }
  return text + "'latency':0.5,'timecode':2164392708,'sub_frame':38}";
}

std::string FullDescriptionsAsSeen(const std::string& version) {
  const bool named = version != "1.4";
  return "[{'type':'marker set','name':'All','markers':['Left','Right']},{'type':'rigid body',"s +
         (named ? "'name':'Box'," : "") + "'id':1,'parent':2,'offset':[3.0,4.0,5.0]}," +
         "{'type':'skeleton','name':'Ann','id':6,'bones':[{" + (named ? "'name':'Hip'," : "") +
         "'id':7,'parent':8,'offset':[9.0,10.0,11.0]}]}]";
}

class SkyvelServerOnTheWire : public testing::TestWithParam<std::tuple<bool, std::string>> {
 protected:
  static int Describe(sPacket* request, sPacket* response, void* user_value) {
    if (request->message_id != kMessageDescriptionsRequest) return 0;
    auto& test = *static_cast<SkyvelServerOnTheWire*>(user_value);
    std::lock_guard guard(test.lock_);
    test.server_.PacketizeDataDescriptions(&test.records_->descriptions, response);
    return 1;
  }

  const std::unique_ptr<FullRecords> records_ = std::make_unique<FullRecords>();
  std::mutex lock_;
  SkyvelServer server_{std::get<bool>(GetParam())};
};

TEST_P(SkyvelServerOnTheWire, AnIndependentClientAccountsForEveryByte) {
  const auto& [unicast, version] = GetParam();
  const StreamPorts ports;
  server_.SetMessageResponseCallback(&Describe, this);
  ASSERT_EQ(server_.Initialize("127.0.0.1", ports.command.number(), ports.data.number()), 0);
  const Repeatedly sending([&] {
    sPacket packet;
    std::lock_guard guard(lock_);
    server_.PacketizeFrameOfMocapData(&records_->frame, &packet);
    server_.SendPacket(&packet);
  });

  EXPECT_THAT(
      AskIndependentClient(ports, unicast, "--version " + version + " server descriptions frame"),
      ElementsAre("{'name':'SkyvelLib','application':[2,3,0,0],'protocol':[2,3,0,0]}",
                  FullDescriptionsAsSeen(version), FullFrameAsSeen(version)));
}

INSTANTIATE_TEST_SUITE_P(UnicastAndVersion, SkyvelServerOnTheWire,
                         testing::Combine(testing::Bool(),
                                          testing::Values("1.4"s, "2.1"s, "2.3"s, "0"s)));

class SkyvelServerTest : public testing::Test {
 protected:
  int Start(SkyvelServer& server) {
    return server.Initialize("127.0.0.1", ports_.command.number(), ports_.data.number());
  }
  // "data command group", or the code that says why not.
  static std::string SocketsOf(SkyvelServer& server) {
    char data[16], command[16], group[SkyvelServer::kMulticastTextSize];
    int ports[3];
    const int code = server.GetSocketInfo(data, ports, command, ports + 1, group, ports + 2);
    if (code != 0) return std::to_string(code);
    return Format("%s:%d %s:%d %s:%d", data, ports[0], command, ports[1], group, ports[2]);
  }
  static int EmptyFrameSize(SkyvelServer& server) {
    sPacket packet;
    server.PacketizeFrameOfMocapData(std::make_unique<sFrameOfMocapData>().get(), &packet);
    return packet.nDataBytes;
  }

  const StreamPorts ports_;
  const RawClient client_{ports_.command};
  const sPacket frame_{kMessageFrame, 3, "abc"};
};

TEST_F(SkyvelServerTest, AnnouncesItselfToTheGroupBeforeAnyFrame) {
  const cSocket member(SkyvelHelper::CreateMultiCast(htonl(INADDR_LOOPBACK), ports_.data.number(),
                                                     inet_addr("239.255.42.7")));
  SkyvelServer server;
  server.SetMulticastAddress("239.255.42.7");
  ASSERT_EQ(Start(server), 0);
  EXPECT_EQ(server.SendPacket(&frame_), 7);
  const ReceivedPacket announcement = ReceivePacket(member.Handle());
  EXPECT_EQ(announcement.message_id, kMessageServerInformation);
  EXPECT_EQ(announcement.payload, "SkyvelLib" + std::string(247, '\0') + "\2\3\0\0\2\3\0\0"s);
  EXPECT_EQ(ReceivePacket(member.Handle()).payload, "abc");
}

TEST_F(SkyvelServerTest, RestartsOnThePortsThatItHad) {
  SkyvelServer server;
  EXPECT_EQ(SocketsOf(server), "3");
  EXPECT_EQ(server.SendPacket(&frame_), 0);
  ASSERT_EQ(Start(server), 0);
  const int open_files = CountOwn("fd");
  ASSERT_EQ(server.Initialize("127.0.0.1"), 0);
  EXPECT_EQ(CountOwn("fd"), open_files);
  EXPECT_EQ(SocketsOf(server), "127.0.0.1:" + ports_.data.text() + " 127.0.0.1:" +
                                   ports_.command.text() + " 239.255.42.99:" + ports_.data.text());
  EXPECT_EQ(client_.Ask(kMessageConnect).message_id, kMessageServerInformation);
  EXPECT_EQ(server.Uninitialize(), 0);
  EXPECT_EQ(SocketsOf(server), "3");
}

TEST_F(SkyvelServerTest, SaysWhyItCannotStartAndKeepsNothingOpen) {
  const ReservedPort taken(true);
  const uint16_t command = ports_.command.number();
  const uint16_t data = ports_.data.number();
  const std::tuple<const char*, uint16_t, uint16_t, int> cases[] = {
      {"127.0.0.1", taken.number(), data, 10048},
      {"127.0.0.1", command, taken.number(), 10048},
      {"203.0.113.77", command, data, 10049},
      {"studio", command, data, 10049}};
  for (const int type : {SkyvelServer::kMulticast, SkyvelServer::kUnicast}) {
    for (const auto& [address, command_port, data_port, error] : cases) {
      SkyvelServer server(type);
      const int open_files = CountOwn("fd");
      EXPECT_EQ(server.Initialize(address, command_port, data_port), error) << address;
      EXPECT_EQ(CountOwn("fd"), open_files);
    }
  }
  SkyvelServer server;
  server.SetMulticastAddress("239.255.42.999");
  EXPECT_EQ(Start(server), kSocketInvalidArgument);
}

TEST_F(SkyvelServerTest, TakesTheVersionFromRequestsThatIdentifyTheirSender) {
  SkyvelServer server;
  ASSERT_EQ(Start(server), 0);
  const auto identification = [](std::string name, const std::string& version) {
    name.resize(256);
    return name + version;
  };
  const ReceivedPacket reply = client_.Ask(55, identification("SkyvelLib", "\2\1\0\0"s));
  EXPECT_EQ(reply.message_id, kMessageUnrecognised);
  EXPECT_EQ(reply.payload, "");
  EXPECT_EQ(EmptyFrameSize(server), 36);

  client_.Ask(kMessageConnect, identification("SkyvelLibrary", "\1\4\0\0"s));
  EXPECT_EQ(EmptyFrameSize(server), 36);
  client_.Ask(kMessageConnect, "SkyvelLib");  // the rest is zero, not that of the request before
  EXPECT_EQ(EmptyFrameSize(server), 40);
}

// A forger needs only one datagram that seems to come from another server, or from this one.
TEST_F(SkyvelServerTest, AnswersNothingThatOnlyServersSend) {
  SkyvelServer server;
  ASSERT_EQ(Start(server), 0);
  for (const uint16_t answer : {1, 3, 5, 7, 100}) {
    client_.Send(answer, "SkyvelLib");
    EXPECT_EQ(client_.Ask(kMessageConnect).message_id, kMessageServerInformation) << answer;
    EXPECT_EQ(client_.Receive(0).message_id, -1) << answer;
  }
}

TEST_F(SkyvelServerTest, IgnoresScrapsAndBoundsTheCallbacksReply) {
  SkyvelServer server(SkyvelServer::kUnicast);
  server.SetMessageResponseCallback([](sPacket* request, sPacket* response, void*) {
    response->message_id = request->message_id;
    response->nDataBytes = 65535;
    return 1;
  });
  ASSERT_EQ(Start(server), 0);
  client_.SendBytes("");
  client_.SendBytes("\0\0\0"s);
  const ReceivedPacket reply = client_.Ask(55, std::string(30000, 'x'));
  EXPECT_EQ(reply.message_id, 55);
  EXPECT_EQ(reply.payload.size(), 20000U);
  EXPECT_EQ(server.SendPacket(&frame_), 0);  // a scrap is no connect request
}

TEST_F(SkyvelServerTest, SendsOnceToEachClientThatHasConnected) {
  SkyvelServer server(SkyvelServer::kUnicast);
  ASSERT_EQ(Start(server), 0);
  const RawClient second(ports_.command);
  client_.Ask(kMessageDescriptionsRequest);
  EXPECT_EQ(server.SendPacket(&frame_), 0);

  for (const RawClient* client : {&client_, &second, &client_}) client->Ask(kMessageConnect);
  ASSERT_EQ(Start(server), 0);
  EXPECT_EQ(server.SendPacket(&frame_), 7);
  for (const RawClient* client : {&client_, &second}) {
    EXPECT_EQ(client->Receive().payload, "abc");
    EXPECT_EQ(client->Ask(kMessageFrameRequest).message_id, kMessageUnrecognised);
  }
}

TEST_F(SkyvelServerTest, ForgetsAClientWhosePortIsGoneWithoutLosingAFrameOfTheOthers) {
  SkyvelServer server(SkyvelServer::kUnicast);
  ASSERT_EQ(Start(server), 0);
  for (int visit = 0; visit < 20; ++visit) RawClient(ports_.command).Ask(kMessageConnect);
  client_.Ask(kMessageConnect);
  for (int frame = 0; frame < 50; ++frame) {
    EXPECT_EQ(server.SendPacket(&frame_), 7);
    EXPECT_EQ(client_.Receive().payload, "abc");
  }

  SkyvelServer deserted(SkyvelServer::kUnicast);
  server.Uninitialize();
  ASSERT_EQ(Start(deserted), 0);
  RawClient(ports_.command).Ask(kMessageConnect);
  EXPECT_TRUE(Eventually([&] { return deserted.SendPacket(&frame_) == 0; }));
}

TEST_F(SkyvelServerTest, ForgetsAClientThatHasGoneWhateverIsSentToTheDataPort) {
  SkyvelServer server(SkyvelServer::kUnicast);
  ASSERT_EQ(Start(server), 0);
  RawClient(ports_.command).Ask(kMessageConnect);
  const RawClient stranger(ports_.data);
  for (int i = 0; i < 1000; ++i) stranger.Send(kMessageConnect);
  EXPECT_TRUE(Eventually([&] { return server.SendPacket(&frame_) == 0; }));
}

TEST_F(SkyvelServerTest, AClientThatComesBackToItsPortIsntTakenForTheOneThatLeft) {
  SkyvelServer server(SkyvelServer::kUnicast);
  ASSERT_EQ(Start(server), 0);
  auto client = std::make_unique<RawClient>(ports_.command);
  client->Ask(kMessageConnect);
  const uint16_t port = client->GetPort();
  client.reset();
  server.SendPacket(&frame_);  // Nobody is there. Then the stream pauses.
  client = std::make_unique<RawClient>(ports_.command, kLoopbackAddress, port);
  client->Ask(kMessageConnect);
  for (int frame = 0; frame < 3; ++frame) {
    server.SendPacket(&frame_);
    EXPECT_EQ(client->Receive(1000).payload, "abc");
  }
}

TEST_F(SkyvelServerTest, StreamsToAHundredClientsAtMostWhichNoComputerTakesFromAnother) {
  SkyvelServer server(SkyvelServer::kUnicast);
  ASSERT_EQ(Start(server), 0);
  const auto connect = [&](uint8_t computer) {
    auto client = std::make_unique<RawClient>(ports_.command, IPv4Address{{127, 0, 0, computer}});
    EXPECT_EQ(client->Ask(kMessageConnect).message_id, kMessageServerInformation);
    return client;
  };
  // A busy system delivers some later. Those who get none are asked when others have theirs.
  const auto is_streamed_to = [](const RawClient& client, int patience = 60000) {
    return client.Receive(patience).message_id == kMessageFrame;
  };
  const auto first = connect(2);
  std::vector<std::unique_ptr<RawClient>> crowd;
  for (int i = 0; i < 101; ++i) crowd.push_back(connect(3));
  const auto last = connect(4);
  server.SendPacket(&frame_);
  EXPECT_TRUE(is_streamed_to(*first));
  EXPECT_TRUE(is_streamed_to(*last));
  for (int i = 3; i < 101; ++i) EXPECT_TRUE(is_streamed_to(*crowd[i])) << i;
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(is_streamed_to(*crowd[i], 0)) << i;

  crowd.clear();
  server.SendPacket(&frame_);  // which tells that they have left
  for (const RawClient* const client : {first.get(), last.get()})
    EXPECT_TRUE(is_streamed_to(*client));
  for (int i = 5; i < 103; ++i) crowd.push_back(connect(static_cast<uint8_t>(i)));
  const auto refused = connect(200);
  server.SendPacket(&frame_);
  EXPECT_TRUE(is_streamed_to(*first));
  EXPECT_TRUE(is_streamed_to(*crowd.back()));
  EXPECT_FALSE(is_streamed_to(*refused, 0));
}

TEST_F(SkyvelServerTest, APostedPacketIsOnItsWayToAFewClientsBeforeAnyOtherThreadWakesUp) {
  for (const int type : {SkyvelServer::kMulticast, SkyvelServer::kUnicast}) {
    const cSocket member(
        SkyvelHelper::CreateMultiCast(htonl(INADDR_LOOPBACK), ports_.data.number(),
                                      inet_addr(SkyvelServer::kDefaultMulticastAddress)));
    SkyvelServer server(type);
    ASSERT_EQ(Start(server), 0);
    client_.Ask(kMessageConnect);
    if (type == SkyvelServer::kMulticast) ReceivePacket(member.Handle());  // the announcement
    int at_once = 0;
    for (int i = 0; i < 50; ++i) {
      server.PostPacket(&frame_);
      const auto receive = [&](int patience) {
        return type == SkyvelServer::kMulticast ? ReceivePacket(member.Handle(), patience)
                                                : client_.Receive(patience);
      };
      if (receive(0).payload == "abc") {
        ++at_once;
      } else {
        EXPECT_EQ(receive(60000).payload, "abc");
      }
    }
    EXPECT_GT(at_once, 25);  // The system may deliver some later.
  }
}

// On a loopback network of this thread's own that carries 1 Mbit/s and queues the rest. False
// without the right to it.
bool EnterSlowNetwork() {
  return unshare(CLONE_NEWNET) == 0 &&
         std::system(
             "PATH=$PATH:/usr/sbin:/sbin; ip link set lo up && tc qdisc add dev lo root tbf "
             "rate 1mbit burst 30kb limit 100mb") == 0;
}

TEST(SkyvelServerOnASlowLink, NobodyWaitsForTheNetwork) {
  bool has_network = false;
  std::chrono::duration<double> passed{0};
  std::thread([&] {
    has_network = EnterSlowNetwork();
    if (!has_network) return;
    const auto start = std::chrono::steady_clock::now();
    SkyvelServer server;
    ASSERT_EQ(server.Initialize("127.0.0.1", 1510, 1511), 0);
    const sPacket packet{kMessageFrame, sPacket::kCapacity};
    for (int frame = 0; frame < 400; ++frame) {
      frame % 2 == 0 ? server.PostPacket(&packet) : void(server.SendPacket(&packet));
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    server.Uninitialize();
    passed = std::chrono::steady_clock::now() - start;
  }).join();
  if (!has_network) GTEST_SKIP() << "needs the right to make a network of its own";
  EXPECT_LT(passed.count(), 20) << "the network would need a minute for all of it";
}

TEST_F(SkyvelServerTest, AClientThatCannotBeReachedDoesNotSilenceTheOthers) {
  SkyvelServer server(SkyvelServer::kUnicast);
  ASSERT_EQ(Start(server), 0);
  // A connect request from port 0, to which nothing can be sent.
  const cSocket forger(socket(AF_INET, SOCK_RAW, IPPROTO_UDP));
  if (!forger.IsOpen()) GTEST_SKIP() << "needs the right to open raw sockets";
  const uint16_t datagram[6] = {0, htons(ports_.command.number()), htons(sizeof(datagram))};
  ASSERT_TRUE(forger.SendTo({reinterpret_cast<const uint8_t*>(datagram), sizeof(datagram)},
                            {kLoopbackAddress, 0}));
  client_.Ask(kMessageConnect);

  EXPECT_EQ(server.SendPacket(&frame_), -1);
  EXPECT_EQ(client_.Receive().payload, "abc");
}

}  // namespace
