#pragma once

#include <string>

// The id of the video source that recorded a file, as the file's name tells it: "Take_t01-3.avi"
// comes from source 3. Names from elsewhere may end in an id without a dash, "wand12345.avi", of
// which the last five characters count. A counter behind the id, "Take_t01-3(1).avi", is none. 0
// for a name without an id.
int ParseAviSourceId(const std::string& path);
