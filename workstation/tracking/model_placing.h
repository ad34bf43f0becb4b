#pragma once

class C3DMarkerSet;
class CSkeleton2;

// Puts a rigid body, or a face by its head, where it stands in this frame, wherever it was last.
// The model is no tracker's at the moment. False, and nothing changed, when its markers aren't
// there.
bool PutOntoMarkers(CSkeleton2& model, const C3DMarkerSet& frame);
