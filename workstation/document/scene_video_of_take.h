#pragma once

#include <functional>

// Saves a 2D take by `save`, which says whether that was done. If it couldn't be saved when it was
// recorded, its videos couldn't be put beside it either: they follow it now.
bool SaveTakeWithItsVideos(int take, const std::function<bool()>& save);

// Selects the video that was recorded with the take that is played. For a take without one, a video
// stays selected only when it belongs to no other take either.
void SelectSceneVideoOfCurrentTake();

// Greyscale takes and videos drive the timeline only while there are no other takes. For when one
// of them has gone, or another one was selected.
void RefreshTimelineOfImages();
