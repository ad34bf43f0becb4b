#pragma once

#include "workstation/shell/frame/window_parts.h"

// Those of the real program.
WindowParts MakeWindowParts();
