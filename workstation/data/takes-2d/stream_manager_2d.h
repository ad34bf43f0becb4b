#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>

#include "workstation/data/takes-2d/point_set_stream.h"
#include "workstation/data/takes/take_manager.h"

class CCameraBase;

namespace Vistrel {
class FrameGroup;
}

struct C2DTakeEntry : TakeEntry {
  int first_frame = 0;  // of the part to be played
  int frame_count = 0;
  std::shared_ptr<const C2DRecordedTake> recorded;  // as long as it isn't saved
};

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
// A recording stays with its take until that is saved or removed. See CTakeManager for what all
// kinds of takes share, and for which thread may call what.
class C2DStreamManager final : public CTakeManager<C2DPointSetArrayStream, C2DTakeEntry> {
 public:
  static constexpr int kLiveFrames = 60;

  C2DStreamManager() : CTakeManager(kLiveFrames, "The recording") {}
  ~C2DStreamManager() override { RemoveAllTakes(); }

  // Frames.

  // Keeps the current stream, and what is in it, as it is. For several calls that must agree with
  // each other; the frames that they return stay as they are anyhow.
  LockItem& GetLock() const { return take_stream_.GetLock(); }
  void Lock() { GetLock().Lock(); }
  void Unlock() { GetLock().UnLock(); }

  enum GroupResult : int {
    kNothingSpecial = 0,
    // The first frame of a take that the synchronisation device has begun. The take's times count
    // from its time: GetTakeStream().GetStartTime().
    kRecordingBegun = 1,
    kNotRecording = -1,    // the device reports its recording input off, and nothing is recorded
    kRecordingEnded = -2,  // the same, but there is a recording
  };
  // Takes in what all cameras saw at one instant. Groups that come while a take is played are
  // ignored.
  GroupResult AddFrameGroup(const Vistrel::FrameGroup& group);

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
  struct ImageSize {
    int32_t width = 0;   // pixels
    int32_t height = 0;  // pixels
  };
  ImageSize GetCameraImageSize(int camera) const;
  // All of the above.
  C2DCamera GetCamera(int camera) const;

  // Takes. An index below 0 means the current take.

  // How the 2D data was made, as take files keep it. 1 also matches the cameras of old takes by
  // frame ID.
  int32_t GetFrameIdSync() const { return frame_id_sync_; }
  void SetFrameIdSync(int32_t value) { frame_id_sync_ = value; }

  // Empty behind the last take; std::out_of_range when there is no current one.
  std::string GetTakeFilePath(int index) const;
  std::string GetTakeName(int index) const;
  std::string GetTakeNotes(int index) const;
  // These do nothing for a take that isn't there. With `mark` the take counts as modified.
  void SetTakeName(int index, const std::string& name, bool mark);
  void SetTakeNotes(int index, const std::string& notes, bool mark);
  // The part to be played, in frames. False when none is marked.
  bool GetTakeRange(int index, int& first, int& count) const;
  void SetTakeRange(int index, int first, int count);
  // Gives the take's file a name with the date and returns it.
  std::string MakeTakeFileName(int index, const std::string& prefix);

  int GetTakeFrameCount(int index) const override;
  // The time of its last frame in frames, found in the same way.
  int GetTakeLength(int index) const;

  // Recording.

  void PrepareRecording() { takes_.PrepareRecording(); }
  void CommitPendingTake() { takes_.SettleRecording(); }
  // Adds a take and records into it, to the disk or in memory. A take in memory is provisional: the
  // next new take replaces it. False, with a message, when nothing can be recorded.
  bool NewTake(bool in_memory);
  // Removes the take in memory.
  void DiscardRecording();

  // Files.

  // Saves a take with its camera block; the old file stays until the new one is complete. Returns
  // false and writes nothing when the take has no frames or is in memory only, unless that is
  // included. Throws an ArchiveError when it can't be saved; the take is then as it was.
  bool SaveTake(int index, const std::string& path, bool include_in_memory = false);

  // Loading: adds a take, with its frames when the archive says so. Storing: writes the take that
  // the archive names, or nothing when there is nothing to write; call MarkTakeSaved when the file
  // is complete. True when the camera block may follow.
  bool Serialize(CMoCapArchive& archive);

 private:
  using Take = C2DTakeEntry;

  // An empty one behind the last take; std::out_of_range when there is no current one.
  const Take& GetTakeOrThrow(int index) const;

  void NoteSetup();
  void OnCaptureEnded() override { NoteSetup(); }
  void KeepRecording() override;
  bool HoldsTake() const override;
  bool LoadFrames(int index) override;
  void ClearStream(C2DPointSetArrayStream& stream) override { stream.Clear(); }
  void UnloadTake(bool completely) override;

  bool LoadFile(int index);
  bool LoadRecording(int index);
  void ShowTake(int index, C2DTakeBody body, int version, int32_t sync_flag);
  bool AddTakeFrom(CMoCapArchive& archive);
  bool StoreTake(CMoCapArchive& archive) const;

  int32_t frame_id_sync_ = 1;
};
