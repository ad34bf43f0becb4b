#include "workstation/view3d/models/bone_shapes.h"

#include <numbers>

namespace {

// Metres. The collar begins at the joint's surface and ends at the waist, where the spike begins.
constexpr float kJointRadius = 0.02f;
constexpr float kWaistDepth = 0.04f;
constexpr float kWaistRadius = 0.016f;
constexpr float kSpikeLength = 0.1f;  // before it is stretched
constexpr float kSpikeGap = 0.03f;    // between its tip and the middle of the next joint
constexpr float kMarkerDiscRadius = 0.0125f;

class ShapeBuilder {
 public:
  // Its front is on the side of the normal.
  void AddTriangle(const CVector3& a, CVector3 b, CVector3 c, const CVector3& normal) {
    if (Dot(Cross(b - a, c - a), normal) < 0) std::swap(b, c);
    for (const CVector3& corner : {a, b, c}) {
      subsets_.back().push_back(vertices_.size());
      vertices_.push_back({corner, normal});
    }
  }
  void BeginSubset() { subsets_.emplace_back(); }

  // Four sides, from a square around the y axis whose corners lie along x and z.
  void AddPyramid(float base_y, float radius, float apex_y) {
    for (const float x : {-1.0f, 1.0f}) {
      for (const float z : {-1.0f, 1.0f}) {
        AddTriangle({0, apex_y, 0}, {x * radius, base_y, 0}, {0, base_y, z * radius},
                    {x, apex_y > base_y ? 1.0f : -1.0f, z});
      }
    }
  }
  void AddDisc(float radius) {
    constexpr int kSides = 20;
    const auto corner = [radius](int side) {
      const float angle = 2 * std::numbers::pi_v<float> * side / kSides;
      return CVector3{-radius * std::cos(angle), radius * std::sin(angle), 0};
    };
    for (int side = 0; side < kSides; ++side) {
      AddTriangle({}, corner(side), corner(side + 1), {0, 0, -1});
    }
  }

  gfx::Mesh Finish() {
    gfx::Mesh mesh(std::move(vertices_));
    for (const auto& indices : subsets_) mesh.AddSubset(indices);
    return mesh;
  }

 private:
  std::vector<gfx::Vertex> vertices_;
  std::vector<std::vector<std::uint32_t>> subsets_;
};

gfx::Mesh MakeBoneShapes() {
  ShapeBuilder shapes;
  shapes.BeginSubset();
  shapes.AddPyramid(0, kJointRadius, kJointRadius);
  shapes.AddPyramid(0, kJointRadius, -kJointRadius);
  for (const float apex : {kJointRadius, kWaistDepth + kSpikeLength}) {
    shapes.BeginSubset();
    shapes.AddPyramid(-kWaistDepth, kWaistRadius, -apex);
  }
  for (const float radius : {kMarkerDiscRadius, kMarkerDiscRadius / 4}) {
    shapes.BeginSubset();
    shapes.AddDisc(radius);
  }
  return shapes.Finish();
}

}  // namespace

const gfx::Mesh& GetBoneShapes() {
  static const gfx::Mesh kShapes = MakeBoneShapes();
  return kShapes;
}

BoneShaft::BoneShaft(const CVector3& offset, const CMatrix4& world_from_parent)
    : world_from_collar(RotationMatrixFromQuaternion(QuaternionFromVectors({0, -1, 0}, offset)) *
                        world_from_parent) {
  const float stretch = (offset.Length() - kWaistDepth - kSpikeGap) / kSpikeLength;
  world_from_spike = CMatrix4::Translation({0, kWaistDepth, 0}) *
                     CMatrix4::Scaling({1, stretch, 1}) *
                     CMatrix4::Translation({0, -kWaistDepth, 0}) * world_from_collar;
}
