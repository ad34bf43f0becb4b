/*
 * Fixes the rules of the frame stream by way of C3DMarkerSetStream: which index a frame gets in
 * the live ring or behind it, how frames are found by time, when seeking works and what each
 * reader is told. Frames are recognised by their time stamps. The tests run in one thread, so
 * exact indices and counts can be expected.
 */
#include "workstation/data/scene/data_set_stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <limits>
#include <vector>

#include "workstation/data/scene/marker_set_3d.h"

namespace {

using testing::ElementsAre;

std::shared_ptr<C3DMarkerSet> FrameAt(float time) {
  auto frame = std::make_shared<C3DMarkerSet>();
  frame->Add(std::make_shared<C3DMarker>(1));
  frame->SetTimeStamp(time);
  return frame;
}

// The stream must not be recording yet, because setting the mode that it already has removes
// nothing. It is still recording afterwards.
void Record(C3DMarkerSetStream& stream, const std::vector<float>& times) {
  stream.SetMode(StreamMode::kRecord, 500);
  for (const float time : times) stream.AddFrame(FrameAt(time));
}

TEST(DataSetStream, LiveFramesGoRoundInTheRing) {
  C3DMarkerSetStream stream;
  EXPECT_EQ(stream.GetFrame(), nullptr);
  // The index advances before the frame is stored, so a new stream fills place 1 first and place 0
  // only with its sixtieth frame. The next frame then replaces the one at place 1.
  EXPECT_EQ(stream.AddFrame(FrameAt(1)), 1);
  const auto first = stream.GetFrame();
  for (int i = 2; i < 60; ++i) EXPECT_EQ(stream.AddFrame(FrameAt(static_cast<float>(i))), i);
  EXPECT_EQ(stream.AddFrame(FrameAt(60)), 0);
  EXPECT_EQ(stream.AddFrame(FrameAt(61)), 1);

  EXPECT_EQ(stream.GetFrame()->GetTimeStamp(), 61);
  EXPECT_EQ(stream.GetFrame(stream.kPrevious)->GetTimeStamp(), 60);
  EXPECT_EQ(stream.GetCount(), 0) << "nothing is recorded";
  EXPECT_EQ(first->GetTimeStamp(), 1) << "a frame that somebody holds outlives its place";
  // Null is turned away before any index moves.
  EXPECT_EQ(stream.AddFrame(nullptr), -1);
  EXPECT_EQ(stream.GetCurrentIndex(), 1);

  // With nothing recorded, 60 is just past the end and gives null. Negative indices other than the
  // two with a meaning throw.
  EXPECT_EQ(stream.GetFrame(60), nullptr);
  EXPECT_THROW(stream.GetFrame(-3), std::out_of_range);
  stream.RemoveFrameAt(0);
  EXPECT_EQ(stream.GetFrame(0), nullptr);
  EXPECT_EQ(stream.GetFrame(1)->GetTimeStamp(), 61) << "the others keep their places";
  stream.SetEnabled(false);
  EXPECT_EQ(stream.GetFrame(), nullptr);
}

TEST(DataSetStream, RecordedFramesStandBehindTheRing) {
  C3DMarkerSetStream stream;
  stream.AddFrame(FrameAt(9));
  stream.SetMode(StreamMode::kRecord, 500);
  EXPECT_EQ(stream.GetFrame(1), nullptr) << "a recording starts empty";
  // The current index is already 60, where the first recorded frame will go, so there is nothing
  // to fetch yet.
  EXPECT_EQ(stream.GetFrame(), nullptr);
  EXPECT_EQ(stream.GetFrame(stream.kPrevious), nullptr);

  EXPECT_EQ(stream.AddFrame(FrameAt(0)), 60);
  EXPECT_EQ(stream.GetCount(), 1);
  for (const float time : {1.0F, 2.0F, 3.0F, 4.0F}) stream.AddFrame(FrameAt(time));
  EXPECT_EQ(stream.GetFrameByNumber(2)->GetTimeStamp(), 2);
  // Here -1 keeps its meaning of the current frame. GetRecordedFrame adds 60 to it instead and
  // arrives at place 59 of the ring, which the change to recording has emptied.
  EXPECT_EQ(stream.GetFrameByNumber(-1)->GetTimeStamp(), 4);
  EXPECT_EQ(stream.GetRecordedFrame(2)->GetTimeStamp(), 2);
  EXPECT_EQ(stream.GetRecordedFrame(-1), nullptr);
  EXPECT_EQ(stream.GetLastTimeStamp(), 4);

  std::array<float, 10> times{};
  // Takes frames 1 and 3; 5 would be past the last one. The next call ends because its span is
  // full, and the third starts past the end, which gives 0 and not -1 since something is recorded.
  EXPECT_EQ(stream.GetTimeStamps(times, 1, 2), 2);
  EXPECT_THAT(std::vector<float>(times.begin(), times.begin() + 2), ElementsAre(1, 3));
  EXPECT_EQ(stream.GetTimeStamps(std::span(times).first(3), 0, 1), 3);
  EXPECT_EQ(stream.GetTimeStamps(times, 5, 1), 0);

  stream.RemoveFrameAt(61);
  EXPECT_EQ(stream.GetFrameByNumber(1)->GetTimeStamp(), 2) << "later frames move down";
  EXPECT_EQ(stream.GetCount(), 4);
  stream.RemoveAllFrames();
  EXPECT_EQ(stream.GetTimeStamps(times, 0, 1), -1);
  EXPECT_EQ(stream.GetLastTimeStamp(), 0);
}

TEST(DataSetStream, FindsFramesByTime) {
  constexpr float kNever = std::numeric_limits<float>::quiet_NaN();
  C3DMarkerSetStream stream;
  Record(stream, {0.5F, 1, 1.5F, 3});
  // The frame rate must have no influence on the search, not even a rate of zero.
  for (const int rate : {0, 1, 100}) {
    stream.SetFrameRate(rate);
    for (const auto& [time, number] :
         {std::pair{-7.0F, 0}, {0.4F, 0}, {0.9F, 0}, {1.0F, 1}, {2.9F, 2}, {3.0F, 3}, {1e9F, 3}}) {
      EXPECT_EQ(stream.FindFrameIndexByTime(time), 60 + number) << time;
    }
  }
  // Every comparison with NaN is false, so no particular frame is expected, only a recorded one.
  EXPECT_GE(stream.FindFrameIndexByTime(kNever), 60);

  // Times out of order leave open which frame is found, but the index must stay among the six
  // recorded ones.
  C3DMarkerSetStream backward;
  Record(backward, {5, 4, 3, 9, 2, 1});
  for (float time = 0; time < 10; time += 0.5F) {
    const int index = backward.FindFrameIndexByTime(time);
    EXPECT_TRUE(index >= 60 && index < 66) << time;
  }
}

TEST(DataSetStream, SeeksOnlyDuringPlayback) {
  C3DMarkerSetStream stream;
  Record(stream, {0, 1, 2, 3, 4});
  EXPECT_FALSE(stream.SeekTime(2));
  EXPECT_EQ(stream.GetFrame()->GetTimeStamp(), 4);

  const int reader = 0;
  stream.SetMode(StreamMode::kPlayback);
  // Fetching with the reader marks all frames until now as seen, so the counts below start from
  // zero.
  EXPECT_EQ(stream.GetFrame(stream.kCurrent, &reader)->GetTimeStamp(), 0);
  EXPECT_FALSE(stream.SeekTime(0.5F)) << "already there";
  EXPECT_FALSE(stream.HasNewFrames(&reader));
  // The time 3.5 falls to frame 3. Readers are told of the distance, from index 60 to 63, and not
  // of a single change.
  EXPECT_TRUE(stream.SeekTime(3.5F));
  EXPECT_TRUE(stream.HasNewFrames(&reader, 3));
  EXPECT_FALSE(stream.HasNewFrames(&reader, 4));
  EXPECT_EQ(stream.GetFrame(stream.kPrevious)->GetTimeStamp(), 0);

  EXPECT_TRUE(stream.SeekTime(0));
  EXPECT_EQ(stream.GetFrame(stream.kPrevious), nullptr) << "the first frame has none before it";
  stream.SetEnabled(false);
  EXPECT_FALSE(stream.SeekTime(4));
}

TEST(DataSetStream, CountsWhatEachReaderHasntSeen) {
  C3DMarkerSetStream stream;
  // A reader is known by its address, not its value, so two variables that are both 0 are two
  // readers.
  const int reader = 0;
  const int other = 0;
  EXPECT_TRUE(stream.HasNewFrames(&reader)) << "everything is new to a new reader";
  EXPECT_FALSE(stream.HasNewFrames(&reader));
  EXPECT_TRUE(stream.HasNewFrames(nullptr));

  stream.AddFrame(FrameAt(1));
  stream.BumpReaders();
  // The added frame and the bump count one each.
  EXPECT_TRUE(stream.HasNewFrames(&reader, 2));
  EXPECT_FALSE(stream.HasNewFrames(&reader, 3));
  EXPECT_TRUE(stream.HasNewFrames(&other, 100));
  stream.GetFrame(stream.kCurrent, &other);
  // The reset makes this reader's count start again, so the next question gets a no.
  EXPECT_TRUE(stream.HasNewFrames(&reader, 2, true)) << "another reader's fetch doesn't count";
  EXPECT_FALSE(stream.HasNewFrames(&reader));
}

TEST(DataSetStream, ALoadedTakeStandsBehindTheRingAndTellsNobody) {
  C3DMarkerSetStream stream;
  const int reader = 0;
  stream.AddFrame(FrameAt(7));
  // Makes the reader known. To a new one everything is new, and the last check would fail whatever
  // the loading did.
  stream.HasNewFrames(&reader);
  EXPECT_EQ(stream.AddLoadedFrame(FrameAt(0)), 60);
  EXPECT_EQ(stream.AddLoadedFrame(FrameAt(1)), 61);
  EXPECT_EQ(stream.GetCount(), 2);
  EXPECT_EQ(stream.GetFrame(1)->GetTimeStamp(), 7);
  EXPECT_FALSE(stream.HasNewFrames(&reader));
}

TEST(MarkerSetStream, TellsEverybodyWhenAllMarkersHaveGone) {
  C3DMarkerSetStream stream;
  const int reader = 0;
  stream.AddFrameAndSignal(FrameAt(1));
  // A wait of zero milliseconds only asks whether the signal is already there.
  EXPECT_TRUE(stream.GetNewFrameEvent().Wait(std::chrono::milliseconds(0)));
  stream.HasNewFrames(&reader, 1, true);

  // An empty frame must count like any other; otherwise readers would go on showing the markers of
  // the frame before.
  stream.AddFrameAndSignal(std::make_shared<C3DMarkerSet>());
  EXPECT_TRUE(stream.GetNewFrameEvent().Wait(std::chrono::milliseconds(0)));
  EXPECT_TRUE(stream.HasNewFrames(&reader));
  EXPECT_EQ(stream.GetFrame()->GetCount(), 0);
}

}  // namespace
