/*
 * Sends 20000 packets to a camera on the test's own thread while other threads attach modules,
 * fetch frames and release them. The frame ID fixes how many blobs a packet has, so a reader can
 * tell from the frame alone whether somebody has written to it meanwhile. Faults are counted in
 * atomics and compared once the threads have been joined.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/devices/testing/packet_test_camera.h"

namespace {

using Vistrel::Frame;
using Vistrel::FrameCamera;

constexpr int kPackets = 20000;

// The number of blobs that the test's packets have by their frame ID.
int BlobsOf(int frame_id) { return frame_id % 20 + 1; }

void SendPackets(PacketTestCamera& camera) {
  std::vector<ByteVector> packets;
  // Built in advance, so that the sending loop does little besides calling the camera. After ID
  // 255 the IDs begin again at 0; ID 47, for example, comes with 47 % 20 + 1 = 8 blobs.
  for (int id = 0; id < 256; ++id) packets.push_back(BlobPacket(id, BlobsOf(id)));
  for (int i = 0; i < kPackets; ++i) camera.IncomingData(packets[i % packets.size()]);
}

// Finds fault with calls outside its attachment and with two at a time.
class WatchfulModule : public Vistrel::cCameraModule {
 public:
  void AttachedTo(FrameCamera* /*camera*/) override { attached_ = true; }
  void RemovedFrom(FrameCamera* /*camera*/) override { attached_ = false; }
  void PrePostFrame(FrameCamera* /*camera*/, Frame* /*frame*/) override { Enter(); }
  bool PostFrame(FrameCamera* /*camera*/, Frame* /*frame*/) override {
    Enter();
    return false;
  }
  int Calls() const { return calls_; }
  int Faults() const { return faults_; }

 private:
  void Enter() {
    // The exchange returns the old value, so true means that another call is still between this
    // line and the reset below.
    if (!attached_ || inside_.exchange(true)) ++faults_;
    ++calls_;
    inside_ = false;
  }

  bool attached_ = false;  // guarded by the camera's module lock
  std::atomic<bool> inside_{false};
  std::atomic<int> calls_{0};
  std::atomic<int> faults_{0};
};

TEST(CameraFramesConcurrency, ModulesComeAndGoWhilePacketsArrive) {
  const auto camera = std::make_unique<PacketTestCamera>();
  WatchfulModule staying, passing;
  camera->AttachModule(&staying);
  std::atomic<bool> done{false};
  std::thread user([&] {
    // The body runs once even if all packets are through before this thread starts.
    do {
      camera->AttachModule(&passing);
      camera->RemoveModule(&passing);
      if (Frame* frame = camera->GetLatestFrame()) frame->Release();
    } while (!done);
  });
  SendPackets(*camera);
  done = true;
  user.join();
  EXPECT_GT(staying.Calls(), 0);
  EXPECT_EQ(staying.Faults() + passing.Faults(), 0);
}

// Keeps every other frame for another thread, which lets it go at any moment.
class KeepingModule : public Vistrel::cCameraModule {
 public:
  bool PostFrame(FrameCamera* /*camera*/, Frame* frame) override {
    if (frame->FrameID() % 2 == 0) return false;
    // The reference must exist before the exchange, because another thread may take and release
    // the frame right after it.
    frame->AddRef();
    if (Frame* forgotten = kept_.exchange(frame)) forgotten->Release();
    return true;
  }
  Frame* Take() { return kept_.exchange(nullptr); }

 private:
  std::atomic<Frame*> kept_{nullptr};
};

TEST(CameraFramesConcurrency, NobodyWritesToAFrameThatIsHeld) {
  const auto camera = std::make_unique<PacketTestCamera>();
  KeepingModule keeper;
  WatchfulModule late;
  camera->AttachModule(&keeper);
  camera->AttachModule(&late);
  std::atomic<bool> done{false};
  std::atomic<int> damaged{0};
  const auto look_at = [&](Frame* frame) {
    if (frame == nullptr) return;
    const int id = frame->FrameID();
    // Reading the ID a second time also catches a frame that was refilled while it was being
    // looked at.
    if (frame->ObjectCount() != BlobsOf(id) || frame->FrameID() != id) ++damaged;
    frame->Release();
  };
  const auto consume = [&] {
    while (!done) {
      look_at(keeper.Take());
      look_at(camera->GetFrame());
      look_at(camera->GetLatestFrame());
    }
  };
  std::thread first(consume), second(consume);
  SendPackets(*camera);
  done = true;
  first.join();
  second.join();

  EXPECT_EQ(damaged, 0);
  // One frame may still sit in the keeper and others in the queue; they must go back before the
  // pool is counted.
  look_at(keeper.Take());
  look_at(camera->GetLatestFrame());
  EXPECT_EQ(camera->AvailableFrames(), 10) << "every frame came back";
}

}  // namespace
