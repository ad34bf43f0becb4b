/*
 * Checks camera rays and the markers that stand where such rays cross. RayTo aims a ray from a
 * camera's origin at a known place, so the right position is known in advance and ExpectNear can
 * compare it with the computed one. Tests that need the marker to move add rays through AddRay;
 * those that need position and mask left alone add them straight to the ray set.
 */
#include "workstation/data/scene/marker_3d.h"

#include <gtest/gtest.h>

#include "workstation/data/scene/marker_set_3d.h"

namespace {

std::shared_ptr<CMarkerRay> RayTo(const CVector3& target, int camera, const CVector3& origin) {
  // The direction is three times the way to the target, so geometry that took it for a unit vector
  // would give wrong points.
  auto ray = std::make_shared<CMarkerRay>(origin, (target - origin) * 3);
  ray->camera = camera;
  ray->SetId(100 + camera);
  return ray;
}

void ExpectNear(const CVector3& a, const CVector3& b) {
  EXPECT_LT(Distance(a, b), 1e-5F) << a.x << " " << a.y << " " << a.z;
}

TEST(MarkerRay, FindsTheNearestPointsOfSkewLines) {
  // They pass each other at a distance of 2, the second one behind its origin.
  const CMarkerRay along_x({-5, 0, 0}, {4, 0, 0});
  // Starts at z = 3 and points away from z = 0, so its nearest point has to lie behind its origin.
  const CMarkerRay along_z({1, 2, 3}, {0, 0, 0.5F});
  ExpectNear(along_x.ClosestPointToRay(along_z), {1, 0, 0});
  ExpectNear(along_z.ClosestPointToRay(along_x), {1, 2, 0});
  ExpectNear(along_x.ClosestPointTo({-7, 1, 1}), {-7, 0, 0});

  const CMarkerRay backward({9, 9, 9}, {-1, 0, 0});
  EXPECT_TRUE(along_x.IsParallelTo(backward));
  EXPECT_EQ(along_x.ClosestPointToRay(backward), CVector3());
  EXPECT_TRUE(along_x.IsParallelTo(CMarkerRay({1, 1, 1}, {})));
}

TEST(Marker, StandsWhereItsRaysMeet) {
  const CVector3 place = {0.5F, 1, 2};
  C3DMarker marker(7, {9, 9, 9});
  EXPECT_TRUE(marker.AddRay(RayTo(place, 1, {4, 2, 0})));
  EXPECT_EQ(marker.position, CVector3(9, 9, 9)) << "one ray says nothing";
  EXPECT_TRUE(marker.AddRay(RayTo(place, 3, {-4, 2, 0})));
  ExpectNear(marker.position, place);
  EXPECT_TRUE(marker.AddRay(RayTo(place, 34, {0, 3, -4})));
  // Camera 3 already has a ray. If this one were taken, its target (8, 8, 8) would pull the marker
  // off its place.
  EXPECT_FALSE(marker.AddRay(RayTo({8, 8, 8}, 3, {0, 3, 4})));
  ExpectNear(marker.position, place);

  marker.UpdateCameraMask();
  EXPECT_EQ(marker.camera_mask, 7U) << "camera 34 has the bit of camera 2";
}

TEST(Marker, ParallelRaysDontMoveIt) {
  const CVector3 place = {0.5F, 1, 2};
  C3DMarker marker(7, place);
  const auto ray = RayTo(place, 1, {4, 2, 0});
  marker.AddRay(ray);
  auto parallel = std::make_shared<CMarkerRay>(*ray);
  parallel->origin += CVector3{0, 0.01F, 0};
  parallel->camera = 2;
  marker.AddRay(parallel);
  EXPECT_EQ(marker.position, place);
  // The rays of cameras 1 and 2 have no halfway point. Counting their zero point as one of three
  // would pull the mean about 0.76 m towards the origin.
  marker.AddRay(RayTo(place, 3, {-4, 2, 0}));
  EXPECT_LT(Distance(marker.position, place), 0.02F) << "only the pairs that cross count";
}

TEST(Marker, ClonesHaveRaysOfTheirOwn) {
  C3DMarker marker(7, {1, 2, 3}, 5U);
  marker.user_value = 11;
  marker.rays.Add(RayTo({}, 1, {4, 2, 0}));
  const auto clone = marker.Clone();
  marker.rays.GetAt(0)->origin = {};
  marker.RemoveRay(0);

  EXPECT_EQ(clone->GetId(), 7);
  EXPECT_EQ(clone->position, CVector3(1, 2, 3));
  EXPECT_EQ(clone->user_value, 11);
  EXPECT_EQ(clone->camera_mask, 5U);
  ASSERT_EQ(clone->rays.GetCount(), 1);
  EXPECT_EQ(clone->rays.GetAt(0)->origin, CVector3(4, 2, 0));
}

TEST(Marker, SharedRaysGoToTheMarkerWithTheBetterClaim) {
  const CVector3 first_place = {0, 1, 0};
  const CVector3 second_place = {0.1F, 1, 0};
  C3DMarkerSet near_second;
  // 1 cm from the second place and 11 cm from the first, so only the second marker is within the 2
  // cm.
  near_second.Add(std::make_shared<C3DMarker>(1, CVector3{0.11F, 1, 0}));
  C3DMarkerSet far_away;
  far_away.Add(std::make_shared<C3DMarker>(1, CVector3{5, 1, 0}));

  struct Case {
    const char* what;
    const C3DMarkerSet* reference;
    int more_rays_of_first;
    CVector3 origin;  // of the shared ray
    bool first_keeps_it;
  };
  const Case cases[] = {
      {"more rays", nullptr, 2, {3, 1, 0}, true},
      {"more rays, the reference is too far", &far_away, 2, {3, 1, 0}, true},
      {"near a marker of the reference", &near_second, 2, {3, 1, 0}, false},
      {"as many rays, the second is nearer to the camera", nullptr, 1, {3, 1, 0}, false},
      {"as many rays, the first is nearer to the camera", nullptr, 1, {-3, 1, 0}, true},
  };
  for (const Case& c : cases) {
    C3DMarker first(1, first_place);
    C3DMarker second(2, second_place);
    // The shared ray runs along x through both places. From x = 3 the first is 3 m away and the
    // second 2.9 m; from x = -3 it is 3 m against 3.1 m.
    const auto shared = RayTo(first_place, 1, c.origin);
    first.rays.Add(shared);
    second.rays.Add(std::make_shared<CMarkerRay>(*shared));
    // The second marker ends up with two rays, so 2 here means three against two, and 1 means a
    // tie.
    for (int i = 0; i < c.more_rays_of_first; ++i) {
      first.rays.Add(RayTo(first_place, 2 + i, {0, 3, 3.0F + static_cast<float>(i)}));
    }
    second.rays.Add(RayTo(second_place, 8, {0, 3, -3}));

    first.ResolveSharedRays(second, c.reference);
    EXPECT_EQ(first.rays.FindRay(1) != nullptr, c.first_keeps_it) << c.what;
    EXPECT_EQ(second.rays.FindRay(1) != nullptr, !c.first_keeps_it) << c.what;
    EXPECT_NE(second.rays.FindRay(8), nullptr) << c.what;
  }
}

}  // namespace
