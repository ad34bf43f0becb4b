/*
 * Reads and writes a file that holds one model: a header with the version, title, comments, a
 * count of 1, the type of the model, then what the model serializes itself. Reading takes the
 * fields in the order in which writing puts them, and skips those that a lower version doesn't
 * have. The functions that take a path open the archive and leave the rest to those that take an
 * archive.
 */
#include "workstation/tracking/files/model_file.h"

#include <filesystem>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/tracking/meshes/skinned_mesh.h"

namespace {

constexpr int32_t kModelFileVersion = 8;
constexpr int32_t kFirstVersionWithTitle = 1;
constexpr int32_t kFirstVersionWithType = 2;
constexpr int32_t kModelsPerFile = 1;

[[noreturn]] void RefuseModelFile(const CArchive& archive, const char* why) {
  throw ArchiveDataError("\"" + archive.GetFilePath() + "\" " + why);
}

}  // namespace

ModelFile ReadModelFile(const std::string& path) {
  CMoCapArchive archive(path, CArchive::load);
  return ReadModelFile(archive);
}

ModelFile ReadModelFile(CMoCapArchive& archive) {
  const int32_t version = archive.ReadHeader();
  if (version > kModelFileVersion) RefuseModelFile(archive, "was saved by a newer Kinetra.");
  ModelFile file;
  if (version >= kFirstVersionWithTitle) {
    file.title = archive.ReadString();
    file.comments = archive.ReadString();
  }
  if (archive.Read<int32_t>() != kModelsPerFile) RefuseModelFile(archive, "holds no model.");
  // A version 1 file goes straight from the count to the model, which is then a skeleton; reading
  // a type there would eat its first number.
  const SceneItemType type = version >= kFirstVersionWithType
                                 ? static_cast<SceneItemType>(archive.Read<int32_t>())
                                 : SceneItemType::kSkeleton;
  if (type == SceneItemType::kSkeleton) {
    file.model = std::make_shared<CSkeleton2>();
  } else if (type == SceneItemType::kSkinnedMesh) {
    file.model = std::make_shared<CSkinnedMesh>();
  } else {
    RefuseModelFile(archive, "holds a kind of model that Kinetra can't read.");
  }
  // The object has to be of the right class by now, since it reads its own fields.
  file.model->Serialize(archive);
  return file;
}

void WriteModelFile(const std::string& path, const ModelFile& file) {
  SafeFile target(path);
  CMoCapArchive archive(target);
  WriteModelFile(archive, file);
  // Comes last: if anything above throws, the older file is still there.
  target.Commit();
}

void WriteModelFile(CMoCapArchive& archive, const ModelFile& file) {
  // The header is made from the extension, and without it the file couldn't be read.
  if (!IsModelFileName(archive.GetFilePath())) {
    // Refused before the first byte is written.
    RefuseModelFile(archive, "can't hold a model: its name must end in .skl, .rgb or .fct.");
  }
  archive.WriteHeader(kModelFileVersion);
  archive.WriteString(file.title);
  archive.WriteString(file.comments);
  archive.Write<int32_t>(kModelsPerFile);
  archive.Write<int32_t>(static_cast<int32_t>(file.model->GetTypeCode()));
  file.model->Serialize(archive);
}

bool IsModelFileName(const std::string& path) {
  const std::string extension = std::filesystem::path(path).extension();
  return CaselessStringEqual(extension, ".skl") || CaselessStringEqual(extension, ".rgb") ||
         CaselessStringEqual(extension, ".fct");
}
