// Finishes what AviWriter has left of a recording whose program was killed.
#pragma once

#include <string>

namespace mediaweave {

// Writes the lengths and the index that only a finished file has, by which other players know how
// long it is and can seek. A picture that was cut off at the end goes. False when the file can't be
// finished; it is then as it was. True also when there is nothing to do.
bool FinishAviFile(const std::string& path);

}  // namespace mediaweave
