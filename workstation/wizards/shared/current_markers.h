#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class C3DMarkerSet;
class CBone2;

// The markers that the 3D view shows, as the pages build models of them.

// The document's current 3D frame or, while a 3D take drives the view, its samples at the current
// frame with the ids that picking gives them. The set is the caller's own, and never null.
std::shared_ptr<C3DMarkerSet> GetCurrentMarkers();

// In the order of picking.
std::vector<int32_t> GetSelectedMarkerIds();
// Those of them that the frame has, where they are in that frame.
std::shared_ptr<C3DMarkerSet> GetSelectedMarkers(const C3DMarkerSet& frame);

// Null without one.
std::shared_ptr<CBone2> FirstSelectedBone();
