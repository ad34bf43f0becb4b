#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

class C2DStreamManager;
class CGrayscaleStreamManager;
class CRecordingFile;

// A capture can't be repeated. These two see to it that a recording becomes a take in the user's
// folder of takes when it hasn't become one anywhere else.

// For takes that are about to be dropped. Tells the user where each unsaved recording is now; one
// that can't be saved stays in its temporary file.
void RescueRecordings(C2DStreamManager& takes, CGrayscaleStreamManager& images);

// A take, a model or a calibration with changes that couldn't be saved in time.
struct ChangedFile {
  std::string name;      // without a folder
  std::string own_file;  // the one that it was loaded from; empty for none
};
// Keeps what its file would hold as recordings are kept, until RecoverRecordings makes a file of
// it. Throws an ArchiveError when it can't be done. Whoever goes on can hold what is returned, and
// discard it when it isn't needed any more.
std::shared_ptr<CRecordingFile> KeepChangedFile(const ChangedFile& file,
                                                std::span<const uint8_t> content);

// For when there is no room for that: makes its file now, beside its own one or its project if that
// can be done. Returns the new file's path, or throws an ArchiveError.
std::string SaveChangedFile(const ChangedFile& file, const std::string& project,
                            std::span<const uint8_t> content);
// For when that failed, too: RecoverRecordings tells the user. Throws as the others.
void NoteLostChanges(const ChangedFile& file);

// False when one can't be read.
bool HaveSameContent(const std::string& path, const std::string& other_path);

// For the program's start. Makes takes of the temporary files that ended runs have left behind, up
// to the last whole frame and beside their projects where that can be done, puts the videos that
// were recorded with them beside them, and returns one sentence for the user that names them all;
// empty when there were none. Files of a running program are left alone, and those for whose take
// there is no room stay for the next time. A damaged one gives what can be read and is put aside,
// never deleted. The projects in which all this was done get it when they are opened, see
// ProjectNotes.
std::string RecoverRecordings();
// The same, with the paths that the sentence names.
std::string RecoverAndListRecordings(std::vector<std::string>& files);
