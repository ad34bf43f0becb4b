#pragma once

#include <memory>

class C3DMarkerSet;
class CBone2;

// The markers that the 3D view shows, as the pages build models of them.

// The document's current 3D frame or, while a 3D take drives the view, its samples at the current
// frame with the ids that picking gives them. The set is the caller's own, and never null.
std::shared_ptr<C3DMarkerSet> GetCurrentMarkers();

// The selected markers that the frame has, where they are in that frame, in the order of picking.
std::shared_ptr<C3DMarkerSet> GetSelectedMarkers(const C3DMarkerSet& frame);

// Null without one.
std::shared_ptr<CBone2> FirstSelectedBone();
