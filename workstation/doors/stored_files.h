#pragma once

#include <optional>
#include <string>
#include <vector>

#include "workstation/doors/host.h"

// Where a path leads that a project or a model has stored, for a file that it needs.

// The path as it stands first, then below the folder of the file that stores it, which may have
// been moved; the other way round for what MarkOwnPath has marked. At last below the folder above,
// if the name tells the second in which the file was made. Nothing when there is no file.
std::optional<std::string> FindStoredFile(const std::string& stored, const std::string& folder);
// How to store the path of a file, so that FindStoredFile finds this one. Where the folder has
// another file of the same name, the path begins with "/./", and then only that very file counts.
std::string PathToStore(const std::string& path, const std::string& folder);
// For a stored path, and the folder in which it was stored: what lay there is looked for in the
// present folder first. That may be a copy, whose files are meant while the original still has its.
std::string MarkOwnPath(const std::string& path, const std::string& folder);
// The path again, without a mark.
std::string PathFromStored(std::string stored);
// The same, but the user is asked for a file that isn't found.
std::optional<std::string> LocateStoredFile(DataKind kind, const std::string& stored,
                                            const std::string& folder);

// While one exists, the user isn't asked for files that lie in a folder that they have led to, and
// after Cancel for none at all.
class StoredFileSearch {
 public:
  StoredFileSearch();
  ~StoredFileSearch();
  StoredFileSearch(const StoredFileSearch&) = delete;
  StoredFileSearch& operator=(const StoredFileSearch&) = delete;

 private:
  friend std::optional<std::string> LocateStoredFile(DataKind, const std::string&,
                                                     const std::string&);

  std::vector<std::string> shown_folders_;
  bool is_given_up_ = false;
};
