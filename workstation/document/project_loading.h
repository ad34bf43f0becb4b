#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/file_list.h"
#include "workstation/document/project_file.h"
#include "workstation/doors/stored_files.h"

// Finds and loads the files that a project is made of. None of them keeps the others from loading,
// and the paths of those that aren't there stay with the project: their drive may be back tomorrow.
class ProjectLoading {
 public:
  // The project as its file has it, and the folder of that file.
  ProjectLoading(ProjectFile& project, std::string folder);

  // Replaces the stored paths by those of the files that are found and are of one of the kinds. The
  // user is asked for those that are missing, see StoredFileSearch.
  void Locate(ProjectFile::List list, const std::vector<DataKind>& kinds);
  // Loads all that were found, the first as the current one.
  void Load(ProjectFile::List list, const std::function<void(CMoCapArchive&)>& load);

  // Tells which files are missing, if any are, and asks whether they stay with the project. Returns
  // the paths of those that do.
  ProjectFile TellWhatIsMissing() const;
  // Whether files were found only with the user's help.
  bool HasFoundMovedFiles() const { return has_found_moved_files_; }

 private:
  void LeaveOut(ProjectFile::List list, const std::string& path, const std::string& why);

  ProjectFile& project_;
  const std::string folder_;
  StoredFileSearch search_;
  bool has_found_moved_files_ = false;
  ProjectFile missing_;
  FileList left_out_;
};
