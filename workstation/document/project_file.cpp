#include "workstation/document/project_file.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "workstation/base/mocap_archive.h"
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
  for (std::string* const text : {&project.title, &project.comments}) {
    std::string stored = archive.ReadString();
    if (version >= 1) *text = std::move(stored);
  }
  for (const PathList& list : kPathLists) {
    if (version < list.first_version) continue;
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

}  // namespace

const std::array<ProjectFile::List, 7> ProjectFile::kLists = ListsOfFile();

void ProjectFile::Serialize(CMoCapArchive& archive) {
  archive.IsStoring() ? StoreProjectFile(*this, archive) : LoadProjectFile(*this, archive);
}

DataKind KindOfModel(const CSkeleton2& model) {
  if (model.IsFaceTemplate()) return DataKind::kFaceTemplate;
  return model.IsRigidBody() ? DataKind::kRigidBody : DataKind::kSkeleton;
}
