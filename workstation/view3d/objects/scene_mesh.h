#pragma once

#include <optional>
#include <vector>

#include "workstation/gfx/mesh.h"
#include "workstation/gfx/style.h"
#include "workstation/gfx/texture.h"

struct MeshFile;

// All parts in their order as one mesh, each where its frame puts it; subset i has the triangles of
// material i.
gfx::Mesh MakeSceneMesh(const MeshFile& file);

// One of the program's own meshes, read once; null when there is none of that number.
const gfx::Mesh* GetBuiltInMesh(int id);

// How a mesh file wants a subset to look.
struct SubsetLook {
  gfx::Style GetStyle() const {
    return {.material = material, .texture = texture ? &*texture : nullptr};
  }

  gfx::Material material;
  std::optional<gfx::Texture> texture;  // empty when it has none, or none that can be read
};
std::vector<SubsetLook> MakeSubsetLooks(const MeshFile& file);
