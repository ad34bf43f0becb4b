#pragma once

#include <vector>

#include "workstation/gfx/canvas.h"
#include "workstation/tracking/meshes/skinning.h"
#include "workstation/view3d/objects/scene_mesh.h"

// The mesh of a character in its present pose, with the file's materials and textures.
class CharacterSkin {
 public:
  // The file must outlive it.
  explicit CharacterSkin(const MeshFile& file);

  void Pose(const FramePose& pose);
  void Draw(gfx::Canvas& canvas) const;

 private:
  const MeshFile& file_;
  gfx::Mesh mesh_;
  std::vector<SubsetLook> looks_;
  std::vector<gfx::Vertex> vertices_;  // of all parts, one after another
  std::vector<MeshVertex> part_vertices_;
};
