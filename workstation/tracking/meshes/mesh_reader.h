#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "workstation/tracking/meshes/mesh_file.h"

// The number of the mannequin, which a model has unless it names another mesh.
inline constexpr int kBodyMeshId = 210;

// One of the program's own meshes; empty when there is none of that number.
std::optional<MeshFile> ReadBuiltInMesh(int id);

// A ".x" file from the disk, with the whole paths of those textures that lie beside it. The program
// "mesh-reader" does the reading, so that no file can crash or hang a capture. Throws an
// ArchiveError when that fails, dies or takes too long.
MeshFile ReadMeshFile(const std::string& path,
                      std::chrono::milliseconds patience = std::chrono::seconds(10));

// Where the mesh is that a model's file names: beside that file, where it was, in the working
// folder, or where the user says. Empty when it is nowhere.
std::optional<std::string> FindMeshFile(const std::string& stored_path,
                                        const std::string& model_path);
