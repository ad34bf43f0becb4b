#pragma once

#include <string>

// Tells whether a file is still the one that the program knows. Other programs may have it open,
// too, and whoever saves last must not undo their work without being asked. Any thread may call it.

// What the file holds now is known: it is just being read, or was written by this program, which
// SafeFile notes by itself.
void NoteFileVersion(const std::string& path);
// It was noted, and holds something else since. False for a file that isn't there.
bool IsFileChangedByOthers(const std::string& path);
// The same as a sentence for the user. Empty when it isn't so.
std::string DescribeChangeByOthers(const std::string& path);
// There is none, or it holds something else: what was read or written there lies nowhere else than
// in memory, if at all.
bool IsFileGone(const std::string& path);
// The file holds what was noted of the former one, which may be gone: it was moved or copied here.
bool HasFileComeFrom(const std::string& former, const std::string& path);
