#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/gfx/material.h"
#include "workstation/gfx/stamp.h"

namespace gfx {

struct Vertex {
  CVector3 position;
  CVector3 normal{0, 1, 0};   // of any length
  Colour colour{1, 1, 1, 1};  // counts with Style::vertex_colours
  float u = 0;                // (0, 0) is the texture's upper left corner
  float v = 0;
};

struct Box {
  CVector3 least;
  CVector3 most;
};

// Triangles in ordered subsets. A triangle's front is the side from which its corners are seen to
// run clockwise. A mesh needs no device: it is handed to one when it is drawn, and again after it
// has changed or the device was lost.
class Mesh {
 public:
  struct Subset {
    int first_index = 0;
    int index_count = 0;
  };

  Mesh() = default;
  explicit Mesh(std::vector<Vertex> vertices);

  // Three indices for each triangle; one that names a missing vertex is left out. Returns the
  // subset's number.
  int AddSubset(std::span<const std::uint32_t> indices);
  // The same vertices in other places, as often as every frame. False for another count.
  bool ReplaceVertices(std::span<const Vertex> vertices);

  int GetSubsetCount() const { return static_cast<int>(subsets_.size()); }
  const Box& GetBounds() const { return bounds_; }
  const std::vector<Vertex>& GetVertices() const { return vertices_; }

  // Where the ray first meets the subset, from either side, in lengths of the direction as given.
  // Nothing behind the origin is hit.
  std::optional<float> Hit(int subset, const CVector3& origin, const CVector3& direction) const;

 private:
  friend class Device;

  void FindBounds();

  std::vector<Vertex> vertices_;
  std::vector<std::uint32_t> indices_;
  std::vector<Subset> subsets_;
  Box bounds_;
  Stamp stamp_;
};

// Append the triangles of `count` consecutive vertices.
void AppendTriangles(std::vector<std::uint32_t>& indices, int first, int count);
void AppendFan(std::vector<std::uint32_t>& indices, int first, int count);
void AppendStrip(std::vector<std::uint32_t>& indices, int first, int count);

}  // namespace gfx
