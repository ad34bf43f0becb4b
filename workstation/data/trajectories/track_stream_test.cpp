/*
 * Exercises the frame-indexed marker track: looking up samples and gaps, then filling, smoothing,
 * pruning, merging and editing them. Tests either draw a short track as a pattern of samples and
 * gaps, or sample a known motion, cut holes or add noise, and measure how far the result strays
 * from that motion. The gap list is state of its own beside the samples, so tests that place or
 * delete samples by hand rebuild it before relying on it. Filling by model also needs a document
 * whose solver poses a bone, which the fixture fakes.
 */
#include "workstation/data/trajectories/track_stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <initializer_list>
#include <numbers>
#include <random>
#include <set>
#include <string>

#include "workstation/data/testing/models_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr float kPi = std::numbers::pi_v<float>;

// 'x' for a sample and '.' for none. Samples lie at (frame, 10 * frame, 0), a hundredth of a second
// apart, and were seen by camera 1.
C3DTrackStream MakeTrack(const std::string& pattern) {
  C3DTrackStream track;
  // The size has to be set first, since ReplaceAt ignores a frame beyond the end instead of
  // growing the track.
  track.SetCount(static_cast<int>(pattern.size()));
  for (int i = 0; i < track.GetCount(); ++i) {
    const auto place = static_cast<float>(i);
    if (pattern[i] == 'x') track.ReplaceAt(i, C3DTrack(place / 100, {place, 10 * place, 0}, 1));
  }
  // Brings the gap list in line with the samples just placed. The modified flag is cleared
  // afterwards, so a later IsModified() speaks only of the operation under test.
  track.RebuildSegments();
  track.SetModified(false);
  return track;
}

std::string PatternOf(const C3DTrackStream& track) {
  std::string pattern;
  for (int i = 0; i < track.GetCount(); ++i) pattern += track.HasTrack(i) ? 'x' : '.';
  return pattern;
}

TEST(C3DTrackStream, KnowsItsGaps) {
  const C3DTrackStream track = MakeTrack("xx..xx...x");
  EXPECT_THAT(track.GetSegments(), ElementsAre(TrackGap{2, 2}, TrackGap{6, 3}));
  EXPECT_EQ(track.GetSegmentLength(1), 3);
  EXPECT_EQ(track.GetSegmentStart(2), -1);

  // Searching from either end must give the same answer. A gap answers for its own frames and for
  // the first sample behind it: the gap {2, 2} covers frames 2 and 3 and also claims 4, but not 5.
  // Frames outside all gaps, even negative ones, give -1.
  for (const bool from_end : {false, true}) {
    EXPECT_EQ(track.FindSegment(1, from_end), -1);
    EXPECT_EQ(track.FindSegment(2, from_end), 0);
    EXPECT_EQ(track.FindSegment(4, from_end), 0) << "the frame behind a gap counts, too";
    EXPECT_EQ(track.FindSegment(5, from_end), -1);
    EXPECT_EQ(track.FindSegment(9, from_end), 1);
    EXPECT_EQ(track.FindSegment(-1, from_end), -1);
  }
  // Both searches are strict. Frame 2 starts a gap itself, so the next one is at 6, and from 6
  // there is none. Going back, the gap at 2 counts from frame 5 on, but not from 4, the sample
  // right behind it.
  EXPECT_EQ(track.NextGapAfter(2), 6);
  EXPECT_EQ(track.NextGapAfter(6), -1);
  EXPECT_EQ(track.LastGapBefore(5), 2);
  EXPECT_EQ(track.LastGapBefore(4), -1);
}

TEST(C3DTrackStream, GivesTheSampleInForce) {
  C3DTrackStream track = MakeTrack("x..x");
  track.SetCurrentFrame(3);
  EXPECT_EQ(track.GetCurrentTrack()->position, (CVector3{3, 30, 0}));
  // Frame 2 is empty, so the plain call finds nothing, while passing true steps back over the gap
  // to frame 0.
  EXPECT_EQ(track.GetTrackBeforeCurrent(), nullptr);
  EXPECT_EQ(track.GetTrackBeforeCurrent(true), track.GetTrack(0));
  // The track has frames 0 to 3, so 4 is past its end. There even the search across gaps gives
  // null, although frame 3 holds a sample.
  track.SetCurrentFrame(4);
  EXPECT_EQ(track.GetCurrentTrack(), nullptr);
  EXPECT_EQ(track.GetTrackBeforeCurrent(true), nullptr);

  C3DTrack between;
  // Halfway between frames 0 and 3, both time and position are blended: 0.015 s lies between 0 and
  // 0.03, and y = 15 between 0 and 30.
  ASSERT_TRUE(track.Interpolate(between, 0, 3, 0.5F));
  EXPECT_EQ(between, C3DTrack(0.015F, {1.5F, 15, 0}));
  // Frame 1 is empty, so frame 3 supplies the whole position, without weighting. With both ends
  // empty, as in the last call, there is no result.
  ASSERT_TRUE(track.Interpolate(between, 1, 3, 0.5F));
  EXPECT_EQ(between.position, track.GetTrack(3)->position);
  EXPECT_FALSE(track.Interpolate(between, 1, 2, 0.5F));
}

TEST(C3DTrackStream, FillsAGapInAStraightLine) {
  C3DTrackStream track = MakeTrack("xx..xx...x");
  // Any frame inside the gap will do to name it; 3 is its second one. The 5 is the longest gap
  // that may be filled. FillGap updates the gap list itself, so no rebuild follows.
  EXPECT_TRUE(track.FillGap(3, 5, GapFill::kLinear));
  EXPECT_EQ(PatternOf(track), "xxxxxx...x");
  EXPECT_NEAR(track.GetTrack(2)->position.y, 20, 1e-4);
  EXPECT_NEAR(track.GetTrack(3)->time, 0.03, 1e-6);
  // An empty camera mask tells a filled sample from a measured one, which has 1 here.
  EXPECT_EQ(track.GetTrack(3)->camera_mask, 0U);
  EXPECT_THAT(track.GetSegments(), ElementsAre(TrackGap{6, 3}));
  EXPECT_TRUE(track.IsModified());
}

TEST(C3DTrackStream, LeavesGapsThatItCantFill) {
  struct Case {
    const char* pattern;
    int frame;
    int longest;
    GapFill mode;
  };
  for (const Case& c : {Case{"xx...xx", 2, 2, GapFill::kLinear},     // too long
                        Case{"..xxx", 0, 5, GapFill::kLinear},       // at the start
                        Case{"xxx..", 3, 5, GapFill::kLinear},       // at the end
                        Case{"xxxxx", 2, 5, GapFill::kLinear},       // none
                        Case{".x..xx", 2, 5, GapFill::kCubic},       // nothing to set off from
                        Case{"xx..x.", 2, 5, GapFill::kCubic},       // nothing to arrive at
                        Case{"xx..xx", 2, 5, GapFill::kByModel}}) {  // no model
    C3DTrackStream track = MakeTrack(c.pattern);
    // Kept to prove that a refusal changes nothing: samples, gap list and modified flag must all
    // stay as they were.
    const auto gaps = track.GetSegments();
    EXPECT_FALSE(track.FillGap(c.frame, c.longest, c.mode)) << c.pattern;
    EXPECT_EQ(PatternOf(track), c.pattern);
    EXPECT_EQ(track.GetSegments(), gaps) << c.pattern;
    EXPECT_FALSE(track.IsModified()) << c.pattern;
  }
}

TEST(C3DTrackStream, FillsAGapAtTheMarkersOwnSpeedAndKeepsEverySampleInIt) {
  // A hand that swings by 30 cm while its owner walks, at 100 frames a second.
  const auto path = [](int frame) {
    const double seconds = frame / 100.0;
    return CVector3{static_cast<float>(1.2 * seconds + 0.3 * std::sin(6 * seconds)),
                    static_cast<float>(1 + 0.1 * std::cos(12 * seconds)), 0.3F};
  };
  C3DTrackStream track;
  track.SetCount(400);
  for (int i = 0; i < track.GetCount(); ++i) {
    track.ReplaceAt(i, C3DTrack(static_cast<float>(i) / 100, path(i), 1));
  }
  // One long gap, then two with a single sample between them.
  for (int first = 20; first < 380; first += 40) {
    // The first round empties frames 20 to 29, 40 to 44 and 46 to 49, which leaves 45 alone
    // between two gaps. The cubic fill must cope with that lone neighbour, as other samples lie
    // further on.
    track.DeleteFrames(first, 10);
    track.DeleteFrames(first + 20, 5);
    track.DeleteFrames(first + 26, 4);
  }
  track.RebuildSegments();
  // The loop walks the gaps of this copy because each fill changes the gap list of the track. The
  // copy also holds the measured samples, which must come through exactly equal.
  const C3DTrackStream cut = track;
  for (const TrackGap& gap : cut.GetSegments()) {
    ASSERT_TRUE(track.FillGap(gap.start, 10, GapFill::kCubic)) << gap.start;
  }
  for (int i = 0; i < track.GetCount(); ++i) {
    ASSERT_TRUE(track.HasTrack(i)) << i;
    EXPECT_LT(Distance(track.GetTrack(i)->position, path(i)), 0.002) << i;
    EXPECT_NEAR(track.GetTrack(i)->time, i / 100.0, 1e-5);
    if (cut.HasTrack(i)) {
      EXPECT_EQ(*track.GetTrack(i), *cut.GetTrack(i)) << i;
    }
  }
}

TEST(C3DTrackStream, FillsTheGapsOfATremblingMarkerWithoutSwingingOutAtAnyRate) {
  // A hip that sways by 4 cm while its owner walks, as cameras measure it.
  const auto path = [](double seconds) {
    return CVector3{static_cast<float>(1.2 * seconds),
                    static_cast<float>(0.04 * std::sin(6 * seconds)),
                    static_cast<float>(1 + 0.02 * std::cos(12 * seconds))};
  };
  // A fixed seed keeps the noise the same from run to run. The generator carries on from one rate
  // to the next, so adding or reordering rates changes the noise of the later ones.
  std::mt19937 random(3);
  std::normal_distribution<float> noise(0, 0.0005F);
  for (const int rate : {60, 100, 120, 200, 240}) {
    C3DTrackStream track;
    track.SetCount(100 * rate);
    for (int i = 0; i < track.GetCount(); ++i) {
      const CVector3 tremble{noise(random), noise(random), noise(random)};
      const double seconds = double{1} * i / rate;
      track.ReplaceAt(i, C3DTrack(static_cast<float>(seconds), path(seconds) + tremble, 1));
    }
    // Each gap lasts a tenth of a second at every rate, 6 frames at 60 and 24 at 240. Gaps start
    // half a second apart, so they never touch, and the first and last second stay whole.
    const int gap = rate / 10;
    for (int first = rate; first + rate < track.GetCount(); first += rate / 2) {
      track.DeleteFrames(first, gap);
    }
    track.RebuildSegments();
    const C3DTrackStream cut = track;
    const auto root_mean_square = [&](GapFill mode) {
      // Starting again from the cut track gives both modes the same gaps and the same noise, so
      // their errors can be compared.
      track = cut;
      double sum = 0;
      for (const TrackGap& open : cut.GetSegments()) {
        // EXPECT is used because ASSERT needs a function that returns void, and this lambda
        // returns a number.
        EXPECT_TRUE(track.FillGap(open.start, gap, mode));
        for (int i = open.start; i < open.End(); ++i) {
          const float distance = Distance(track.GetTrack(i)->position, path(double{1} * i / rate));
          sum += distance * distance;
        }
      }
      return std::sqrt(sum / (gap * std::ssize(cut.GetSegments())));
    };
    EXPECT_LT(root_mean_square(GapFill::kCubic), 0.002) << rate;
    EXPECT_LT(root_mean_square(GapFill::kCubic), root_mean_square(GapFill::kLinear)) << rate;
  }
}

// A marker one metre from the joint of a bone that turns by a quarter and moves by a metre.
class ModelGap : public testing::Test {
 protected:
  ModelGap() {
    // The 7, "Arm" and "Hand" match those of model_ below. Only frames 0 and 4 get samples, which
    // leaves the gap {1, 3}.
    track_ = C3DTrackStream(7, "Arm", 1, "Hand");
    track_.SetCount(5);
    track_.ReplaceAt(0, C3DTrack(0, MarkerAt(0)));
    track_.ReplaceAt(4, C3DTrack(0.04F, MarkerAt(4)));
    track_.RebuildSegments();
    // Worked out on each call from the current pose of the bone, so it gives the marker's place
    // for whichever frame was solved last.
    model_.markers[0].world_position = [this] {
      return TransformPoint({1, 0, 0}, model_.GetRootMatrix());
    };
    model_.bone.translates = true;
    document_.models = {&model_};
    document_.solve = [this](int frame) {
      // An unsolvable frame leaves the bone untouched, with the pose and solved_count of an
      // earlier frame still in it.
      if (unsolvable_.contains(frame)) return;
      model_.bone.solved_count = 1;
      model_.bone.rotation = RotationAt(frame);
      model_.bone.position = PositionAt(frame);
    };
  }

  static CQuaternion RotationAt(int frame) {
    return QuaternionFromAxis({0, 1, 0}, static_cast<float>(frame) * kPi / 8);
  }
  static CVector3 PositionAt(int frame) { return {0, static_cast<float>(frame) / 4, 0}; }
  // The expected place, computed without the model: the marker's offset is turned, then moved. At
  // frame 4 the turn is 4 * pi / 8, a quarter, and the rise 1 m.
  static CVector3 MarkerAt(int frame) {
    return TransformPoint({1, 0, 0}, RotationMatrixFromQuaternion(RotationAt(frame))) +
           PositionAt(frame);
  }

  ModelDocument document_;
  FakeModel model_{7, "Arm", {"Hand"}};
  C3DTrackStream track_;
  std::set<int> unsolvable_;
};

TEST_F(ModelGap, IsFilledAlongTheArcOfTheBone) {
  unsolvable_ = {2};  // inside the gap it isn't needed
  ASSERT_TRUE(track_.FillGap(2, 5, GapFill::kByModel));
  EXPECT_THAT(track_.GetSegments(), IsEmpty());
  for (int frame = 1; frame < 4; ++frame) {
    const C3DTrack* sample = track_.GetTrack(frame);
    ASSERT_NE(sample, nullptr);
    // A straight line would fail this clearly. At frame 2 the arc keeps the marker 1 m from the
    // axis, while the middle of the chord is only about 0.71 m from it.
    EXPECT_LT(Distance(sample->position, MarkerAt(frame)), 1e-4) << frame;
    EXPECT_NEAR(sample->time, 0.01 * frame, 1e-6);
  }
}

TEST_F(ModelGap, StaysWhenTheModelIsntSolvedAtOneOfItsEnds) {
  // With end 4, the bone may still hold frame 0's pose and solved_count when the solver gives up;
  // the fill must be refused all the same.
  for (const int end : {0, 4}) {
    unsolvable_ = {end};
    EXPECT_FALSE(track_.FillGap(2, 5, GapFill::kByModel));
    EXPECT_THAT(track_.GetSegments(), ElementsAre(TrackGap{1, 3}));
  }
}

TEST(C3DTrackStream, SmoothsTheTrembleAway) {
  const auto path = [](int i) { return std::sin(2 * std::numbers::pi * i / 100); };
  C3DTrackStream track;
  track.SetCount(300);
  for (int i = 0; i < track.GetCount(); ++i) {
    // At 100 samples a second the motion runs at 1 Hz and the tremble at 30 Hz, far above the
    // cut-off of 6.
    const auto x = static_cast<float>(path(i) + 0.2 * std::sin(0.6 * std::numbers::pi * i));
    track.ReplaceAt(i, C3DTrack(static_cast<float>(i) / 100, {x, 1, 2}));
  }
  const auto error = [&] {
    double sum = 0;
    for (int i = 50; i < 250; ++i) sum += std::pow(track.GetTrack(i)->position.x - path(i), 2);
    return std::sqrt(sum / 200);
  };
  // Checks the yardstick before smoothing: a sine of amplitude 0.2 has a root mean square of 0.2 /
  // sqrt(2), about 0.141. Frames 50 to 249 hold 60 whole swings of it.
  EXPECT_NEAR(error(), 0.141, 0.0005);
  const CVector3 first = track.GetTrack(0)->position;
  track.Smooth(0, -1, 6);
  EXPECT_LT(error(), 0.006);
  EXPECT_LT(Distance(track.GetTrack(0)->position, first), 1e-5) << "nothing tells of its tremble";
  EXPECT_NEAR(track.GetTrack(200)->position.z, 2, 1e-3);
}

// It is seen with half a millimetre of noise, and not always.
TEST(C3DTrackStream, SmoothingLeavesAWalkingFootOnItsWay) {
  const auto walk = [](double seconds) {
    return 1.2 * seconds + 0.25 * std::sin(2 * std::numbers::pi * 0.9 * seconds) +
           0.06 * std::sin(2 * std::numbers::pi * 1.8 * seconds + 1);
  };
  for (const int rate : {30, 50, 100, 120, 240}) {
    for (const int cutoff : {6, 8, 10}) {
      SCOPED_TRACE(testing::Message() << rate << " fps, " << cutoff << " Hz");
      std::mt19937 random(5);
      std::normal_distribution<double> noise(0, 0.0005);
      C3DTrackStream track;
      track.SetCount(20 * rate);
      for (int i = 0; i < track.GetCount(); ++i) {
        // A flicker, and a second behind a chair.
        const bool is_hidden = i % 23 == 7 || i / rate == 12;
        const double seconds = static_cast<double>(i) / rate;
        const auto x = static_cast<float>(walk(seconds) + noise(random));
        if (!is_hidden) track.ReplaceAt(i, C3DTrack(static_cast<float>(seconds), {x, 1, 2}));
      }
      const C3DTrackStream rough = track;
      const int first = 3 * rate;
      const int end = 17 * rate;
      // The end is exclusive, so seconds 3 to 16 are smoothed and frame 17 * rate must already be
      // untouched. Samples outside the range are compared for exact equality.
      track.Smooth(first, end, cutoff, rate);
      double sum = 0;
      for (int i = 0; i < track.GetCount(); ++i) {
        ASSERT_EQ(track.HasTrack(i), rough.HasTrack(i));
        if (!track.HasTrack(i)) continue;
        if (i < first || i >= end) {
          ASSERT_EQ(*track.GetTrack(i), *rough.GetTrack(i)) << i;
          continue;
        }
        const double way_off = track.GetTrack(i)->position.x - walk(static_cast<double>(i) / rate);
        ASSERT_LT(std::abs(way_off), 0.004) << i;
        sum += way_off * way_off;
      }
      EXPECT_LT(std::sqrt(sum / (end - first)), 0.0006);
    }
  }
}

TEST(C3DTrackStream, KeepsSlowMotionAndTakesTheTrembleAtEveryFrameRate) {
  const auto move = [](double seconds) {
    return 1 + 0.4 * std::sin(std::numbers::pi * seconds);  // to and fro in two seconds
  };
  for (const int rate : {30, 60, 100, 200, 240}) {
    for (const int cutoff : {2, 6}) {
      C3DTrackStream track;
      track.SetCount(10 * rate);
      for (int i = 0; i < track.GetCount(); ++i) {
        const double seconds = static_cast<double>(i) / rate;
        // The tremble has twice the cut-off frequency, at most 12 Hz, which even 30 frames a
        // second can still represent.
        const double tremble = 0.01 * std::sin(2 * std::numbers::pi * 2 * cutoff * seconds);
        track.ReplaceAt(i, C3DTrack(static_cast<float>(seconds),
                                    {static_cast<float>(move(seconds) + tremble), 1, 2}));
      }
      track.Smooth(0, -1, cutoff, rate);
      for (int i = 2; i < 9 * rate; ++i) {
        const double way_off = track.GetTrack(i)->position.x - move(static_cast<double>(i) / rate);
        ASSERT_LT(std::abs(way_off), cutoff == 2 ? 0.03 : 0.012)
            << rate << " fps, " << cutoff << " Hz, frame " << i;
        // After the first second the limit gets tighter, but only for the 2 Hz cut-off, from 0.03
        // to 0.0125; the other is already held to 0.012. The last second isn't checked.
        if (i > rate) {
          ASSERT_LT(std::abs(way_off), 0.0125) << rate << " fps, " << cutoff << " Hz";
        }
      }
    }
  }
}

TEST(C3DTrackStream, SmoothsShortRangesAndLeavesGapsAlone) {
  C3DTrackStream track = MakeTrack("xxxxxxxx..xxxxxxxxxx");
  // A spike on x alone: its neighbours run from 11 to 13, so 30 stands out by 18.
  track.ReplaceAt(12, C3DTrack(0.12F, {30, 0, 0}));
  ASSERT_TRUE(track.SmoothAxis(Axis::kX, 0, 20, 5));
  EXPECT_EQ(PatternOf(track), "xxxxxxxx..xxxxxxxxxx");
  EXPECT_LT(track.GetTrack(12)->position.x, 25) << "the spike has shrunk";
  // Unlike FillGap, neither ReplaceAt nor SmoothAxis sets the flag, so callers have to mark the
  // track themselves.
  EXPECT_FALSE(track.IsModified());
}

TEST(C3DTrackStream, SmoothingDoesNotTakeAGapForAJump) {
  // A marker at 1 m/s is hidden for 30 cm of its way.
  const auto path = [](int frame) { return static_cast<float>(frame) / 100; };
  C3DTrackStream track;
  track.SetCount(400);
  for (int i = 0; i < track.GetCount(); ++i) {
    if (i < 200 || i >= 230) track.ReplaceAt(i, C3DTrack(path(i), {path(i), 1, 2}));
  }
  // Frames 200 to 229 are missing, so x goes from 1.99 to 2.30 between neighbouring samples.
  // Treated as one frame's step, that would look like a leap of 31 cm and bend the path on both
  // sides. The gap list wasn't rebuilt here, so smoothing must not depend on that.
  track.Smooth(0, -1, 6);
  float worst = 0;
  for (int i = 50; i < track.GetCount(); ++i) {
    ASSERT_EQ(track.HasTrack(i), i < 200 || i >= 230) << i;
    if (!track.HasTrack(i)) continue;
    worst = std::max(worst, std::abs(track.GetTrack(i)->position.x - path(i)));
  }
  EXPECT_LT(worst, 0.002);
}

TEST(C3DTrackStream, RefusesToSmoothWithAnImpossibleCutOff) {
  C3DTrackStream track = MakeTrack(std::string(200, 'x'));
  for (const int cutoff : {-1, 0, 50, 1000}) {
    EXPECT_FALSE(track.SmoothAxis(Axis::kX, 0, 200, cutoff)) << cutoff;
  }
  // A range that is empty or lies wholly behind the last frame is refused, too.
  EXPECT_FALSE(track.SmoothAxis(Axis::kX, 10, 10, 6));
  EXPECT_FALSE(track.SmoothAxis(Axis::kX, 300, 400, 6));
  EXPECT_EQ(track.GetTrack(100)->position.x, 100);
}

TEST(C3DTrackStream, RemovesShortRuns) {
  struct Case {
    const char* before;
    const char* after;
    const char* removed;
  };
  for (const Case& c :
       {Case{"xx..xxxx..x..xxxxx", "....xxxx.....xxxxx", "xx........x"},
        Case{"xxxx..xxx.xx", "xxxx..xxx...", "..........xx"}, Case{"xxxx.xxxx", "xxxx.xxxx", ""},
        Case{"..x.xx...xxx.x.xxx.xx.", ".........xxx...xxx....", "..x.xx.......x.....xx"},
        Case{"xx", "xx", ""}}) {
    C3DTrackStream track = MakeTrack(c.before);
    C3DTrackStream removed;
    // Runs of up to two samples go and runs of three stay, but a track that is just one short run,
    // "xx", is kept. The removed samples keep their frame numbers, and their track ends at the
    // last of them: in the first case at frame 10, hence 11 frames.
    track.RemoveShortRuns(2, &removed);
    EXPECT_EQ(PatternOf(track), c.after);
    EXPECT_EQ(PatternOf(removed), c.removed);
    C3DTrackStream expected = MakeTrack(c.after);
    EXPECT_EQ(track.GetSegments(), expected.GetSegments());
  }
}

TEST(C3DTrackStream, MergesWithOneThatNeverSharesAFrame) {
  C3DTrackStream track = MakeTrack("xx..x");
  C3DTrackStream rival = MakeTrack("...xx");
  // Both have a sample at frame 4. One shared frame is enough to refuse the merge, and then
  // neither track may change.
  EXPECT_FALSE(track.MergeFrom(rival));
  EXPECT_EQ(PatternOf(track), "xx..x");
  EXPECT_EQ(PatternOf(rival), "...xx");

  C3DTrackStream other = MakeTrack("..x....x");
  // The track grows from 5 to 8 frames to take the sample at 7. The samples are moved, not copied:
  // the other track keeps its length but ends up empty.
  EXPECT_TRUE(track.MergeFrom(other));
  EXPECT_EQ(PatternOf(track), "xxx.x..x");
  EXPECT_EQ(PatternOf(other), "........");
  EXPECT_THAT(track.GetSegments(), ElementsAre(TrackGap{3, 1}, TrackGap{5, 2}));
}

TEST(C3DTrackStream, EditsOnlyFramesThatItHas) {
  C3DTrackStream track = MakeTrack("x.xx");
  // The last two numbers are a start and a count, so this covers frames -2 to 2. Those below 0 are
  // skipped, and frame 3 is just out of reach.
  track.OffsetAxis(Axis::kY, 0.5F, -2, 5);
  EXPECT_EQ(track.GetTrack(2)->position, (CVector3{2, 20.5F, 0}));
  EXPECT_EQ(track.GetTrack(3)->position, (CVector3{3, 30, 0}));
  // Deleting empties frames without shortening the track, and a count that runs past the end is
  // cut off there.
  track.DeleteFrames(3, 100);
  track.ReplaceAt(4, C3DTrack());
  EXPECT_EQ(PatternOf(track), "x.x.");
  // This call does grow the track, to 6 frames, and leaves frame 4 in between empty.
  track.SetAtGrow(5, C3DTrack());
  EXPECT_EQ(PatternOf(track), "x.x..x");
}

}  // namespace
