#pragma once

#include <span>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/marker_set_3d.h"

// These sort the markers of an upright face into the groups of a standard layout, by comparing them
// with the layout's built-in template. The face may have any size and look in any direction.
//
// The frame holds the head markers, which may be worn anywhere, and exactly as many more as the
// layout has. The groups share the frame's markers and have two or three each: the forehead first,
// then brows, cheeks, nose, mouth and jaw; with 33 markers, the tenth group is the ears. The rows
// of `head_axes` are the face's right, up and forward, and the centroid of its markers.
//
// They return 0, or -1 with nothing written when the number is wrong or the markers are no such
// face.
int IdentifyFaceMarkers23(const C3DMarkerSet& frame, const C3DMarkerSet& head_markers,
                          std::span<C3DMarkerSet, 11> groups, CMatrix4& head_axes);
int IdentifyFaceMarkers33(const C3DMarkerSet& frame, const C3DMarkerSet& head_markers,
                          std::span<C3DMarkerSet, 15> groups, CMatrix4& head_axes);
int IdentifyFaceMarkers37(const C3DMarkerSet& frame, const C3DMarkerSet& head_markers,
                          std::span<C3DMarkerSet, 17> groups, CMatrix4& head_axes);
