/*
 * Tests the ids on made-up motion: small cases with exact ids first, then moving bodies, hands,
 * thrown things and a face. The fixture passes a frame's places through Expect and Identify in the
 * order they require and keeps what was expected. Where a few mistakes are tolerable, Watch plays
 * a motion at a frame rate, hides and shuffles markers, and counts ids that changed or went to
 * another marker; the tests then bound these counts as a share of the markers seen again. Forget
 * separates runs within a test, without starting the ids over.
 */
#include "workstation/reconstruction/marker_identities.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numbers>
#include <optional>
#include <random>
#include <set>
#include <vector>

namespace {

using testing::ElementsAre;

class MarkerIdentitiesTest : public testing::Test {
 protected:
  std::vector<int32_t> Identify(double time, const std::vector<CVector3>& places) {
    const auto expected = identities_.Expect(time);
    expected_.assign(expected.begin(), expected.end());
    std::vector<MarkerSolver::Marker> markers;
    for (const CVector3& place : places) markers.push_back({.position = place});
    const auto ids = identities_.Identify(markers);
    return {ids.begin(), ids.end()};
  }

  MarkerIdentities identities_;
  std::vector<CVector3> expected_;
};

TEST_F(MarkerIdentitiesTest, ExpectsMarkersWhereTheyAreHeading) {
  EXPECT_THAT(Identify(0.00F, {{0, 1, 0}, {1, 1, 0}}), ElementsAre(1001, 1002));
  EXPECT_THAT(Identify(0.01F, {{1, 1, 0}, {0, 1.02F, 0.01F}}), ElementsAre(1002, 1001));
  // The marker moved 0.02 m up in 0.01 s, so that 0.02 s later it should be 0.04 m higher, at
  // 1.06.
  EXPECT_THAT(Identify(0.03F, {{0, 1.06F, 0.03F}}), ElementsAre(1001));
  ASSERT_EQ(expected_.size(), 2U);
  // Expected places go by id and not by the order of the last call, in which this marker came
  // second.
  EXPECT_LT(Distance(expected_[0], {0, 1.06F, 0.03F}), 1e-5F);

  // From 0.03 s to 0.2 s and from there back to 0.05 s are both more than the 0.1 s that may lie
  // between frames.
  for (const float far : {0.2F, 0.05F}) {
    Identify(far, {{0, 1, 0}});
    EXPECT_TRUE(expected_.empty()) << far;
  }
}

// Whoever has selected markers and steps back a frame finds them still selected.
TEST_F(MarkerIdentitiesTest, MarkersKeepTheirIdsAlsoBackwards) {
  const auto at = [](int frame) {
    // It moves 5 cm a frame, which puts the first marker 1 cm from where the second, 6 cm ahead,
    // has just been.
    const float way = 0.05F * static_cast<float>(frame);  // as a runner's at 100 frames a second
    return std::vector<CVector3>{{way, 1, 0}, {way + 0.06F, 1, 0}, {way, 1.1F, 0}};
  };
  std::vector<int32_t> ids;
  for (int frame = 0; frame < 9; ++frame) ids = Identify(0.01 * frame, at(frame));
  // Frame 8 again means no time in between; the longest step, from 6 to 2, takes 0.04 s and is
  // still followed.
  for (const int frame : {8, 7, 6, 2, 3, 0}) {
    EXPECT_EQ(Identify(0.01 * frame, at(frame)), ids) << frame;
  }
}

TEST_F(MarkerIdentitiesTest, ExpectsThemAsWellAfterADayOfRunning) {
  constexpr double kDay = 24 * 3600;
  constexpr float kSpeed = 4;  // metres per second, as a runner's
  for (int frame = 0; frame < 100; ++frame) {
    const double time = frame / 120.0;
    const CVector3 place{kSpeed * static_cast<float>(time), 1, 0};
    EXPECT_THAT(Identify(kDay + time, {place}), ElementsAre(1001));
    if (frame < 2) continue;
    // Times kept as floats would be 1/128 s apart after a day, in which the runner goes 3 cm.
    EXPECT_LT(Distance(expected_[0], place), 1e-4F) << frame;
  }
}

// One marker vanishes while another turns up far behind it.
TEST_F(MarkerIdentitiesTest, AnIdDoesntJumpInAnyDirection) {
  for (const CVector3& other : {CVector3{0.5F, 1, 0}, {0, 1.5F, 0}, {0, 1, 0.5F}}) {
    const int32_t first = Identify(0, {{0, 1, 0}})[0];
    EXPECT_NE(Identify(0.01F, {other})[0], first);
    identities_.Forget();
  }
}

TEST_F(MarkerIdentitiesTest, NoTwoMarkersShareAnIdHoweverManyThereAre) {
  std::vector<CVector3> places;
  for (int i = 0; i < 600; ++i) places.push_back({0.1F * static_cast<float>(i), 1, 0});
  for (const float time : {0.0F, 0.01F}) {
    const std::vector<int32_t> ids = Identify(time, places);
    EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), places.size());
  }
}

// How ids go on while a thirtieth of the markers are hidden in each frame.
struct Continuity {
  int seen_again = 0;  // markers, in the next frame
  int changed = 0;     // of them with another id
  int exchanged = 0;   // with an id that was another marker's
};

class ContinuityTest : public MarkerIdentitiesTest {
 protected:
  // Markers without a place aren't there yet.
  using Truth = std::function<std::vector<std::optional<CVector3>>(float time)>;

  Continuity Watch(float rate, const Truth& truth) {
    constexpr float kSeconds = 2;
    Continuity result;
    std::map<int, int32_t> ids_before;     // by true marker
    std::map<int32_t, int> owners_before;  // by id
    for (int frame = 0; static_cast<float>(frame) < kSeconds * rate; ++frame) {
      const float time = static_cast<float>(frame) / rate;
      const std::vector<std::optional<CVector3>> places = truth(time);
      std::vector<int> shown;
      for (int marker = 0; marker < std::ssize(places); ++marker) {
        if (places[marker] && random_() % 30 != 0) shown.push_back(marker);
      }
      std::ranges::shuffle(shown, random_);
      std::vector<CVector3> seen;
      for (const int marker : shown) seen.push_back(*places[marker]);
      const std::vector<int32_t> ids = Identify(time, seen);
      std::map<int, int32_t> ids_now;
      std::map<int32_t, int> owners_now;
      for (size_t i = 0; i < ids.size(); ++i) {
        ids_now[shown[i]] = ids[i];
        owners_now[ids[i]] = shown[i];
        const auto owner = owners_before.find(ids[i]);
        // Comes before the check below, so that a marker that was hidden in the last frame counts
        // too if it returns with another's id.
        result.exchanged += owner != owners_before.end() && owner->second != shown[i];
        const auto before = ids_before.find(shown[i]);
        if (before == ids_before.end()) continue;
        ++result.seen_again;
        result.changed += before->second != ids[i];
      }
      // Only one frame is remembered: a marker that was hidden may come back with a new id, and
      // that isn't counted as a change.
      ids_before.swap(ids_now);
      owners_before.swap(owners_now);
    }
    return result;
  }

  std::mt19937 random_{7};
};

// On a trunk and four limbs, which swing about its ends one and a half times a second.
CVector3 PlaceOnRunner(int marker, float time) {
  constexpr float kTrunk[][2] = {{-0.13F, 0}, {0.12F, 0.03F}, {-0.1F, 0.14F}, {0.11F, 0.19F},
                                 {0, 0.27F},  {-0.12F, 0.4F}, {0.14F, 0.37F}, {0.02F, 0.52F}};
  constexpr float kLimb[] = {0.08F, 0.2F, 0.37F, 0.43F, 0.62F, 0.7F, 0.78F};  // metres along it
  if (marker < 8) return {0, 1 + kTrunk[marker][1], kTrunk[marker][0]};
  // Seven markers to a limb after the eight of the trunk make 36. Limbs 0 and 1 hang from a height
  // of 0.95 m, 2 and 3 from 1.45 m.
  const int limb = (marker - 8) / 7;
  const float along = kLimb[(marker - 8) % 7] + 0.01F * static_cast<float>(limb);
  // Limbs on opposite sides are half a swing apart. At 0.8 radians and 3 pi a second, the end of
  // an arm reaches about 6 m/s.
  const float phase = std::numbers::pi_v<float> * (3 * time + static_cast<float>(limb % 2));
  const float angle = 0.8F * std::sin(phase);
  return {along * std::sin(angle), (limb < 2 ? 0.95F : 1.45F) - along * std::cos(angle),
          limb % 2 == 0 ? 0.2F : -0.2F};
}

// They come in one after the other and run past each other.
TEST_F(ContinuityTest, RunnersKeepTheirIdsAtAnyRate) {
  constexpr float kSpeeds[] = {3, -6, 4.5F};  // metres per second
  constexpr int kMarkers = 36;
  const auto truth = [&](float time) {
    std::vector<std::optional<CVector3>> places(3 * kMarkers);
    for (int i = 0; i < std::ssize(places); ++i) {
      const int runner = i / kMarkers;
      if (time < 0.3F * static_cast<float>(runner)) continue;
      // All three are at x = 0 after one second, in lanes 0.7 m apart, so that they pass each
      // other halfway through.
      places[i] = PlaceOnRunner(i % kMarkers, time) +
                  CVector3{kSpeeds[runner] * (time - 1), 0, 0.7F * static_cast<float>(runner)};
    }
    return places;
  };
  for (const float rate : {30.0F, 50.0F, 60.0F, 100.0F, 200.0F}) {
    identities_.Forget();
    const Continuity ids = Watch(rate, truth);
    EXPECT_LT(ids.exchanged * (rate < 50 ? 50 : 200), ids.seen_again) << rate;
    EXPECT_LT(ids.changed * (rate < 50 ? 50 : 100), ids.seen_again) << rate;
  }
}

// A marker that comes into view on a hand goes the hand's way, not that of the arm.
TEST_F(ContinuityTest, HandsFullOfMarkersKeepTheirIds) {
  constexpr int kBody = 36, kHand = 10, kWrists[] = {28, 35};
  const auto truth = [&](float time) {
    const float sine = std::sin(1.5F * time), cosine = std::cos(1.5F * time);
    std::vector<std::optional<CVector3>> places;
    for (int i = 0; i < kBody; ++i) places.push_back(PlaceOnRunner(i, time));
    for (const int wrist : kWrists) {
      for (int i = 0; i < kHand; ++i) {
        // The hand follows the wrist but doesn't swing about the shoulder with it, so its markers,
        // 2.5 to 3 cm apart, move differently from those farther up the arm.
        const CVector3 offset{0.025F * static_cast<float>(i % 5 - 2),
                              -0.03F * static_cast<float>(1 + i / 5), 0};
        places.push_back(PlaceOnRunner(wrist, time) + offset);
      }
    }
    for (auto& place : places) {
      const auto [x, y, z] = *place;
      place = CVector3{x * cosine + z * sine, y, z * cosine - x * sine};
    }
    return places;
  };
  Continuity all;
  for (int take = 0; take < 10; ++take) {
    identities_.Forget();
    const Continuity ids = Watch(60, truth);
    all.seen_again += ids.seen_again;
    all.changed += ids.changed;
  }
  EXPECT_LT(all.changed * 150, all.seen_again) << all.changed;
}

// It comes out from behind somebody whose markers go another way.
TEST_F(MarkerIdentitiesTest, AThrownMarkerKeepsItsIdBesideAPerson) {
  constexpr float kSpeed = 7;  // metres per second
  for (const float rate : {60.0F, 100.0F, 200.0F}) {
    identities_.Forget();
    std::set<int32_t> ids;
    for (int frame = 0; static_cast<float>(frame) < 0.1F * rate; ++frame) {
      const float time = static_cast<float>(frame) / rate;
      std::vector<CVector3> places;
      for (int i = 0; i < 36; ++i) places.push_back(PlaceOnRunner(i, time));
      // Added last, so that back() is its id. It flies past 0.1 m beside the swinging limbs on
      // that side.
      if (frame > 0) places.emplace_back(kSpeed * time - 0.2F, 1.3F, 0.3F);
      const int32_t id = Identify(time, places).back();
      // Seen first in frame 1, it may be lost and numbered anew in frame 2; from then on, the lost
      // one and the new one give its course.
      if (frame > 1) ids.insert(id);  // the first two show where it is heading
    }
    EXPECT_EQ(ids.size(), 1U) << rate;
  }
}

// A ball shows two more of its markers in the moment in which somebody catches it.
TEST_F(MarkerIdentitiesTest, AThingAtRestKeepsItsIdsHoweverItCameThere) {
  constexpr double kStep = 1 / 60.0;  // seconds
  // Sixteen positions of the body on a 0.1 m grid, since it depends on the markers around the ball
  // whose velocity its new ones borrow.
  for (int place = 0; place < 16; ++place) {
    identities_.Forget();
    const CVector3 catcher{0.1F * static_cast<float>(place % 4), 0,
                           0.1F * static_cast<float>(place / 4) - 0.2F};
    std::vector<int32_t> before;
    for (int frame = 0; frame < 9; ++frame) {
      std::vector<CVector3> places;
      for (int i = 0; i < 36; ++i) places.push_back(PlaceOnRunner(i, 0) + catcher);
      if (frame < 3) {
        // Moves by about 6 cm a frame, or 3.6 m/s, and lies still from frame 3 on, when its two
        // companions appear.
        places.emplace_back(0.221F, 1.385F + 0.032F * static_cast<float>(3 - frame),
                            0.005F - 0.051F * static_cast<float>(3 - frame));
      } else {
        places.insert(
            places.end(),
            {{0.221F, 1.385F, 0.005F}, {0.211F, 1.363F, -0.044F}, {0.193F, 1.323F, -0.017F}});
      }
      const std::vector<int32_t> ids = Identify(frame * kStep, places);
      // Ids may still change while borrowed velocities are being corrected, but from frame 6 on
      // they have to stay.
      if (frame > 6) {
        EXPECT_EQ(ids, before) << place;
      }
      before = ids;
    }
  }
}

// A face's markers are hardly farther apart than it moves, and a hidden one's id is nobody else's.
TEST_F(ContinuityTest, AFacesMarkersKeepTheirIds) {
  const auto truth = [](float time) {
    std::vector<std::optional<CVector3>> places;
    for (int i = 0; i < 40; ++i) {
      const auto number = static_cast<float>(i);
      const float radius = 0.013F * std::sqrt(number), angle = 2.4F * number;
      // Spreads the markers about evenly over a disc of 8 cm radius. It sways at up to 1.2 m/s,
      // which is 2.4 cm a frame at 50 a second.
      places.push_back(CVector3{radius * std::cos(angle) + 0.3F * std::sin(4 * time),
                                1.6F + radius * std::sin(angle), 0.2F * time});
    }
    return places;
  };
  for (const float rate : {50.0F, 100.0F, 200.0F}) {
    identities_.Forget();
    const Continuity ids = Watch(rate, truth);
    EXPECT_LT(ids.exchanged * 200, ids.seen_again) << rate;
    EXPECT_LT(ids.changed * 200, ids.seen_again) << rate;
  }
}

}  // namespace
