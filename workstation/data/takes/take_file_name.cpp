/*
 * Builds and compares the names by which a take's files are stored and found. A dated name goes
 * through TakeFilePath to get its folder, and the checks work on the resulting paths. Existing
 * files are compared by identity rather than by spelling, so that links and different notations of
 * a path count as one file.
 */
#include "workstation/data/takes/take_file_name.h"

#include <filesystem>
#include <system_error>

#include "workstation/base/archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"

std::string DatedTakeFileName(std::string_view title, std::string_view extension,
                              std::time_t time) {
  std::tm local{};
  localtime_r(&time, &local);
  std::string name = Format("%04d-%02d-%02d_%02d-%02d-%02d", local.tm_year + 1900, local.tm_mon + 1,
                            local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
  if (!title.empty()) name.append("_").append(FileNameFromTitle(title));
  return name.append(".").append(extension);
}

std::string NewRecordingName(std::string_view title, std::time_t beginning) {
  for (std::time_t time = beginning;; ++time) {
    // stem() cuts only the last extension, so a dot within the title stays. For the same reason
    // the extensions are appended below and not replaced.
    const std::string name = std::filesystem::path(DatedTakeFileName(title, "pt2", time)).stem();
    const auto is_free = [&](const char* extension) {
      return IsNameFree(TakeFilePath(name + extension));
    };
    // Both must be free, as the recording's files share the name. If either is taken at 14-03-22,
    // 14-03-23 is tried.
    if (is_free(".pt2") && is_free(".grs")) return name;
  }
}

std::string TakeFilePath(const std::string& name) {
  if (name.empty() || std::filesystem::path(name).is_absolute()) return name;
  return DocGetTakeFolder() + "/" + name;
}

std::vector<std::string> RecordingNamesOf(const std::string& take_path) {
  const std::string name = std::filesystem::path(take_path).replace_extension();
  if (name.empty()) return {};
  const size_t counter = name.ends_with(')') ? name.rfind('(') : std::string::npos;
  // What stands in the brackets isn't examined: "walk(slow)" gives "walk" as well, but second. A
  // bracket at the very start would leave an empty name.
  if (counter == std::string::npos || counter == 0) return {name};
  return {name, name.substr(0, counter)};
}

bool IsSameFile(const std::string& path, const std::string& other_path) {
  // With an error code, a missing file gives false instead of an exception.
  std::error_code error;
  return std::filesystem::equivalent(path, other_path, error);
}

void CheckIsNotFileOf(const std::string& take_path, const std::string& title, bool is_in_memory,
                      const std::string& file) {
  const std::string path = TakeFilePath(take_path);
  // The second condition catches a deleted file, which IsSameFile can't match. It compares text,
  // so the file must come with its folder, as TakeFilePath gives it.
  if (!IsSameFile(path, file) && !(is_in_memory && path == file)) return;
  throw ArchiveDataError("\"" + file + "\" is the file of " +
                         (title.empty() ? "another take" : title) + ". Choose another name.");
}

std::string TakeVideoPath(const std::string& take_path, int source_id) {
  return Format("%s-%d.avi", std::filesystem::path(take_path).replace_extension().c_str(),
                source_id);
}
