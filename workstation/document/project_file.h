#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/doors/host.h"

class CArchive;
class CMoCapArchive;
class CSkeleton2;

// A ".mcp" file up to the blocks of the settings pages, which follow it: what the project is called
// and which files it is made of.
struct ProjectFile {
  static constexpr int32_t kVersion = 9;
  static constexpr int32_t kFirstWithSettings = 5;

  using Paths = std::vector<std::string>;

  std::string title;
  std::string comments;
  Paths takes_2d;
  Paths takes_3d;
  Paths calibrations;  // one at most is written
  Paths models;
  Paths grayscale_takes;
  Paths scene_video_calibrations;
  Paths scene_videos;
  CaptureSpace capture_space = CaptureSpace::kFullBody;

  using List = Paths ProjectFile::*;
  static const std::array<List, 7> kLists;  // all of the above

  // Loading leaves what the file's version doesn't have as it is. Throws an ArchiveError when it
  // can't be done.
  void Serialize(CMoCapArchive& archive);
};

// The folder in which the project is saved stands at the very end of the file, behind all settings
// that older programs read. By it a copied project knows which paths lead to what it has copies of.
void StoreFolderOfProject(CArchive& archive);
// Marks the paths that led there, going by the settings, from whose end it takes the folder again.
void MarkOwnFiles(ProjectFile& project, std::vector<uint8_t>& settings);

// kSkeleton, kRigidBody or kFaceTemplate.
DataKind KindOfModel(const CSkeleton2& model);
