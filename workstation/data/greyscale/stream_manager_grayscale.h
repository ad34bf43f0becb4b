#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "workstation/data/greyscale/grayscale_stream.h"
#include "workstation/data/takes/take_list.h"

class CCameraBase;
class CMoCapArchive;

// The camera images of a document: what the cameras see now, the take that is recorded or played,
// and the list of all greyscale takes. It is the twin of C2DStreamManager and recorded, stopped and
// saved along with it; without a camera whose images are to be recorded, that does nothing here.
//
// A recording stays with its take, and its temporary file on the disk, until the take is saved or
// removed.
//
// The streams may be used by any thread, the list of takes only by the user interface's.
class CGrayscaleStreamManager {
 public:
  static constexpr int kLiveSets = 2;

  CGrayscaleStreamManager() = default;
  ~CGrayscaleStreamManager() { RemoveAllTakes(); }
  CGrayscaleStreamManager(const CGrayscaleStreamManager&) = delete;
  CGrayscaleStreamManager& operator=(const CGrayscaleStreamManager&) = delete;

  // Streams.

  CGrayscaleFrameStream& GetLiveStream() { return live_stream_; }
  CGrayscaleFrameStream& GetTakeStream() { return take_stream_; }
  // Where frame groups go and what views see: one of the two.
  CGrayscaleFrameStream& GetActiveStream() const { return *active_stream_; }
  void SetActiveStream(CGrayscaleFrameStream& stream);

  // Takes the images out of what all cameras sent at one instant. Groups that come while a take is
  // played are ignored.
  void AddFrameGroup(const Vistrel::FrameGroup& group);

  // The live cameras, and those of a recording that is running. Other takes keep the cameras that
  // they were recorded with.
  void SetCamera(int slot, const CCameraBase& camera, bool on);
  void ToggleRecordedCamera(uint32_t camera_id);
  void SetTimecodeTracking(bool on);

  // All of these are about the active stream; see there.
  bool SeekTime(float time) { return GetActiveStream().SeekTime(time); }
  // False when it has no timecode.
  bool GetTimecode(Vistrel::sTimeCode& timecode) const;
  bool GetNewImageFlag(int slot) const { return GetActiveStream().GetNewImageFlag(slot); }
  bool HasRecordedCameras() const { return GetActiveStream().HasRecordedCameras(); }
  bool IsInCameraList(uint32_t camera_id) const {
    return GetActiveStream().IsInCameraList(camera_id);
  }
  bool IsInRecordedList(uint32_t camera_id) const {
    return GetActiveStream().IsInRecordedList(camera_id);
  }
  bool DrawCameraImage(int slot, Vistrel::Bitmap& bitmap) {
    return GetActiveStream().DrawCameraImage(slot, bitmap);
  }
  bool FillCameraTexture(int slot, const TexturePixels& texture, int columns, int rows) {
    return GetActiveStream().FillCameraTexture(slot, texture, columns, rows);
  }
  int GetImageDivisor(int slot) const { return GetActiveStream().GetImageDivisor(slot); }
  void SetImageDivisor(int slot, int value) { GetActiveStream().SetImageDivisor(slot, value); }
  int GetFrameInterval(int slot) const { return GetActiveStream().GetFrameInterval(slot); }
  void SetFrameInterval(int slot, int value) { GetActiveStream().SetFrameInterval(slot, value); }
  bool GetImageSize(int slot, int& width, int& height) const {
    return GetActiveStream().GetImageSize(slot, width, height);
  }
  void GetLastFrameInfo(int slot, int& frame_id, float& time) const {
    GetActiveStream().GetLastFrameInfo(slot, frame_id, time);
  }
  int GetFrameRate() const { return GetActiveStream().GetFrameRate(); }

  // Takes. An index below 0 means the current take.

  int GetTakeCount() const { return takes_.GetCount(); }
  int GetCurrentTake() const { return takes_.GetCurrent(); }  // -1 for none
  // Whether ReloadCurrentTake does anything.
  bool IsActive() const { return active_; }
  void SetActive(bool value) { active_ = value; }

  // Empty for a take that isn't there.
  std::string GetTakeFilePath(int index) const { return takes_.Get(index).path; }
  std::string GetTakeTitle(int index) const { return takes_.Get(index).title; }
  std::string GetTakeComments(int index) const { return takes_.Get(index).notes; }
  // These do nothing for a take that isn't there, and all but the first nothing either without
  // cameras to be recorded: then the current take isn't the one that was just recorded.
  void SetTakeFilePath(int index, const std::string& path);
  void SetTakeTitle(int index, const std::string& title);
  void SetTakeComments(int index, const std::string& comments);
  // Gives the take's file a name with the date.
  void SetTakeDatedFilePath(int index, const std::string& base_name);
  // The part to be played. Always false: nothing marks one in greyscale takes.
  bool GetTakeRange(int index, int& start, int& end) const;
  // In camera frames, of which only some left an image. As recorded, loaded or told by the take's
  // file, in which case it throws when that can't be read. 0 while a recording is being prepared.
  int GetTakeFrameCount(int index) const;

  // Recording.

  void PrepareRecording();
  void CommitRecordingTake() { takes_.SettleRecording(); }
  // Removes the current take when it is the one that was recorded last.
  void DiscardRecordingTake();
  // Adds a take and records into it, to the disk or, for a scratch take, in memory. The next new
  // take replaces a scratch take. False, with a message, when nothing can be recorded.
  bool AddTake(bool scratch);
  // Back to live images, once everything is on the disk. False, with a message, when the recording
  // broke off; what was recorded until then is the take.
  bool StopRecording();
  void RemoveScratchTake();

  // Playing.

  // Makes the take the current one, and with `load` loads it.
  void SelectTake(int index, bool load);
  // Makes the take's images the active stream. False, with a message, when they couldn't be read or
  // not all of them; in the latter case the others can be played.
  bool LoadTake(int index);
  void ReloadCurrentTake();
  // Drops the take's images, and when completely the take itself with its recording, if that isn't
  // saved. The file stays.
  void RemoveTake(int index, bool completely);
  void RemoveAllTakes();

  // Files.

  // Saves a take; the old file stays until the new one is complete. Returns false and writes
  // nothing when the take has no images or is a scratch take. Throws an ArchiveError when it can't
  // be saved; the take is then as it was.
  bool SaveTake(int index, const std::string& path);
  // The take was recorded and lies in no file of its own yet.
  bool HasUnsavedRecording(int index) const;
  // Loads the take and writes its AVI files; see CGrayscaleFrameStream::ExportAvi. A take without
  // images that could be loaded, or a scratch take, gives kBadArgument.
  AviResult ExportTakeAvi(int index, const std::string& path);

  // Loading: adds a take, with its images when the archive says so; false when only a part of them
  // could be read. Storing: writes the take that the archive names, false when there is nothing to
  // write; call MarkTakeSaved when the file is complete.
  bool Serialize(CMoCapArchive& archive);
  // The take now lies in this file and needs its recording no longer.
  void MarkTakeSaved(int index, const std::string& path);

 private:
  struct Take : TakeEntry {
    bool scratch = false;
    std::shared_ptr<const GrayscaleTakeBody> recorded;  // as long as it isn't saved
  };

  void EndCapture();
  void KeepRecording();
  bool ShowTake(int index, GrayscaleTakeBody body, const std::string& path);
  bool AddTakeFrom(CMoCapArchive& archive);
  bool StoreTake(CMoCapArchive& archive) const;

  CGrayscaleFrameStream live_stream_{kLiveSets};
  CGrayscaleFrameStream take_stream_;
  std::atomic<CGrayscaleFrameStream*> active_stream_{&live_stream_};
  std::atomic<bool> capturing_{false};  // the take stream takes frame groups in

  TakeList<Take> takes_;
  bool active_ = true;
};
