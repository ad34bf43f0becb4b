#include "workstation/cameras/capture_state.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/document/delegate.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

using Manager2D = C2DStreamManager;

Manager2D* Takes2D() { return CurrentDocument().Get2DTakes(); }

}  // namespace

int DocGet2DTakeCount() { return Delegate(Takes2D(), &Manager2D::GetTakeCount); }
int DocGet2DCurrentTakeIndex() { return Takes2D() != nullptr ? Takes2D()->GetCurrentTake() : -1; }
int DocGet2DTakeFrameCount(int take) {
  return Delegate(Takes2D(), &Manager2D::GetTakeFrameCount, take);
}
int DocGet2DTakeLength(int take) { return Delegate(Takes2D(), &Manager2D::GetTakeLength, take); }

bool DocGet2DTakeRange(int take, int* first, int* count) {
  *first = *count = 0;
  return Delegate(Takes2D(), &Manager2D::GetTakeRange, take, *first, *count);
}
void DocSet2DTakeRange(int take, int first, int count) {
  Delegate(Takes2D(), &Manager2D::SetTakeRange, take, first, count);
}

std::string DocGet2DTakeFilePath(int take) {
  return Delegate(Takes2D(), &Manager2D::GetTakeFilePath, take);
}
std::string DocGet2DTakeTitle(int take) {
  return Delegate(Takes2D(), &Manager2D::GetTakeName, take);
}
std::string DocGet2DTakeComments(int take) {
  return Delegate(Takes2D(), &Manager2D::GetTakeNotes, take);
}
void DocSet2DTakeFilePath(int take, const std::string& path) {
  Delegate(Takes2D(), &Manager2D::SetTakeFilePath, take, path);
}
void DocSet2DTakeDatedFilePath(int take, const std::string& name) {
  Delegate(Takes2D(), &Manager2D::MakeTakeFileName, take, name);
}
void DocSet2DTakeTitle(int take, const std::string& title, bool mark_modified) {
  Delegate(Takes2D(), &Manager2D::SetTakeName, take, title, mark_modified);
}
void DocSet2DTakeComments(int take, const std::string& comments, bool mark_modified) {
  Delegate(Takes2D(), &Manager2D::SetTakeNotes, take, comments, mark_modified);
}

bool DocAdd2DTake(bool scratch) { return Delegate(Takes2D(), &Manager2D::NewTake, scratch); }
void DocSelect2DTake(int take, bool load) {
  if (!TakeRecording) Delegate(Takes2D(), &Manager2D::SelectTake, take, load);
}
void DocReload2DTake() {
  if (TakeRecording || Takes2D() == nullptr) return;
  if (DocIs2DDataActive()) Takes2D()->ReloadCurrentTake();
  if (!Takes2D()->IsPlaying()) return;
  SetSynchronisationState(DocGet2DManagerFlag());
  // What the cameras told when they stopped may still be on its way.
  GetHost().PostMessage(HostMessage::kSynchronised, DocGet2DManagerFlag());
}
void DocRemove2DTake(int take, bool remove_entries) {
  if (TakeRecording) return;
  Delegate(Takes2D(), &Manager2D::RemoveTake, take, remove_entries);
  if (remove_entries) DocRebuildActiveCameras();
}
void DocRemoveScratch2DTake() { Delegate(Takes2D(), &Manager2D::DiscardRecording); }
void DocPrepare2DRecording() {
  // The take tells how it is to be played.
  const auto synchronisation = static_cast<int32_t>(GetReconstructionSettings().synchronisation);
  Delegate(Takes2D(), &Manager2D::SetFrameIdSync, synchronisation);
  Delegate(Takes2D(), &Manager2D::PrepareRecording);
}
void DocClear2DRecordingIndex() { Delegate(Takes2D(), &Manager2D::CommitPendingTake); }
void DocDiscard2DRecordingTake() { Delegate(Takes2D(), &Manager2D::DiscardPendingTake); }
bool DocStop2DRecording() { return Delegate(Takes2D(), &Manager2D::StopRecording); }

// The cameras' images go by the same slots as their points.
namespace {

void FollowCamerasWithImages() {
  CGrayscaleStreamManager* const images = CurrentDocument().GetGrayscaleTakes();
  if (Takes2D() == nullptr || images == nullptr) return;
  std::vector<uint32_t> serials;
  for (const C2DCamera& camera : Takes2D()->GetLiveStream().GetCameras()) {
    serials.push_back(camera.serial);
  }
  images->FollowCameras(serials);
}

}  // namespace

void DocAdd2DCamera(const CCameraBase& camera) {
  const int slot = Delegate(Takes2D(), &Manager2D::AddCamera, camera);
  FollowCamerasWithImages();
  // One that was plugged in anew sees markers again.
  const auto* const source = dynamic_cast<const ImageSource*>(&camera);
  if (source != nullptr && !source->SendsImages()) DocSetGrayscaleCamera(slot, camera, false);
}
void DocRemove2DCamera(const CCameraBase& camera) {
  Delegate(Takes2D(), &Manager2D::RemoveCamera, camera);
  FollowCamerasWithImages();
}

void DocLock2DData() { Delegate(Takes2D(), &Manager2D::Lock); }
void DocUnlock2DData() { Delegate(Takes2D(), &Manager2D::Unlock); }
std::array<CEvent*, 2> DocGet2DStreamEvents() {
  return Delegate(Takes2D(), &Manager2D::GetStreamEvents);
}
int DocGet2DCurrentFrameIndex() { return Delegate(Takes2D(), &Manager2D::GetCurrentFrameIndex); }
std::shared_ptr<C2DPointSetArray> DocGet2DCurrentFrame() {
  return Delegate(Takes2D(), &Manager2D::GetCurrentFrame);
}
std::shared_ptr<const CS2DPointSet> DocGet2DCameraPointSet(int frame, int camera_slot) {
  return Delegate(Takes2D(), &Manager2D::GetPointSet, camera_slot, frame);
}
std::shared_ptr<const CS2DPointSet> DocGet2DPointSetAtTime(int camera_slot, float time,
                                                           float tolerance) {
  return Delegate(Takes2D(), &Manager2D::GetPointSetAtTime, camera_slot, time, tolerance);
}
std::shared_ptr<const CS2DPointSet> DocFind2DPointSetNearTime(int camera_slot, float time,
                                                              int frame_id) {
  return Delegate(Takes2D(), &Manager2D::GetPointSetNearTime, camera_slot, time, frame_id);
}
std::optional<Vistrel::sTimeCode> DocGet2DTimecodeAtTime(float time) {
  return Delegate(Takes2D(), &Manager2D::GetTimecodeAtTime, time);
}
float DocGet2DFrameTime(int frame) {
  return Delegate(Takes2D(), &Manager2D::GetTakeFrameTime, frame);
}
float DocGet2DFirstFrameTime() { return Delegate(Takes2D(), &Manager2D::GetTakeStartTime); }
float DocGet2DLastFrameTime() { return Delegate(Takes2D(), &Manager2D::GetTakeLastTime); }
int DocGet2DFrameRate() { return Delegate(Takes2D(), &Manager2D::GetCameraFrameRate); }
void DocSet2DFrameRate(int rate) { Delegate(Takes2D(), &Manager2D::SetCameraFrameRate, rate); }
float DocGet2DMeasuredFrameRate() { return Delegate(Takes2D(), &Manager2D::GetMeasuredFrameRate); }
int DocGet2DFileVersion() { return Delegate(Takes2D(), &Manager2D::GetFileVersion); }
int DocGet2DManagerFlag() { return Delegate(Takes2D(), &Manager2D::GetFrameIdSync); }
