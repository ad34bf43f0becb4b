#pragma once

struct Options;

// Prints every frame of a take: as the lines of JSON that live groups give, but without what only
// live groups have; or as figures. Throws an ArchiveError when the take can't be played, and
// returns false, with a message, when its models can't be followed or streamed.
bool PlayTake(const Options& options);
