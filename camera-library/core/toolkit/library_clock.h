#pragma once

namespace Vistrel {

// The one time base of the library, on which frames, groups and health reports are stamped: seconds
// since the library was loaded or the clock last reset. Any thread may read it.
double LibraryTime();

// Makes the present moment second 0.
void ResetLibraryTime();

}  // namespace Vistrel
