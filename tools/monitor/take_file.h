#pragma once

#include <string>

class CMoCapDoc;

// Brings the take that is recorded next into the file that the user has named.
class TakeFile {
 public:
  // Throws an ArchiveError when the take could never be saved there, or would replace a file.
  TakeFile(CMoCapDoc& document, const std::string& path);

  // To be called when the recording has ended, which saves the take beside the file. A take that
  // can't be saved there any more goes into the user's folder of takes. Says where it is; false
  // when it broke off, can't be saved at all, or there is none.
  bool Finish();

 private:
  std::string Save(const std::string& recorded_path);

  CMoCapDoc& document_;
  std::string path_;
};
