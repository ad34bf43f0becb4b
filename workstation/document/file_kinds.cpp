/*
 * Answers questions about file kinds by searching one constant table from top to bottom, from kind
 * to extension and back. What isn't in the table yields empty texts or kAny instead of an error,
 * and making a file name builds on these lookups.
 */
#include "workstation/document/file_kinds.h"

#include <algorithm>
#include <filesystem>

#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"

namespace {

struct FileKindRow {
  DataKind kind;
  std::string_view extension;
  std::string_view filter_text;
  bool is_export = false;
};

// The order counts: exports are offered in it, and the first row that fits wins a search.
constexpr FileKindRow kFileKindRows[] = {
    {DataKind::kProject, ".mcp", "Lumora Project (*.mcp)"},
    {DataKind::kCalibration, ".cal", "Calibration Result (*.cal)"},
    {DataKind::k2DTake, ".pt2", "2D Point Data (*.pt2)"},
    {DataKind::k3DTake, ".pt3", "3D Point Data (*.pt3)"},
    {DataKind::kSkeleton, ".skl", "Skeleton (*.skl)"},
    {DataKind::kRigidBody, ".rgb", "Rigid Body (*.rgb)"},
    {DataKind::kFaceTemplate, ".fct", "Face Template (*.fct)"},
    {DataKind::kBvh, ".bvh", "Biovision (*.bvh)", true},
    {DataKind::kC3d, ".c3d", "Vicon (*.c3d)", true},
    {DataKind::kTrc, ".trc", "Motion Analysis (*.trc)"},
    {DataKind::kMesh, ".x", "DirectX Mesh (*.x)"},
    {DataKind::kSceneVideo, ".avi", "Scene AV File (*.avi)"},
    {DataKind::kFbx, ".fbx", "MotionBuilder FBX(*.fbx)", true},
    {DataKind::kGrayscaleTake, ".grs", "Grayscale Video (*.grs)"},
    {DataKind::kMotion, ".mtn", ""},
};

// Returns a copy, yet the texts in it may be handed on, since they point to literals that last as
// long as the program.
FileKindRow FindFileKind(DataKind kind) {
  const auto* const found = std::ranges::find(kFileKindRows, kind, &FileKindRow::kind);
  return found != std::end(kFileKindRows) ? *found : FileKindRow{kind, "", ""};
}

}  // namespace

std::string_view DataFileExtension(DataKind kind) { return FindFileKind(kind).extension; }
std::string_view DataFileFilterText(DataKind kind) { return FindFileKind(kind).filter_text; }

std::vector<DataKind> ExportKinds() {
  std::vector<DataKind> kinds;
  for (const FileKindRow& row : kFileKindRows) {
    if (row.is_export) kinds.push_back(row.kind);
  }
  return kinds;
}

// A path without extension gives an empty one, which no row has, so it ends as kAny.
DataKind DataKindOf(const std::string& path) {
  const std::string extension = std::filesystem::path(path).extension();
  for (const FileKindRow& row : kFileKindRows) {
    if (CaselessStringEqual(row.extension, extension)) return row.kind;
  }
  return DataKind::kAny;
}

std::string MakeUniqueFileName(const std::string& folder, std::string name, DataKind kind) {
  if (name.empty() || DataFileExtension(kind).empty()) return {};
  for (const FileKindRow& row : kFileKindRows) {
    // A project's ending stays part of the name: "a.mcp" becomes "a.mcp.pt3", while "a.pt2"
    // becomes "a.pt3".
    if (row.kind == DataKind::kProject || !name.ends_with(row.extension)) continue;
    name.resize(name.size() - row.extension.size());
    // One ending at most is removed. Without the break, "a.skl.pt2" would lose ".skl" as well,
    // whose row comes later.
    break;
  }
  return MakeUniqueFileName(folder, name.append(DataFileExtension(kind)));
}
