#pragma once

#include <cstdint>

// The palette entry of a marker in the wizard's preview: glowing red for one that must be placed
// exactly, blue for one that may be moved, white where the layout with this many says nothing.
int SideColourOfMarker(int marker_count, int32_t marker_id);
