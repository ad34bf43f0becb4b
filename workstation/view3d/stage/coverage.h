#pragma once

#include <array>
#include <span>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/base/math3d.h"
#include "workstation/gfx/mesh.h"

class CCameraBase;

// What a calibrated camera sees, without the distortion of its lens.
struct ViewPyramid {
  explicit ViewPyramid(const CCameraBase& camera);

  // Of the side from this edge to the next, pointing outwards.
  CVector3 GetSideNormal(int edge) const;

  CVector3 apex;
  // Of length 1, through the image's corners: clockwise from the upper left one.
  std::array<CVector3, 4> edges;
};

// The region that enough cameras see, on a grid of 40 x 20 x 40 cells. In the grid's own space a
// cell is a cube of 0.125, and the grid stands on the middle of the floor.
class Coverage {
 public:
  // A cell is covered when at least `least_cameras` see its centre from less than `range` metres.
  Coverage(std::span<const ViewPyramid> cameras, int least_cameras, float range,
           CaptureSpace space);

  // For a face the grid is smaller, and begins at the height of the lowest camera.
  const CMatrix4& GetWorldFromGrid() const { return world_from_grid_; }
  int GetCellCount() const;
  // The faces between covered cells and all else, four vertices each, in the grid's space.
  gfx::Mesh MakeSurface() const;

 private:
  // False outside the grid.
  bool IsCovered(int x, int y, int z) const;

  CMatrix4 world_from_grid_;
  std::vector<bool> covered_;  // x runs fastest, then y
};
