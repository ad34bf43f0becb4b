/*
 * Blends a part's vertices from its bones in two passes: the first adds up weighted world
 * positions, normals and weights by vertex index, the second divides each position by its sum of
 * weights.
 */
#include "workstation/tracking/meshes/skinning.h"

void SkinPart(const MeshPart& part, const FramePose& pose, std::vector<MeshVertex>& skinned) {
  skinned.assign(part.vertices.size(), {});
  std::vector<float> totals(part.vertices.size());
  for (const SkinBone& bone : part.skin) {
    // The left matrix applies first: from the mesh into the bone's frame, then from there into the
    // world.
    const CMatrix4 world_from_mesh = bone.frame_from_mesh * pose.Of(bone.frame);
    for (const auto& [index, weight] : bone.weights) {
      const MeshVertex& vertex = part.vertices[index];
      skinned[index].position += TransformPoint(vertex.position, world_from_mesh) * weight;
      skinned[index].normal += TransformNormal(vertex.normal, world_from_mesh) * weight;
      totals[index] += weight;
    }
  }
  // With weights 0.5 and 0.3 the position is divided by 0.8.
  const CMatrix4& world_from_part = pose.Of(part.frame);
  for (size_t i = 0; i < skinned.size(); ++i) {
    const MeshVertex& vertex = part.vertices[i];
    // Weights that don't add up to 1 would draw a vertex towards the world's origin.
    skinned[i] =
        totals[i] > 0
            ? MeshVertex{skinned[i].position / totals[i], skinned[i].normal, vertex.u, vertex.v}
            : MeshVertex{TransformPoint(vertex.position, world_from_part),
                         TransformNormal(vertex.normal, world_from_part), vertex.u, vertex.v};
  }
}
