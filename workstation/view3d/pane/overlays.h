#pragma once

#include "workstation/gfx/canvas.h"

class C3DView;

// What a window writes over the scene, as far as the "Display" page wants it: the view's name, a
// camera's calibration and the state of the synchronisation; in the active window also the frame
// rates and the time code.
void WriteOverlays(gfx::Canvas& canvas, const C3DView& view, bool is_active_window);
