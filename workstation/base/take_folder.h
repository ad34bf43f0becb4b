#pragma once

#include <string>

// The folder for takes and projects: the setting "TakeFolder", or "Kinetra" in the user's documents
// folder. As with those of folders.h, it exists when the call returns, or an ArchiveFileError says
// why not.
std::string TakeFolder();
