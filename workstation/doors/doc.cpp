/*
 * Forwards the Doc functions to whichever DocumentAccess is current, looked up anew through an
 * atomic pointer on each call. That pointer is never null: without a document it leads to a plain
 * DocumentAccess, whose defaults answer null, 0, false or nothing, so the forwarders need no
 * checks. Calls reach a document once SetCurrentDocument() has been given it; it must be taken out
 * again before it is deleted, because only its address is kept.
 */
#include "workstation/doors/doc.h"

#include <atomic>
#include <utility>

#include "workstation/base/take_folder.h"

// The default ignores which cameras are meant. Both calls are virtual, so a derived document's own
// versions run; on `no_document` they do nothing.
void DocumentAccess::TakeOverCalibration(const std::vector<int32_t>&) {
  SetCalibrationLoaded(true);
  SetModifiedFlag(true);
}

namespace {

DocumentAccess no_document;
std::atomic<DocumentAccess*> current_document{&no_document};

}  // namespace

DocumentAccess& CurrentDocument() { return *current_document; }

// Null is swapped for the empty document here, which keeps the dereference in CurrentDocument()
// valid.
void SetCurrentDocument(DocumentAccess* document) {
  current_document = document != nullptr ? document : &no_document;
}

std::shared_ptr<CCameraBase> DocGetCamera(int n, SceneItemType kind, bool active) {
  return CurrentDocument().GetCamera(n, kind, active);
}
int DocGetCameraCount(SceneItemType kind, bool active) {
  return CurrentDocument().GetCameraCount(kind, active);
}
std::shared_ptr<CCameraBase> DocFindCamera(int32_t id, bool active) {
  return CurrentDocument().FindCamera(id, active);
}
void DocAddCamera(std::shared_ptr<CCameraBase> camera) {
  CurrentDocument().AddCamera(std::move(camera));
}
void DocActivateCamera(int32_t serial) { CurrentDocument().ActivateCamera(serial); }
void DocRemoveCamera(int32_t id, bool keep_known) {
  CurrentDocument().RemoveCamera(id, keep_known);
}
void DocRemoveActiveCameraAt(int index) { CurrentDocument().RemoveActiveCameraAt(index); }
void DocRebuildActiveCameras() { CurrentDocument().RebuildActiveCameras(); }
bool DocIsCalibrated() { return CurrentDocument().IsCalibrated(); }
void DocSetCalibrationLoaded(bool loaded) { CurrentDocument().SetCalibrationLoaded(loaded); }
void DocTakeOverCalibration(const std::vector<int32_t>& cameras) {
  CurrentDocument().TakeOverCalibration(cameras);
}
void DocSetCalibrationProvisional(bool provisional) {
  CurrentDocument().SetCalibrationProvisional(provisional);
}
void DocSerializeCameras(CArchive& archive) { CurrentDocument().SerializeCameras(archive); }
cModuleCorvCalibration* DocGetWandModule() { return CurrentDocument().GetWandModule(); }
std::optional<std::array<uint32_t, 6>> DocGetSyncInputPeriods() {
  return CurrentDocument().GetSyncInputPeriods();
}
void DocSetSyncInputPeriods(const std::array<uint32_t, 6>& periods) {
  CurrentDocument().SetSyncInputPeriods(periods);
}
void DocAddLibraryCamera(Vistrel::Camera* camera) { CurrentDocument().AddLibraryCamera(camera); }
void DocRemoveAllLibraryCameras() { CurrentDocument().RemoveAllLibraryCameras(); }
void DocTakeBackLibraryCameras() { CurrentDocument().TakeBackLibraryCameras(); }
void DocStartAllCameras(bool start) { CurrentDocument().StartAllCameras(start); }
void DocOnFrameGroup(const Vistrel::FrameGroup& group) { CurrentDocument().OnFrameGroup(group); }
bool DocIsHardwareSynchronized() { return CurrentDocument().IsHardwareSynchronized(); }

std::vector<std::shared_ptr<CModel>> DocHoldModels() { return CurrentDocument().HoldModels(); }
CModelSolver* DocGetModelSolver() { return CurrentDocument().GetModelSolver(); }

// An empty project folder, which is also what the empty document answers, falls back to
// TakeFolder(), so a folder is looked up even without a document.
std::string DocGetTakeFolder() {
  std::string folder = CurrentDocument().GetProjectFolder();
  return folder.empty() ? TakeFolder() : folder;
}
