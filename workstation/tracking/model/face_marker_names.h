#pragma once

#include <string>

// The name of a face template's marker. The index counts from 0, either among the markers of the
// head bone ("Head1", ...) or among those of all segments, in the order in which they are added.
// In the standard layouts (kinds 1, 2 and 4) a segment's marker is named after its place on the
// face; in any other it has a number ("Face1", ...).
std::string FaceMarkerName(int face_kind, bool on_head_bone, int index);
