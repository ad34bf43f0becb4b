/*
 * Checks a mesh's ray hits, bounds and handling of bad indices on the small scene that TwoWalls
 * builds. Nearly all rays run along z, so the expected distances follow from the walls' z.
 */
#include "workstation/gfx/mesh.h"

#include <gtest/gtest.h>

namespace gfx {
namespace {

// Subset 0 is a square at z = 3 and a triangle at z = 1; subset 1 is the square alone.
Mesh TwoWalls() {
  Mesh mesh({{{-1, 1, 3}},
             {{1, 1, 3}},
             {{1, -1, 3}},
             {{-1, -1, 3}},
             {{0, 0, 1}},
             {{0, 1, 1}},
             {{1, 0, 1}}});
  std::vector<std::uint32_t> square;
  AppendFan(square, 0, 4);
  std::vector<std::uint32_t> both = square;
  AppendTriangles(both, 4, 3);
  mesh.AddSubset(both);
  mesh.AddSubset(square);
  return mesh;
}

TEST(Mesh, IsHitFromEitherSideInLengthsOfTheDirection) {
  // Distances count steps of the direction: z = 3 at 2 a step is 1.5, and from z = 5 back to 3 at
  // 0.5 a step is 4. The ray along the square lies in its plane, which counts as a miss.
  const struct {
    const char* what;
    int subset;
    CVector3 origin, direction;
    std::optional<float> distance;
  } cases[] = {
      {"the nearer of two", 0, {0.25f, 0.25f, 0}, {0, 0, 1}, 1},
      {"only its subset", 1, {0.25f, 0.25f, 0}, {0, 0, 1}, 3},
      {"beside the triangle", 0, {0.75f, 0.75f, 0}, {0, 0, 2}, 1.5f},
      {"from behind", 0, {0.25f, 0.25f, 5}, {0, 0, -0.5f}, 4},
      {"away from it", 0, {0.25f, 0.25f, 5}, {0, 0, 1}, {}},
      {"along it", 0, {-5, 0, 3}, {1, 0, 0}, {}},
      {"past it", 0, {2, 0, 0}, {0, 0, 1}, {}},
      {"no such subset", 2, {0.25f, 0.25f, 0}, {0, 0, 1}, {}},
  };
  const Mesh mesh = TwoWalls();
  for (const auto& c : cases) {
    EXPECT_EQ(mesh.Hit(c.subset, c.origin, c.direction), c.distance) << c.what;
  }
}

TEST(Mesh, BoundsAndHitsFollowReplacedVertices) {
  Mesh mesh = TwoWalls();
  std::vector<Vertex> moved = mesh.GetVertices();
  for (Vertex& vertex : moved) vertex.position.z += 10;
  ASSERT_TRUE(mesh.ReplaceVertices(moved));
  // Too few vertices must change nothing, so the checks below still see the moved ones.
  EXPECT_FALSE(mesh.ReplaceVertices(std::span(moved).first(3)));
  EXPECT_EQ(mesh.GetBounds().least, (CVector3{-1, -1, 11}));
  EXPECT_EQ(mesh.GetBounds().most, (CVector3{1, 1, 13}));
  EXPECT_EQ(mesh.Hit(1, {0.5f, 0, 0}, {0, 0, 1}), 13);
}

TEST(Mesh, LeavesOutATriangleWithAMissingCorner) {
  Mesh mesh = TwoWalls();
  // The first triangle names a missing vertex, and the last index has no partners. Only 0 1 2
  // remains, half of the square at z = 3.
  const int subset = mesh.AddSubset(std::vector<std::uint32_t>{4, 5, 1'000'000, 0, 1, 2, 3});
  EXPECT_EQ(mesh.Hit(subset, {0.25f, 0.25f, 0}, {0, 0, 1}), 3);
}

}  // namespace
}  // namespace gfx
