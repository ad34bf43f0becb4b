/*
 * Checks scenes mostly the way they arrive, as JSON text that goes through ReadScene. Helpers wrap
 * a few cameras and further keys into a whole document, and the tests then compare positions
 * between frames, hold the default scene's person against a field of view, or look for a phrase in
 * the error. The test of a body's pose needs no text and builds the Body itself.
 */
#include "tools/simulated-cameras/scene.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <sstream>
#include <stdexcept>

#include "tools/simulated-cameras/default_scene.h"

namespace simulated_cameras {
namespace {

constexpr char kCamera[] =
    R"({"serial": 7, "position": [0, 1, -5], "right": [1, 0, 0], "up": [0, 1, 0],
        "forward": [0, 0, 1]})";

Scene Read(const std::string& text) {
  std::istringstream stream(text);
  return ReadScene(stream);
}

// `rest` lands inside the document's braces, right after the cameras, so it has to begin with a
// comma.
std::string SceneText(const std::string& cameras, const std::string& rest = "") {
  std::ostringstream text;
  text << "{\"cameras\": [" << cameras << "]" << rest << "}";
  return text.str();
}

double Distance(Vector3 a, Vector3 b) { return std::sqrt(Dot(a - b, a - b)); }

TEST(Scene, MotionHasNoJumpWhereFrameNumbersStartAgain) {
  const Scene scene = Read(SceneText(kCamera, R"(, "loop": 4096, "items": [
      {"name": "walker", "person": "walk"},
      {"name": "wand", "markers": [[0, 0, 0], [0.5, 0, 0]], "reach": [1, 1, 1],
       "cycles": [3, 4, 5], "turns": [1, 2, 3]}])"));
  // The first is followed by frame 0, the last by the start of the next loop, and 1000 is an
  // ordinary frame for comparison.
  for (std::uint32_t frame : {kFrameNumbers - 1, 1000u, 4095u}) {
    const std::vector<Marker> now = scene.MarkersAt(frame);
    const std::vector<Marker> next = scene.MarkersAt((frame + 1) % kFrameNumbers);
    ASSERT_EQ(now.size(), 38u);
    for (std::size_t i = 0; i < now.size(); ++i) {
      // The wand's fastest axis sways 5 times in 4096 frames over 1 metre, which is less than
      // 0.008 metres per frame, so 0.1 leaves ample room.
      EXPECT_LT(Distance(now[i].position, next[i].position), 0.1) << *now[i].name;
    }
    // The walker's 36 markers come first, so these two are the wand's, which must stay half a
    // metre apart.
    EXPECT_NEAR(Distance(now[36].position, now[37].position), 0.5, 1e-9);
  }
}

TEST(Scene, ThePoseOfABodyPutsItsMarkersWhereTheyAre) {
  const Body body{.markers = {{0.1, 0.2, -0.3}},
                  .centre = {1, 2, 3},
                  .reach = {1, 1, 1},
                  .cycles = {3, 4, 5},
                  .turns = {1, 2, 3}};
  const auto cross = [](Vector3 a, Vector3 b) {
    return Vector3{a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
  };
  for (double loop : {0.07, 0.31, 0.9}) {
    const Quaternion q = QuaternionOfZXY(body.AnglesAt(loop));
    const Vector3 axis{q.x, q.y, q.z};
    const Vector3 p = body.markers[0];
    // Turns p by the quaternion without a matrix. The result agrees with RotateAboutZXY only if
    // both apply the three angles in the same order.
    const Vector3 turned = p + 2 * cross(axis, cross(axis, p) + q.w * p);
    EXPECT_LT(Distance(body.OriginAt(loop) + turned, body.MarkersAt(loop)[0]), 1e-12);
  }
}

// That looks from (0, 0.8, -3) along z, over 40 degrees from top to bottom, and is hardly wider.
TEST(DefaultScene, ItsPersonNeverLeavesTheWorkstationsFirstView) {
  const Scene scene = Read(kDefaultScene);
  for (std::uint32_t frame = 0; frame < scene.loop; frame += 16) {
    for (const Marker& marker : scene.MarkersAt(frame)) {
      if (!marker.name->starts_with("person/")) continue;
      const Vector3& place = marker.position;
      // 0.349 radians are 20 degrees, half of the view. At z = 0, 3 metres away, a marker may be
      // 1.09 metres off the middle.
      const double reach = std::tan(0.349) * (place.z + 3);
      ASSERT_LT(std::max(std::abs(place.x), std::abs(place.y - 0.8)), reach) << frame;
    }
  }
}

TEST(Scene, SaysWhatIsWrongWithAScene) {
  constexpr char kSkewed[] =
      R"({"serial": 7, "position": [0, 1, -5], "right": [1, 0, 0], "up": [0, 1, 0.2],
          "forward": [0, 0, 1]})";
  std::string twins = kCamera;
  twins.append(",").append(kCamera);
  const std::pair<std::string, const char*> cases[] = {
      {SceneText(twins), "serial 7"},
      {SceneText(kSkewed), "unit vectors"},
      {SceneText("", ", \"loop\": 1000"), "power of two"},
      {SceneText("{\"serial\": 7}"), "position"},
      {"{\"cameras\": [", "parse"},
  };
  for (const auto& [text, reason] : cases) {
    try {
      Read(text);
      // Reached only when Read accepts a text that it should refuse.
      ADD_FAILURE() << text;
    } catch (const std::runtime_error& error) {
      EXPECT_NE(std::string(error.what()).find(reason), std::string::npos) << error.what();
    }
  }
}

}  // namespace
}  // namespace simulated_cameras
