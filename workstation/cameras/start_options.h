#pragma once

// What the command line asks of the cameras: "-selectcameras" and "-startcameras".
inline bool SelectCamerasOption = false;
inline bool StartCamerasOption = false;  // counts only with the other one

// With the first option: the workstation captures, with all connected cameras; with the second they
// run. Cameras that are in use already stay as they are, so a project that needs them while it
// loads may call this as well as the program's start.
void ApplyStartOptions();
