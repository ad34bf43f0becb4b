#include "workstation/reconstruction/marker_identities.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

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
  EXPECT_THAT(Identify(0.03F, {{0, 1.06F, 0.03F}}), ElementsAre(1001));
  ASSERT_EQ(expected_.size(), 2U);
  EXPECT_LT(Distance(expected_[0], {0, 1.06F, 0.03F}), 1e-5F);

  Identify(0.2F, {{0, 1, 0}});
  EXPECT_TRUE(expected_.empty()) << "after a long gap";
  Identify(0.19F, {{0, 1, 0}});
  EXPECT_TRUE(expected_.empty()) << "backwards";
}

TEST_F(MarkerIdentitiesTest, ExpectsThemAsWellAfterADayOfRunning) {
  constexpr double kDay = 24 * 3600;
  constexpr float kSpeed = 4;  // metres per second, as a runner's
  for (int frame = 0; frame < 100; ++frame) {
    const double time = frame / 120.0;
    const CVector3 place{kSpeed * static_cast<float>(time), 1, 0};
    EXPECT_THAT(Identify(kDay + time, {place}), ElementsAre(1001));
    if (frame < 2) continue;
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

}  // namespace
