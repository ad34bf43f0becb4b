/*
 * Keeps triangles as indices into one list of vertices, with their bounds, and finds where a ray
 * first meets them. AddSubset lets only valid indices in and ReplaceVertices keeps the count, so
 * Hit can look corners up without checking. Both touch the stamp, by which the device learns that
 * its copy is out of date. The Append functions build the index lists that AddSubset takes.
 */
#include "workstation/gfx/mesh.h"

#include <algorithm>

namespace gfx {
namespace {

std::optional<float> HitTriangle(const CVector3& a, const CVector3& b, const CVector3& c,
                                 const CVector3& origin, const CVector3& direction) {
  const CVector3 ab = b - a;
  const CVector3 ac = c - a;
  const CVector3 across = Cross(direction, ac);
  const float determinant = Dot(ab, across);
  // Zero when the ray runs parallel to the triangle or the triangle has no area. Either sign goes
  // on, so both sides can be hit.
  if (determinant == 0) return {};
  const CVector3 offset = origin - a;
  const CVector3 turned = Cross(offset, ab);
  const float towards_b = Dot(offset, across) / determinant;
  const float towards_c = Dot(direction, turned) / determinant;
  const float distance = Dot(ac, turned) / determinant;
  // The point is a + towards_b x ab + towards_c x ac, inside while no weight is below 0 and their
  // sum is at most 1; edges count.
  if (towards_b >= 0 && towards_c >= 0 && towards_b + towards_c <= 1 && distance >= 0) {
    return distance;
  }
  return {};
}

void AppendCorners(std::vector<std::uint32_t>& indices, int a, int b, int c) {
  for (const int corner : {a, b, c}) indices.push_back(corner);
}

}  // namespace

Mesh::Mesh(std::vector<Vertex> vertices) : vertices_(std::move(vertices)) { FindBounds(); }

int Mesh::AddSubset(std::span<const std::uint32_t> indices) {
  const int first = static_cast<int>(indices_.size());
  for (; indices.size() >= 3; indices = indices.subspan(3)) {
    const auto corners = indices.first(3);
    if (std::ranges::max(corners) >= vertices_.size()) continue;
    indices_.insert(indices_.end(), corners.begin(), corners.end());
  }
  // A subset whose triangles were all left out is empty but still gets its number.
  subsets_.push_back({first, static_cast<int>(indices_.size()) - first});
  stamp_.Touch();
  return GetSubsetCount() - 1;
}

bool Mesh::ReplaceVertices(std::span<const Vertex> vertices) {
  if (vertices.size() != vertices_.size()) return false;
  std::ranges::copy(vertices, vertices_.begin());
  FindBounds();
  stamp_.Touch();
  return true;
}

void Mesh::FindBounds() {
  if (vertices_.empty()) return;
  CVector3 least = vertices_.front().position;
  CVector3 most = least;
  for (const Vertex& vertex : vertices_) {
    const CVector3& p = vertex.position;
    least = {std::min(least.x, p.x), std::min(least.y, p.y), std::min(least.z, p.z)};
    most = {std::max(most.x, p.x), std::max(most.y, p.y), std::max(most.z, p.z)};
  }
  bounds_ = {least, most};
}

std::optional<float> Mesh::Hit(int subset, const CVector3& origin,
                               const CVector3& direction) const {
  if (subset < 0 || subset >= GetSubsetCount()) return {};
  const auto corner = [this](int index) { return vertices_[indices_[index]].position; };
  const auto [first, count] = subsets_[subset];
  std::optional<float> nearest;
  for (int i = first; i < first + count; i += 3) {
    const auto hit = HitTriangle(corner(i), corner(i + 1), corner(i + 2), origin, direction);
    if (hit && (!nearest || *hit < *nearest)) nearest = hit;
  }
  return nearest;
}

void AppendTriangles(std::vector<std::uint32_t>& indices, int first, int count) {
  for (int i = first; i + 2 < first + count; i += 3) AppendCorners(indices, i, i + 1, i + 2);
}

void AppendFan(std::vector<std::uint32_t>& indices, int first, int count) {
  // Four vertices from 0 give 0 1 2 and 0 2 3.
  for (int i = first + 1; i + 1 < first + count; ++i) AppendCorners(indices, first, i, i + 1);
}

void AppendStrip(std::vector<std::uint32_t>& indices, int first, int count) {
  for (int i = first; i + 2 < first + count; ++i) {
    // Four vertices from 0 give 0 1 2 and then 2 1 3.
    const int odd = (i - first) % 2;  // every other triangle would face the other way
    AppendCorners(indices, i + odd, i + 1 - odd, i + 2);
  }
}

}  // namespace gfx
