/*
 * Offers free functions that act on the current document, many of them by passing one call on to
 * its manager of 2D points, greyscale images, trajectories or skeletons. The manager is looked up
 * anew at each call, and Delegate makes the call on the pointer it is given. Functions that change
 * which take is selected, played or listed do more: depending on the call, they ask whether the
 * recording is kept, use a TakeCommand, or bring the cameras and the companion take up to date.
 */
#include "workstation/doors/outside_calls.h"

#include <algorithm>

#include "workstation/cameras/recording.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/delegate.h"
#include "workstation/document/take_command.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// These four are asked for at each use and not stored, since the current document can change. The
// result can be null, which is why code that uses it without Delegate, such as
// DocGet3DTrackSample, tests it first.
C2DStreamManager* Points() { return CurrentDocument().Get2DTakes(); }
CGrayscaleStreamManager* Images() { return CurrentDocument().GetGrayscaleTakes(); }
C3DTrackStreamArray* Trajectories() { return CurrentDocument().Get3DTakes(); }
CSkeletonArray* Models() { return CurrentDocument().GetSkeletons(); }

}  // namespace

int DocGetMaxCameraFrameRate() { return CurrentDocument().GetMaxCameraFrameRate(); }

void DocSet2DTakeFilePath(int take, const std::string& path) {
  Delegate(Points(), &C2DStreamManager::SetTakeFilePath, take, path);
}
void DocSet2DTakeDatedFilePath(int take, const std::string& name) {
  Delegate(Points(), &C2DStreamManager::MakeTakeFileName, take, name);
}
void DocDiscard2DRecordingTake() { Delegate(Points(), &C2DStreamManager::DiscardPendingTake); }
// Does nothing while 3D data is played. The command is created before the reload and lives until
// the function returns, so it spans the whole change.
void DocReload2DTake() {
  if (!Recording::Get().IsKept() || !DocIs2DDataActive()) return;
  const TakeCommand command;
  Points()->ReloadCurrentTake();
}
// Ignored unless the recording is kept. With remove_entries false the cameras are left as they
// are. Otherwise they are rebuilt, and only after the removal, so that they are made from the
// takes that remain.
void DocRemove2DTake(int take, bool remove_entries) {
  if (!Recording::Get().IsKept()) return;
  Delegate(Points(), &C2DStreamManager::RemoveTake, take, remove_entries);
  if (!remove_entries) return;
  const TakeCommand command;
  DocRebuildActiveCameras();
}

// Lock and unlock have to be paired by the caller; no guard object releases the lock on an early
// return.
void DocLock2DData() { Delegate(Points(), &C2DStreamManager::Lock); }
void DocUnlock2DData() { Delegate(Points(), &C2DStreamManager::Unlock); }
int DocGet2DCurrentFrameIndex() {
  return Delegate(Points(), &C2DStreamManager::GetCurrentFrameIndex);
}
// The order of the arguments changes here: callers give the frame first, the manager wants the
// slot first. Both are int, so the compiler wouldn't notice a mix-up.
std::shared_ptr<const CS2DPointSet> DocGet2DCameraPointSet(int frame, int camera_slot) {
  return Delegate(Points(), &C2DStreamManager::GetPointSet, camera_slot, frame);
}
std::shared_ptr<const CS2DPointSet> DocGet2DPointSetAtTime(int camera_slot, float time,
                                                           float tolerance) {
  return Delegate(Points(), &C2DStreamManager::GetPointSetAtTime, camera_slot, time, tolerance);
}
std::shared_ptr<const CS2DPointSet> DocFind2DPointSetNearTime(int camera_slot, float time,
                                                              int frame_id) {
  return Delegate(Points(), &C2DStreamManager::GetPointSetNearTime, camera_slot, time, frame_id);
}
std::optional<Vistrel::sTimeCode> DocGet2DTimecodeAtTime(float time) {
  return Delegate(Points(), &C2DStreamManager::GetTimecodeAtTime, time);
}
float DocGet2DLastFrameTime() { return Delegate(Points(), &C2DStreamManager::GetTakeLastTime); }
int DocGet2DFileVersion() { return Delegate(Points(), &C2DStreamManager::GetFileVersion); }

int DocGetGrayscaleTakeFrameCount(int take) {
  return Delegate(Images(), &CGrayscaleStreamManager::GetTakeFrameCount, take);
}
// Both results are set to 0 first, so a caller finds an empty range even if no manager fills them
// in. The pointers must not be null.
bool DocGetGrayscaleTakeRange(int take, int* first, int* count) {
  *first = *count = 0;
  return Delegate(Images(), &CGrayscaleStreamManager::GetTakeRange, take, *first, *count);
}
void DocSetGrayscaleTakeFilePath(int take, const std::string& path) {
  Delegate(Images(), &CGrayscaleStreamManager::SetTakeFilePath, take, path);
}
void DocSetGrayscaleTakeDatedFilePath(int take, const std::string& name) {
  Delegate(Images(), &CGrayscaleStreamManager::SetTakeDatedFilePath, take, name);
}
void DocDiscardGrayscaleRecordingTake() {
  Delegate(Images(), &CGrayscaleStreamManager::DiscardRecordingTake);
}
void DocRemoveGrayscaleTake(int take, bool remove_entries) {
  if (Recording::Get().IsKept())
    Delegate(Images(), &CGrayscaleStreamManager::RemoveTake, take, remove_entries);
}
void DocRemoveAllGrayscaleTakes() { Delegate(Images(), &CGrayscaleStreamManager::RemoveAllTakes); }

// Takes the serial of a camera, unlike the image functions below, which take its slot.
bool DocIsGrayscalePreviewEnabled(int32_t serial) {
  return Delegate(Images(), &CGrayscaleStreamManager::IsInCameraList, serial);
}
int32_t DocToggleGrayscalePreview(int32_t serial) { return serial; }
bool DocGetGrayscaleCameraFlag(int slot) {
  return Delegate(Images(), &CGrayscaleStreamManager::GetNewImageFlag, slot);
}
bool DocDrawGrayscaleImage(int slot, Vistrel::Bitmap& bitmap) {
  return Delegate(Images(), &CGrayscaleStreamManager::DrawCameraImage, slot, bitmap);
}
bool DocGetGrayscaleImage(int slot, const TexturePixels& texture, int columns, int rows) {
  return Delegate(Images(), &CGrayscaleStreamManager::FillCameraTexture, slot, texture, columns,
                  rows);
}
// The pointers become references and so must not be null. Nothing is preset here, so the result
// has to be looked at before the sizes are used.
bool DocGetGrayscaleImageSize(int slot, int* width, int* height) {
  return Delegate(Images(), &CGrayscaleStreamManager::GetImageSize, slot, *width, *height);
}

// The index -1 stands for the current take.
std::string DocGetCurrent3DTakeFilePath() { return DocGet3DTakeFilePath(-1); }
// Choosing the current take again returns at once, before MayDrop3DTake is asked. Begin comes
// first, and if it fails the second question isn't put. The command lives only as long as the if
// statement, so it is gone when the take is selected, and following the take is called for
// explicitly.
void DocSelect3DTake(int take) {
  if (take == DocGet3DCurrentTakeIndex()) return;
  if (TakeCommand command; !command.Begin() || !command.MayDrop3DTake()) return;
  Delegate(Trajectories(), &C3DTrackStreamArray::SelectTake, take);
  if (DocIs3DDataActive()) DocFollowPlayedTake();  // otherwise they are only selected
}
void DocSet3DFrameRate(int rate) {
  Delegate(Trajectories(), &C3DTrackStreamArray::SetFrameRate, rate);
}
int DocAdd3DTrackFrame(int frame, float time, CModel& model) {
  return Delegate(Trajectories(), &C3DTrackStreamArray::AddFrame, frame, time, model);
}
int DocAdd3DUnlabeledFrame(int frame, float time, const C3DMarkerSet& markers, float max_distance,
                           bool forward) {
  return Delegate(Trajectories(), &C3DTrackStreamArray::AddUnlabeledFrame, frame, time, markers,
                  max_distance, forward);
}
void DocAdd3DMarkerPosition(int index, const CVector3& position) {
  Delegate(Trajectories(), &C3DTrackStreamArray::SetCameraPosition, index, position);
}
// Null for an unknown model, for a marker beyond the model's tracks and for one that has no track.
// A sample of -1 means the current one; other values go to GetTrack as they are.
const C3DTrack* DocGet3DTrackSample(int32_t model_id, int marker, int sample) {
  CModel* const model = DocFindSkeletonById(model_id);
  if (model == nullptr || Trajectories() == nullptr) return nullptr;
  const std::vector<C3DTrackStream*> tracks = Trajectories()->GetTracksOf(*model);
  if (marker < 0 || marker >= std::ssize(tracks) || tracks[marker] == nullptr) return nullptr;
  const C3DTrackStream* const track = tracks[marker];
  return sample == -1 ? track->GetCurrentTrack() : track->GetTrack(sample);
}

// One of the two kinds is always chosen, so switching 2D off means playing 3D.
// DocSet3DDataActive(true) therefore arrives here as false and plays k3D.
void DocSet2DDataActive(bool active) {
  const TakeCommand command;
  DocPlay(active ? PlayedData::k2D : PlayedData::k3D);
}
void DocSet3DDataActive(bool active) { DocSet2DDataActive(!active); }

// An index out of range gives null. The pointer carries no ownership, and the list held here ends
// with the call, so the model must be kept alive elsewhere.
CModel* DocGetSkeleton(int index) {
  const auto models = DocHoldModels();
  return index >= 0 && index < std::ssize(models) ? models[index].get() : nullptr;
}
int DocCountSkeletonsOfType(SceneItemType type) {
  return static_cast<int>(std::ranges::count(DocHoldSkeletons(), type, &CSkeleton2::GetTypeCode));
}
// Counts from 0 among the skeletons of this type only, because n is lowered just when the type
// matches. With types A, B, A and n = 1 for A, the first lowers n to 0, B leaves it, and the third
// is returned.
CSkeleton2* DocGetSkeletonOfType(int n, SceneItemType type) {
  for (const auto& skeleton : DocHoldSkeletons()) {
    if (skeleton->GetTypeCode() == type && n-- == 0) return skeleton.get();
  }
  return nullptr;
}
void DocDeleteSkeletonById(int32_t id) {
  // FindById is called on the pointer directly, so the missing document is caught here.
  if (Models() != nullptr) DocDeleteSkeleton(Models()->FindById(id));
}

void DocUnlistSkeletonObject(const CSkeleton2* skeleton, StreamList list) {
  Delegate(Models(), &CSkeletonArray::UnlistObject, skeleton, list);
}
int DocGetStreamedSkeletonCount(StreamList list) {
  return static_cast<int>(DocHoldStreamedSkeletons(list).size());
}
// The list is fetched again at each call and may have changed since it was counted, hence the
// check of the index. The shared pointer keeps the skeleton alive even if it is unlisted
// meanwhile.
std::shared_ptr<CSkeleton2> DocGetStreamedSkeleton(int index, StreamList list) {
  const auto listed = DocHoldStreamedSkeletons(list);
  return index >= 0 && index < std::ssize(listed) ? listed[index] : nullptr;
}

int DocGetRedoCount(UndoType /*type*/) { return 0; }
// Speaks of the scene video at index 0 only, and gives 0 when there is none.
int DocGetSceneAVFileFrameCount() {
  const auto file = DocGetSceneAVFile(0);
  return file ? file->GetFrameCount() : 0;
}
