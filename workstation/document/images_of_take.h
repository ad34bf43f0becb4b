#pragma once

// The images that were recorded with the take that is played, -1 for none.
int FindImagesOfCurrentTake();
// Selects the images that were recorded with the take that is played, and returns whether there are
// any. Without them, images stay selected only when they belong to no other take either.
bool SelectImagesOfCurrentTake();
