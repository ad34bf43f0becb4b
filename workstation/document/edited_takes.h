#pragma once

class C3DTrackStreamArray;

// The 3D takes while the current one can be edited: when it is played, or the recording is that it
// was made from. Null beside another recording, where nobody would expect its trajectories.
C3DTrackStreamArray* GetEditedTakes();
