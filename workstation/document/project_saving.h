#pragma once

#include <functional>
#include <string>

#include "workstation/base/file_list.h"

class CMoCapArchive;

// Writes the files that a project is made of, as far as they have changed. One that can't be
// written doesn't keep the others from it, nor the project.
class ProjectSaving {
 public:
  // Runs the work, which returns false when there is nothing to write. The path is the one of the
  // item's own file, and then of the file in which it lies now: the other one where the user keeps
  // what another program has written. False when nothing was written.
  bool Write(std::string& path, const std::string& other_path,
             const std::function<bool(const std::string& path)>& write);
  // The same for what needn't be written while the file holds just that. The content also goes into
  // the other one where the file can't be replaced.
  bool WriteContent(std::string& path, const std::string& other_path,
                    const std::function<void(CMoCapArchive&)>& store);

  // Of something that is gone, and that no saving brings back.
  void TellOf(const std::string& loss) { failures_.Add(loss); }

  // Whether everything that has changed lies in its file now.
  bool IsComplete() const { return is_complete_; }
  // To be called when the project itself is written: says what wasn't, if there is anything.
  void TellWhatFailed() const;

 private:
  FileList failures_;
  bool is_complete_ = true;
};
