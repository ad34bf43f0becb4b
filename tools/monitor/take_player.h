#pragma once

#include <string>

// Prints every frame of a take: with `json` as the lines that live groups give, but without what
// only live groups have; otherwise as figures. False, with a message, when the take can't be played
// or not all of it.
bool PlayTake(const std::string& path, bool json);
