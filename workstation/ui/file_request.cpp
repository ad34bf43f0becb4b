#include "workstation/ui/file_request.h"

#include "workstation/ui/prompt.h"

std::optional<FileFilter> DataFileFilter(DataKind kind) {
  static constexpr struct {
    DataKind kind;
    const char* text;
    const char* extension;
  } kFilters[] = {
      {DataKind::kProject, "Lumora Project (*.mcp)", ".mcp"},
      {DataKind::kCalibration, "Calibration Result (*.cal)", ".cal"},
      {DataKind::k2DTake, "2D Point Data (*.pt2)", ".pt2"},
      {DataKind::k3DTake, "3D Point Data (*.pt3)", ".pt3"},
      {DataKind::kSkeleton, "Skeleton (*.skl)", ".skl"},
      {DataKind::kRigidBody, "Rigid Body (*.rgb)", ".rgb"},
      {DataKind::kFaceTemplate, "Face Template (*.fct)", ".fct"},
      {DataKind::kMesh, "DirectX Mesh (*.x)", ".x"},
      {DataKind::kSceneVideo, "Scene AV File (*.avi)", ".avi"},
      {DataKind::kGrayscaleTake, "Grayscale Video (*.grs)", ".grs"},
  };
  for (const auto& filter : kFilters) {
    if (filter.kind == kind) return FileFilter{filter.text, {filter.extension}};
  }
  return std::nullopt;
}

FileFilter AllFilesFilter() { return {"All Files (*.*)", {}}; }

bool PromptOpenDataFile(DataKind kind, std::string& path) {
  const bool is_data = kind >= DataKind::kCalibration && kind <= DataKind::kFaceTemplate;
  if (!is_data && kind != DataKind::kMesh) return false;
  FileRequest request{.title = "Open Data",
                      .path = path,
                      .filters = {*DataFileFilter(kind)},
                      .panel = FilePanel::kTitleAndComments};
  if (!GetPrompt().ChooseFile(request)) return false;
  path = request.path;
  return true;
}
