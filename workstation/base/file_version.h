#pragma once

#include <string>

// Tells whether a file is still the one that the program knows. Other programs may have it open,
// too, and whoever saves last must not undo their work without being asked. Any thread may call it.

// What the file holds now is known: it is just being read, or was written by this program, which
// SafeFile notes by itself.
void NoteFileVersion(const std::string& path);
// It was noted, and somebody else has written it since. False for a file that isn't there.
bool IsFileChangedByOthers(const std::string& path);
