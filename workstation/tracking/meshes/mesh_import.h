#pragma once

#include <optional>
#include <string_view>

#include "workstation/tracking/meshes/mesh_file.h"

// The bytes of a ".x" file, text, binary or compressed. Textures have the names that the file gives
// them. Empty for what is no such file, has no triangles or names a frame that it lacks.
//
// A damaged file can crash the library behind this. What isn't our own goes through ReadMeshFile.
std::optional<MeshFile> ImportMesh(std::string_view bytes);
