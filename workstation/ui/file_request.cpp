/*
 * Makes file filters from the texts and extensions of data kinds, and asks through the prompt for
 * a data file that wasn't found, changing the caller's path only if the user chooses one.
 */
#include "workstation/ui/file_request.h"

#include "workstation/document/file_kinds.h"
#include "workstation/ui/prompt.h"

std::optional<FileFilter> DataFileFilter(DataKind kind) {
  const std::string text(DataFileFilterText(kind));
  if (text.empty()) return std::nullopt;
  return FileFilter{text, {std::string(DataFileExtension(kind))}};
}

FileFilter AllFilesFilter() { return {"All Files (*.*)", {}}; }

bool PromptOpenDataFile(DataKind kind, std::string& path) {
  // The comparison relies on the order of DataKind.
  const bool is_data = kind >= DataKind::kCalibration && kind <= DataKind::kFaceTemplate;
  if (!is_data && kind != DataKind::kMesh) return false;
  // Without a slash, npos + 1 is 0 and the whole path is the name.
  const std::string name = path.substr(path.rfind('/') + 1);
  FileRequest request{.title = "Open Data: \"" + name + "\" wasn't found",
                      .path = path,
                      .filters = {*DataFileFilter(kind)},
                      .panel = FilePanel::kTitleAndComments};
  if (!GetPrompt().ChooseFile(request)) return false;
  path = request.path;
  return true;
}
