#pragma once

struct Options;

// Prints every frame of a take: as the lines of JSON that live groups give, but without what only
// live groups have; or as figures. Throws an ArchiveError when the take can't be played.
void PlayTake(const Options& options);
