/*
 * Checks that a Face keeps its cap markers in one rigid shape while the lower lip first rests and
 * then moves away smoothly, for three marker counts.
 */
#include "tools/simulated-cameras/face.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace simulated_cameras {
namespace {

TEST(Face, HoldsStillAndThenOpensItsJawUnderARigidCapWithoutAJump) {
  const auto distance = [](Vector3 a, Vector3 b) { return std::sqrt(Dot(a - b, a - b)); };
  for (const int markers : {23, 33, 37}) {
    const Face face{.markers = markers, .centre = {0, 0.8, 0}, .heading = 1};
    const std::vector<std::string> names = face.MarkerNames();
    ASSERT_EQ(std::ssize(names), markers + 4);
    const auto lip = std::ranges::find(names, "LLowerLip") - names.begin();
    const std::vector<Vector3> rest = face.MarkersAt(0);
    EXPECT_EQ(distance(face.MarkersAt(0.39 / face.acts)[lip], rest[lip]), 0);

    double widest = 0;
    constexpr double kFrame = 1.0 / 8192;
    // The loop runs a tenth past 1 / acts, so that a jump at that point would show too.
    for (double loop = 0; loop < 1.1 / face.acts; loop += kFrame) {
      const std::vector<Vector3> now = face.MarkersAt(loop);
      ASSERT_NEAR(distance(now[0], now[3]), distance(rest[0], rest[3]), 1e-9);
      ASSERT_LT(distance(now[lip], face.MarkersAt(loop + kFrame)[lip]), 0.002) << loop;
      // A distance between two markers doesn't change when the whole face moves, so only the jaw's
      // opening counts.
      widest = std::max(widest, distance(now[2], now[lip]) - distance(rest[2], rest[lip]));
    }
    EXPECT_NEAR(widest, 0.014, 0.002);
  }
}

}  // namespace
}  // namespace simulated_cameras
