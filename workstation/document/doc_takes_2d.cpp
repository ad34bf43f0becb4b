#include "workstation/cameras/capture_state.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/document/delegate.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

using Manager = C2DStreamManager;

Manager* Takes() { return CurrentDocument().Get2DTakes(); }

}  // namespace

int DocGet2DTakeCount() { return Delegate(Takes(), &Manager::GetTakeCount); }
int DocGet2DCurrentTakeIndex() { return Takes() != nullptr ? Takes()->GetCurrentTake() : -1; }
int DocGet2DTakeFrameCount(int take) {
  return Delegate(Takes(), &Manager::GetTakeFrameCount, take);
}
int DocGet2DTakeLength(int take) { return Delegate(Takes(), &Manager::GetTakeLength, take); }

bool DocGet2DTakeRange(int take, int* first, int* count) {
  *first = *count = 0;
  return Delegate(Takes(), &Manager::GetTakeRange, take, *first, *count);
}
void DocSet2DTakeRange(int take, int first, int count) {
  Delegate(Takes(), &Manager::SetTakeRange, take, first, count);
}

std::string DocGet2DTakeFilePath(int take) {
  return Delegate(Takes(), &Manager::GetTakeFilePath, take);
}
std::string DocGet2DTakeTitle(int take) { return Delegate(Takes(), &Manager::GetTakeName, take); }
std::string DocGet2DTakeComments(int take) {
  return Delegate(Takes(), &Manager::GetTakeNotes, take);
}
void DocSet2DTakeFilePath(int take, const std::string& path) {
  Delegate(Takes(), &Manager::SetTakeFilePath, take, path);
}
void DocSet2DTakeDatedFilePath(int take, const std::string& name) {
  Delegate(Takes(), &Manager::MakeTakeFileName, take, name);
}
void DocSet2DTakeTitle(int take, const std::string& title, bool mark_modified) {
  Delegate(Takes(), &Manager::SetTakeName, take, title, mark_modified);
}
void DocSet2DTakeComments(int take, const std::string& comments, bool mark_modified) {
  Delegate(Takes(), &Manager::SetTakeNotes, take, comments, mark_modified);
}

bool DocAdd2DTake(bool scratch) { return Delegate(Takes(), &Manager::NewTake, scratch); }
void DocSelect2DTake(int take, bool load) {
  if (!TakeRecording) Delegate(Takes(), &Manager::SelectTake, take, load);
}
void DocReload2DTake() {
  if (TakeRecording || Takes() == nullptr) return;
  Takes()->ReloadCurrentTake();
  const bool is_played = &Takes()->GetCurrentStream() == &Takes()->GetTakeStream();
  if (!is_played) return;
  SetSynchronisationState(DocGet2DManagerFlag());
  // What the cameras told when they stopped may still be on its way.
  GetHost().PostMessage(HostMessage::kSynchronised, DocGet2DManagerFlag());
}
void DocRemove2DTake(int take, bool remove_entries) {
  if (TakeRecording) return;
  Delegate(Takes(), &Manager::RemoveTake, take, remove_entries);
  if (remove_entries) DocRebuildActiveCameras();
}
void DocRemoveScratch2DTake() { Delegate(Takes(), &Manager::DiscardRecording); }
void DocPrepare2DRecording() {
  // The take tells how it is to be played.
  const auto synchronisation = static_cast<int32_t>(GetReconstructionSettings().synchronisation);
  Delegate(Takes(), &Manager::SetFrameIdSync, synchronisation);
  Delegate(Takes(), &Manager::PrepareRecording);
}
void DocClear2DRecordingIndex() { Delegate(Takes(), &Manager::CommitPendingTake); }
void DocDiscard2DRecordingTake() { Delegate(Takes(), &Manager::DiscardPendingTake); }
bool DocStop2DRecording() { return Delegate(Takes(), &Manager::StopRecording); }

void DocAdd2DCamera(const CCameraBase& camera) { Delegate(Takes(), &Manager::AddCamera, camera); }
void DocRemove2DCamera(const CCameraBase& camera) {
  Delegate(Takes(), &Manager::RemoveCamera, camera);
}

void DocLock2DData() { Delegate(Takes(), &Manager::Lock); }
void DocUnlock2DData() { Delegate(Takes(), &Manager::Unlock); }
std::array<CEvent*, 2> DocGet2DStreamEvents() {
  return Delegate(Takes(), &Manager::GetStreamEvents);
}
int DocGet2DCurrentFrameIndex() { return Delegate(Takes(), &Manager::GetCurrentFrameIndex); }
std::shared_ptr<C2DPointSetArray> DocGet2DCurrentFrame() {
  return Delegate(Takes(), &Manager::GetCurrentFrame);
}
std::shared_ptr<const CS2DPointSet> DocGet2DCameraPointSet(int frame, int camera_slot) {
  return Delegate(Takes(), &Manager::GetPointSet, camera_slot, frame);
}
std::shared_ptr<const CS2DPointSet> DocGet2DPointSetAtTime(int camera_slot, float time,
                                                           float tolerance) {
  return Delegate(Takes(), &Manager::GetPointSetAtTime, camera_slot, time, tolerance);
}
std::shared_ptr<const CS2DPointSet> DocFind2DPointSetNearTime(int camera_slot, float time,
                                                              int frame_id) {
  return Delegate(Takes(), &Manager::GetPointSetNearTime, camera_slot, time, frame_id);
}
std::optional<Vistrel::sTimeCode> DocGet2DTimecodeAtTime(float time) {
  return Delegate(Takes(), &Manager::GetTimecodeAtTime, time);
}
float DocGet2DFrameTime(int frame) { return Delegate(Takes(), &Manager::GetTakeFrameTime, frame); }
float DocGet2DFirstFrameTime() { return Delegate(Takes(), &Manager::GetTakeStartTime); }
float DocGet2DLastFrameTime() { return Delegate(Takes(), &Manager::GetTakeLastTime); }
int DocGet2DFrameRate() { return Delegate(Takes(), &Manager::GetCameraFrameRate); }
void DocSet2DFrameRate(int rate) { Delegate(Takes(), &Manager::SetCameraFrameRate, rate); }
float DocGet2DMeasuredFrameRate() { return Delegate(Takes(), &Manager::GetMeasuredFrameRate); }
int DocGet2DFileVersion() { return Delegate(Takes(), &Manager::GetFileVersion); }
int DocGet2DManagerFlag() { return Delegate(Takes(), &Manager::GetFrameIdSync); }

void DocSet2DDataActive(bool active) { Delegate(Takes(), &Manager::SetActive, active); }
bool DocIs2DDataActive() { return Delegate(Takes(), &Manager::IsActive); }
