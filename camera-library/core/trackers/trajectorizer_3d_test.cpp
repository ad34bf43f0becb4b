/*
 * Runs rows of markers along the x axis and checks which identity each one gets, how ties and
 * rival claims end, and where markers are expected next.
 */
#include "camera-library/core/trackers/trajectorizer_3d.h"

#include <gtest/gtest.h>

#include <vector>

namespace Core {
namespace {

// Runs one frame of markers along the x axis and returns their identities in the same order.
std::vector<int> RunFrame(cTrajectorizer3D& trajectorizer, const std::vector<float>& xs,
                          float z = 0) {
  trajectorizer.BeginFrame();
  for (const float x : xs) trajectorizer.AddPoint(x, 0, z, 1, 0);
  trajectorizer.Process();
  std::vector<int> ids;
  for (int i = 0; i < trajectorizer.GetMarkerCount(); ++i) {
    ids.push_back(trajectorizer.GetMarker(i).id);
  }
  return ids;
}

TEST(Trajectorizer3D, IdentitiesStartAt1001AndFollowTheMarkers) {
  cTrajectorizer3D trajectorizer;
  EXPECT_EQ(RunFrame(trajectorizer, {1, 2}), (std::vector{1001, 1002}));
  EXPECT_EQ(RunFrame(trajectorizer, {2.04f, 1.04f}), (std::vector{1002, 1001}));
  // The marker at 1.04 moves by 0.04 and is expected at 1.08, so 1.2 is beyond the gate of 0.05
  // and gets a new identity.
  EXPECT_EQ(RunFrame(trajectorizer, {2.08f, 1.2f}), (std::vector{1002, 1003}));
  // The new identity replaces 1002 in the current frame, so the next frame carries it on.
  trajectorizer.AssignNewID(0);
  EXPECT_EQ(trajectorizer.GetMarker(0).id, 1004);
  // Only x and y have a gate.
  EXPECT_EQ(RunFrame(trajectorizer, {2.12f}, 5), std::vector{1004});
}

TEST(Trajectorizer3D, FirstMarkerKeepsItsClaim) {
  cTrajectorizer3D trajectorizer;
  RunFrame(trajectorizer, {1});
  // 1.01 is nearer to 1, but 1.02 comes first and keeps the claim.
  EXPECT_EQ(RunFrame(trajectorizer, {1.02f, 1.01f}), (std::vector{1001, 1002}));
}

TEST(Trajectorizer3D, OfTwoThatAreEquallyNearTheFirstGoesOn) {
  // Multiples of 1/64 are exact in binary, so both distances are exactly 0.015625 and the tie is
  // real. Either order must continue the marker that was added first.
  for (const std::vector<float>& before : {std::vector{1.03125f, 1.0f}, {1.0f, 1.03125f}}) {
    cTrajectorizer3D trajectorizer;
    RunFrame(trajectorizer, before);
    EXPECT_EQ(RunFrame(trajectorizer, {1.015625f}), std::vector{1001});
  }
}

TEST(Trajectorizer3D, TestLocationLooksWhereMarkersAreGoing) {
  cTrajectorizer3D trajectorizer;
  RunFrame(trajectorizer, {1});
  RunFrame(trajectorizer, {1.04f});
  // The marker is expected at 1.08. 1.12 is 0.04 away and within the gate; 1.02 is 0.06 away and
  // outside, although the marker is at 1.04 now.
  EXPECT_TRUE(trajectorizer.TestLocation(1.12f, 0, 0));
  EXPECT_FALSE(trajectorizer.TestLocation(1.02f, 0, 0));
  // 0.09 squared is 0.0081, below the limit of 0.01; 0.11 squared is 0.0121, above it.
  EXPECT_TRUE(trajectorizer.TestLocation(1.08f, 0, 0.09f));
  EXPECT_FALSE(trajectorizer.TestLocation(1.08f, 0, 0.11f));
}

}  // namespace
}  // namespace Core
