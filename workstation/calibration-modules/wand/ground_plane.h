#pragma once

class cModuleCorvCalibration;

// What the wand module asks of its host once the cameras are calibrated. Both are for the user
// interface's thread, and all lengths are in metres.

// Has the host set the ground plane, this far below the markers that it finds. A solver that gives
// its progress to the cameras goes on from the moved ones. False when the host fails.
bool SetWandGroundPlane(cModuleCorvCalibration& module, double vertical_offset);

// False, and nothing moves, while the solver runs.
bool TranslateWandVolume(cModuleCorvCalibration& module, double x, double y, double z);
