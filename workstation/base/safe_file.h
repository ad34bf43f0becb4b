#pragma once

#include <string>
#include <string_view>
#include <vector>

class CArchive;

// Every save of the workstation goes through one of these. It writes a temporary file beside the
// one to save and puts it in its place only when everything has reached the disk; until then, and
// for good when Commit is never called or fails, the old file stays as it is, byte for byte. The
// new one may be read and written by whoever could do so with the old one. Where the file system
// allows it the temporary file has no name, so that not even a killed program leaves it behind.
//
//   SafeFile file(path);
//   CMoCapArchive archive(file);
//   take.Serialize(archive);
//   file.Commit();
//
// Everything throws an ArchiveFileError whose text is one sentence for the user.
class SafeFile {
 public:
  // Finds out at once when the file can't be replaced: missing folder, no rights, or an archive
  // that is storing straight into it.
  explicit SafeFile(const std::string& path);
  ~SafeFile();
  SafeFile(const SafeFile&) = delete;
  SafeFile& operator=(const SafeFile&) = delete;

  const std::string& GetPath() const { return path_; }
  // For writers that insist on opening a file themselves. They must be done before Commit.
  const std::string& GetTemporaryPath();

  // For text and other contents that need no archive.
  void Write(std::string_view bytes);

  // Closes the archive over this file, when there is one, and replaces the old file. Throws when
  // anything that was written before has failed.
  void Commit();
  // The same without replacing anything: when the name is taken by now, the file gets another, as
  // by MakeUniqueFileName. Returns its path.
  std::string CommitAsNew();

 private:
  friend class CArchive;

  void OpenTemporaryFile();
  void PutInPlace(bool replace);
  void Fail(const std::string& why);
  void Discard() noexcept;

  std::string path_;            // as the caller wrote it
  std::string target_path_;     // the file itself when path_ is a symbolic link
  std::string temporary_path_;  // empty while the file has no name
  int descriptor_ = -1;
  CArchive* archive_ = nullptr;
  std::string failure_;  // the first thing that went wrong
};

// Appends the whole content of a file to a storing archive.
void CopyFileInto(const std::string& path, CArchive& archive);
// The same with what a loading archive hasn't read yet.
void CopyRestInto(CArchive& source, CArchive& archive);

// Renames a file without ever replacing another: when the wanted name is taken, it gets one as by
// MakeUniqueFileName. Returns its new path.
std::string MoveToFreeName(const std::string& path, const std::string& wanted_path);

// A new name lasts through a power cut only once its folder is on the disk too. Does nothing where
// that can't be had.
void SyncFolderOf(const std::string& path);

// A file name (without folder) out of a title that people typed: what can't or shouldn't stand in a
// file name becomes "_". Empty for an empty title.
std::string FileNameFromTitle(std::string_view title);

// Whether a file of this name would be a new one. A link that leads nowhere has taken the name,
// too: what is saved under it would appear wherever somebody else has chosen.
bool IsNameFree(const std::string& path);

// The path of a file in the folder whose name is still free: the name itself, or the name with a
// counter in front of its extension, "walk(1).pt3". A counter that the name has already is counted
// on. An empty folder means the one that the name carries. Some paths may be taken although there
// is no file yet.
std::string MakeUniqueFileName(const std::string& folder, const std::string& name,
                               const std::vector<std::string>& taken = {});
