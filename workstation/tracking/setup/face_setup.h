#pragma once

#include <memory>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/model/skeleton.h"

// The face template of a standard layout (23, 33 or 37 markers), from a frame that shows the face
// at rest, its head markers and nothing else: a head bone, and on it one segment for each group of
// markers that move together. Null for another kind, and when the markers can't be identified.
std::shared_ptr<CSkeleton2> CreateStandardFace(FaceKind kind, const C3DMarkerSet& frame,
                                               const C3DMarkerSet& head_markers);
