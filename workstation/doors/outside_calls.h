#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "workstation/doors/doc.h"

class C3DTrack;
class CS2DPointSet;
struct CVector3;
struct TexturePixels;

namespace Vistrel {
class Bitmap;
}  // namespace Vistrel

// What only programs that are built on the workstation's library call of the document, as they know
// it. The workstation's own code does without: whatever stands here has its way in doc.h, in the
// document's parts or in document/items. The rules of doc.h hold here, too.

// --- Cameras ---

// Of the active cameras that aren't virtual, frames per second; at least 100.
int DocGetMaxCameraFrameRate();

// --- 2D takes ---

void DocSet2DTakeFilePath(int take, const std::string& path);
void DocSet2DTakeDatedFilePath(int take, const std::string& name);
void DocDiscard2DRecordingTake();
// These two do nothing while a take is being recorded.
void DocReload2DTake();
void DocRemove2DTake(int take, bool remove_entries);

// Any thread may call these. What must agree stands between DocLock2DData and DocUnlock2DData;
// between them the thread that delivers frames waits.
void DocLock2DData();
void DocUnlock2DData();
int DocGet2DCurrentFrameIndex();
std::shared_ptr<const CS2DPointSet> DocGet2DCameraPointSet(int frame, int camera_slot);
// Of the take's frame at this time in seconds, when it is no farther away than the tolerance.
std::shared_ptr<const CS2DPointSet> DocGet2DPointSetAtTime(int camera_slot, float time,
                                                           float tolerance);
// The camera's points of this frame ID, when they were seen within half a second of the time.
std::shared_ptr<const CS2DPointSet> DocFind2DPointSetNearTime(int camera_slot, float time,
                                                              int frame_id);
std::optional<Vistrel::sTimeCode> DocGet2DTimecodeAtTime(float time);
float DocGet2DLastFrameTime();
int DocGet2DFileVersion();

// --- Greyscale takes ---

int DocGetGrayscaleTakeFrameCount(int take);
bool DocGetGrayscaleTakeRange(int take, int* first, int* count);
void DocSetGrayscaleTakeFilePath(int take, const std::string& path);
void DocSetGrayscaleTakeDatedFilePath(int take, const std::string& name);
void DocDiscardGrayscaleRecordingTake();
// These two do nothing while a take is being recorded.
void DocRemoveGrayscaleTake(int take, bool remove_entries);
void DocRemoveAllGrayscaleTakes();

// Whether the camera's images are kept.
bool DocIsGrayscalePreviewEnabled(int32_t serial);
// Returns the serial; which images are previewed is the windows' own affair.
int32_t DocToggleGrayscalePreview(int32_t serial);
// Whether there is an image that nobody has fetched yet.
bool DocGetGrayscaleCameraFlag(int slot);
// These never wait: false also when the stream is busy.
bool DocDrawGrayscaleImage(int slot, Vistrel::Bitmap& bitmap);
bool DocGetGrayscaleImage(int slot, const TexturePixels& texture, int columns, int rows);
bool DocGetGrayscaleImageSize(int slot, int* width, int* height);

// --- 3D takes ---

std::string DocGetCurrent3DTakeFilePath();
// Asks about unsaved edits of the take that is in memory, see TakeCommand. Does nothing while the
// cameras are live.
void DocSelect3DTake(int take);
void DocSet3DFrameRate(int rate);
int DocAdd3DTrackFrame(int frame, float time, CModel& model);
int DocAdd3DUnlabeledFrame(int frame, float time, const C3DMarkerSet& markers, float max_distance,
                           bool forward);
// Where the camera with this index stood when the current take was recorded.
void DocAdd3DMarkerPosition(int index, const CVector3& position);
// Of the trajectory that carries a model's marker in the current take; null when there is none. It
// stays where it is until the take is edited or unloaded.
const C3DTrack* DocGet3DTrackSample(int32_t model_id, int marker, int sample);

// As DocPlay, with all that belongs to the take. False stands for the other data.
void DocSet2DDataActive(bool active);
void DocSet3DDataActive(bool active);

// --- Skeletons ---

// These pointers are good until the model is deleted.
CModel* DocGetSkeleton(int index);
CSkeleton2* DocGetSkeletonOfType(int n, SceneItemType type);
int DocCountSkeletonsOfType(SceneItemType type);
void DocDeleteSkeletonById(int32_t id);

void DocUnlistSkeletonObject(const CSkeleton2* skeleton, StreamList list);
int DocGetStreamedSkeletonCount(StreamList list);
std::shared_ptr<CSkeleton2> DocGetStreamedSkeleton(int index, StreamList list);

// --- Others ---

// Always 0: what is undone is gone.
int DocGetRedoCount(UndoType type);
int DocGetSceneAVFileFrameCount();  // of the first file
