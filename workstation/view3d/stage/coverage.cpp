/*
 * Samples space on a grid of cells to find what enough cameras see, and wraps the covered cells in
 * a mesh. ViewPyramid turns a camera into an apex and four edge directions in the world; Coverage
 * tests each cell's centre against the four side planes and keeps one flag per cell. IsCovered
 * finds a flag by its position, so its formula depends on the order in which ForEachCell visits
 * the cells.
 */
#include "workstation/view3d/stage/coverage.h"

#include <algorithm>

#include "workstation/data/scene/camera_base.h"

namespace {

constexpr int kCellsAcross = 40;  // along x and along z
constexpr int kCellsUp = 20;
constexpr float kCellSize = 0.125f;

void ForEachCell(const auto& visit) {
  for (int z = 0; z < kCellsAcross; ++z) {
    for (int y = 0; y < kCellsUp; ++y) {
      for (int x = 0; x < kCellsAcross; ++x) visit(x, y, z);
    }
  }
}

// A place within a cell, from 0 to 1 on each axis, in the grid's space.
CVector3 PlaceInCell(int x, int y, int z, const CVector3& within) {
  // Puts x and z between -2.5 and 2.5, and y between 0 and 2.5.
  constexpr int kMiddle = kCellsAcross / 2;
  return CVector3{x - kMiddle + within.x, y + within.y, z - kMiddle + within.z} * kCellSize;
}

struct CellFace {
  int outwards[3];
  CVector3 strip[4];
};
constexpr CellFace kCellFaces[] = {
    {{0, 0, -1}, {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}}},
    {{0, 0, 1}, {{1, 0, 1}, {1, 1, 1}, {0, 0, 1}, {0, 1, 1}}},
    {{-1, 0, 0}, {{0, 0, 1}, {0, 1, 1}, {0, 0, 0}, {0, 1, 0}}},
    {{1, 0, 0}, {{1, 0, 0}, {1, 1, 0}, {1, 0, 1}, {1, 1, 1}}},
    {{0, 1, 0}, {{0, 1, 0}, {0, 1, 1}, {1, 1, 0}, {1, 1, 1}}},
    {{0, -1, 0}, {{1, 0, 0}, {1, 0, 1}, {0, 0, 0}, {0, 0, 1}}},
};

CMatrix4 PlaceGrid(std::span<const ViewPyramid> cameras, CaptureSpace space) {
  if (space != CaptureSpace::kFacial) return {};
  constexpr float kHighestFloor = 10;  // metres
  // The starting value doubles as a mark for no cameras, which puts the grid at height 0. Cameras
  // at 1.2 and 0.9 put it at 0.9.
  float lowest = kHighestFloor;
  for (const ViewPyramid& camera : cameras) lowest = std::min(lowest, camera.apex.y);
  return CMatrix4::Scaling({0.25f, 0.4f, 0.25f}) *
         CMatrix4::Translation({0, lowest < kHighestFloor ? lowest : 0, 0});
}

}  // namespace

ViewPyramid::ViewPyramid(const CCameraBase& camera) : apex(camera.position) {
  const CMatrix4 world_from_camera = camera.view.Inverse();
  const auto& lens = camera.projection.m;
  const auto through = [&](float across, float down) {
    const float x = across + camera.principal_offset_x / camera.image_width;
    const float y = down + camera.principal_offset_y / camera.image_height;
    const float up = (1 - 2 * y) / lens[1][1];
    const float right = (2 * x - 1) / lens[0][0] + lens[1][0] * up;
    return Normalized(TransformNormal({right, up, 1}, world_from_camera));
  };
  edges = {through(0, 0), through(1, 0), through(1, 1), through(0, 1)};
}

// Points outwards only because the edges run clockwise: in the camera's space (-1, 1, 1) and (1,
// 1, 1) give a normal along (0, 2, -2), away from the view axis (0, 0, 1).
CVector3 ViewPyramid::GetSideNormal(int edge) const {
  return Normalized(Cross(edges[edge], edges[(edge + 1) % 4]));
}

Coverage::Coverage(std::span<const ViewPyramid> cameras, int least_cameras, float range,
                   CaptureSpace space)
    : world_from_grid_(PlaceGrid(cameras, space)) {
  struct Sight {
    CVector3 apex;
    CVector3 sides[4];
  };
  std::vector<Sight> sights;
  for (const ViewPyramid& camera : cameras) {
    Sight& sight = sights.emplace_back(camera.apex);
    for (int edge = 0; edge < 4; ++edge) sight.sides[edge] = camera.GetSideNormal(edge);
  }
  ForEachCell([&](int x, int y, int z) {
    const CVector3 centre =
        TransformPoint(PlaceInCell(x, y, z, {0.5f, 0.5f, 0.5f}), world_from_grid_);
    int seen_by = 0;
    for (const auto& [apex, sides] : sights) {
      // With a least count of 0 this ends at once and every cell is covered.
      if (seen_by >= least_cameras) break;
      const CVector3 away = centre - apex;
      // All four planes pass through the apex, so being strictly inside each also rules out places
      // behind the camera.
      seen_by += away.SquaredLength() < range * range && Dot(away, sides[0]) < 0 &&
                 Dot(away, sides[1]) < 0 && Dot(away, sides[2]) < 0 && Dot(away, sides[3]) < 0;
    }
    covered_.push_back(seen_by >= least_cameras);
  });
}

int Coverage::GetCellCount() const { return static_cast<int>(std::ranges::count(covered_, true)); }

bool Coverage::IsCovered(int x, int y, int z) const {
  const bool inside =
      x >= 0 && x < kCellsAcross && y >= 0 && y < kCellsUp && z >= 0 && z < kCellsAcross;
  // Cell (1, 2, 3) is at 1 + 40 * (2 + 20 * 3) = 2481. The range check has to come first, as x =
  // 40 would land in the next row.
  return inside && covered_[x + kCellsAcross * (y + kCellsUp * z)];
}

gfx::Mesh Coverage::MakeSurface() const {
  std::vector<gfx::Vertex> vertices;
  std::vector<std::uint32_t> indices;
  ForEachCell([&](int x, int y, int z) {
    if (!IsCovered(x, y, z)) return;
    for (const auto& [out, strip] : kCellFaces) {
      // A face between two covered cells is left out; at the grid's border the neighbour counts as
      // uncovered, which closes the surface.
      if (IsCovered(x + out[0], y + out[1], z + out[2])) continue;
      const CVector3 normal(out[0], out[1], out[2]);
      gfx::AppendStrip(indices, std::ssize(vertices), 4);
      for (const CVector3& corner : strip)
        vertices.push_back({PlaceInCell(x, y, z, corner), normal});
    }
  });
  gfx::Mesh surface(std::move(vertices));
  surface.AddSubset(indices);
  return surface;
}
