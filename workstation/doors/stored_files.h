#pragma once

#include <optional>
#include <string>

#include "workstation/doors/host.h"

// Where a path leads that a project or a model has stored, for a file that it needs.

// Below the folder of the file that stores it first: that folder may be a copy, or was moved, while
// the path still names the original. Then the path as it stands. At last below the folder above, if
// the name tells the second in which the file was made. Nothing when there is no file.
std::optional<std::string> FindStoredFile(const std::string& stored, const std::string& folder);
// How to store the path of a file, so that FindStoredFile finds this one. Where it would find
// another file of the same name, the path begins with "/./", and then only that very file counts.
std::string PathToStore(const std::string& path, const std::string& folder);
// The path again that was given to PathToStore.
std::string PathFromStored(std::string stored);
// The same, but the user is asked for a file that isn't found.
std::optional<std::string> LocateStoredFile(DataKind kind, const std::string& stored,
                                            const std::string& folder);

// While one exists, the user is asked only once. What else isn't found is looked for where that
// file lies, or left alone when the user has cancelled.
class StoredFileSearch {
 public:
  StoredFileSearch();
  ~StoredFileSearch();
  StoredFileSearch(const StoredFileSearch&) = delete;
  StoredFileSearch& operator=(const StoredFileSearch&) = delete;

 private:
  friend std::optional<std::string> LocateStoredFile(DataKind, const std::string&,
                                                     const std::string&);

  bool has_asked_ = false;
  std::string folder_;  // that the user has led to
};
