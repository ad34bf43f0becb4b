/*
 * A reader thread looks at the current sample of the first trajectory under the set's lock while
 * the main thread switches between two saved takes and seeks in them.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>

#include "workstation/base/testing/test_folder.h"
#include "workstation/data/trajectories/track_stream_array.h"

namespace {

// What the tracking does while somebody plays takes and switches between them.
TEST(C3DTrackStreamArray, CanBeReadWhileTakesAreSwitched) {
  const TestFolder folder;
  C3DTrackStreamArray tracks;
  for (const char* name : {"a.pt3", "b.pt3"}) {
    tracks.NewTake();
    auto track = std::make_unique<C3DTrackStream>(1, "Body", 1, "Head");
    for (int i = 0; i < 1000; ++i) {
      track->SetAtGrow(i, C3DTrack(static_cast<float>(i) / 100, CVector3{1, 2, 3}));
    }
    tracks.AppendToCurrentTake(std::move(track));
    ASSERT_TRUE(tracks.SaveTake(-1, folder / name));
  }
  tracks.SetActive(true);

  // Declared before the thread, whose destructor joins it, so that both outlive its last look at
  // them.
  std::atomic<bool> stop = false;
  std::atomic<int> samples_read = 0;
  std::jthread reader([&] {
    while (!stop) {
      tracks.HasNewFrames(&stop, 1, true);
      std::lock_guard guard(tracks.GetLock());
      const C3DTrackStream* track = tracks.GetTrackStream(0);
      const C3DTrack* sample = track ? track->GetCurrentTrack() : nullptr;
      if (!sample) continue;
      EXPECT_EQ(sample->position, (CVector3{1, 2, 3}));
      ++samples_read;
    }
  });
  // Goes on beyond 200 rounds until a sample has been read, because the reader may start late and
  // the test would then prove nothing.
  for (int i = 0; i < 200 || samples_read == 0; ++i) {
    EXPECT_TRUE(tracks.SelectTake(i % 2));
    for (int k = 0; k < 20; ++k) tracks.SeekTime(static_cast<float>(k) / 10);
  }
  stop = true;
}

}  // namespace
