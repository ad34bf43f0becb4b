/*
 * Checks what the workstation answers to its clients. Some tests start streaming and ask through
 * the fixture's client, so that a question passes through the server to HandleStreamRequest. One
 * calls the handler itself, and others build StreamDescriptions from options and read the record
 * without a server. Named values are compared byte for byte.
 */
#include "workstation/streaming/request_handler.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <span>
#include <thread>

#include "workstation/base/app_mode.h"
#include "workstation/base/program_version.h"
#include "workstation/base/timeline_values.h"
#include "workstation/streaming/stream_descriptions.h"
#include "workstation/streaming/testing/streaming_for_tests.h"

namespace {

using RequestHandlerTest = StreamingTest;

// The value's bytes as they lie in memory, so its type counts as much as its number: 1.0F and 1
// both take four bytes, but different ones.
template <typename Value>
std::string NamedValueBytes(Value value) {
  return {reinterpret_cast<const char*>(&value), sizeof(value)};
}

TEST_F(RequestHandlerTest, AnswersThreeNamesInAnyCaseAndNothingElse) {
  constexpr int kNotUnderstood = 100;  // as the page on the stream says
  ASSERT_EQ(StartStreaming(), "");
  // UpAxisToo starts with a name that is served, so comparing only the beginning would fail here.
  // The text of 20000 bytes is as long as the whole payload and leaves no room for a closing zero.
  const struct {
    uint16_t request;
    std::string text;
    int reply;
    std::string payload;
  } cases[] = {
      {kMessageNamedRequest, "UnitsToMillimeters", kMessageNamedResponse, NamedValueBytes(1.0F)},
      {kMessageNamedRequest, "upaxis", kMessageNamedResponse, NamedValueBytes(1)},
      {kMessageNamedRequest, "UpAxisToo", kNotUnderstood, ""},
      {kMessageNamedRequest, std::string(20000, 'x'), kNotUnderstood, ""},
      {kMessageFrameRequest, "", kNotUnderstood, ""},
      {kMessageDescriptionsRequest, "", kMessageDescriptions, NamedValueBytes(0)},
  };
  for (const auto& [request, text, reply, payload] : cases) {
    const ReceivedPacket received = client_.Ask(request, text);
    EXPECT_EQ(received.message_id, reply) << text.substr(0, 20);
    EXPECT_EQ(received.payload, payload) << text.substr(0, 20);
  }
}

TEST_F(RequestHandlerTest, TellsTheRateOfTheCamerasOrTheTimelineAsItIsStreamed) {
  ASSERT_EQ(StartStreaming(), "");
  AddDevice(1).SetFrameRate(60);
  // Set while the cameras still give the rate: if the timeline's were taken instead, the first
  // answer would be 100 / 4 = 25, not 60 / (3 + 1) = 15.
  PlaybackSpeed = 100;
  const auto rate_with = [&](int32_t reduction) {
    SetStreamingOptions({.frame_rate_reduction = reduction});
    return client_.Ask(kMessageNamedRequest, "framerate").payload;
  };
  EXPECT_EQ(rate_with(3), NamedValueBytes(15.0F));
  EXPECT_EQ(rate_with(5), NamedValueBytes(60.0F));  // not one of the choices
  CurrentAppMode = AppMode::kEdit;
  EXPECT_EQ(rate_with(6), NamedValueBytes(100.0F / 7));
}

TEST_F(RequestHandlerTest, TellsTheRateThatAnExternalSignalGivesTheCameras) {
  constexpr int kHiZ = 10;
  ASSERT_EQ(StartStreaming(), "");
  AddDevice(1).SetFrameRate(200);
  Vistrel::CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kCustom, .inputSource = kHiZ});
  StartStopAllCameras(true);
  // Frames are sent at least 20 ms apart, which makes 50 a second at the most, well away from the
  // 200 that the device is set to. The loop ends once a rate has been measured.
  ASSERT_TRUE(Eventually([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    Send([](size_t) { return Points{{100, 50}}; });
    return DocGet2DMeasuredFrameRate() >= 1;
  }));
  const float measured = std::round(DocGet2DMeasuredFrameRate());
  EXPECT_LE(measured, 50);
  EXPECT_EQ(client_.Ask(kMessageNamedRequest, "FrameRate").payload, NamedValueBytes(measured));
  // With the cameras stopped, the answer goes back to the rate that was set.
  StartStopAllCameras(false);
  EXPECT_EQ(client_.Ask(kMessageNamedRequest, "FrameRate").payload, NamedValueBytes(200.0F));
}

TEST_F(RequestHandlerTest, DescribesNothingWhileTheServerIsBeingReplaced) {
  sPacket request{kMessageDescriptionsRequest};
  sPacket response;
  // Nothing has called StartStreaming here. A return of 0 makes the server send its unrecognised
  // message instead of descriptions.
  EXPECT_EQ(HandleStreamRequest(&request, &response, nullptr), 0);
}

TEST_F(RequestHandlerTest, DescribesEveryModelWhateverTheListsHold) {
  Add(MakeStreamedBox("Tür 1", {0, 1, 0}));
  Add(MakeStreamedArm("Arm"));
  SetStreamingOptions({.rigid_body_data = true});
  ASSERT_EQ(StartStreaming(), "");
  DocUnlistSkeleton(-1, StreamList::kBoth);
  std::string version = kProgramVersion;
  std::ranges::replace(version, '.', ',');
  // An id holds the model's number in its upper 16 bits and the bone's in the lower: 65537 is 1 *
  // 65536 + 1, and 196605 is 2 * 65536 + 65533. A parent is given by the bone's number alone.
  // Spaces become underscores in marker names but stay in the names of bodies.
  EXPECT_THAT(
      AskIndependentClient(ports_, false, "server descriptions"),
      testing::ElementsAre(
          "{'name':'Kinetra','application':[" + version + ",0],'protocol':[2,3,0,0]}",
          "[{'type':'marker set','name':'All',"
          "'markers':['Tür_1:A','Tür_1:B','Tür_1:C','Arm:Wrist_out']},"
          "{'type':'rigid body','name':'Tür 1_root','id':65537,'parent':0,'offset':[0.0,0.0,0.0]},"
          "{'type':'skeleton','name':'Arm','id':2,'bones':["
          "{'name':'Arm_Upper','id':131073,'parent':0,'offset':[0.0,0.0,0.0]},"
          "{'name':'Arm_Lower','id':131074,'parent':1,'offset':[0.5,0.0,0.0]},"
          "{'name':'Arm_Tip','id':196605,'parent':2,'offset':[0.5,0.0,0.0]}]}]"));
}

TEST_F(RequestHandlerTest, TellsModelsApartWhoseNamesComeOutAlike) {
  for (const char* const name : {"花子", "太郎", "Box", "Box"}) Add(MakeStreamedBox(name));
  const StreamDescriptions descriptions({.rigid_body_data = true});
  const sDataDescriptions& record = descriptions.GetRecord();
  const char* const* const markers = record.descriptions[0].marker_set->marker_names;
  EXPECT_THAT((std::array{markers[0], markers[3], markers[6], markers[9]}),
              testing::ElementsAre(testing::StrEq("??:A"), testing::StrEq("??_2:A"),
                                   testing::StrEq("Box:A"), testing::StrEq("Box_2:A")));
  EXPECT_STREQ(record.descriptions[2].rigid_body->name, "??_2_root");
}

TEST_F(RequestHandlerTest, DescribesWhatTheOptionsStream) {
  const auto box = Add(MakeStreamedBox("Box"));
  const auto arm = Add(MakeStreamedArm("Arm"));
  const auto types = [](const StreamingOptions& options) {
    const StreamDescriptions descriptions(options);
    const sDataDescriptions& record = descriptions.GetRecord();
    std::string letters;
    for (const DataDescription& description : std::span(record.descriptions, record.count)) {
      letters += "MRS"[static_cast<int>(description.type)];
    }
    return letters;
  };
  EXPECT_EQ(types({}), "M");
  EXPECT_EQ(types({.marker_positions = false, .rigid_body_data = true}), "RS");
  // The marker set, the box, and the arm's three bones as bodies of their own.
  EXPECT_EQ(types({.rigid_body_data = true, .skeleton_as_rigid_bodies = true}), "MRRRR");
  box->ReleaseMarkers();
  arm->ReleaseMarkers();
  EXPECT_EQ(types({}), "");
}

TEST_F(RequestHandlerTest, CutsNamesBonesAndDescriptionsToWhatClientsHold) {
  const auto arm = Add(MakeStreamedArm(std::string(300, 'a')));
  // Adds 206 bones to the arm's three, more than the 200 that a skeleton's description holds.
  for (int id = 4; id < 210; ++id) {
    arm->AddBone(std::make_shared<CBone2>(id, std::string(300, 'b')), arm->GetRootBone());
  }
  // With the marker set and the arm this would make 202 descriptions, of which the record holds
  // 200.
  for (int i = 0; i < 200; ++i) Add(MakeStreamedBox("Box"));

  const StreamDescriptions descriptions({.rigid_body_data = true});
  const sDataDescriptions& record = descriptions.GetRecord();
  ASSERT_EQ(record.count, 200);
  // The cut falls inside the model's name, so the colon and the marker's own name are lost.
  EXPECT_EQ(record.descriptions[0].marker_set->marker_names[0], std::string(127, 'a'));
  const SkeletonDescription& skeleton = *record.descriptions[1].skeleton;
  ASSERT_EQ(skeleton.rigid_body_count, 200);
  EXPECT_EQ(skeleton.rigid_bodies[199].name, std::string(99, 'a') + "_" + std::string(99, 'b'));
}

}  // namespace
