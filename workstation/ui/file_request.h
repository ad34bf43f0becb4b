#pragma once

#include <optional>
#include <string>
#include <vector>

#include "workstation/document/export_options.h"
#include "workstation/doors/host.h"

struct FileFilter {
  std::string text;                     // "Skeleton (*.skl)"
  std::vector<std::string> extensions;  // {".skl"}; none for all files
};

// The options that a file dialog shows below its files.
enum class FilePanel : int {
  kNone = 0,
  kTitleAndComments = 281,
  kExport = 292,
  kBackgroundImage = 391,
  kFloorImage = 392,
};

enum class ImageDisplayMode : int { kStretchFit = 1, kCenter = 2, kTile = 3 };

// What the panels show at first, and what the user made of it.
struct FileOptions {
  std::string title = {};
  std::string comments = {};
  // While nobody has given a title of its own, it is that of the file.
  bool title_follows_name = false;
  ImageDisplayMode display_mode = ImageDisplayMode::kStretchFit;
  int tiles_across = 2;  // 1 to 100
  int tiles_down = 2;
  ExportOptions exporting = {};
};

// What a file dialog is to ask for, and its answer.
struct FileRequest {
  enum class Purpose { kOpen, kOpenSeveral, kSave };

  Purpose purpose = Purpose::kOpen;
  std::string title = {};
  // The proposed file or folder, then the chosen file. A name to be saved under ends in one of the
  // chosen filter's extensions, and the user has agreed to replace what is there.
  std::string path = {};
  // By filter, when each has a proposal of its own; the first one is the path.
  std::vector<std::string> proposals = {};
  std::vector<FileFilter> filters = {};
  int filter = 0;                  // which of them, before and after
  bool name_decides_kind = false;  // a name with the extension of any filter is complete
  FilePanel panel = FilePanel::kNone;
  FileOptions options = {};
  std::vector<std::string> paths = {};  // all that were chosen
};

// Empty for a kind that file dialogs never offer.
std::optional<FileFilter> DataFileFilter(DataKind kind);
FileFilter AllFilesFilter();

// Lets the user point to a file that has moved: a calibration, take, model or mesh. The path is the
// proposal and then the choice. False when the user cancels, and at once for other kinds.
bool PromptOpenDataFile(DataKind kind, std::string& path);
