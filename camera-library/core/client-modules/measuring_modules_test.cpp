// The modules that place markers in space, before one camera.
#include <gtest/gtest.h>

#include <cmath>

#include "camera-library/core/client-modules/linear_wand.h"
#include "camera-library/core/client-modules/projection.h"
#include "camera-library/core/client-modules/vector_module.h"
#include "camera-library/core/client-modules/vector_processing.h"

namespace Vistrel {
namespace {

using Core::Vector3;
using Triple = std::array<Vector3, 3>;

constexpr cPinholeSettings kPinhole{3.84, 2.88, 4.5, 320, 240, 640, 480};
// The focal length of kPinhole in pixels, equal in both directions: 4.5 / 3.84 * 640 and 4.5 /
// 2.88 * 480.
constexpr double kFocalPixels = 750;

// With the usual distances.
const Triple kCapClip{{{0, 60, 93.0399}, {34.8105, 0, 0}, {-34.8105, 0, 0}}};
const Triple kHeadsetClip{{{0, 50, 0}, {0, 5, 45}, {0, -30, 0}}};

// Turned about the vertical, and then moved.
Triple Placed(Triple markers, double degrees, const Vector3& place) {
  // A positive angle turns the z axis towards x: at 90 degrees, (0, 0, 1) becomes (1, 0, 0).
  const double c = std::cos(Core::DegreesToRadians(degrees));
  const double s = std::sin(Core::DegreesToRadians(degrees));
  for (Vector3& p : markers) p = Vector3(c * p.x + s * p.z, p.y, c * p.z - s * p.x) + place;
  return markers;
}

template <typename Module>
void ShowMarkers(Module& module, std::span<const Vector3> markers) {
  module.BeginFrame();
  for (const Vector3& p : markers) {
    // The signs are negative because x points to the image's left and y up, while pixels count
    // right and down: a marker at x = 100, z = 750 appears at 220.
    module.PushMarkerData(static_cast<float>(320 - kFocalPixels * p.x / p.z),
                          static_cast<float>(240 - kFocalPixels * p.y / p.z), 50, 8, 8);
  }
  module.Calculate();
}

Vector3 ResultOf(const cPointModule& module, int i) {
  // Starting from -1 shows that the zeros for an absent result are really written by GetResult.
  float x = -1, y = -1, z = -1;
  module.GetResult(i, x, y, z);
  return {x, y, z};
}

void PushClip(cModuleVectorProcessing& head, int arrangement, const Triple& p) {
  head.PushData(arrangement, p[0].x, p[0].y, p[0].z, p[1].x, p[1].y, p[1].z, p[2].x, p[2].y,
                p[2].z);
}

// Position and angles.
std::pair<Vector3, Vector3> PoseOf(const cModuleVectorProcessing& head) {
  Vector3 position, angles;
  head.GetPosition(position.x, position.y, position.z);
  head.GetOrientation(angles.x, angles.y, angles.z);
  return {position, angles};
}

TEST(ProjectionModule, PlacesAMarkerOnItsRayByItsSize) {
  cModuleProjection module;
  static_cast<cPinholeSettings&>(*module.Settings()) = kPinhole;
  // More markers than fit: the last 88 are dropped.
  for (int i = 0; i < 600; ++i) module.PushMarkerData(20, 140, 78.54f, 0, 0);
  EXPECT_EQ(module.MarkerCount(), 512);
  // Pixel (20, 140) lies 300 left of the principal point and 100 above it. The expected distance
  // is measured along this ray, not along z.
  const Vector3 ray(300, 100, kFocalPixels);
  EXPECT_LT(ResultOf(module, 511).distance(ray / ray.length() * 833.44), 0.01);
  EXPECT_EQ(ResultOf(module, 512), Vector3());
  module.BeginFrame();
  EXPECT_EQ(ResultOf(module, 0), Vector3());
}

TEST(LinearWandModule, MeasuresAMovingWandUnlessItIsIncompleteOrTooSteep) {
  cModuleLinearWand module;
  cLinearWandSettings settings = *module.Settings();
  settings.fx = settings.fy = kFocalPixels, settings.cx = 320, settings.cy = 240;
  module.SetSettings(settings);
  // Of unit length, so the multiples below are true distances. The wand leans out of the image
  // plane by asin(1/3), about 19.5 degrees, which is between the limits of 10 and 60 used below.
  const Vector3 along = Vector3(2, 2, 1) / 3;
  Triple wand;
  // Also stores the wand it returns, for the comparisons and for the incomplete frame at the end.
  const auto wave = [&](int frame) {
    const Vector3 end(-100 + 2 * frame, -60 + frame, 900);
    return wand = {end, end + along * 81.813, end + along * 140.893};
  };
  // The tracker gets thirty frames to find the wand; only the last is judged.
  for (int frame = 0; frame < 30; ++frame) ShowMarkers(module, wave(frame));
  ASSERT_TRUE(module.IsValidSolution());
  Vector3 a, b, c;
  module.GetResult(a.x, a.y, a.z, b.x, b.y, b.z, c.x, c.y, c.z);
  // The first end is the farther one: 81.813 from the middle marker, against 59.08 for the other.
  EXPECT_LT(a.distance(wand[0]) + b.distance(wand[1]) + c.distance(wand[2]), 0.1);

  module.Settings()->maximumAngle = 10;
  ShowMarkers(module, wave(30));
  EXPECT_FALSE(module.IsValidSolution());
  module.Settings()->maximumAngle = 60;
  ShowMarkers(module, wave(31));
  EXPECT_TRUE(module.IsValidSolution());
  ShowMarkers(module, std::span(wand).first(2));
  EXPECT_FALSE(module.IsValidSolution());
}

TEST(VectorModule, SolvesAMovingClipToItsDistancesAndItsPlace) {
  const std::unique_ptr<cModuleVector> module(cModuleVector::Create());
  module->SetSettings({kPinhole});
  int solved = 0;
  Triple clip;
  for (int frame = 0; frame < 60; ++frame) {
    clip = Placed(kCapClip, frame * 0.3, {-60.0 + 2 * frame, -20, 550.0 + frame});
    ShowMarkers(*module, clip);
    // Frames without a solution are passed over here, but the count below allows at most 14 of the
    // 60.
    if (module->MarkerCount() == 0) continue;
    ++solved;
    const Triple p{ResultOf(*module, 0), ResultOf(*module, 1), ResultOf(*module, 2)};
    // The distances are held to a closer tolerance than the places, because the solution is fitted
    // to them.
    EXPECT_NEAR(p[0].distance(p[1]), 116.052, 0.001);
    EXPECT_NEAR(p[0].distance(p[2]), 116.052, 0.001);
    EXPECT_NEAR(p[1].distance(p[2]), 69.621, 0.001);
    for (int i = 0; i < 3; ++i) EXPECT_LT(p[i].distance(clip[i]), 0.5) << frame;
  }
  EXPECT_GT(solved, 45);
  float x = 0, y = 0;
  module->Get2DMarker(1, x, y);
  // The image point of marker 1 belongs to the last frame, as clip does after the loop.
  EXPECT_NEAR(x, 320 - kFocalPixels * clip[1].x / clip[1].z, 0.001);

  cModuleVectorProcessing head;
  head.PushData(module.get());
  EXPECT_EQ(head.MarkerCount(), 8);
  // The principal point, straight ahead of the camera. The projected point is appended behind the
  // clip's three results.
  module->Project(320, 240, 500);
  EXPECT_EQ(ResultOf(*module, 3), Vector3(0, 0, 500));

  module->SetSettings({});  // no camera, and so nothing finite
  ShowMarkers(*module, clip);
  module->Project(1, 1, 500);
  EXPECT_EQ(module->MarkerCount(), 0);
  module->SetSettings({kPinhole});
  // Two markers make no clip. The head, which had eight results, must lose them when it is given a
  // module without any; a sum of 0 means that both counts are 0.
  ShowMarkers(*module, std::span(clip).first(2));
  head.PushData(module.get());
  EXPECT_EQ(module->MarkerCount() + head.MarkerCount(), 0);
}

TEST(VectorProcessing, ScalesThePoseRelativeToTheRecentredOne) {
  const Vector3 place(10, -20, 600);
  for (const auto& [arrangement, clip] : {std::pair{0, kCapClip}, {1, kHeadsetClip}}) {
    SCOPED_TRACE(arrangement);
    cModuleVectorProcessing head;
    PushClip(head, arrangement, Placed(clip, 0, place));
    // Makes the pose just pushed the neutral one, to which the following poses are relative.
    head.Recenter();
    PushClip(head, arrangement, Placed(clip, 0, place + Vector3(1, 2, -3)));
    // The movement (1, 2, -3) comes out four times as large.
    EXPECT_LT(PoseOf(head).first.distance({4, 8, -12}), 0.01);
    EXPECT_LT(PoseOf(head).second.length(), 0.01);

    PushClip(head, arrangement, Placed(clip, 50, place));
    const auto turned = PoseOf(head);
    // Four times 50 is 200 degrees, which is given as -160.
    EXPECT_LT(turned.second.distance({-160, 0, 0}), 0.01);
    // The display shows the neutral clip twice as large, turned by the scaled angle.
    const Triple shown = Placed(clip, -160, {});
    // Differences between markers leave open where the display places the clip.
    EXPECT_LT((ResultOf(head, 4) - ResultOf(head, 6)).distance((shown[0] - shown[2]) * 2), 0.01);
    EXPECT_LT(ResultOf(head, 7).distance(ResultOf(head, 3) + turned.first), 0.01);

    // Points on one line determine no orientation. The results go, but the last pose stays.
    PushClip(head, arrangement, {{{0, 0, 1}, {0, 0, 2}, {0, 0, 3}}});
    EXPECT_EQ(head.MarkerCount(), 0);
    EXPECT_EQ(PoseOf(head), turned);
  }
}

TEST(VectorProcessing, LetsASubclassFilterThePoseAndLeavesOutWhatIsNotWanted) {
  struct Nodding : cModuleVectorProcessing {
    void Smooth(float, float, float third, float, double& x, double&, double&, double&,
                double& angle2, double&) override {
      x += third;
      angle2 += 5;
    }
  } head;
  // With these settings three results remain of the eight that a clip gave with the default ones.
  head.Settings()->rotatePosition = head.Settings()->headPoint = false;
  head.Settings()->clearBeforeDisplay = true;
  PushClip(head, 2, kCapClip);  // no clip's arrangement: the head is at the origin
  // The 5 degrees added in Smooth come out as 20, so the filter works on the pose before it is
  // scaled.
  EXPECT_EQ(PoseOf(head), std::pair(Vector3(4, 200, -1800), Vector3(0, 20, 0)));
  EXPECT_EQ(head.MarkerCount(), 3);
}

}  // namespace
}  // namespace Vistrel
