#include "tools/monitor/take_file.h"

#include <cstdio>
#include <filesystem>
#include <system_error>

#include "workstation/base/archive.h"
#include "workstation/base/folders.h"
#include "workstation/base/safe_file.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/mocap_doc.h"

namespace fs = std::filesystem;

TakeFile::TakeFile(CMoCapDoc& document, const std::string& path)
    : document_(document), path_(fs::weakly_canonical(path)) {
  const SafeFile trial(path_);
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
    return true;
  } catch (const ArchiveError& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return false;
  }
}

// Returns where the take is.
std::string TakeFile::Save(const std::string& recorded_path) {
  std::error_code failure;
  if (fs::exists(recorded_path, failure)) {
    fs::rename(recorded_path, path_, failure);
    return failure ? recorded_path : path_;
  }
  const std::string other_path = MakeUniqueFileName(TakeFolder(), fs::path(path_).filename());
  document_.SaveFile(other_path);
  return other_path;
}
