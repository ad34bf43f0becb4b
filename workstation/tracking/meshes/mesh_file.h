#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"

class CArchive;

// What a ".x" file holds, in the file's own numbers: left-handed, row vectors, and the front of a
// triangle is where its corners run clockwise. See mesh_reader.h.

struct MeshVertex {
  CVector3 position;
  CVector3 normal;
  float u = 0;  // (0, 0) is the texture's upper left corner
  float v = 0;
};

struct MeshMaterial {
  std::array<float, 4> diffuse = {0.5F, 0.5F, 0.5F, 1};  // red, green, blue, alpha
  std::array<float, 3> emissive = {};
  std::string texture;  // the image's path; empty when it has none or the file wasn't found
};

struct MeshFrame {
  std::string name;
  int32_t parent = -1;  // a frame before this one, or -1 at the top
  CMatrix4 parent_from_frame;
};

// How much one frame moves the vertices of a part.
struct SkinBone {
  struct Weight {
    uint32_t vertex = 0;
    float weight = 0;
  };

  int32_t frame = 0;
  CMatrix4 frame_from_mesh;
  std::vector<Weight> weights;
};

// The triangles of one mesh that have one material.
struct MeshPart {
  std::string name;    // of that mesh
  int32_t frame = -1;  // that it hangs on, or -1
  int32_t subset = 0;  // the number of its material
  std::vector<MeshVertex> vertices;
  std::vector<uint32_t> indices;  // three for each triangle
  std::vector<SkinBone> skin;     // empty when it only follows its frame
};

// Every index in it lies within its list, and every number is finite.
struct MeshFile {
  std::vector<MeshFrame> frames;        // depth first
  std::vector<MeshMaterial> materials;  // one for each subset, also for those without triangles
  std::vector<MeshPart> parts;
  bool has_normals = true;  // else the reader has made some up

  // For each frame, as the file poses them.
  std::vector<CMatrix4> GetFileFromFrames() const;

  // Between two programs of one build. Loading throws an ArchiveError unless all is sound.
  void Serialize(CArchive& archive);
  // Whether the promise above holds.
  bool IsSound() const;
};
