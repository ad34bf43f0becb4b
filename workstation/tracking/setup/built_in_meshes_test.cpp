// What tools/artwork makes, as the program reads it, against the templates that wear it.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/meshes/mesh_reader.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// Closed surfaces, which may run through each other.
class SolidOfTriangles {
 public:
  void Add(const MeshFile& mesh, int32_t subset, const CMatrix4& world_from_mesh = {}) {
    for (const MeshPart& part : mesh.parts) {
      if (part.subset != subset) continue;
      for (const uint32_t index : part.indices) {
        // Each part's indices come in threes, one triangle after the other, and the corners are
        // stored in that order without sharing. The loops below depend on it when they step by 3.
        corners_.push_back(TransformPoint(part.vertices[index].position, world_from_mesh));
      }
    }
  }

  const std::vector<CVector3>& Corners() const { return corners_; }

  // By the solid angle that the triangles fill, which also depends on which way they face.
  bool Contains(const CVector3& point) const {
    double half_angle = 0;
    for (size_t i = 0; i < corners_.size(); i += 3) {
      const CVector3 a = Normalized(corners_[i] - point);
      const CVector3 b = Normalized(corners_[i + 1] - point);
      const CVector3 c = Normalized(corners_[i + 2] - point);
      // This is half the solid angle of one triangle, with its sign. Seen from the middle of a
      // regular octahedron, each of the 8 faces gives atan2(1, 1), a quarter of pi, and together
      // they give 2 pi.
      half_angle += std::atan2(Dot(a, Cross(b, c)), 1 + Dot(a, b) + Dot(b, c) + Dot(c, a));
    }
    // The sum is 2 pi inside one closed surface and 0 outside, so pi lies halfway and leaves room
    // for rounding. Where surfaces overlap the sum only grows. A surface that faces inwards gives
    // -2 pi and contains nothing.
    return half_angle > std::numbers::pi;
  }

  float DistanceTo(const CVector3& point) const {
    // Without triangles the distance stays infinite, which fails any comparison with a gap.
    float least = INFINITY;
    for (size_t i = 0; i < corners_.size(); i += 3) {
      const CVector3* triangle = &corners_[i];
      const CVector3 across = Cross(triangle[1] - triangle[0], triangle[2] - triangle[0]);
      bool over_the_face = true;
      for (int side = 0; side < 3; ++side) {
        const CVector3 edge = triangle[(side + 1) % 3] - triangle[side];
        const CVector3 offset = point - triangle[side];
        // The clamp keeps the nearest point on the edge itself, so beyond its ends the corner
        // counts.
        const float along = std::clamp(Dot(offset, edge) / Dot(edge, edge), 0.0f, 1.0f);
        least = std::min(least, Distance(offset, edge * along));
        // The point is over the face when it lies on the inner side of all three edges. For the
        // triangle (0,0,0), (1,0,0), (0,1,0) and the point (0.25,0.25,2) it does, and the distance
        // is the 2 to the plane, less than to any edge.
        over_the_face = over_the_face && Dot(Cross(edge, offset), across) > 0;
      }
      if (over_the_face) {
        least = std::min(least, std::abs(Dot(point - triangle[0], across)) / across.Length());
      }
    }
    return least;
  }

 private:
  std::vector<CVector3> corners_;
};

SolidOfTriangles SkinOfTemplate(const CSkeleton2& model, const MeshFile& mesh) {
  SolidOfTriangles skin;
  for (const auto& bone : model.GetBones()) {
    // The pieces are modelled in the coordinates of their bones, so each has to be moved by its
    // bone's matrix before they form one skin.
    skin.Add(mesh, bone->shape.mesh_subset, bone->GetWorldMatrix());
    skin.Add(mesh, bone->shape.joint_subset, bone->GetWorldMatrix());
  }
  return skin;
}

TEST(BuiltInMeshes, WearTheMarkersOfThePreviewsNeitherSunkInNorFloating) {
  using enum SkeletonTemplate;
  struct Case {
    int mesh;
    std::vector<SkeletonTemplate> previews;
    float widest_gap;  // metres
  };
  const Case cases[] = {
      {kBodyMeshId, {kBody34Markers, kBody36Markers, kBody38Markers, kBody45Markers}, 0.015f},
      {365, {kFace23Markers, kFace33Markers, kFace37Markers}, 0.005f},
  };
  for (const auto& [mesh_id, previews, widest_gap] : cases) {
    const MeshFile mesh = ReadBuiltInMesh(mesh_id).value();
    for (const SkeletonTemplate id : previews) {
      SCOPED_TRACE(static_cast<int>(id));
      const auto model = LoadSkeletonTemplate(id);
      const SolidOfTriangles skin = SkinOfTemplate(*model, mesh);
      // The root must be inside first. With an empty skin, or one turned inside out, no marker
      // would ever count as sunk in and the checks below would pass for nothing.
      ASSERT_TRUE(skin.Contains(model->GetRootBone()->GetWorldPosition()));
      for (const auto& marker : model->GetMarkers()) {
        EXPECT_FALSE(skin.Contains(marker->position)) << marker->GetName();
        EXPECT_LT(skin.DistanceTo(marker->position), widest_gap) << marker->GetName();
      }
    }
  }
}

TEST(BuiltInMeshes, TheMannequinStandsOnTheFloorAtItsHeightWithABallInEveryJoint) {
  const MeshFile mesh = ReadBuiltInMesh(kBodyMeshId).value();
  for (const auto id : {SkeletonTemplate::kSkeleton, SkeletonTemplate::kSkeletonWithToes}) {
    const auto model = LoadSkeletonTemplate(id);
    // The projection compares heights only but returns whole corners.
    const auto [lowest, highest] =
        std::ranges::minmax(SkinOfTemplate(*model, mesh).Corners(), {}, &CVector3::y);
    EXPECT_NEAR(lowest.y, 0, 0.002);
    EXPECT_NEAR(highest.y, 1.8, 0.005);

    for (const auto& bone : model->GetBones()) {
      if (!IsStandardSegment(bone->code)) continue;
      SolidOfTriangles joint;
      // No matrix is given here, so the ball stays in the bone's coordinates, where the joint is
      // the origin.
      joint.Add(mesh, bone->shape.joint_subset);
      EXPECT_TRUE(joint.Contains({})) << bone->GetName();
      // Pieces that were swapped or mirrored wouldn't lie along their bones.
      SolidOfTriangles piece;
      piece.Add(mesh, bone->shape.mesh_subset);
      // The point is 40 percent of the way from the joint to the first child, so each standard
      // segment needs a child.
      EXPECT_TRUE(piece.Contains(bone->GetFirstChild()->GetOffset() * 0.4f)) << bone->GetName();
    }
  }
}

// The tools know their handles by the numbers of the subsets.
TEST(BuiltInMeshes, TheGizmosHaveTheirHandlesInTheOrderOfTheAxes) {
  struct Case {
    int mesh;
    size_t subsets;
    std::array<CVector3, 2> in_x_handle;  // a point in each of the first two subsets
  };
  const Case cases[] = {
      {421, 9, {{{90, 4, 0}, {50, 0.5f, 0}}}},
      {422, 9, {{{104, 4, 4}, {50, 0.5f, 0}}}},
      {419, 6, {{{0, 102, 0}, {0, 98, 0}}}},
  };
  // The points are copied out of the case, so they may be turned from axis to axis below.
  for (auto [id, subsets, points] : cases) {
    const MeshFile mesh = ReadBuiltInMesh(id).value();
    // The loop reads the materials of the first six subsets, so a wrong count has to end the test
    // here.
    ASSERT_EQ(mesh.materials.size(), subsets);
    for (int subset = 0; subset < 6; ++subset) {
      SCOPED_TRACE(testing::Message() << id << ", subset " << subset);
      SolidOfTriangles handle;
      handle.Add(mesh, subset);
      // Subsets come in pairs, one pair for each axis: the remainder picks the point, and half the
      // number gives the axis and its colour channel.
      CVector3& point = points[subset % 2];
      EXPECT_TRUE(handle.Contains(point));
      EXPECT_EQ(mesh.materials[subset].diffuse[subset / 2], 1);
      // The coordinates move round by one place: {90, 4, 0} for x becomes {0, 90, 4} for y and
      // then {4, 0, 90} for z.
      point = {point.z, point.x, point.y};  // for the next axis
    }
  }
}

}  // namespace
