#pragma once

// Selects the video that was recorded with the take that is played. For a take without one, a video
// stays selected only when it belongs to no other take either.
void SelectSceneVideoOfCurrentTake();
