/*
 * Checks how a stream finds, samples and replaces records by time, without any file or second
 * thread. SetAll fills a stream with a whole take, while AddToRing fills a fixed number of slots
 * in a circle, where the order of slots is no longer the order of times. The searches must give a
 * usable index in both cases, and -1 when the stream is empty or disabled.
 */
#include "workstation/data/takes/stream.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

struct Moment {
  float time;
  float GetTimeStamp() const { return time; }
};

std::vector<std::shared_ptr<Moment>> MomentsAt(const std::vector<float>& times) {
  std::vector<std::shared_ptr<Moment>> moments;
  for (const float time : times) moments.push_back(std::make_shared<Moment>(time));
  return moments;
}

TEST(Stream, FindsTheRecordInForceAtATime) {
  const std::vector<float> times = {1, 1.25F, 1.5F, 1.5F, 4};
  // The answer is the last record that isn't later than the time: 1.5 occurs at 2 and 3 and gives
  // 3. Times before the first record give 0.
  const struct {
    float time;
    int index;
  } cases[] = {{-5, 0}, {0.9F, 0}, {1, 0}, {1.3F, 1}, {1.5F, 3}, {3.9F, 3}, {4, 4}, {1e9F, 4}};
  CStream<Moment> stream;
  stream.SetAll(MomentsAt(times));
  for (const auto& [time, index] : cases) EXPECT_EQ(stream.FindIndexByTime(time), index) << time;

  stream.SetEnabled(false);
  EXPECT_EQ(stream.FindIndexByTime(1), -1);
  EXPECT_FALSE(stream.SeekTime(4));
  EXPECT_EQ(CStream<Moment>().FindIndexByTime(1), -1);
}

TEST(Stream, TheSearchEndsWhateverTheTimesAre) {
  constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
  const std::vector<float> orders[] = {
      {5, 4, 3, 2, 1}, {100, 0, 0.01F, 0.02F, 0.03F}, {0, 0, 0, 0}, {kNaN, 1, kNaN}, {7}};
  for (const int rate : {0, 1, 100}) {
    for (const auto& times : orders) {
      CStream<Moment> stream;
      stream.SetFrameRate(rate);
      stream.SetAll(MomentsAt(times));
      for (const float time : {-1.0F, 0.0F, 0.02F, 3.0F, 1000.0F, kNaN}) {
        const int index = stream.FindIndexByTime(time);
        // No particular index is right for unordered times, so only the range is checked.
        // Comparisons with NaN are false, which a search must survive without running on or
        // leaving the range.
        EXPECT_GE(index, 0);
        EXPECT_LT(index, stream.GetCount());
      }
    }
  }
}

TEST(Stream, SamplesTimesUpToItsEndOrAnEmptySlot) {
  const auto sample = [](const CStream<Moment>& stream, int first, int most, int step) {
    std::vector<float> times(most);
    // The count of times written cuts the buffer to size. A stream that gives -1 must not come
    // here, as resize would take that for a huge size; those cases call SampleTimes directly.
    times.resize(stream.SampleTimes(times, first, step));
    return times;
  };
  CStream<Moment> stream;
  EXPECT_EQ(stream.SampleTimes({}, 0, 1), -1);
  stream.SetAll(MomentsAt({10, 11, 12, 13, 14, 15}));
  EXPECT_EQ(sample(stream, 1, 9, 2), std::vector<float>({11, 13, 15}));
  EXPECT_EQ(sample(stream, 0, 2, 1), std::vector<float>({10, 11}));
  EXPECT_TRUE(sample(stream, 6, 2, 1).empty());
  stream.SetEnabled(false);
  EXPECT_EQ(stream.SampleTimes({}, 0, 1), -1);

  CStream<Moment> ring(4);
  ring.AddToRing(std::make_shared<Moment>(7.0F));
  // The first record went into slot 1, so sampling from there ends at the empty slot 2.
  EXPECT_EQ(sample(ring, 1, 4, 1), std::vector<float>({7}));
}

TEST(Stream, SeekingTellsWhetherTheCurrentRecordChanged) {
  CStream<Moment> stream;
  stream.SetAll(MomentsAt({0, 1, 2}));
  EXPECT_FALSE(stream.SeekTime(0.5F));
  EXPECT_TRUE(stream.SeekTime(2.5F));
  EXPECT_EQ(stream.GetAt(-1)->time, 2);
  EXPECT_FALSE(stream.SeekTime(99));
  EXPECT_EQ(stream.GetLastTime(), 2);
  EXPECT_EQ(stream.GetAt(3), nullptr);
}

TEST(Stream, ALiveRingReplacesItsOldestRecordAndReadersKeepTheirs) {
  CStream<Moment> ring(3);
  EXPECT_EQ(ring.GetAt(-1), nullptr);
  EXPECT_EQ(ring.FindIndexByTime(0), -1);
  EXPECT_EQ(ring.AddToRing(std::make_shared<Moment>(10.0F)), 1);
  const auto held = ring.GetAt(-1);
  EXPECT_EQ(ring.FindIndexByTime(5), 1);
  // 11 goes into slot 2, 12 into slot 0, and 13 replaces 10 in slot 1. The pointer in held keeps
  // the replaced record alive.
  for (const float time : {11.0F, 12.0F, 13.0F}) ring.AddToRing(std::make_shared<Moment>(time));
  EXPECT_EQ(held->time, 10);
  EXPECT_EQ(ring.GetCount(), 3);
  EXPECT_EQ(ring.GetCurrentIndex(), 1);
  // The slots now hold 12, 13 and 11.
  EXPECT_EQ(ring.FindIndexByTime(11.5F), 2);
  EXPECT_EQ(ring.FindIndexByTime(20), 1);
  EXPECT_EQ(ring.FindIndexByTime(1), 2);
}

}  // namespace
