/*
 * Turns mesh files into one drawable mesh and a list of looks. Both follow the order of the file's
 * materials, so subset i of the mesh is drawn with look i.
 */
#include "workstation/view3d/objects/scene_mesh.h"

#include <map>

#include "workstation/tracking/meshes/mesh_reader.h"

gfx::Mesh MakeSceneMesh(const MeshFile& file) {
  const std::vector<CMatrix4> frames = file.GetFileFromFrames();
  std::vector<gfx::Vertex> vertices;
  std::vector<std::vector<std::uint32_t>> subsets(file.materials.size());
  for (const MeshPart& part : file.parts) {
    // A negative frame means that the part belongs to none.
    const CMatrix4 place = part.frame < 0 ? CMatrix4() : frames[part.frame];
    for (const std::uint32_t index : part.indices) {
      // Indices count from the part's own first vertex. After 100 vertices of earlier parts, index
      // 3 becomes 103, so this must run before the part's vertices are added.
      subsets[part.subset].push_back(vertices.size() + index);
    }
    for (const MeshVertex& vertex : part.vertices) {
      vertices.push_back({.position = TransformPoint(vertex.position, place),
                          .normal = TransformNormal(vertex.normal, place),
                          .u = vertex.u,
                          .v = vertex.v});
    }
  }
  gfx::Mesh mesh(std::move(vertices));
  for (const auto& indices : subsets) mesh.AddSubset(indices);
  return mesh;
}

const gfx::Mesh* GetBuiltInMesh(int id) {
  static std::map<int, std::optional<gfx::Mesh>> meshes;
  const auto [entry, is_new] = meshes.try_emplace(id);
  // A failed read leaves its empty entry behind and isn't repeated. Map entries don't move, so
  // pointers given out earlier stay valid.
  if (is_new) {
    if (const auto file = ReadBuiltInMesh(id)) entry->second = MakeSceneMesh(*file);
  }
  return entry->second ? &*entry->second : nullptr;
}

std::vector<SubsetLook> MakeSubsetLooks(const MeshFile& file) {
  std::vector<SubsetLook> looks;
  for (const auto& [diffuse, emissive, texture] : file.materials) {
    const gfx::Colour colour{diffuse[0], diffuse[1], diffuse[2], diffuse[3]};
    looks.push_back({{colour, colour, {emissive[0], emissive[1], emissive[2], 0}},
                     texture.empty() ? std::nullopt : gfx::Texture::FromMeshTexture(texture)});
  }
  return looks;
}
