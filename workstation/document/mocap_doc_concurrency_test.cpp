/*
 * Changes the document while frames keep coming from another thread, and checks that tracking and
 * reconstruction go on. The first test sends a burst of frames and looks at the times that reach
 * the sender. The others share a fixture whose thread feeds one marker without a pause, while
 * cameras, models, calibrations or the whole document are exchanged. After most of these changes,
 * new frames have to show the marker in its place again.
 */
#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

#include "workstation/document/testing/document_for_tests.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/frame_sender.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

using namespace std::chrono_literals;

class TimeKeepingSender : public FrameSender {
 public:
  void SendStreamingFrame(float, const C3DMarkerSet* markers, int) override {
    std::lock_guard guard(lock_);
    times_.push_back(markers->GetTimeStamp());
  }
  // Returns a copy, as frames may be added on another thread while the caller reads.
  std::vector<double> GetTimes() {
    std::lock_guard guard(lock_);
    return times_;
  }

 private:
  std::mutex lock_;
  std::vector<double> times_;  // under the lock
};

TEST_F(StudioTest, FramesThatComeAtOnceAreTrackedAndSentOneByOne) {
  const auto sender = std::make_shared<TimeKeepingSender>();
  GetTracker().Start();
  GetTracker().SetFrameSender(sender);
  // One frame goes all the way through first, so that the count below starts from a working chain.
  Deliver(Show({0.1F, 1, 0.2F}));
  ASSERT_TRUE(Eventually([&] { return !sender->GetTimes().empty(); }));
  const size_t before = sender->GetTimes().size();
  constexpr int kFrames = 10;
  for (int i = 0; i < kFrames; ++i) Send(Show({0.1F, 1, 0.2F}));
  // Asks for the exact number, so a lost frame fails the test after the wait.
  EXPECT_TRUE(Eventually([&] { return sender->GetTimes().size() == before + kFrames; }));
  // Nothing may be added any more once the times are read for the comparison.
  GetTracker().SetFrameSender(nullptr);
  GetTracker().Stop();
  const std::vector<double> times = sender->GetTimes();
  // Strictly rising times mean that no frame was sent twice or out of turn.
  for (size_t i = 1; i < times.size(); ++i) EXPECT_GT(times[i], times[i - 1]);
}

// The cameras deliver 500 frames a second, whatever happens to the document meanwhile.
class LiveDocument : public StudioTest {
 protected:
  LiveDocument() {
    feeder_ = std::jthread([this](const std::stop_token& stop) {
      auto next = std::chrono::steady_clock::now();
      while (!stop.stop_requested()) {
        Send(Show(kMarker));
        // The times follow a fixed plan of 2 ms steps, 1000 / 2 = 500 a second. The time that Send
        // takes doesn't add up, and late frames are made up for.
        std::this_thread::sleep_until(next += 2ms);
      }
    });
  }
  // Assigning an empty jthread asks the old one to stop and waits for it, so Send no longer runs
  // when StudioTest is taken down.
  ~LiveDocument() override { feeder_ = {}; }

  // Whether three more frames show the marker in its place.
  bool IsReconstructed() {
    const int reader = 0;
    DocHas3DMarkerStreamChanged(&reader, 1, true);
    return Eventually([&] {
      const auto frame = DocGet3DMarkerSet(-1);
      // Asks for new frames as well as the marker, as one left from before the change would prove
      // nothing.
      return DocHas3DMarkerStreamChanged(&reader, 3, false) && frame != nullptr &&
             frame->FindNearest(kMarker, 0.001F) != nullptr;
    });
  }

  static constexpr CVector3 kMarker{0.1F, 1, 0.2F};

 private:
  std::jthread feeder_;
};

TEST_F(LiveDocument, CanBeEmptied) {
  for (int round = 0; round < 10; ++round) {
    ASSERT_TRUE(IsReconstructed()) << round;
    document_->OnNewDocument();
    // Frames still arrive here, but without cameras no markers may come of them until UseCameras.
    EXPECT_EQ(DocGet3DMarkerSet(-1), nullptr);
    UseCameras();
  }
}

TEST_F(LiveDocument, CanLoadEditSaveAndDeleteModelsThatOthersHold) {
  const std::string path = folder_ / "actor.skl";
  WriteModelFile(path, {"", "", SampleSkeleton()});
  std::atomic<int> walks = 0;
  const std::jthread reader([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(100us)) {
      for (const auto& model : DocHoldStreamedSkeletons(StreamList::kMarkers)) {
        std::lock_guard guard(model->GetLock());
        model->Refresh();
        // Edits that left a marker without its bone while the model's lock is free would show up
        // here.
        for (const auto& marker : model->GetMarkers()) EXPECT_NE(marker->GetBone(), nullptr);
        ++walks;
      }
    }
  });
  for (int round = 0; round < 20; ++round) {
    document_->LoadFile(path);
    DocListSkeleton(-1, StreamList::kBoth);
    // Waits until the reader has walked through a model since the load, so that the edits below
    // meet a reader at work.
    ASSERT_TRUE(Eventually([&, before = walks.load()] { return walks > before; }));
    const auto model = DocHoldSkeletons().back();
    model->GetRootBone()->AttachBone(*DocHoldSkeleton(0)->GetRootBone());
    DocPushUndo(std::make_unique<CUndoAction>(*model->GetRootBone()));
    model->GetRootBone()->RemoveMarker(2);
    DocUndo();
    model->SetScale(1.1F);
    model->RemoveBoneById(21);
    DocSetSkeletonTitle(0, "Renamed");
    EXPECT_TRUE(document_->SaveFile(folder_ / "copy.skl", 0));
    // Rounds 0, 4, 8, 12 and 16 keep their model, which makes the 5 expected at the end.
    if (round % 4 != 0) DocDeleteSkeleton(0);
  }
  EXPECT_EQ(DocGetSkeletonCount(), 5);
}

TEST_F(LiveDocument, CanGetOtherCameras) {
  for (int round = 0; round < 20; ++round) {
    const int serial = 1 + round % kCameras;
    const auto older = std::static_pointer_cast<CLumoraCam>(DocFindCamera(serial, true));
    const auto newer = std::make_shared<CLumoraCam>();
    // Both objects are bound to the same device for a moment; DocAddCamera then releases the older
    // one.
    ASSERT_TRUE(newer->Bind(older->GetDevice()->UID()));
    newer->Initialize();
    newer->CopySettings(*older);
    DocAddCamera(newer);
    newer->Start();
    DocRebuildActiveCameras();
    EXPECT_EQ(DocFindCamera(serial, false), newer);
    ASSERT_TRUE(IsReconstructed()) << round;
  }
}

TEST_F(LiveDocument, CanGetACalibration) {
  const std::string path = folder_ / "studio.cal";
  ASSERT_TRUE(document_->SaveFile(path));
  for (int round = 0; round < 20; ++round) {
    document_->LoadFile(path);
    ASSERT_TRUE(IsReconstructed()) << round;
  }
}

TEST_F(LiveDocument, CanBeReplaced) {
  for (int round = 0; round < 5; ++round) {
    // The feeder goes on between these two lines, so frames also arrive while there is no
    // document.
    document_.reset();
    document_.emplace();
    UseCameras();
    ASSERT_TRUE(IsReconstructed()) << round;
  }
}

}  // namespace
