#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_list.h"
#include "workstation/doors/host.h"

// What the keepers of all that cameras deliver have in common: a live stream, a stream for the take
// that is recorded or played, and the list of takes. Stream is a CFileStream that follows a
// timecode. Take is a TakeEntry whose `recorded` points to what was recorded as long as that isn't
// saved, with the CRecordingFile, if there is one, in `recording`.
//
// The temporary file of a recording is deleted when its take is saved or removed by RemoveTake, and
// at no other time.
//
// The streams may be used by any thread, the list of takes only by the user interface's. None of
// the calls that change which stream or take is current may be made while holding the take stream's
// lock. An index below 0 means the current take.
template <typename Stream, typename Take>
class CTakeManager {
 public:
  virtual ~CTakeManager() = default;
  CTakeManager(const CTakeManager&) = delete;
  CTakeManager& operator=(const CTakeManager&) = delete;

  // Streams.

  Stream& GetLiveStream() { return live_stream_; }
  Stream& GetTakeStream() { return take_stream_; }
  // Where frame groups go and what readers see: one of the two.
  Stream& GetCurrentStream() const { return *current_stream_; }
  void SetCurrentStream(Stream& stream) {
    std::lock_guard guard(take_stream_.GetLock());
    current_stream_ = &stream;
  }

  bool SeekTime(float time) { return GetCurrentStream().SeekTime(time); }
  // Of the current stream; false when it has no timecode.
  bool GetTimecode(Vistrel::sTimeCode& timecode) const {
    timecode = GetCurrentStream().GetTimecode();
    return timecode.valid;
  }
  void SetTimecodeTracking(bool on) {
    live_stream_.SetTimecodeTracking(on);
    take_stream_.SetTimecodeTracking(on);
  }

  // Takes.

  int GetTakeCount() const { return takes_.GetCount(); }
  int GetCurrentTake() const { return takes_.GetCurrent(); }  // -1 for none
  // Whether these takes are played; ReloadCurrentTake does nothing otherwise. Any thread may ask.
  bool IsActive() const { return active_; }
  void SetActive(bool value) { active_ = value; }
  // Does nothing for a take that isn't there.
  void SetTakeFilePath(int index, const std::string& path) {
    if (Take* const take = takes_.Find(index)) take->path = path;
  }
  // Whether its file has another title or other notes.
  bool IsTakeModified(int index) const { return takes_.Get(index).modified; }
  // In camera frames. As recorded, loaded or told by the take's file, in which case it throws when
  // that can't be read. 0 while a recording is being prepared.
  virtual int GetTakeFrameCount(int index) const = 0;

  // Recording.

  // Nothing more is recorded, although nobody has stopped the recording yet. Any thread may ask.
  bool HasBrokenOff() const { return take_stream_.HasBrokenOff(); }
  // Back to the live stream, once everything is on the disk. False, with a message, when the
  // recording broke off; what was recorded until then is the take.
  bool StopRecording();
  // Removes the current take when it is the one that was recorded last.
  void DiscardPendingTake() {
    if (takes_.IsCurrentPending()) RemoveTake(-1, true);
    takes_.SettleRecording();
  }
  // The take was recorded and lies in no file of its own yet.
  bool HasUnsavedRecording(int index) const { return takes_.Get(index).recorded != nullptr; }
  // The temporary file that it lies in until then; empty when there is none.
  std::string GetRecordingPath(int index) const {
    const auto& recorded = takes_.Get(index).recorded;
    return recorded && recorded->recording ? recorded->recording->GetPath() : std::string();
  }

  // Playing.

  // Makes the take the current one, and with `load` loads it.
  void SelectTake(int index, bool load);
  // Makes the take's frames the current stream. False, with a message, when they couldn't be read
  // or not all of them; in the latter case the others can be played.
  bool LoadTake(int index);
  void ReloadCurrentTake() {
    if (!active_ || GetCurrentTake() < 0) return;
    const WaitCursor wait;
    LoadTake(-1);
  }
  // Drops the take's frames, and when completely the take itself. With that the user gives up its
  // recording, if it isn't saved; a take's own file stays.
  void RemoveTake(int index, bool completely);
  // Recordings that aren't saved stay on the disk for the program's next start.
  void RemoveAllTakes();

  // Files.

  // The take now lies in this file and needs its recording no longer.
  void MarkTakeSaved(int index, const std::string& path) {
    Take* const take = takes_.Find(index);
    if (take == nullptr) return;
    take->MarkSaved(path);
    DeleteRecording(*take);
  }

 protected:
  // With the slots of the live ring, and what messages call a recording: "The recording".
  CTakeManager(int live_records, const char* recording_noun)
      : live_stream_(live_records), recording_noun_(recording_noun) {}

  // Adds a take, into which frame groups go from now on. The take stream is ready for them.
  Take& BeginCapture() {
    Take& take = takes_.BeginRecording();
    capturing_ = true;
    SetCurrentStream(take_stream_);
    return take;
  }
  void EndCapture() {
    if (capturing_) StopRecording();
  }
  // Saves what `store` writes of a take; the old file stays until the new one is complete. False
  // when that is nothing. Throws an ArchiveError when it can't be saved; the take is then as it
  // was.
  bool Save(int index, const std::string& path, const std::function<void(CMoCapArchive&)>& store);

  // No frame group comes any more, but the recording's file is still being written.
  virtual void OnCaptureEnded() {}
  // From here on what was recorded belongs to the current take and no longer to the stream.
  virtual void KeepRecording() = 0;
  // Whether the take stream has what there is of the current take.
  virtual bool HoldsTake() const { return capturing_ || !take_stream_.IsEmpty(); }
  // As LoadTake, from the take's recording or file. Throws when nothing can be read.
  virtual bool LoadFrames(int index) = 0;
  // Drops the frames of a stream, and the frames of the current take when that is removed.
  virtual void ClearStream(Stream& stream) = 0;
  virtual void UnloadTake(bool completely) = 0;

  Stream live_stream_;
  Stream take_stream_;
  std::atomic<bool> capturing_{false};  // the take stream takes frame groups in
  TakeList<Take> takes_;

 private:
  static void DeleteRecording(Take& take) {
    if (take.recorded && take.recorded->recording) take.recorded->recording->Discard();
    take.recorded.reset();
  }

  const char* const recording_noun_;
  std::atomic<Stream*> current_stream_{&live_stream_};  // changes under the take stream's lock
  std::atomic<bool> active_{true};
};

template <typename Stream, typename Take>
bool CTakeManager<Stream, Take>::StopRecording() {
  {
    std::lock_guard guard(take_stream_.GetLock());
    current_stream_ = &live_stream_;
    if (!capturing_.exchange(false)) return true;
  }
  const WaitCursor wait;
  OnCaptureEnded();
  const bool complete = take_stream_.StopWriter();
  const std::string error = take_stream_.GetWriterError();
  KeepRecording();
  if (!complete) {
    GetHost().ShowMessage(Format("%s broke off after %d frames. %s", recording_noun_,
                                 GetTakeFrameCount(-1), error.c_str()));
  }
  return complete;
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::SelectTake(int index, bool load) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr) return;
  if (index == GetCurrentTake() && HoldsTake()) return;
  EndCapture();
  ClearStream(take_stream_);
  takes_.SetCurrent(index);
  if (load) LoadTake(index);
}

template <typename Stream, typename Take>
bool CTakeManager<Stream, Take>::LoadTake(int index) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr) return false;
  EndCapture();
  if (index == GetCurrentTake() && !take_stream_.IsEmpty()) {
    SetCurrentStream(take_stream_);
    return true;
  }
  try {
    return LoadFrames(index);
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    return false;
  }
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::RemoveTake(int index, bool completely) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr) return;
  if (index == GetCurrentTake()) {
    EndCapture();
    UnloadTake(completely);
  }
  if (!completely) return;
  DeleteRecording(*takes_.Find(index));
  takes_.Remove(index);
  if (GetCurrentTake() < 0) LoadTake(0);
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::RemoveAllTakes() {
  EndCapture();
  takes_.Clear();
  ClearStream(live_stream_);
  ClearStream(take_stream_);
  UnloadTake(true);
}

template <typename Stream, typename Take>
bool CTakeManager<Stream, Take>::Save(int index, const std::string& path,
                                      const std::function<void(CMoCapArchive&)>& store) {
  index = takes_.Resolve(index);
  const Take* const take = takes_.Find(index);
  if (take == nullptr) return false;
  if (index == GetCurrentTake()) EndCapture();
  const std::string target = TakeFilePath(path);
  const bool only_on_disk = index != GetCurrentTake() && take->recorded == nullptr;
  if (only_on_disk && !take->modified && IsSameFile(TakeFilePath(take->path), target)) return true;
  SafeFile file(target);
  CMoCapArchive archive(file);
  archive.take_index = index;
  store(archive);
  if (archive.Position() == 0) return false;
  file.Commit();
  MarkTakeSaved(index, path);
  return true;
}
