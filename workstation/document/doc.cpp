/*
 * Forwards each free function to the one current document, so that callers need neither its class
 * nor a null check. The pointer behind them is never null: it starts at an object with the empty
 * defaults and goes back to it when the document is gone. Nothing here owns the document, so
 * whoever sets one has to set null before destroying it.
 */
#include "workstation/document/doc.h"

#include <atomic>

#include "workstation/base/folders.h"

std::shared_ptr<CCameraBase> DocumentAccess::FindCamera(int32_t, bool) { return nullptr; }
void DocumentAccess::AddCamera(std::shared_ptr<CCameraBase>) {}
int DocumentAccess::GetCameraCount() { return 0; }
std::shared_ptr<CCameraBase> DocumentAccess::GetCamera(int) { return nullptr; }
void DocumentAccess::RebuildActiveCameras() {}
void DocumentAccess::SerializeCameras(CArchive&) {}
void DocumentAccess::SetSyncInputPeriods(const std::array<uint32_t, 6>&) {}
int DocumentAccess::GetSkeletonCount() { return 0; }
CModel* DocumentAccess::GetSkeleton(int) { return nullptr; }
CModel* DocumentAccess::FindSkeletonById(int32_t) { return nullptr; }
CModelSolver* DocumentAccess::GetModelSolver() { return nullptr; }
void DocumentAccess::ClearUndoEntries(int) {}
void DocumentAccess::Set2DDataActive(bool) {}
void DocumentAccess::Set3DDataActive(bool) {}
bool DocumentAccess::Is3DDataActive() { return false; }
std::string DocumentAccess::GetProjectFolder() { return {}; }

namespace {

DocumentAccess no_document;
// Being atomic covers the switch of the pointer only. It doesn't keep a document alive for a call
// that is already running in it.
std::atomic<DocumentAccess*> current_document{&no_document};

// Reads the pointer anew for each call, so a count and a later index may come from two different
// documents.
DocumentAccess& Document() { return *current_document; }

}  // namespace

// Null becomes no_document here, which is why Document() can dereference without a test.
void SetCurrentDocument(DocumentAccess* document) {
  current_document = document != nullptr ? document : &no_document;
}

std::shared_ptr<CCameraBase> DocFindCamera(int32_t id, bool active) {
  return Document().FindCamera(id, active);
}
void DocAddCamera(std::shared_ptr<CCameraBase> camera) { Document().AddCamera(std::move(camera)); }
int DocGetCameraCount() { return Document().GetCameraCount(); }
std::shared_ptr<CCameraBase> DocGetCamera(int index) { return Document().GetCamera(index); }
void DocRebuildActiveCameras() { Document().RebuildActiveCameras(); }
void DocSerializeCameras(CArchive& archive) { Document().SerializeCameras(archive); }
void DocSetSyncInputPeriods(const std::array<uint32_t, 6>& periods) {
  Document().SetSyncInputPeriods(periods);
}
int DocGetSkeletonCount() { return Document().GetSkeletonCount(); }
CModel* DocGetSkeleton(int index) { return Document().GetSkeleton(index); }
CModel* DocFindSkeletonById(int32_t id) { return Document().FindSkeletonById(id); }
CModelSolver* DocGetModelSolver() { return Document().GetModelSolver(); }
void DocClearUndoEntries(int selector) { Document().ClearUndoEntries(selector); }
void DocSet2DDataActive(bool active) { Document().Set2DDataActive(active); }
void DocSet3DDataActive(bool active) { Document().Set3DDataActive(active); }
bool DocIs3DDataActive() { return Document().Is3DDataActive(); }

// An empty project folder, which is also the default without a document, leads to the user's take
// folder.
std::string DocGetTakeFolder() {
  std::string folder = Document().GetProjectFolder();
  return folder.empty() ? TakeFolder() : folder;
}
