#include "workstation/cameras/capture_state.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/document/delegate.h"
#include "workstation/doors/doc.h"

namespace {

using Manager = CGrayscaleStreamManager;

Manager* Takes() { return CurrentDocument().GetGrayscaleTakes(); }

// -1 for a camera that isn't active.
int FindSlot(int32_t serial) {
  for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
    if (camera->GetId() == serial) return slot;
  }
  return -1;
}

}  // namespace

int DocGetGrayscaleTakeCount() { return Delegate(Takes(), &Manager::GetTakeCount); }
int DocGetGrayscaleCurrentTakeIndex() {
  return Takes() != nullptr ? Takes()->GetCurrentTake() : -1;
}
int DocGetGrayscaleTakeFrameCount(int take) {
  return Delegate(Takes(), &Manager::GetTakeFrameCount, take);
}
bool DocGetGrayscaleTakeRange(int take, int* first, int* count) {
  *first = *count = 0;
  return Delegate(Takes(), &Manager::GetTakeRange, take, *first, *count);
}

std::string DocGetGrayscaleTakeFilePath(int take) {
  return Delegate(Takes(), &Manager::GetTakeFilePath, take);
}
std::string DocGetGrayscaleTakeTitle(int take) {
  return Delegate(Takes(), &Manager::GetTakeTitle, take);
}
std::string DocGetGrayscaleTakeComments(int take) {
  return Delegate(Takes(), &Manager::GetTakeComments, take);
}
void DocSetGrayscaleTakeFilePath(int take, const std::string& path) {
  Delegate(Takes(), &Manager::SetTakeFilePath, take, path);
}
void DocSetGrayscaleTakeDatedFilePath(int take, const std::string& name) {
  Delegate(Takes(), &Manager::SetTakeDatedFilePath, take, name);
}
void DocSetGrayscaleTakeTitle(int take, const std::string& title) {
  Delegate(Takes(), &Manager::SetTakeTitle, take, title);
}
void DocSetGrayscaleTakeComments(int take, const std::string& comments) {
  Delegate(Takes(), &Manager::SetTakeComments, take, comments);
}

bool DocAddGrayscaleTake(bool scratch) { return Delegate(Takes(), &Manager::AddTake, scratch); }
void DocSelectGrayscaleTake(int take, bool load) {
  if (!TakeRecording) Delegate(Takes(), &Manager::SelectTake, take, load);
}
void DocReloadGrayscaleTake() {
  if (!TakeRecording) Delegate(Takes(), &Manager::ReloadCurrentTake);
}
void DocRemoveGrayscaleTake(int take, bool remove_entries) {
  if (!TakeRecording) Delegate(Takes(), &Manager::RemoveTake, take, remove_entries);
}
void DocRemoveAllGrayscaleTakes() { Delegate(Takes(), &Manager::RemoveAllTakes); }
void DocRemoveScratchGrayscaleTake() { Delegate(Takes(), &Manager::RemoveScratchTake); }
void DocPrepareGrayscaleRecording() { Delegate(Takes(), &Manager::PrepareRecording); }
void DocClearGrayscaleRecordingIndex() { Delegate(Takes(), &Manager::CommitRecordingTake); }
void DocDiscardGrayscaleRecordingTake() { Delegate(Takes(), &Manager::DiscardRecordingTake); }
bool DocStopGrayscaleRecording() { return Delegate(Takes(), &Manager::StopRecording); }

void DocSetGrayscaleCamera(int slot, const CCameraBase& camera, bool on) {
  Delegate(Takes(), &Manager::SetCamera, slot, camera, on);
}
CGrayscaleFrameStream* DocGetCurrentGrayscaleStream() {
  return Takes() != nullptr ? &Takes()->GetActiveStream() : nullptr;
}
int DocGetGrayscaleFrameRate() { return Delegate(Takes(), &Manager::GetFrameRate); }
bool DocAnyGrayscaleRecordingEnabled() { return Delegate(Takes(), &Manager::HasRecordedCameras); }
bool DocIsGrayscalePreviewEnabled(int32_t serial) {
  return Delegate(Takes(), &Manager::IsInCameraList, serial);
}
bool DocIsGrayscaleRecordingEnabled(int32_t serial) {
  return Delegate(Takes(), &Manager::IsInRecordedList, serial);
}
void DocToggleGrayscaleRecording(int32_t serial) {
  Delegate(Takes(), &Manager::ToggleRecordedCamera, serial);
}
int32_t DocToggleGrayscalePreview(int32_t serial) { return serial; }

bool DocGetGrayscaleCameraFlag(int slot) {
  return Delegate(Takes(), &Manager::GetNewImageFlag, slot);
}
bool DocDrawGrayscaleImage(int slot, Vistrel::Bitmap& bitmap) {
  return Delegate(Takes(), &Manager::DrawCameraImage, slot, bitmap);
}
bool DocGetGrayscaleImage(int slot, const TexturePixels& texture, int columns, int rows) {
  return Delegate(Takes(), &Manager::FillCameraTexture, slot, texture, columns, rows);
}
bool DocGetGrayscaleImageSize(int slot, int* width, int* height) {
  return Delegate(Takes(), &Manager::GetImageSize, slot, *width, *height);
}
void DocGetGrayscaleFrameInfo(int slot, int* frame_id, float* time) {
  *frame_id = 0;
  *time = 0;
  Delegate(Takes(), &Manager::GetLastFrameInfo, slot, *frame_id, *time);
}

void DocSetGrayscaleSizeDecimation(int slot, int value) {
  Delegate(Takes(), &Manager::SetImageDivisor, slot, value);
}
void DocSetGrayscaleFrameDecimation(int slot, int value) {
  Delegate(Takes(), &Manager::SetFrameInterval, slot, value);
}
int DocGetCameraGrayscaleSizeDecimation(int32_t serial) {
  const int slot = FindSlot(serial);
  return slot >= 0 ? Delegate(Takes(), &Manager::GetImageDivisor, slot) : 1;
}
void DocSetCameraGrayscaleSizeDecimation(int32_t serial, int value) {
  DocSetGrayscaleSizeDecimation(FindSlot(serial), value);
}
int DocGetCameraGrayscaleFrameDecimation(int32_t serial) {
  const int slot = FindSlot(serial);
  return slot >= 0 ? Delegate(Takes(), &Manager::GetFrameInterval, slot) : 2;
}
void DocSetCameraGrayscaleFrameDecimation(int32_t serial, int value) {
  DocSetGrayscaleFrameDecimation(FindSlot(serial), value);
}
