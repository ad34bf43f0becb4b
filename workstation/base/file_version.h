#pragma once

#include <string>

// Tells whether a file is still the one that the program knows. Other programs may have it open,
// too, and whoever saves last must not undo their work without being asked. Any thread may call it.

// What the file holds now is known: it is just being read, or was written by this program, which
// SafeFile notes by itself.
void NoteFileVersion(const std::string& path);
// It was noted, and somebody else has written it since. False for a file that isn't there.
bool IsFileChangedByOthers(const std::string& path);
// There is none, or another one in a folder that has got the name of its own.
bool IsFileGone(const std::string& path);

// Of large files only both ends are compared. What else it takes to know them again:
enum class Likeness {
  kEnds,      // nothing for recordings, which never change between them
  kNotOlder,  // an older file is from before the last edit
  kSameTime,  // and so may a newer one be, copied late; for what could also be written again
};
// The file holds what was noted of the former one, which may be gone: it was moved or copied here.
bool HasFileComeFrom(const std::string& former, const std::string& path, Likeness likeness);
