#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "workstation/data/takes-2d/point_set_stream.h"
#include "workstation/data/takes/take_list.h"

class CCameraBase;
class CMoCapArchive;

namespace Vistrel {
class FrameGroup;
}

// The 2D side of a document: what the cameras see now, the take that is recorded or played, and the
// list of all 2D takes.
//
//   manager.PrepareRecording();
//   manager.NewTake(false);        // frame groups go into a temporary file from now on
//   manager.AddFrameGroup(group);  // for every group, on the frame groups' thread
//   manager.StopRecording();
//   manager.SaveTake(-1, path);    // or DiscardPendingTake
//   manager.CommitPendingTake();
//
// A recording stays with its take, and its temporary file on the disk, until the take is saved or
// removed.
//
// The streams may be used by any thread, the list of takes only by the user interface's. None of
// the calls that change which stream or take is current may be made while holding the lock.
class C2DStreamManager {
 public:
  static constexpr int kLiveFrames = 60;

  C2DStreamManager();
  ~C2DStreamManager();
  C2DStreamManager(const C2DStreamManager&) = delete;
  C2DStreamManager& operator=(const C2DStreamManager&) = delete;

  // Frames.

  C2DPointSetArrayStream& GetLiveStream() { return live_stream_; }
  C2DPointSetArrayStream& GetTakeStream() { return take_stream_; }
  // Where frame groups go and what readers see: one of the two.
  C2DPointSetArrayStream& GetCurrentStream() const { return *current_stream_; }
  void SetCurrentStream(C2DPointSetArrayStream& stream);

  // Keeps the current stream, and what is in it, as it is. For several calls that must agree with
  // each other; the frames that they return stay as they are anyhow.
  LockItem& GetLock() const { return take_stream_.GetLock(); }
  void Lock() { GetLock().Lock(); }
  void Unlock() { GetLock().UnLock(); }

  enum GroupResult : int {
    kNothingSpecial = 0,
    // The first frame of a take that the synchronisation device has begun. Its time is what the
    // take's times count from: GetTakeStream().SetStartTime.
    kRecordingBegun = 1,
    kNotRecording = -1,  // the device reports its recording input off, and nothing is recorded
    // The same, but there is a recording; or one that nobody has stopped has broken off.
    kRecordingEnded = -2,
  };
  // Takes in what all cameras saw at one instant. Groups that come while a take is played are
  // ignored.
  GroupResult AddFrameGroup(const Vistrel::FrameGroup& group);

  bool SeekTime(float time) { return GetCurrentStream().SeekTime(time); }
  // Null when there is none.
  std::shared_ptr<C2DPointSetArray> GetCurrentFrame() const { return GetCurrentStream().GetAt(-1); }
  int GetCurrentFrameIndex() const { return GetCurrentStream().GetCurrentIndex(); }

  // See C2DPointSetArrayStream. The first is about the current stream, the others about the take.
  C2DPointSetArrayStream::PointSet GetPointSet(int camera, int frame) const;
  C2DPointSetArrayStream::PointSet GetPointSetAtTime(int camera, float time, float tolerance) const;
  C2DPointSetArrayStream::PointSet GetPointSetNearTime(int camera, float time, int frame_id) const;
  // Of the take's frame at this time; nothing when it has none.
  std::optional<Vistrel::sTimeCode> GetTimecodeAtTime(float time) const;

  // Times within the current take, in seconds; 0 when it holds no frames. An index outside the take
  // means its first or last frame.
  float GetTakeFrameTime(int frame) const;
  float GetTakeStartTime() const { return GetTakeFrameTime(0); }
  float GetTakeLastTime() const { return take_stream_.GetLastTime(); }

  // Of the current stream; false when it has no timecode.
  bool GetTimecode(Vistrel::sTimeCode& timecode) const;
  void SetTimecodeTracking(bool on);
  // Signalled for every new frame of the live stream and of the take.
  std::array<CEvent*, 2> GetStreamEvents();
  float GetMeasuredFrameRate() const { return GetCurrentStream().GetMeasuredFrameRate(); }
  int GetCameraFrameRate() const { return GetCurrentStream().GetFrameRate(); }
  void SetCameraFrameRate(int rate) { GetCurrentStream().SetFrameRate(rate); }
  int GetFileVersion() const { return GetCurrentStream().GetVersion(); }

  // The camera table. Cameras are added to and removed from both streams; the answers are about the
  // current one, with 0 for a camera that isn't there.

  // The camera's slot, -1 when it is there already.
  int AddCamera(const CCameraBase& camera);
  void RemoveCamera(const CCameraBase& camera);
  int GetCameraCount() const { return GetCurrentStream().GetCameraCount(); }
  uint32_t GetCameraSerial(int camera) const { return GetCamera(camera).serial; }
  uint32_t GetCameraNumber(int camera) const { return GetCamera(camera).number; }
  // All of the above and the image size.
  C2DCamera GetCamera(int camera) const;

  // Takes. An index below 0 means the current take.

  int GetTakeCount() const { return takes_.GetCount(); }
  int GetCurrentTake() const { return takes_.GetCurrent(); }  // -1 for none
  // Whether 2D data drives the timecode and the playback.
  bool IsActive() const { return active_; }
  void SetActive(bool value) { active_ = value; }
  // How the 2D data was made, as take files keep it. 1 also matches the cameras of old takes by
  // frame ID.
  int32_t GetFrameIdSync() const { return frame_id_sync_; }
  void SetFrameIdSync(int32_t value) { frame_id_sync_ = value; }

  // Empty behind the last take; std::out_of_range when there is no current one.
  std::string GetTakeFilePath(int index) const;
  std::string GetTakeName(int index) const;
  std::string GetTakeNotes(int index) const;
  // These do nothing for a take that isn't there. With `mark` the take counts as modified.
  void SetTakeFilePath(int index, const std::string& path);
  void SetTakeName(int index, const std::string& name, bool mark);
  void SetTakeNotes(int index, const std::string& notes, bool mark);
  bool IsTakeModified(int index) const;
  // The part to be played, in frames. False when none is marked.
  bool GetTakeRange(int index, int& first, int& count) const;
  void SetTakeRange(int index, int first, int count);
  // Gives the take's file a name with the date and returns it.
  std::string MakeTakeFileName(int index, const std::string& prefix);

  // As recorded, loaded or told by the take's file, in which case they throw when it can't be read.
  // 0 while a recording is being prepared.
  int GetTakeFrameCount(int index) const;
  // The time of its last frame in frames.
  int GetTakeLength(int index) const;

  // Recording.

  void PrepareRecording() { takes_.PrepareRecording(); }
  void CommitPendingTake() { takes_.SettleRecording(); }
  // Removes the current take when it is the one that was recorded last.
  void DiscardPendingTake();
  // Adds a take and records into it, to the disk or in memory. A take in memory is provisional: the
  // next new take replaces it. False, with a message, when nothing can be recorded.
  bool NewTake(bool in_memory);
  // Back to live frames, once everything is on the disk. False, with a message, when the recording
  // broke off; what was recorded until then is the take.
  bool StopRecording();
  // Removes the take in memory.
  void DiscardRecording();

  // Playing.

  // Makes the take the current one, and with `load` loads it.
  void SelectTake(int index, bool load);
  // Makes the take's frames the current stream. False, with a message, when they couldn't be read
  // or not all of them; in the latter case the others can be played.
  bool LoadTake(int index);
  void ReloadCurrentTake();
  // Drops the take's frames, and with `entries` the take itself with its recording, if that isn't
  // saved. The file stays.
  void RemoveTake(int index, bool entries);
  void RemoveAllTakes();

  // Files.

  // Saves a take with its camera block; the old file stays until the new one is complete. Returns
  // false and writes nothing when the take has no frames or is in memory only, unless that is
  // included. Throws an ArchiveError when it can't be saved; the take is then as it was.
  bool SaveTake(int index, const std::string& path, bool include_in_memory = false);

  // The take was recorded and lies in no file of its own yet.
  bool HasUnsavedRecording(int index) const;

  // Loading: adds a take, with its frames when the archive says so. Storing: writes the take that
  // the archive names, or nothing when there is nothing to write; call MarkTakeSaved when the file
  // is complete. True when the camera block may follow.
  bool Serialize(CMoCapArchive& archive);
  // The take now lies in this file and needs its recording no longer.
  void MarkTakeSaved(int index, const std::string& path);

 private:
  struct Take : TakeEntry {
    int first_frame = 0;  // of the part to be played
    int frame_count = 0;
    // A recording that isn't saved yet, and how it was made.
    std::shared_ptr<const C2DTakeBody> recording;
    int32_t recording_sync_flag = 0;
    std::vector<uint8_t> recording_cameras;  // the camera block as it was then
  };

  // An empty one behind the last take; std::out_of_range when there is no current one.
  const Take& GetTakeOrThrow(int index) const;

  void EndCapture();
  void KeepRecording();
  bool LoadFile(int index);
  bool LoadRecording(int index);
  void ShowTake(int index, C2DTakeBody body, int version, int32_t sync_flag);
  bool AddTakeFrom(CMoCapArchive& archive);
  bool StoreTake(CMoCapArchive& archive) const;

  C2DPointSetArrayStream live_stream_{kLiveFrames};
  C2DPointSetArrayStream take_stream_;
  std::atomic<C2DPointSetArrayStream*> current_stream_{&live_stream_};
  std::atomic<bool> capturing_{false};  // the take stream takes frame groups in

  TakeList<Take> takes_;
  bool active_ = true;
  int32_t frame_id_sync_ = 1;
};
