#pragma once

#include <string>

// Where the workstation keeps things: the user's own folders, never the program's. Each is made
// when it is asked for, so it exists when the call returns; an ArchiveFileError tells when it can't
// be made. Paths are absolute and have no slash at the end.

// Settings.
std::string ConfigFolder();
// Logs, and whatever else should outlive the program but is nobody's document.
std::string StateFolder();
// Recordings that aren't saved yet. On a disk, because they grow large, and open to nobody else.
std::string RecordingFolder();
// Any other folder, as open to others as the user's umask has it. Returns the path.
std::string MakeSharedFolder(const std::string& path);

// The user's documents folder as the desktop has it, else the home folder. It isn't made.
std::string DocumentsFolder();
