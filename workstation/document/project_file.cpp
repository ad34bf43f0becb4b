/*
 * Reads and writes project files, and passes the paths in them through MarkOwnPath with the folder
 * that the project was stored in. The table kPathLists sets the order of the path lists for both
 * directions and the version from which each is present. The folder travels at the end of the
 * settings: StoreFolderOfProject appends it, and MarkOwnFiles takes it off again before it marks
 * the paths.
 */
#include "workstation/document/project_file.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <span>
#include <string_view>
#include <utility>

#include "workstation/base/mocap_archive.h"
#include "workstation/doors/stored_files.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

struct PathList {
  ProjectFile::List paths;
  int32_t first_version;
};

// In the file's order. A file without a header has the version -1.
constexpr PathList kPathLists[] = {
    {&ProjectFile::takes_2d, -1},       {&ProjectFile::takes_3d, -1},
    {&ProjectFile::calibrations, -1},   {&ProjectFile::models, -1},
    {&ProjectFile::grayscale_takes, 4}, {&ProjectFile::scene_video_calibrations, 3},
    {&ProjectFile::scene_videos, 2},
};

// Taken from the same table, so that kLists can't drift from the order in the file.
constexpr auto ListsOfFile() {
  std::array<ProjectFile::List, std::size(kPathLists)> lists{};
  std::ranges::transform(kPathLists, lists.begin(), &PathList::paths);
  return lists;
}

void StoreProjectFile(const ProjectFile& project, CMoCapArchive& archive) {
  archive.WriteHeader(ProjectFile::kVersion);
  archive.WriteString(project.title);
  archive.WriteString(project.comments);
  for (const PathList& list : kPathLists) {
    archive.WriteCount((project.*list.paths).size());
    for (const std::string& path : project.*list.paths) archive.WriteString(path);
  }
  archive.Write<int32_t>(project.capture_space == CaptureSpace::kFacial);
}

void LoadProjectFile(ProjectFile& project, CMoCapArchive& archive) {
  const int32_t version = archive.ReadHeader();
  // Both texts are read from every file, as the lists come behind them, but they are kept only
  // from version 1 on.
  for (std::string* const text : {&project.title, &project.comments}) {
    std::string stored = archive.ReadString();
    if (version >= 1) *text = std::move(stored);
  }
  for (const PathList& list : kPathLists) {
    // Nothing may be read for a list that the file doesn't have. A file of version 2 has five: the
    // first four and the scene videos.
    if (version < list.first_version) continue;
    // Filled aside and moved in whole, so a read that throws leaves the former list as it was.
    ProjectFile::Paths paths;
    for (size_t left = archive.ReadCount(1); left > 0; --left) {
      paths.push_back(archive.ReadString());
    }
    project.*list.paths = std::move(paths);
  }
  if (version < ProjectFile::kFirstWithSettings) return;
  project.capture_space =
      archive.Read<int32_t>() == 1 ? CaptureSpace::kFacial : CaptureSpace::kFullBody;
}

constexpr std::string_view kFolderEnd = "KDIR";

// Takes it from behind the settings again. Empty when the file is older.
std::string TakeOutFormerFolder(std::vector<uint8_t>& settings) {
  const std::string_view text(reinterpret_cast<const char*>(settings.data()), settings.size());
  constexpr size_t kEndSize = sizeof(int32_t) + kFolderEnd.size();
  // Seen from the end there are the mark, a length of four bytes and the folder. For "/a/b" that
  // makes 4 + 4 + 4 = 12 bytes to cut off.
  if (!text.ends_with(kFolderEnd) || text.size() < kEndSize) return {};
  const size_t end = text.size() - kEndSize;
  CArchive archive(std::span<const uint8_t>(settings).subspan(end));
  // A negative length turns into a huge one here and fails the next check.
  const auto length = static_cast<size_t>(archive.Read<int32_t>());
  if (length > end) return {};
  std::string folder(text.substr(end - length, length));
  settings.resize(end - length);
  return folder;
}

// Whether they end with a second block for each of the five pages, those of the first two being
// empty: version 1, then the length of the content.
bool HasMoreSettings(std::span<const uint8_t> settings) {
  constexpr uint8_t kBegin[] = {1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0};
  // The place where the second blocks begin isn't stored, so each offset is tried. A chance match
  // inside other content is passed over, because five blocks must end exactly at the last byte.
  for (auto rest = settings; rest.size() >= std::size(kBegin); rest = rest.subspan(1)) {
    if (!std::ranges::equal(rest.first(std::size(kBegin)), kBegin)) continue;
    CArchive archive(rest.subspan(std::size(kBegin)));
    int blocks = 2;
    for (; blocks < 5 && archive.BytesLeft() >= 8 && archive.Read<int32_t>() == 1; ++blocks) {
      const auto length = static_cast<uint32_t>(archive.Read<int32_t>());
      if (length > archive.BytesLeft()) break;
      archive.Skip(length);
    }
    if (blocks == 5 && archive.BytesLeft() == 0) return true;
  }
  return false;
}

}  // namespace

// The 7 has to equal the rows of kPathLists, or this doesn't compile.
const std::array<ProjectFile::List, 7> ProjectFile::kLists = ListsOfFile();

void ProjectFile::Serialize(CMoCapArchive& archive) {
  archive.IsStoring() ? StoreProjectFile(*this, archive) : LoadProjectFile(*this, archive);
}

// Must be the last thing written, as the reader looks for it at the very end. The path is made
// absolute first, so the folder doesn't depend on the working directory.
void StoreFolderOfProject(CArchive& archive) {
  const std::string folder =
      std::filesystem::absolute(archive.GetFilePath()).lexically_normal().parent_path();
  archive.WriteBytes(folder.data(), folder.size());
  archive.WriteCount(folder.size());
  archive.WriteBytes(kFolderEnd.data(), kFolderEnd.size());
}

void MarkOwnFiles(ProjectFile& project, std::vector<uint8_t>& settings) {
  const std::string folder = TakeOutFormerFolder(settings);
  // Programs that wrote so many settings, but not yet the folder, looked beside the project first.
  const bool is_folder_unknown = folder.empty() && HasMoreSettings(settings);
  for (const ProjectFile::List list : ProjectFile::kLists) {
    for (std::string& path : project.*list) {
      // Any folder may have been it, so the whole path is tried first, and then shorter ones.
      path = MarkOwnPath(path, is_folder_unknown ? path.substr(0, path.find('/', 1)) : folder);
    }
  }
}

DataKind KindOfModel(const CSkeleton2& model) {
  if (model.IsFaceTemplate()) return DataKind::kFaceTemplate;
  return model.IsRigidBody() ? DataKind::kRigidBody : DataKind::kSkeleton;
}
