#pragma once

#include <span>
#include <vector>

#include "workstation/tracking/meshes/mesh_file.h"
#include "workstation/tracking/model/segment_code.h"

// Which part of a body each frame of a character is, by the three ways in which modelling tools
// name them. kNone for a frame that is no bone; kUnknown for all when the names follow no scheme.
std::vector<SegmentCode> RecogniseSegments(std::span<const MeshFrame> frames);
