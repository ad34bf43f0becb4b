#pragma once

#include <optional>
#include <string>
#include <vector>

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

struct ExportPanelOptions {
  static constexpr int kAll = -1;

  DataKind type = DataKind::kBvh;  // or kC3d, kFbx, kSkeletonFbx
  int frames_per_second = 100;     // 1 to 250
  int scale_percent = 100;         // 1 to 10,000
  int first_frame = 0;
  int last_frame = 100;  // at first also the most that can be chosen
  bool fixed_frame_range = false;

  int bvh_skeleton = 0;  // among the document's
  bool single_joint_torso = true;
  bool hands_downward = false;
  bool arms_downward = false;  // never offered
  bool toes = false;

  bool export_unlabeled_tracks = true;
  bool no_head_movement = false;

  bool export_skeleton = true;
  int fbx_skeleton = kAll;
  bool export_tracks = true;
  int fbx_take = kAll;
  bool include_marker_nulls = true;
  bool include_skeleton_nulls = true;
  bool ankle_marker_on_foot = false;
};

// What the panels show at first, and what the user made of it.
struct FileOptions {
  std::string title = {};
  std::string comments = {};
  ImageDisplayMode display_mode = ImageDisplayMode::kStretchFit;
  int tiles_across = 2;  // 1 to 100
  int tiles_down = 2;
  ExportPanelOptions exporting = {};
};

// What a file dialog is to ask for, and its answer.
struct FileRequest {
  enum class Purpose { kOpen, kOpenSeveral, kSave };

  Purpose purpose = Purpose::kOpen;
  std::string title = {};
  // The proposed file or folder, then the chosen file. A name to be saved under ends in one of the
  // chosen filter's extensions, and the user has agreed to replace what is there.
  std::string path = {};
  std::vector<FileFilter> filters = {};
  int filter = 0;  // which of them, before and after
  FilePanel panel = FilePanel::kNone;
  FileOptions options = {};
  std::vector<std::string> paths = {};  // all that were chosen
};

// Empty for kinds that are only exported.
std::optional<FileFilter> DataFileFilter(DataKind kind);
FileFilter AllFilesFilter();

// Lets the user point to a file that has moved: a calibration, take, model or mesh. The path is the
// proposal and then the choice. False when the user cancels, and at once for other kinds.
bool PromptOpenDataFile(DataKind kind, std::string& path);
