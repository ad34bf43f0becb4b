#pragma once

#include <vector>

#include "workstation/tracking/meshes/mesh_file.h"

// Where the frames stand: one matrix for each of a file's, and one for what hangs on none.
struct FramePose {
  std::vector<CMatrix4> world_from_frames;
  CMatrix4 world_from_file;

  const CMatrix4& Of(int32_t frame) const {
    return frame < 0 ? world_from_file : world_from_frames[frame];
  }
};

// The part's vertices in the world, each moved by any number of bones in proportion to its weights.
// One that no bone moves follows the part's frame. Normals aren't of unit length.
void SkinPart(const MeshPart& part, const FramePose& pose, std::vector<MeshVertex>& skinned);
