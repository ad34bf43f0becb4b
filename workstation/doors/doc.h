#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class C2DPointSetArray;
class C2DStreamManager;
class C3DMarkerSet;
class C3DMarkerSetStream;
class C3DTrackStreamArray;
class CAVCamera;
class CAVFile;
class CAVSource;
class CArchive;
class CCameraBase;
class CEvent;
class CGrayscaleFrameStream;
class CGrayscaleStreamManager;
class CModel;
class CModelSolver;
class CSkeleton2;
class CSkeletonArray;
class CUndoAction;
class UndoStack;
class cModuleCorvCalibration;
enum class AppMode : int;
enum class SceneItemType : int;
struct SceneAVSources;

namespace Vistrel {
class Camera;
class FrameGroup;
struct sTimeCode;
}  // namespace Vistrel

// The one current document, as every room may call it. Each function answers 0, null, false or
// nothing when there is no document, and for an index outside what there is. An index of -1 means
// the current take or frame.
//
// Cameras and frames are shared, so that whoever holds one is safe when it is replaced. Unless they
// say otherwise, functions are for the user interface's thread.

// --- Cameras ---
// A camera's id is its serial number. The document knows all cameras that it was ever given; the
// active ones are those of the present capture or take, in its order. Any thread may ask for them.
// While a take is being recorded, it keeps its cameras: then none is added or removed.

inline constexpr SceneItemType kAnyCamera{-1};

// The n-th camera, or the n-th of a kind.
std::shared_ptr<CCameraBase> DocGetCamera(int n, SceneItemType kind = kAnyCamera,
                                          bool active = true);
int DocGetCameraCount(SceneItemType kind = kAnyCamera, bool active = true);
std::shared_ptr<CCameraBase> DocFindCamera(int32_t id, bool active);
// Makes the camera an active one. A camera that is bound to a device replaces an older one with its
// id, and its frames are taken in from now on; otherwise the older one stays and the new one is
// dropped.
void DocAddCamera(std::shared_ptr<CCameraBase> camera);
// Activates a camera that the document knows or that is connected.
void DocActivateCamera(int32_t serial);
void DocRemoveCamera(int32_t id, bool keep_known);
// All of them for an index below 0. The document still knows them.
void DocRemoveActiveCameraAt(int index);
// Makes the active cameras those of the current 2D stream's camera table, and shows them with the
// calibration that belongs to it: see "Calibration" below.
void DocRebuildActiveCameras();

// --- Calibration ---
// The live cameras own one, and every 2D take its own. A camera always has its live one, and while
// a take is played also that of the take: see CCameraBase::Shown. A take without a calibration is
// shown with the live cameras'. Nothing that is done with takes changes the live one.

// Whether the active cameras are shown with a calibration.
bool DocIsCalibrated();
void DocSetCalibrationLoaded(bool loaded);
// These cameras have got a new calibration, which is the live cameras' from now on; all others have
// none. A take that is played is shown with it, too, until another one is.
void DocTakeOverCalibration(const std::vector<int32_t>& cameras);
// While somebody tries calibrations out, a project that is saved gets the one from before. It
// counts as changed afterwards when another one stays.
void DocSetCalibrationProvisional(bool provisional);
// What stands behind a 2D take: the active cameras with the calibration that is shown. Reading
// gives it to the take that is played, until another one is; live cameras keep theirs.
void DocSerializeCameras(CArchive& archive);

// The calibration with the three-marker wand.
cModuleCorvCalibration* DocGetWandModule();
// Where a camera has last found that wand, the newest first: x and y in pixels of one end, the
// middle marker and the other end.
std::vector<std::array<float, 6>> DocGetRecentWandSamples(int32_t serial, int max_count);

// Periods of the synchronisation device's inputs in units of 10 ns; nothing until it has reported
// them. Any thread may call these.
std::optional<std::array<uint32_t, 6>> DocGetSyncInputPeriods();
void DocSetSyncInputPeriods(const std::array<uint32_t, 6>& periods);

// The camera library's devices that deliver frames without being an active camera. Adding one takes
// over the caller's reference.
void DocAddLibraryCamera(Vistrel::Camera* camera);
void DocRemoveAllLibraryCameras();
// Those that have fallen out and are back, and those that were switched on last.
void DocTakeBackLibraryCameras();
void DocStartAllCameras(bool start);

// What all cameras saw at one instant. For the thread that drains the synchroniser and releases the
// group afterwards.
void DocOnFrameGroup(const Vistrel::FrameGroup& group);
// Whether the last group was synchronised by hardware. Any thread may ask.
bool DocIsHardwareSynchronized();

// --- 2D takes ---
// See C2DStreamManager for what these do.

int DocGet2DTakeCount();
int DocGet2DCurrentTakeIndex();  // -1 for none
int DocGet2DTakeFrameCount(int take);
int DocGet2DTakeLength(int take);  // its last frame's time in frames
bool DocGet2DTakeRange(int take, int* first, int* count);
void DocSet2DTakeRange(int take, int first, int count);
std::string DocGet2DTakeFilePath(int take);
std::string DocGet2DTakeTitle(int take);
std::string DocGet2DTakeComments(int take);
void DocSet2DTakeTitle(int take, const std::string& title, bool mark_modified);
void DocSet2DTakeComments(int take, const std::string& comments, bool mark_modified);

// False, with a message to the user or to whoever asks for it, when nothing can be recorded.
bool DocAdd2DTake(bool scratch, std::string* message = nullptr);
void DocRemoveScratch2DTake();
void DocPrepare2DRecording();
void DocClear2DRecordingIndex();
// False, with a message to the user, when the recording broke off.
bool DocStop2DRecording();

// These do nothing while a take is being recorded, as their twins for greyscale takes.
void DocSelect2DTake(int take, bool load);
// Trajectories are played with the cameras of their recording, but without its frames. Whoever
// needs those has them loaded first.
void DocLoadPlayedFrames();

// Called by whoever takes a camera's frames in.
void DocAdd2DCamera(const CCameraBase& camera);
void DocRemove2DCamera(const CCameraBase& camera);

// Any thread may call these.
// Signalled for every new frame of the live stream and of the take; null without a document.
std::array<CEvent*, 2> DocGet2DStreamEvents();
std::shared_ptr<C2DPointSetArray> DocGet2DCurrentFrame();
float DocGet2DFrameTime(int frame);  // seconds
float DocGet2DFirstFrameTime();
int DocGet2DFrameRate();
void DocSet2DFrameRate(int rate);
float DocGet2DMeasuredFrameRate();
// How the cameras' points of one instant are told from others in the loaded take, a
// Synchronisation.
int DocGet2DManagerFlag();

// --- Greyscale takes ---
// The twins of the above; those that record do nothing without a camera whose images are to be
// recorded.

int DocGetGrayscaleTakeCount();
int DocGetGrayscaleCurrentTakeIndex();    // -1 for none
int DocGetGrayscaleTakeLength(int take);  // its last images' time in frames
std::string DocGetGrayscaleTakeFilePath(int take);
std::string DocGetGrayscaleTakeTitle(int take);
std::string DocGetGrayscaleTakeComments(int take);
void DocSetGrayscaleTakeTitle(int take, const std::string& title);
void DocSetGrayscaleTakeComments(int take, const std::string& comments);

bool DocAddGrayscaleTake(bool scratch, std::string* message = nullptr);
void DocSelectGrayscaleTake(int take, bool load);
void DocReloadGrayscaleTake();
void DocRemoveScratchGrayscaleTake();
void DocPrepareGrayscaleRecording();
void DocClearGrayscaleRecordingIndex();
bool DocStopGrayscaleRecording();

// A slot is the camera's place among the active cameras.
void DocSetGrayscaleCamera(int slot, const CCameraBase& camera, bool on);
CGrayscaleFrameStream* DocGetCurrentGrayscaleStream();
int DocGetGrayscaleFrameRate();
bool DocAnyGrayscaleRecordingEnabled();
bool DocIsGrayscaleRecordingEnabled(int32_t serial);
void DocToggleGrayscaleRecording(int32_t serial);
void DocGetGrayscaleFrameInfo(int slot, int* frame_id, float* time);
// Images are kept at 1 / size of their width and height, and one of so many frames.
void DocSetGrayscaleSizeDecimation(int slot, int value);
void DocSetGrayscaleFrameDecimation(int slot, int value);
int DocGetCameraGrayscaleSizeDecimation(int32_t serial);  // 1 for a camera that isn't active
void DocSetCameraGrayscaleSizeDecimation(int32_t serial, int value);
int DocGetCameraGrayscaleFrameDecimation(int32_t serial);  // 2 for a camera that isn't active
void DocSetCameraGrayscaleFrameDecimation(int32_t serial, int value);

// --- 3D frames ---

// Signals the new frame and marks the document as modified. Any thread may call it.
void DocAdd3DFrame(std::shared_ptr<C3DMarkerSet> frame);
// Any thread may call these. The reader is any address of its own.
std::shared_ptr<C3DMarkerSet> DocGet3DMarkerSet(int frame);
bool DocHas3DMarkerStreamChanged(const void* reader, int minimum, bool reset);
// All of them for a frame below 0.
void DocRemove3DMarkerFrame(int frame);
// A set for whoever works with markers of its own; null without a document.
C3DMarkerSet* DocGetPathMarkerSet();

// --- 3D takes ---
// See C3DTrackStreamArray for what these do.

// With takes_only false, unlabelled trajectories count as well.
int DocGet3DTakeCount(bool takes_only);
int DocGet3DCurrentTakeIndex();  // -1 for none
// For -1 what is in memory, whether it is labelled or not.
int DocGet3DFrameCount(int take);
// In hundredths of a second.
bool DocGet3DTakeRange(int take, int* start, int* end);
void DocSet3DTakeRange(int take, int start, int end);
std::string DocGet3DTakeFilePath(int take);
std::string DocGet3DTakeTitle(int take);
std::string DocGet3DTakeComments(int take);
void DocSet3DTakeTitle(int take, const std::string& title);
void DocSet3DTakeComments(int take, const std::string& comments);
int DocGet3DFrameRate();
bool DocHas3DTracksChanged(const void* reader, int minimum, bool reset);

// --- Time ---

// What drives the playback, the timecode and the views: the 2D data, which live cameras deliver
// too, or the current 3D take. Any thread may ask.
enum class PlayedData { k2D, k3D };
void DocPlay(PlayedData data);
bool DocIs2DDataActive();
bool DocIs3DDataActive();

// Changes between capturing and playing. False when the workstation is in that mode already, and
// while the cameras run. The 2D takes are played, or the 3D takes where there are no others.
bool SetAppMode(AppMode mode);
// Plays this data, or what SetAppMode would, and changes to edit mode for it if need be.
void DocPlayInEditMode(std::optional<PlayedData> data = {});
// Brings all that shows takes in line with the one that is played: cameras, synchronisation, video,
// images, timeline and tree, behind trajectories the recording that they were made from, and for
// the track editor the trajectories of a recording. Nothing happens when they are.
//
// The window does this whenever it is idle, and so does each TakeCommand at its end. So whoever
// makes a take current needs it only to go on with what is shown then.
void DocFollowPlayedTake();
// For cameras that are about to start in capture mode, where takes may have been looked at: what
// the cameras see is shown and streamed again.
void DocResumeLiveData();

// Of whichever data drives the playback. False, and the output as it was, when it has none.
bool DocGetCurrentTimeCode(Vistrel::sTimeCode* timecode);
// While it is on, each stream's timecode is that of its current frame.
void DocSetTimecodeTracking(bool on);
// Moves all takes to this time in seconds. Does nothing while the workstation captures.
void DocSetPlaybackTime(float time);

// --- Skeletons ---
// Rigid bodies and face templates too. See CSkeletonArray for what these do.

// Any thread may call these. Each takes the one model lock for a moment: it comes after the 3D
// takes' lock and before that of any model. A model that is deleted while somebody holds it stays,
// disabled and without markers, until they let go.
std::vector<std::shared_ptr<CSkeleton2>> DocHoldSkeletons();
std::shared_ptr<CSkeleton2> DocHoldSkeleton(int index);
// The same as takes see them.
std::vector<std::shared_ptr<CModel>> DocHoldModels();
int DocGetSkeletonCount();

// This pointer is good until the model is deleted.
CModel* DocFindSkeletonById(int32_t id);
CModelSolver* DocGetModelSolver();

// Returns its index, -1 without a document. The tracker follows it from its next start.
int DocAddSkeleton(std::shared_ptr<CSkeleton2> skeleton);
// With the selections and undo actions that point into it. The tracker may run meanwhile.
void DocDeleteSkeleton(int index);

std::string DocGetSkeletonFilePath(int index);
std::string DocGetSkeletonTitle(int index);
std::string DocGetSkeletonComments(int index);
void DocSetSkeletonFilePath(int index, const std::string& path);
void DocSetSkeletonTitle(int index, const std::string& title);  // renames the model too
void DocSetSkeletonComments(int index, const std::string& comments);

// The models whose markers are streamed, and those whose bones are.
enum class StreamList : int { kBoth = 0, kMarkers = 1, kBodies = 2 };

// All models for an index below 0.
void DocListSkeleton(int index, StreamList list);
void DocUnlistSkeleton(int index, StreamList list);
// Of one list; kBoth has nothing. Any thread may call these.
std::vector<std::shared_ptr<CSkeleton2>> DocHoldStreamedSkeletons(StreamList list);

// --- Undo ---

// kLastingEdit is one that can't be undone. DocUndo says so when it comes to it, and does nothing
// else.
enum class UndoType : int { kAny = 0, kBoneMarkers = 1, kTrackSample = 3, kLastingEdit = 4 };

// Returns its place on the stack, -1 without a document.
int DocPushUndo(std::unique_ptr<CUndoAction> action);
// Takes the last edit back, of however many actions it is.
void DocUndo();
int DocGetUndoCount(UndoType type);
// Any thread may call it.
void DocClearUndoEntries(UndoType type);

// --- Reference video ---
// Video cameras and video files. One camera and one file can be selected; the one that was selected
// last is the active source, which the 3D windows can show. A name is a device's, or a file's path.

int DocGetSceneAVCameraCount();
int DocGetSceneAVFileCount();
std::shared_ptr<CAVCamera> DocGetSceneAVCamera(int i);
std::shared_ptr<CAVFile> DocGetSceneAVFile(int i);
std::shared_ptr<CAVCamera> DocGetCurrentSceneAVCamera();
std::shared_ptr<CAVFile> DocGetCurrentSceneAVFile();
std::shared_ptr<CAVSource> DocGetActiveSceneAVSource();
bool DocHasSceneAVFiles();
std::shared_ptr<CAVCamera> DocFindSceneAVCameraById(int32_t id);
std::shared_ptr<CAVCamera> DocFindSceneAVCameraByName(const std::string& name);
// The video that belongs to a take: the first whose name contains the path without its extension,
// or else without a counter in parentheses at its end. What follows there must not be part of a
// word.
std::shared_ptr<CAVFile> DocFindSceneAVFile(const std::string& path);
// Both return the source's index, which isn't a new one when it is there already; -1 without a
// document.
int DocAddSceneAVCamera(const std::string& name, int32_t id);
int DocAddSceneAVFile(const std::string& path);
// Shows the source and makes it the active one; -1 selects none. False when there is none with this
// index, when it is the active one already, and when it can't be opened; then the former one stays.
// While a take is being recorded, no source is selected or removed.
bool DocSelectSceneAVCamera(int i);
bool DocSelectSceneAVFile(int i);
void DocSelectSceneAVFileObject(const CAVFile& file);
void DocRemoveSceneAVCamera(int i);
void DocRemoveSceneAVFile(int i);  // all of them for an index below 0
void DocRemoveAllSceneAVCameras();
void DocRemoveAllSceneAVFiles();

// --- Files ---

// The folder that takes without one in their name lie in: the project's, else the user's take
// folder.
std::string DocGetTakeFolder();
// Saves the current 3D take as a new file: the path gets the extension ".pt3", and a counter when
// it is taken. Another take whose file was deleted there gives it its title and comments, and goes.
// False for a take below 0 or an empty path, when there is nothing to save, and, with a message,
// when saving fails; the take then stays modified.
bool DocSave3DTake(int take, const std::string& path);

// What the document offers behind these functions. Everything has an empty default, so that a test
// implements only what it is about.
class DocumentAccess {
 public:
  virtual ~DocumentAccess() = default;

  virtual std::shared_ptr<CCameraBase> GetCamera(int /*n*/, SceneItemType /*kind*/,
                                                 bool /*active*/) {
    return nullptr;
  }
  virtual int GetCameraCount(SceneItemType /*kind*/, bool /*active*/) { return 0; }
  virtual std::shared_ptr<CCameraBase> FindCamera(int32_t /*id*/, bool /*active*/) {
    return nullptr;
  }
  virtual void AddCamera(std::shared_ptr<CCameraBase> /*camera*/) {}
  virtual void ActivateCamera(int32_t /*serial*/) {}
  virtual void RemoveCamera(int32_t /*id*/, bool /*keep_known*/) {}
  virtual void RemoveActiveCameraAt(int /*index*/) {}
  virtual void RebuildActiveCameras() {}
  virtual int GetMaxCameraFrameRate() { return 0; }
  virtual bool IsCalibrated() { return false; }
  virtual void SetCalibrationLoaded(bool /*loaded*/) {}
  virtual void TakeOverCalibration(const std::vector<int32_t>& cameras);
  virtual void SetCalibrationProvisional(bool /*provisional*/) {}
  virtual void SerializeCameras(CArchive& /*archive*/) {}
  virtual std::optional<std::array<uint32_t, 6>> GetSyncInputPeriods() { return {}; }
  virtual void SetSyncInputPeriods(const std::array<uint32_t, 6>& /*periods*/) {}
  virtual void AddLibraryCamera(Vistrel::Camera* /*camera*/) {}
  virtual void RemoveAllLibraryCameras() {}
  virtual void TakeBackLibraryCameras() {}
  virtual void StartAllCameras(bool /*start*/) {}
  virtual void OnFrameGroup(const Vistrel::FrameGroup& /*group*/) {}
  virtual bool IsHardwareSynchronized() { return false; }

  // The data behind the functions about takes and frames; null when there is none.
  virtual C2DStreamManager* Get2DTakes() { return nullptr; }
  virtual CGrayscaleStreamManager* GetGrayscaleTakes() { return nullptr; }
  virtual C3DMarkerSetStream* Get3DFrames() { return nullptr; }
  virtual C3DTrackStreamArray* Get3DTakes() { return nullptr; }
  virtual C3DMarkerSet* GetPathMarkerSet() { return nullptr; }
  virtual cModuleCorvCalibration* GetWandModule() { return nullptr; }
  virtual void SetModifiedFlag(bool /*modified*/) {}

  virtual CSkeletonArray* GetSkeletons() { return nullptr; }
  virtual std::vector<std::shared_ptr<CModel>> HoldModels() { return {}; }
  virtual CModelSolver* GetModelSolver() { return nullptr; }
  virtual UndoStack* GetUndoStack() { return nullptr; }
  virtual SceneAVSources* GetSceneAVSources() { return nullptr; }

  virtual std::string GetProjectFolder() { return {}; }
  // The project that recordings and new files belong to, by its file; empty while it has none.
  // Nothing for a document to which nobody comes back.
  virtual std::optional<std::string> GetProjectFile() { return {}; }
  // A new file is part of the project, whose own file doesn't know it yet.
  virtual void NoteNewFile(const std::string& /*path*/) {}
};

// Null when the document is gone.
void SetCurrentDocument(DocumentAccess* document);
// For the document's own functions: an empty one when there is none.
DocumentAccess& CurrentDocument();
