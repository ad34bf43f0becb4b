/*
 * Prepares the document so that a recording ends up under the path the user named, and reports the
 * outcome. The constructor must run before the recording: it checks the path, then gives the
 * document a project path and a title made from it. Finish runs afterwards and has Save move the
 * recorded file or write a new one.
 */
#include "tools/monitor/take_file.h"

#include <cstdio>
#include <filesystem>
#include <system_error>

#include "workstation/base/archive.h"
#include "workstation/base/file_problem.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/take_folder.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/document/mocap_doc.h"

namespace fs = std::filesystem;

TakeFile::TakeFile(CMoCapDoc& document, const std::string& path)
    : document_(document), path_(fs::absolute(path).lexically_normal()) {
  const SafeFile trial(path_);
  std::error_code error;
  // This doesn't follow links, so a link that leads nowhere still counts as a file that is there.
  // A missing file is a known status and passes the first check.
  const fs::file_status status = fs::symlink_status(path_, error);
  if (!fs::status_known(status)) {
    throw ArchiveFileError("\"" + path_ + "\" can't be saved: " + FileProblem(error.value()) + ".");
  }
  if (fs::exists(status)) {
    throw ArchiveFileError("\"" + path_ +
                           "\" is there already. Choose another name, or delete it first.");
  }
  // The takes of a project lie beside it.
  document_.SetPathName(fs::path(path_).replace_extension(".mcp"), false);
  SetNextTakeTitle(fs::path(path_).stem());
}

bool TakeFile::Finish() {
  if (DocGet2DTakeCount() == 0) return false;
  const int frames = DocGet2DTakeFrameCount(-1);
  try {
    const std::string saved_path = Save(TakeFilePath(DocGet2DTakeFilePath(-1)));
    std::fprintf(stderr, "Recorded %d frames into %s\n", frames, saved_path.c_str());
    return !Recording::Get().HasBrokenOff();
  } catch (const ArchiveError&) {
    return false;  // The document tries once more when it is closed, and says what came of it.
  }
}

// Returns where the take is.
std::string TakeFile::Save(const std::string& recorded_path) {
  std::error_code failure;
  // If the move fails, the take stays where it was recorded, which still counts as saved.
  if (fs::exists(recorded_path, failure)) {
    try {
      return MoveToFreeName(recorded_path, path_);  // The name may have been taken meanwhile.
    } catch (const ArchiveError&) {
      return recorded_path;
    }
  }
  const std::string other_path = MakeUniqueFileName(TakeFolder(), fs::path(path_).filename());
  // An ArchiveError from here reaches Finish, which then returns false.
  document_.SaveFile(other_path);
  return other_path;
}
