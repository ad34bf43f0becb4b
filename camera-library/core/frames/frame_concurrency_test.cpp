/*
 * Lets four threads read one frame at once, first its late-decoded image and then its blobs, and
 * counts how many of them got the right values.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"

namespace Vistrel {
namespace {

struct SlowCamera : FrameCamera {
  bool LateMJPEGDecompression() const override { return true; }
  void LateProcessMJPEGPacket(Frame* frame) override {
    ++decodes;
    // Gives the other readers time to arrive while the first one decodes.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    frame->GetLateDecodeBuffer()[0] = 42;
  }
  std::atomic<int> decodes{0};
};

TEST(FrameConcurrency, EveryReaderOfALateImageGetsItDecoded) {
  SlowCamera camera;
  auto frame = std::make_unique<Frame>();
  frame->Clear();
  frame->SetCamera(&camera);
  frame->SetFrameType(eVideoMode::kMJPEG);
  // The byte has to exist before the threads start, since the decoder and the readers index it
  // unchecked.
  frame->PrepareFrameBuffer(1, true);

  std::atomic<int> decoded{0};
  std::vector<std::jthread> readers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([&] { decoded += frame->GetGrayscaleData()[0] == 42; });
  }
  // Destroying a std::jthread joins it, so the counts are final below.
  readers.clear();
  EXPECT_EQ(decoded, 4);
  EXPECT_EQ(camera.decodes, 1);
}

TEST(FrameConcurrency, HoldersShareTheObjects) {
  auto frame = std::make_unique<Frame>();
  frame->Clear();
  frame->GetSegment(0)->SetSegment(10, 5, 15);
  cObject& object = *frame->Object(0);
  object.AddSegment(frame->GetSegment(0));
  object.ProcessLineSegments();
  frame->Object(1)->ProcessObjectData(100, 50, 10);

  std::atomic<int> right{0};
  std::vector<std::jthread> holders;
  for (int i = 0; i < 4; ++i) {
    holders.emplace_back([&] {
      // The test hasn't asked for the roundness before, so the first calls may come from several
      // threads together.
      const float roundness = object.Roundness();
      right += roundness > 0 && roundness < 1 && frame->Object(1)->Left() == 3;
    });
  }
  holders.clear();
  EXPECT_EQ(right, 4);
}

}  // namespace
}  // namespace Vistrel
