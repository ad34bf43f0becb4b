/*
 * Passes requests about takes of camera images on to the grayscale stream manager of the current
 * document, which may be null. Some functions name a camera by its slot and others by its serial;
 * for the decimation settings the serial is first turned into a slot by FindSlot. To record, a
 * camera's images are switched on with DocSetGrayscaleCamera, then a take is added, frames arrive,
 * and the recording is stopped. Selecting and reloading are ignored while the recording isn't
 * kept.
 */
#include "workstation/cameras/recording.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/document/delegate.h"
#include "workstation/doors/doc.h"

namespace {

using GreyManager = CGrayscaleStreamManager;

GreyManager* GreyTakes() { return CurrentDocument().GetGrayscaleTakes(); }

// -1 for a camera that isn't active.
int FindSlot(int32_t serial) {
  // Slots are tried from 0 until one has no camera, so the active cameras must fill the slots
  // without a gap.
  for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
    if (camera->GetId() == serial) return slot;
  }
  return -1;
}

}  // namespace

int DocGetGrayscaleTakeCount() { return Delegate(GreyTakes(), &GreyManager::GetTakeCount); }
int DocGetGrayscaleCurrentTakeIndex() {
  // As with the other kinds of take, -1 means that there is no current one in the list, while 0
  // would be the first.
  return GreyTakes() != nullptr ? GreyTakes()->GetCurrentTake() : -1;
}
int DocGetGrayscaleTakeLength(int take) {
  return Delegate(GreyTakes(), &GreyManager::GetTakeLength, take);
}

std::string DocGetGrayscaleTakeFilePath(int take) {
  return Delegate(GreyTakes(), &GreyManager::GetTakeFilePath, take);
}
std::string DocGetGrayscaleTakeTitle(int take) {
  return Delegate(GreyTakes(), &GreyManager::GetTakeTitle, take);
}
std::string DocGetGrayscaleTakeComments(int take) {
  return Delegate(GreyTakes(), &GreyManager::GetTakeComments, take);
}
void DocSetGrayscaleTakeTitle(int take, const std::string& title) {
  Delegate(GreyTakes(), &GreyManager::SetTakeTitle, take, title);
}
void DocSetGrayscaleTakeComments(int take, const std::string& comments) {
  Delegate(GreyTakes(), &GreyManager::SetTakeComments, take, comments);
}

bool DocAddGrayscaleTake(bool scratch, std::string* message) {
  return Delegate(GreyTakes(), &GreyManager::AddTake, scratch, message);
}
// The same condition as for 2D takes guards this, but no TakeCommand is made here.
void DocSelectGrayscaleTake(int take, bool load) {
  if (Recording::Get().IsKept()) Delegate(GreyTakes(), &GreyManager::SelectTake, take, load);
}
void DocReloadGrayscaleTake() {
  if (Recording::Get().IsKept()) Delegate(GreyTakes(), &GreyManager::ReloadCurrentTake);
}
void DocRemoveScratchGrayscaleTake() { Delegate(GreyTakes(), &GreyManager::RemoveScratchTake); }
void DocPrepareGrayscaleRecording() { Delegate(GreyTakes(), &GreyManager::PrepareRecording); }
void DocClearGrayscaleRecordingIndex() { Delegate(GreyTakes(), &GreyManager::CommitRecordingTake); }
bool DocStopGrayscaleRecording() { return Delegate(GreyTakes(), &GreyManager::StopRecording); }

void DocSetGrayscaleCamera(int slot, const CCameraBase& camera, bool on) {
  Delegate(GreyTakes(), &GreyManager::SetCamera, slot, camera, on);
}
// The pointer leads into the manager and doesn't own the stream. Ask for it again after a change
// of document or take, and test it for null.
CGrayscaleFrameStream* DocGetCurrentGrayscaleStream() {
  return GreyTakes() != nullptr ? &GreyTakes()->GetActiveStream() : nullptr;
}
int DocGetGrayscaleFrameRate() { return Delegate(GreyTakes(), &GreyManager::GetFrameRate); }
bool DocAnyGrayscaleRecordingEnabled() {
  return Delegate(GreyTakes(), &GreyManager::HasRecordedCameras);
}
// The list of recorded cameras goes by serial, so no slot is looked up here.
bool DocIsGrayscaleRecordingEnabled(int32_t serial) {
  return Delegate(GreyTakes(), &GreyManager::IsInRecordedList, serial);
}
// This flips the state, so two calls cancel each other. A caller that wants a definite state has
// to ask DocIsGrayscaleRecordingEnabled first.
void DocToggleGrayscaleRecording(int32_t serial) {
  Delegate(GreyTakes(), &GreyManager::ToggleRecordedCamera, serial);
}

// Both outputs are zeroed beforehand, so they are defined even if the manager is null or has no
// frame for the slot.
void DocGetGrayscaleFrameInfo(int slot, int* frame_id, float* time) {
  *frame_id = 0;
  *time = 0;
  Delegate(GreyTakes(), &GreyManager::GetLastFrameInfo, slot, *frame_id, *time);
}

void DocSetGrayscaleSizeDecimation(int slot, int value) {
  Delegate(GreyTakes(), &GreyManager::SetImageDivisor, slot, value);
}
void DocSetGrayscaleFrameDecimation(int slot, int value) {
  Delegate(GreyTakes(), &GreyManager::SetFrameInterval, slot, value);
}
int DocGetCameraGrayscaleSizeDecimation(int32_t serial) {
  const int slot = FindSlot(serial);
  // A camera that isn't active gets 1, a divisor that leaves the size of the image unchanged.
  return slot >= 0 ? Delegate(GreyTakes(), &GreyManager::GetImageDivisor, slot) : 1;
}
void DocSetCameraGrayscaleSizeDecimation(int32_t serial, int value) {
  // The slot is looked up at each call, so a camera that has moved to another slot is still found
  // by its serial.
  DocSetGrayscaleSizeDecimation(FindSlot(serial), value);
}
int DocGetCameraGrayscaleFrameDecimation(int32_t serial) {
  const int slot = FindSlot(serial);
  // Here the value for a camera that isn't active is 2, not 1 as for the size; a test relies on
  // it.
  return slot >= 0 ? Delegate(GreyTakes(), &GreyManager::GetFrameInterval, slot) : 2;
}
void DocSetCameraGrayscaleFrameDecimation(int32_t serial, int value) {
  DocSetGrayscaleFrameDecimation(FindSlot(serial), value);
}
