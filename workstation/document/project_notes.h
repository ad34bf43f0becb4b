#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class CRecordingFile;

// What a project's own file doesn't know yet: the files that have joined it since it was saved.
// They are noted in a recording's file, so that they are back in the project when it is opened
// after an end that nobody wanted.
//
//   notes.Add("/shows/circus.mcp", {"/shows/Take_t01.pt2"});
//   notes.Discard();  // the project was saved, or the user doesn't want to
//
// Notes that aren't discarded stay on the disk. Any thread may write them: a slow disk is waited
// for on one of its own, and whoever is logged out meanwhile has the rest noted.
class ProjectNotes {
 public:
  struct NewFile {
    std::string path;
    std::string replaced = {};  // the file whose place it takes in the project; empty for none
  };

  ProjectNotes();
  ~ProjectNotes();
  ProjectNotes(const ProjectNotes&) = delete;
  ProjectNotes& operator=(const ProjectNotes&) = delete;

  // Notes need little room on the disk, and have kept it. To be called when the disk is full and
  // nobody could be told.
  void UseReserve();

  // A project that has no file yet is called "".
  void Add(const std::string& project, const NewFile& file);
  // Those that ended runs have left of this project, also when its folder was moved or copied since
  // then, or the project got another name. They belong to these notes from now on, unless they are
  // also those of the project that this one is a copy of.
  std::vector<NewFile> TakeUp(const std::string& project);
  // The content that a file of this name would have, such as the cameras' calibration, until there
  // is one; empty from then on. After an end that nobody wanted it becomes a file of the project.
  void Keep(const std::string& name, std::span<const uint8_t> content);
  void Discard();

 private:
  std::mutex lock_;
  int reserve_ = -1;                                    // a file without a name
  std::vector<std::shared_ptr<CRecordingFile>> files_;  // under the lock, as what follows
  std::shared_ptr<CRecordingFile> last_;                // of the files, that which is being written
  std::map<std::string, std::shared_ptr<CRecordingFile>> kept_;  // by name
};
