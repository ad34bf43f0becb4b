#pragma once

#include <string>

// The file of the take that is played. Trajectories without one have that of their recording.
std::string GetFileOfPlayedTake();

// Whether the trajectories were made from this 2D take, going by the names of their files. Without
// a file they have its title, perhaps with a counter.
bool IsMadeFrom(int take_3d, int take_2d);

// Makes the 2D take current that the current trajectories were made from, if there is one. In edit
// mode its cameras are shown beside them. Its frames are loaded when somebody wants to see them: a
// camera window, or whoever plays the take.
void SelectRecordingOfTrajectories();
