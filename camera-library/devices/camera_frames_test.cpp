/*
 * Feeds handmade packets to a camera and checks what comes out: queued frames, status messages,
 * listener calls and module calls. The fixture gives each test a new camera and an empty call log,
 * which the recording modules share, so that the order of calls across modules can be compared.
 * Many tests finish by counting the free frames, since the pool has ten and a lost or doubly
 * returned frame shows in that number. The later tests send recorded and already decoded frames
 * through the same camera.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/devices/testing/packet_test_camera.h"

namespace {

using testing::ElementsAre;
using Vistrel::CompressedFrame;
using Vistrel::CompressedFrameOptions;
using Vistrel::Frame;
using Vistrel::FrameCamera;

using FramePtr = std::unique_ptr<Frame, decltype(&Vistrel::DeleteFrame)>;

// Plain integers are enough here, because the camera calls its listeners on the thread that hands
// it the packet, which is the test's own.
class CountingListener : public Vistrel::cCameraListener {
 public:
  void FrameAvailable() override { ++available; }
  void FrameOverflow() override { ++overflows; }
  int available = 0;
  int overflows = 0;
};

// Writes down what it is called for, and keeps frames when told to.
class RecordingModule : public Vistrel::cCameraModule {
 public:
  // The log is held by reference and must outlive the module. Several modules may write to the
  // same one.
  RecordingModule(std::string name, std::vector<std::string>& calls)
      : name_(std::move(name)), calls_(calls) {}

  void AttachedTo(FrameCamera* /*camera*/) override { Note("attached"); }
  void RemovedFrom(FrameCamera* /*camera*/) override { Note("removed"); }
  void IncomingData(FrameCamera* /*camera*/, Bytes /*data*/) override { Note("data"); }
  void PrePostFrame(FrameCamera* /*camera*/, Frame* /*frame*/) override { Note("preview"); }
  bool PostFrame(FrameCamera* /*camera*/, Frame* frame) override {
    Note("post");
    // Without a callback the answer is false, and the check also prevents calling an empty
    // function, which would throw.
    return on_post && on_post(frame);
  }
  bool PostMJPEGData(FrameCamera* /*camera*/, Bytes /*data*/, Frame* /*frame*/, int /*width*/,
                     int /*height*/) override {
    Note("decode");
    return decodes;
  }

  std::function<bool(Frame*)> on_post;
  bool decodes = false;

 private:
  void Note(const std::string& what) { calls_.push_back(name_ + " " + what); }

  std::string name_;
  std::vector<std::string>& calls_;
};

class CameraFrames : public testing::Test {
 protected:
  PacketTestCamera camera_;
  std::vector<std::string> calls_;
};

TEST_F(CameraFrames, APacketBecomesAFrame) {
  CountingListener listener;
  camera_.AttachListener(&listener);
  EXPECT_TRUE(camera_.Shows("Not Receiving Frames"));
  camera_.IncomingData(BlobPacket(7, 3));

  EXPECT_FALSE(camera_.Shows("Not Receiving Frames"));
  EXPECT_EQ(listener.available, 1);
  EXPECT_EQ(camera_.LatestFrameID(), 7);
  // The packet left one frame in the queue. Fetching it passes one reference to the caller, so the
  // second GetFrame finds nothing and the pool stays at 9 until the release.
  Frame* frame = camera_.GetFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->RefCount(), 1);
  EXPECT_EQ(frame->FrameID(), 7);
  EXPECT_EQ(frame->FrameType(), eVideoMode::kObject);
  EXPECT_EQ(frame->ObjectCount(), 3);
  EXPECT_EQ(frame->PacketData(), nullptr);
  EXPECT_EQ(camera_.GetFrame(), nullptr);
  EXPECT_EQ(camera_.AvailableFrames(), 9);
  frame->Release();
  EXPECT_EQ(camera_.AvailableFrames(), 10);
}

// A packet still clears the "Not Receiving Frames" message of a stopped camera, but it leaves
// neither a frame nor a packet size behind.
TEST_F(CameraFrames, AStoppedCameraTakesNoFrame) {
  camera_.SetRunning(false);
  camera_.IncomingData(BlobPacket(7, 3));
  EXPECT_FALSE(camera_.Shows("Not Receiving Frames"));
  EXPECT_EQ(camera_.GetFrame(), nullptr);
  EXPECT_EQ(camera_.PacketSize(), 0);
}

TEST_F(CameraFrames, ReadsTheSwitchesFromValidPacketsOnly) {
  // Flag bit 0 appears as 8 and bit 1 as 4, so 3 gives 12, while the upper six bits (0xFC) have no
  // effect. The last pair puts the state back to 8 for the check of the broken packet.
  for (const auto& [flags, switches] : {std::pair{1, 8}, {2, 4}, {3, 12}, {0xFC, 0}, {1, 8}}) {
    camera_.IncomingData(MakePacket(2, 0, BlobPayload({}), flags));
    EXPECT_EQ(camera_.SwitchState(), switches) << flags;
  }
  // This packet carries flag 2 and would change the state to 4 if it were read in spite of its
  // damaged byte.
  ByteVector broken = MakePacket(2, 0, BlobPayload({}), 2);
  broken[2] ^= 1;
  camera_.IncomingData(broken);
  EXPECT_EQ(camera_.SwitchState(), 8);
}

TEST_F(CameraFrames, ReportsWhenAllFramesAreHeld) {
  CountingListener listener;
  camera_.AttachListener(&listener);
  // A second registration of the same listener counts separately, so one overflow raises the
  // counter by 2. Removing the listener once takes away one registration, and the next overflow
  // adds 1, which makes 3.
  camera_.AttachListener(&listener);
  std::vector<Frame*> held;
  for (int i = 0; i < 10; ++i) {
    camera_.IncomingData(BlobPacket(i, 1));
    held.push_back(camera_.GetFrame());
  }
  EXPECT_FALSE(camera_.Shows("Frame Queue Overflow"));
  // The ten frames are all held by now, so the eleventh packet finds none free. Its ID is not
  // taken over either: the latest one remains 9.
  camera_.IncomingData(BlobPacket(10, 1));
  EXPECT_TRUE(camera_.Shows("Frame Queue Overflow"));
  EXPECT_EQ(listener.overflows, 2);
  EXPECT_EQ(camera_.LatestFrameID(), 9);

  camera_.RemoveListener(&listener);
  camera_.IncomingData(BlobPacket(10, 1));
  EXPECT_EQ(listener.overflows, 3);
  for (Frame* frame : held) frame->Release();
  EXPECT_EQ(camera_.AvailableFrames(), 10);
}

TEST_F(CameraFrames, RefusesDamagedPackets) {
  const ByteVector good = BlobPacket(7, 1);
  const auto damaged = [&good](std::size_t index) {
    ByteVector packet = good;
    packet[index] ^= 0x40;
    return packet;
  };
  const auto cut = [&good](std::size_t size) {
    return ByteVector(good.begin(), good.begin() + size);
  };
  struct Case {
    ByteVector packet;
    const char* report;
    eVideoMode type;
  };
  // A packet of fewer than 4 bytes is expected to keep the type kSegment, and from 4 bytes on the
  // type is kNone. The indexes of the footer cases count from the end, so they depend on the
  // packet layout and not on the number of blobs.
  const Case cases[] = {
      {{}, "Invalid Packet Received", eVideoMode::kSegment},
      {cut(3), "Invalid Packet Received", eVideoMode::kSegment},
      {cut(4), "Invalid Packet Received", eVideoMode::kNone},
      {cut(11), "Invalid Packet Received", eVideoMode::kNone},
      {damaged(3), "Packet Header CRC Fail", eVideoMode::kNone},
      {damaged(good.size() - 6), "Packet Footer CRC Fail", eVideoMode::kNone},
      {damaged(good.size() - 8), "Packet Footer CRC Fail", eVideoMode::kNone},
  };
  for (const Case& test : cases) {
    // Status messages of one case must not satisfy the checks of the next, hence a camera for
    // each.
    const auto camera = std::make_unique<PacketTestCamera>();
    camera->IncomingData(test.packet);
    EXPECT_EQ(camera->GetFrame(), nullptr) << "invalid frames are posted only on request";
    // The frame that was taken for the bad packet, if any, has to be back in the pool although
    // nobody saw it.
    EXPECT_EQ(camera->AvailableFrames(), 10);

    camera->SendInvalidFrames(true);
    camera->IncomingData(test.packet);
    EXPECT_TRUE(camera->Shows("Invalid Packet Received"));
    EXPECT_TRUE(camera->Shows(test.report));
    Frame* frame = camera->GetFrame();
    ASSERT_NE(frame, nullptr) << test.report;
    EXPECT_TRUE(frame->IsInvalid());
    EXPECT_EQ(frame->FrameType(), test.type) << test.packet.size();
    EXPECT_TRUE(frame->IsEmpty());
  }
}

TEST_F(CameraFrames, TheFooterCheckCanBeLeftOut) {
  // With 0x80 added to the type, damage to the sixth byte from the end no longer stops the packet.
  // In the table above the same place leads to "Packet Footer CRC Fail".
  ByteVector packet = MakePacket(2 | 0x80, 7, BlobPayload({BlobSums(1, 1, 1)}));
  packet[packet.size() - 6] ^= 0xFF;
  camera_.IncomingData(packet);
  EXPECT_NE(camera_.GetFrame(), nullptr);
}

// An unknown type is not treated as damage: the packet vanishes without a frame and without the
// message for invalid packets.
TEST_F(CameraFrames, DropsPacketsOfUnknownTypes) {
  for (const int type : {5, 7, 63}) {
    camera_.IncomingData(MakePacket(type, 7, {1, 2, 3, 4}));
    EXPECT_EQ(camera_.GetFrame(), nullptr) << type;
    EXPECT_EQ(camera_.AvailableFrames(), 10) << type;
  }
  EXPECT_FALSE(camera_.Shows("Invalid Packet Received"));
}

TEST_F(CameraFrames, PostsEmptyFramesOnRequestAndImagesAlways) {
  camera_.SetExtents(0, 0, 1, 0);
  // This setting concerns packets without blobs. The image packet of type 1 sent below comes
  // through while it is still off.
  camera_.SendEmptyFrames(false);
  camera_.IncomingData(BlobPacket(1, 0));
  EXPECT_EQ(camera_.GetFrame(), nullptr);
  camera_.IncomingData(MakePacket(1, 2, {10, 20}));
  EXPECT_NE(camera_.GetFrame(), nullptr);
  camera_.SendEmptyFrames(true);
  camera_.IncomingData(BlobPacket(3, 0));
  EXPECT_NE(camera_.GetFrame(), nullptr);
}

TEST_F(CameraFrames, TheLatestFrameLetsOlderOnesGo) {
  for (int id = 1; id <= 3; ++id) camera_.IncomingData(BlobPacket(id, 1));
  Frame* frame = camera_.GetLatestFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->FrameID(), 3);
  // Frame 3 is in the caller's hands, and frames 1 and 2 went back to the pool unread, so 9 of 10
  // are free.
  EXPECT_EQ(camera_.AvailableFrames(), 9);
  EXPECT_EQ(camera_.GetLatestFrame(), nullptr);
}

TEST_F(CameraFrames, AFrameGoesBackToThePoolOnlyOnce) {
  camera_.IncomingData(BlobPacket(1, 1));
  Frame* frame = camera_.GetFrame();
  Frame stranger;
  // ReleaseFrame has to recognise a frame that is already back and one that never belonged to the
  // pool. Otherwise the count would rise beyond 10 and the same frame could be given out twice.
  camera_.ReleaseFrame(frame);
  camera_.ReleaseFrame(frame);
  camera_.ReleaseFrame(&stranger);
  EXPECT_EQ(camera_.AvailableFrames(), 10);
}

TEST_F(CameraFrames, FlushingFreesWaitingFrames) {
  for (int id = 1; id <= 4; ++id) camera_.IncomingData(BlobPacket(id, 1));
  // Four frames were waiting and nobody had fetched them, so the flush alone must bring the count
  // from 6 back to 10.
  camera_.FlushFrameQueue();
  EXPECT_EQ(camera_.AvailableFrames(), 10);
  EXPECT_EQ(camera_.GetFrame(), nullptr);
}

TEST_F(CameraFrames, KeepsThePacketOnRequest) {
  const ByteVector packet = BlobPacket(1, 2);
  camera_.IncludePacketData(true);
  camera_.IncomingData(packet);
  Frame* frame = camera_.GetFrame();
  ASSERT_NE(frame, nullptr);
  // The kept bytes are compared with the whole packet, including its header and footer. Without
  // the request PacketData is null.
  EXPECT_EQ(ByteVector(frame->PacketData(), frame->PacketData() + frame->PacketDataSize()), packet);
}

TEST_F(CameraFrames, EveryModuleSeesEveryFrameInAttachOrder) {
  RecordingModule first("first", calls_), second("second", calls_);
  CountingListener listener;
  camera_.AttachListener(&listener);
  camera_.AttachModule(&first);
  camera_.AttachModule(&second);
  camera_.IncomingData(BlobPacket(1, 1));
  // Both previews come before the first post, so the modules take turns within a stage. No "data"
  // calls appear because they have to be switched on, as is done below.
  EXPECT_THAT(calls_, ElementsAre("first attached", "second attached", "first preview",
                                  "second preview", "first post", "second post"));
  EXPECT_EQ(listener.available, 1);

  calls_.clear();
  camera_.SetModuleSendCommData(true);
  camera_.RemoveModule(&first);
  // Removing a module that is no longer attached does nothing; a second "first removed" would show
  // up in the log.
  camera_.RemoveModule(&first);
  camera_.IncomingData(BlobPacket(2, 1));
  EXPECT_THAT(calls_, ElementsAre("first removed", "second data", "second preview", "second post"));
}

TEST_F(CameraFrames, AModuleCanKeepAFrame) {
  RecordingModule keeper("keeper", calls_), other("other", calls_);
  CountingListener listener;
  Frame* kept = nullptr;
  keeper.on_post = [&kept](Frame* frame) {
    // Returning true keeps the frame out of the queue, and the added reference keeps it out of the
    // pool. A module that wants the frame later needs both.
    frame->AddRef();
    kept = frame;
    return true;
  };
  camera_.AttachListener(&listener);
  camera_.AttachModule(&keeper);
  camera_.AttachModule(&other);
  camera_.IncomingData(BlobPacket(1, 1));

  EXPECT_THAT(calls_, testing::Contains("other post"));
  EXPECT_EQ(listener.available, 0);
  EXPECT_EQ(camera_.GetFrame(), nullptr);
  ASSERT_NE(kept, nullptr);
  // The camera has dropped its own reference after the last module, so the one left is the
  // module's, and its release returns the frame.
  EXPECT_EQ(kept->RefCount(), 1);
  EXPECT_EQ(camera_.AvailableFrames(), 9);
  kept->Release();
  EXPECT_EQ(camera_.AvailableFrames(), 10);
}

TEST_F(CameraFrames, AFrameLeavesThePoolUntilTheLastModuleHasSeenIt) {
  RecordingModule hasty("hasty", calls_), other("other", calls_);
  // Takes a reference and gives it back within the call while still claiming the frame. The camera
  // must hold a reference of its own meanwhile, or the next module would be shown a frame that is
  // already free.
  hasty.on_post = [](Frame* frame) {
    frame->AddRef();
    frame->Release();
    return true;
  };
  int free_frames = 0;
  other.on_post = [&](Frame*) {
    free_frames = camera_.AvailableFrames();
    return false;
  };
  camera_.AttachModule(&hasty);
  camera_.AttachModule(&other);
  camera_.IncomingData(BlobPacket(1, 1));
  EXPECT_EQ(free_frames, 9);
  EXPECT_EQ(camera_.AvailableFrames(), 10);
}

TEST_F(CameraFrames, TheFirstWillingModuleDecodesAnImage) {
  Frame frame;
  // With no module attached nobody can decode, so the answer is false.
  EXPECT_FALSE(camera_.ModulePostMJPEGData({}, frame, 1, 1));
  RecordingModule first("first", calls_), second("second", calls_), third("third", calls_);
  second.decodes = third.decodes = true;
  for (RecordingModule* module : {&first, &second, &third}) camera_.AttachModule(module);
  calls_.clear();
  EXPECT_TRUE(camera_.ModulePostMJPEGData({}, frame, 1, 1));
  // The first module declines, the second accepts, and the third is not asked although it would
  // accept too.
  EXPECT_THAT(calls_, ElementsAre("first decode", "second decode"));
}

class StoredFrames : public CameraFrames {
 protected:
  // What a recording keeps of a packet.
  CompressedFrame Store(const ByteVector& packet, int options = 0) {
    // Invalid frames are let through so that damaged packets can be stored as well, and the packet
    // bytes are included because the stored frame is made from them. The recorder is gone when
    // this function returns, so the result has to stand on its own.
    const auto recorder = std::make_unique<PacketTestCamera>();
    recorder->SendInvalidFrames(true);
    recorder->IncludePacketData(true);
    recorder->IncomingData(packet);
    Frame* frame = recorder->GetFrame();
    // A fixed time can be told from the time of a later decompression, so the tests see whether it
    // was stored.
    frame->SetTimeStamp(12.5);
    const CompressedFrameOptions stored_options{options};
    return CompressedFrame(*frame, &stored_options);
  }
};

TEST_F(StoredFrames, BecomeFramesOfTheCallerAgain) {
  // Decompressing works without a running camera. The resulting frame belongs to the caller, who
  // frees it with DeleteFrame, and the pool keeps its 10 frames.
  camera_.SetRunning(false);
  for (const int options : {0, 1}) {
    const FramePtr frame(camera_.DecompressFrame(Store(BlobPacket(7, 3), options)),
                         &Vistrel::DeleteFrame);
    ASSERT_NE(frame, nullptr);
    EXPECT_EQ(frame->GetCamera(), &camera_);
    EXPECT_EQ(frame->FrameID(), 7);
    EXPECT_EQ(frame->TimeStamp(), 12.5);
    ASSERT_EQ(frame->ObjectCount(), 3);
    EXPECT_FLOAT_EQ(frame->Object(2)->X(), 5);
    EXPECT_EQ(frame->PacketData(), nullptr);
    EXPECT_EQ(camera_.AvailableFrames(), 10);
  }
}

TEST_F(StoredFrames, TakeTheRoadOfLiveFramesOnRequest) {
  RecordingModule module("module", calls_);
  camera_.AttachModule(&module);
  // When the frame is sent down the live path the return value is null, and the frame has to be
  // fetched from the queue.
  EXPECT_EQ(camera_.IncomingCompressedFrame(Store(BlobPacket(7, 3)), true), nullptr);
  EXPECT_THAT(calls_, ElementsAre("module attached", "module preview", "module post"));
  EXPECT_EQ(camera_.LatestFrameID(), 7);
  Frame* frame = camera_.GetFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->ObjectCount(), 3);
  EXPECT_EQ(frame->TimeStamp(), 12.5);
}

TEST_F(StoredFrames, AreNotShownWhenTheyHoldNothingToShow) {
  ByteVector damaged = BlobPacket(1, 1);
  damaged[2] ^= 1;
  const CompressedFrame unknown = [this] {
    // The camera that recorded it knew the type.
    Frame frame;
    frame.SetCamera(&camera_);
    frame.FillPacketData(MakePacket(5, 1, {1, 2, 3, 4}));
    return CompressedFrame(frame);
  }();
  const CompressedFrame stored[] = {Store(damaged), unknown};
  for (const CompressedFrame& compressed : stored) {
    // The pool's frames hold blobs of earlier packets, which must not come back.
    camera_.IncomingData(BlobPacket(9, 3));
    camera_.GetFrame()->Release();
    EXPECT_EQ(camera_.DecompressFrame(compressed), nullptr);
    EXPECT_EQ(camera_.IncomingCompressedFrame(compressed, true), nullptr);
    // A null result above is also what a successful post returns, so it is the empty queue that
    // proves nothing was posted.
    EXPECT_EQ(camera_.GetFrame(), nullptr);
    EXPECT_EQ(camera_.AvailableFrames(), 10);
  }
}

TEST_F(CameraFrames, TakesOverFramesDecodedElsewhere) {
  Frame frame;
  frame.Clear();
  frame.AddRef();
  frame.SetFrameID(5);
  // The two spans, 10 to 13 and 11 to 12, lie on neighbouring lines and overlap, so they become
  // one object. Both are centred on 11.5, the X expected below. No object is set here; the camera
  // has to form it.
  frame.GetSegment(0)->SetSegment(10, 5, 13);
  frame.GetSegment(1)->SetSegment(11, 6, 12);
  frame.SetSegmentCount(2);
  camera_.IncomingFrame(frame);

  Frame* copy = camera_.GetFrame();
  ASSERT_NE(copy, nullptr);
  EXPECT_EQ(copy->FrameID(), 5);
  EXPECT_EQ(copy->GetCamera(), &camera_);
  EXPECT_EQ(copy->RefCount(), 1);
  ASSERT_EQ(copy->ObjectCount(), 1);
  EXPECT_FLOAT_EQ(copy->Object(0)->X(), 11.5f);
  // The object must point into the copy's own segments. A pointer into the source would dangle
  // once that frame is gone.
  EXPECT_EQ(copy->Object(0)->Segments(), copy->GetSegment(0));
  EXPECT_EQ(camera_.LatestFrameID(), 5);
  copy->Release();
  EXPECT_EQ(camera_.AvailableFrames(), 10);
}

TEST_F(CameraFrames, SumsUpFirmwareImages) {
  // Pins one known result. Merely adding the three bytes would give 0x0126, so the sum depends on
  // more than that.
  EXPECT_EQ(camera_.Checksum(ByteVector{'a', 'b', 'c'}), 0x0766);
  EXPECT_EQ(camera_.Checksum({}), 0);
}

}  // namespace
