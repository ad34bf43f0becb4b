/*
 * Writes the items of a project one at a time and remembers whether one was left unwritten.
 * WriteContent builds the bytes in memory, returns early if the file already holds them, and
 * otherwise goes through Write, which lets the user decide about the target and updates the
 * caller's path. A failure is collected instead of thrown, so the next item still gets its turn.
 */
#include "workstation/document/project_saving.h"

#include <string_view>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/document/replacing.h"
#include "workstation/doors/host.h"

namespace {

bool Holds(const std::string& path, const std::vector<uint8_t>& content) {
  try {
    CArchive file(path, CArchive::load);
    if (file.Size() != content.size()) return false;
    std::vector<uint8_t> present(content.size());
    file.ReadBytes(present.data(), present.size());
    return present == content;
  } catch (const ArchiveError&) {
    return false;  // There is none yet.
  }
}

bool CanBeReplaced(const std::string& path) {
  try {
    // Nothing is committed here; only whether the constructor throws matters.
    const SafeFile file(path);
    return true;
  } catch (const ArchiveError&) {
    return false;
  }
}

}  // namespace

bool ProjectSaving::Write(std::string& path, const std::string& other_path,
                          const std::function<bool(const std::string& path)>& write) {
  try {
    if (const auto target = AskBeforeReplacing(path, other_path)) {
      // Nothing to write is no failure: the path and is_complete_ stay as they are. Without a
      // target, or after an error, the code below marks the saving as incomplete.
      if (!write(*target)) return false;
      path = *target;
      return true;
    }
  } catch (const ArchiveError& error) {
    failures_.Add(error.what());
  }
  is_complete_ = false;
  return false;
}

bool ProjectSaving::WriteContent(std::string& path, const std::string& other_path,
                                 const std::function<void(CMoCapArchive&)>& store) {
  std::vector<uint8_t> content;
  CMoCapArchive memory(&content, path);
  store(memory);
  memory.Close();
  if (Holds(path, content)) return true;
  if (!CanBeReplaced(path)) path = other_path;
  return Write(path, other_path, [&](const std::string& target) {
    SafeFile file(target);
    file.Write({reinterpret_cast<const char*>(content.data()), content.size()});
    file.Commit();
    return true;
  });
}

void ProjectSaving::TellWhatFailed() const {
  if (failures_.IsEmpty()) return;
  GetHost().ShowMessage("The project was saved, but not everything that belongs to it:" +
                        failures_.GetLines());
}
