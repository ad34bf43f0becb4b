/*
 * Passes requests about 2D takes on to the stream manager of the current document. The manager is
 * fetched anew for each request and may be null, so calls go through Delegate or follow a test for
 * null. Selecting and reloading takes also depend on the state of the recording, on which data is
 * active and on the playback time. Adding or removing a camera goes on to the grayscale manager
 * too, so that images and points keep the same slots.
 */
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/document/delegate.h"
#include "workstation/document/take_command.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

using Manager2D = C2DStreamManager;

Manager2D* Takes2D() { return CurrentDocument().Get2DTakes(); }

}  // namespace

int DocGet2DTakeCount() { return Delegate(Takes2D(), &Manager2D::GetTakeCount); }
// Without a manager the answer must be -1, as 0 is the first take in the list.
int DocGet2DCurrentTakeIndex() { return Takes2D() != nullptr ? Takes2D()->GetCurrentTake() : -1; }
int DocGet2DTakeFrameCount(int take) {
  return Delegate(Takes2D(), &Manager2D::GetTakeFrameCount, take);
}
int DocGet2DTakeLength(int take) { return Delegate(Takes2D(), &Manager2D::GetTakeLength, take); }

// Both outputs are zeroed first and then passed on as references, so the caller has an empty range
// if nothing fills them in.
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
void DocSet2DTakeTitle(int take, const std::string& title, bool mark_modified) {
  Delegate(Takes2D(), &Manager2D::SetTakeName, take, title, mark_modified);
}
void DocSet2DTakeComments(int take, const std::string& comments, bool mark_modified) {
  Delegate(Takes2D(), &Manager2D::SetTakeNotes, take, comments, mark_modified);
}

bool DocAdd2DTake(bool scratch, std::string* message) {
  return Delegate(Takes2D(), &Manager2D::NewTake, scratch, message);
}
// While IsKept() is false the request is dropped without a message and the current take stays as
// it is.
void DocSelect2DTake(int take, bool load) {
  if (!Recording::Get().IsKept()) return;
  std::optional<TakeCommand> command;  // beside trajectories it stays until others are played
  // The command is made before the selection and destroyed at the end of the function, so it spans
  // the whole SelectTake call. When 2D data isn't active there is none, and the take is selected
  // all the same.
  if (DocIs2DDataActive()) command.emplace();
  Delegate(Takes2D(), &Manager2D::SelectTake, take, load);
}
void DocLoadPlayedFrames() {
  // The index -1 asks about the current take here, not about a numbered one.
  const bool lacks_frames =
      Takes2D() != nullptr && Takes2D()->IsPlaying() && !Takes2D()->IsTakeInMemory(-1);
  if (!lacks_frames || GetHost().IsHeldUp()) return;
  // Reloading comes before the seek, which needs frames to find its place in. If the host is held
  // up neither happens, and a later call can still do it, because the condition is worked out
  // afresh.
  Takes2D()->ReloadCurrentTake();
  DocSetPlaybackTime(CurrentTime);
}
void DocRemoveScratch2DTake() { Delegate(Takes2D(), &Manager2D::DiscardRecording); }
void DocPrepare2DRecording() {
  // The take tells how it is to be played.
  const auto synchronisation = static_cast<int32_t>(GetReconstructionSettings().synchronisation);
  // The setting goes to the manager before PrepareRecording, so that it is in place when the
  // recording is prepared.
  Delegate(Takes2D(), &Manager2D::SetFrameIdSync, synchronisation);
  Delegate(Takes2D(), &Manager2D::PrepareRecording);
}
void DocClear2DRecordingIndex() { Delegate(Takes2D(), &Manager2D::CommitPendingTake); }
bool DocStop2DRecording() { return Delegate(Takes2D(), &Manager2D::StopRecording); }

// The cameras' images go by the same slots as their points.
namespace {

// The serials are listed in the order of the live stream's cameras, which makes a position in the
// list the slot: for cameras 7 and 9 the list is {7, 9}, and the images of 9 belong to slot 1. It
// has to run after the live stream has changed.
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
  // The slot must be known to the image manager by now, hence the call above. A camera that is no
  // ImageSource gives a null pointer from the cast and is left alone.
  if (source != nullptr && !source->SendsImages()) DocSetGrayscaleCamera(slot, camera, false);
}
// The camera is removed first, so that the list of serials built next no longer holds it.
void DocRemove2DCamera(const CCameraBase& camera) {
  Delegate(Takes2D(), &Manager2D::RemoveCamera, camera);
  FollowCamerasWithImages();
}

std::array<CEvent*, 2> DocGet2DStreamEvents() {
  return Delegate(Takes2D(), &Manager2D::GetStreamEvents);
}
// Null when no frame is played, so callers must test it.
std::shared_ptr<C2DPointSetArray> DocGet2DCurrentFrame() {
  return Delegate(Takes2D(), &Manager2D::GetCurrentFrame);
}
float DocGet2DFrameTime(int frame) {
  return Delegate(Takes2D(), &Manager2D::GetTakeFrameTime, frame);
}
float DocGet2DFirstFrameTime() { return Delegate(Takes2D(), &Manager2D::GetTakeStartTime); }
int DocGet2DFrameRate() { return Delegate(Takes2D(), &Manager2D::GetCameraFrameRate); }
void DocSet2DFrameRate(int rate) { Delegate(Takes2D(), &Manager2D::SetCameraFrameRate, rate); }
float DocGet2DMeasuredFrameRate() { return Delegate(Takes2D(), &Manager2D::GetMeasuredFrameRate); }
int DocGet2DManagerFlag() { return Delegate(Takes2D(), &Manager2D::GetFrameIdSync); }
