#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/frame_queue.h"
#include "workstation/data/takes-2d/point_set_stream.h"
#include "workstation/data/takes/take_manager.h"

class CCameraBase;

namespace Vistrel {
class FrameCamera;
class FrameGroup;
}  // namespace Vistrel

struct C2DTakeEntry : TakeEntry {
  int first_frame = 0;  // of the part to be played
  int frame_count = 0;
  std::shared_ptr<const C2DRecordedTake> recorded;
  // The camera block that the user has opened for the take, from then until another one is shown.
  std::vector<uint8_t> opened_calibration;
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
// A recording stays with its take until that is saved or removed. A take owns its calibration, as
// the block of cameras that stands behind its frames: it comes and goes with them, and the document
// asks for it. See CTakeManager for what all kinds of takes share, and for which thread may call
// what.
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
  // The time stamp of the first group of the take that is being recorded. Empty while a
  // synchronisation device hasn't begun it.
  std::optional<double> GetRecordingStart() const;

  // What is to be reconstructed: every frame that is captured, also those in which nothing was seen
  // or that a synchronisation device keeps out of the recording, and each one that a take is wound
  // to. A stream event tells of them.
  FrameQueue<C2DPointSetArray>& GetNewFrames() { return new_frames_; }
  bool SeekTime(float time);

  // Null when there is none. While a take waits for the synchronisation device, what the cameras
  // see now.
  std::shared_ptr<C2DPointSetArray> GetCurrentFrame() const;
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

  // Signalled for every new frame of the live stream and of the take, also for one without points.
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

  // Plays the take like LoadTake, which adds its frames later: without them its cameras are there
  // at once. False when it has to be loaded: a recording that isn't saved, a damaged or an old
  // file, or one without a calibration, which would get the one that it is shown with when it is
  // saved.
  bool ShowWithoutFrames(int index);

  // Calibration.

  // The block with which the take that is played is to be shown: what the user has opened for it,
  // else its own. Empty for a take without one, and while the cameras are shown.
  std::vector<uint8_t> GetPlayedCalibration() const;
  // For the take that is played, until another one is shown; empty for its own again.
  void OpenCalibration(std::vector<uint8_t> camera_block);
  std::vector<uint8_t> GetOpenedCalibration() const { return takes_.Get(-1).opened_calibration; }

  // Recording.

  // Whether the synchronisation device has an input that begins the takes. Without one it only has
  // to hear of them, and a take doesn't wait for a device that has gone.
  void SetTriggered(bool on) { is_triggered_ = on; }
  void PrepareRecording() { takes_.PrepareRecording(); }
  void CommitPendingTake() { takes_.SettleRecording(); }
  // Adds a take and records into it, to the disk or in memory. A take in memory is a scratch take:
  // the next new take replaces it. False, with a message, when nothing can be recorded.
  bool NewTake(bool in_memory, std::string* message = nullptr);
  // Removes the scratch take.
  void DiscardRecording() { RemoveScratchTake(); }

  // Files.

  // Which calibration a saved take has: its own, as ever, or the one with which it is shown. Only
  // the user's order to save this very take may replace its own.
  enum class SavedCalibration { kOwn, kShown };
  // Saves a take; the old file stays until the new one is complete. Returns false and writes
  // nothing when the take has no frames or is a scratch take, unless that is included. Throws an
  // ArchiveError when it can't be saved; the take is then as it was.
  bool SaveTake(int index, const std::string& path, bool include_in_memory = false,
                SavedCalibration calibration = SavedCalibration::kOwn);

  // Loading: adds a take, and plays it when the archive says so; false when only a part of its
  // frames could be read. Storing: writes the take that the archive names, or nothing when there is
  // nothing to write; call MarkTakeSaved when the file is complete.
  bool Serialize(CMoCapArchive& archive);

 private:
  using Take = C2DTakeEntry;

  // An empty one behind the last take; std::out_of_range when there is no current one.
  const Take& GetTakeOrThrow(int index) const;

  void NoteSetup();
  void OnCaptureEnded() override { NoteSetup(); }
  bool KeepRecording() override;
  std::optional<LoadedFrames> LoadFrames(int index) override;
  void OnStreamChanged() override;
  void ClearStream(C2DPointSetArrayStream& stream) override { stream.Clear(); }
  void UnloadTake(bool completely) override;

  LoadedFrames ShowTake(int index, C2DRecordedTake take, int version, const std::string& path);
  bool AddTakeFrom(CMoCapArchive& archive);
  // With this camera block in place of the take's own, if there is one.
  bool StoreTake(CMoCapArchive& archive,
                 const std::optional<std::vector<uint8_t>>& camera_block = {}) const;

  // Wakes whoever reconstructs.
  void AddNewFrame(std::shared_ptr<C2DPointSetArray> frame);

  int32_t frame_id_sync_ = 1;
  bool awaits_device_ = false;  // under the lock, as the next
  std::shared_ptr<C2DPointSetArray> seen_while_waiting_;

  std::atomic<bool> is_triggered_ = false;
  // The synchronisation device that has reported last, only to be compared; under the lock, as the
  // next two.
  const Vistrel::FrameCamera* device_ = nullptr;
  bool device_runs_take_ = false;  // it has said "on" within the take

  // What it has said last.
  struct DeviceReport {
    C2DPointSetArray::Content content = C2DPointSetArray::kNothing;
    Vistrel::sTimeCode timecode;
    int groups_since = 0;  // that came without one
  };
  // Lets it count for a group whose report the network has lost: that must neither begin or end a
  // recording nor leave a frame without its timecode.
  void BridgeLostReport(C2DPointSetArrayStream::GroupContent& group);
  std::optional<DeviceReport> last_report_;
  FrameQueue<C2DPointSetArray> new_frames_{"The reconstruction"};
};
