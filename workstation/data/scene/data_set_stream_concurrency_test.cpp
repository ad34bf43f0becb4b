#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <thread>
#include <vector>

#include "workstation/data/scene/marker_set_3d.h"

namespace {

// Every marker of a frame lies at the frame's time, so that a frame which was changed or freed
// while somebody looks at it is noticed.
std::shared_ptr<C3DMarkerSet> FrameAt(float time) {
  auto frame = std::make_shared<C3DMarkerSet>();
  for (int id = 1; id <= 5; ++id) {
    frame->Add(std::make_shared<C3DMarker>(id, CVector3{time, 0, 0}));
  }
  frame->SetTimeStamp(time);
  return frame;
}

TEST(DataSetStreamConcurrency, ReadersKeepTheirFramesWhileOthersArrive) {
  C3DMarkerSetStream stream;
  std::atomic<bool> done = false;
  std::atomic<int> damaged = 0;
  std::atomic<int> frames_read = 0;

  const auto read = [&] {
    const int reader = 0;
    std::deque<std::shared_ptr<C3DMarkerSet>> held;
    while (!done) {
      if (!stream.HasNewFrames(&reader)) {
        std::this_thread::yield();
        continue;
      }
      const auto frame = stream.GetFrame(stream.kCurrent, &reader);
      if (frame == nullptr) continue;
      ++frames_read;
      held.push_back(frame->CloneRange(1, 4));
      held.push_back(frame);
      if (held.size() > 200) held.pop_front();
      for (const auto& marker : held.front()->GetAll()) {
        if (marker->position.x != held.front()->GetTimeStamp()) ++damaged;
      }
    }
  };
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i) readers.emplace_back(read);

  // What the user does meanwhile: record, play the recording, go back to live.
  for (int i = 0; i < 3000 || frames_read < 300; ++i) {
    if (i % 900 == 300) stream.SetMode(StreamMode::kRecord, 100);
    if (i % 900 == 500) stream.SetMode(StreamMode::kPlayback);
    if (i % 900 == 700) stream.SetMode(StreamMode::kLive);
    if (stream.GetMode() == StreamMode::kPlayback) {
      stream.SeekTime(static_cast<float>(i - 200));
    } else {
      stream.AddFrameAndSignal(FrameAt(static_cast<float>(i)));
    }
  }
  done = true;
  for (std::thread& reader : readers) reader.join();
  EXPECT_EQ(damaged, 0);
}

}  // namespace
