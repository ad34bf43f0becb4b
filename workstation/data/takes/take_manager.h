#pragma once

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/file_version.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_list.h"
#include "workstation/doors/disk_steps.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

// What the keepers of all that cameras deliver have in common: a live stream, a stream for the take
// that is recorded or played, and the list of takes. Stream is a CFileStream that follows a
// timecode. Take is a TakeEntry whose `recorded` points to what was recorded while its state is
// kUnsaved or kScratch, with the CRecordingFile, if there is one, in `recording`.
//
// While takes are played, the current one is loaded, or there is none: whoever makes a take current
// or removes the current one needn't load anything. While the cameras are shown, the current take
// is the one that will be played next.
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

  // Whether the current take is shown and not what the cameras see.
  bool IsPlaying() const { return current_stream_ == &take_stream_ && !capturing_; }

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
  int GetCurrentTakeId() const { return takes_.Find(-1) != nullptr ? takes_.Find(-1)->id : 0; }
  // Does nothing for a take that isn't there.
  void SetTakeFilePath(int index, const std::string& path) {
    if (Take* const take = takes_.Find(index)) take->path = path;
  }
  // Whether its file has another title or other notes.
  bool IsTakeModified(int index) const { return takes_.Get(index).modified; }
  // Whether its frames are elsewhere than in its file, too.
  bool IsTakeInMemory(int index) const { return takes_.Get(index).state != TakeState::kListed; }
  // In camera frames. As recorded, loaded or told by the take's file, in which case it throws when
  // that can't be read. 0 while a recording is being prepared.
  virtual int GetTakeFrameCount(int index) const = 0;

  // Recording.

  // Nothing more is recorded, although nobody has stopped the recording yet. Any thread may ask.
  bool HasBrokenOff() const { return take_stream_.HasBrokenOff(); }
  // Back to the live stream: the take has all its frames, which reach the disk by themselves.
  void EndFrames();
  // The same, until everything is on the disk. When the recording broke off, what was recorded
  // until then is the take, and what the user is to be told comes among the remarks.
  DiskSteps EndRecording(std::vector<std::string>& remarks);
  // The same for whoever needs the take now. False, with a message, when the recording broke off.
  bool StopRecording();
  // Removes the current take when it is the one that was recorded last.
  void DiscardPendingTake() {
    if (takes_.IsCurrentPending()) RemoveTake(-1, true);
    takes_.SettleRecording();
  }
  // The take was recorded and lies in no file of its own yet.
  bool HasUnsavedRecording(int index) const {
    return takes_.Get(index).state == TakeState::kUnsaved;
  }
  // The temporary file that it lies in until then; empty when there is none.
  std::string GetRecordingPath(int index) const {
    const auto& recorded = takes_.Get(index).recorded;
    return recorded && recorded->recording ? recorded->recording->GetPath() : std::string();
  }

  // Playing.

  // Makes the take the current one, and with `load` plays it.
  void SelectTake(int index, bool load);
  // Plays the take, which becomes the current one. False, with a message, when its frames couldn't
  // be read or not all of them; in the latter case the others can be played, in the former no take
  // is the current one. Whoever loads many takes asks for the message, to tell the user later.
  bool LoadTake(int index, std::string* message = nullptr);
  // From now on no take is the current one.
  void LeaveTake();
  void ReloadCurrentTake() {
    if (GetCurrentTake() < 0) return;
    const WaitCursor wait;
    LoadTake(-1);
  }
  // Drops the take's frames, and when completely the take itself. With that the user gives up its
  // recording, if it isn't saved; a take's own file stays. Of takes that are played the next one
  // takes its place.
  void RemoveTake(int index, bool completely);
  // The one in state kScratch; there is at most one.
  void RemoveScratchTake();
  bool HasScratchTake() const { return FindScratchTake() >= 0; }
  bool IsScratchTake(int index) const { return takes_.Get(index).state == TakeState::kScratch; }
  // Recordings that aren't saved stay on the disk for the program's next start.
  void RemoveAllTakes();

  // Files.

  // Saves what `store` writes of a take; the old file stays until the new one is complete. A
  // recording that is saved under the name that it was given replaces nothing: when the name is
  // taken by now, it gets another. `is_saved` stays false when there is nothing to write. Throws an
  // ArchiveError when the take can't be saved; it is then as it was.
  DiskSteps Save(int index, std::string path, std::function<void(CMoCapArchive&)> store,
                 bool& is_saved);
  // Of a recording that is being saved, the share that is written.
  double GetSavedShare(int index) const {
    const auto& recorded = takes_.Get(index).recorded;
    if (recorded == nullptr || recorded->recording == nullptr) return 0;
    return static_cast<double>(recorded->recording->GetReadCount()) /
           std::max(recorded->recording->GetRecordCount(), 1);
  }
  // The take now lies in this file and needs its recording no longer.
  void MarkTakeSaved(int index, const std::string& path) {
    Take* const take = takes_.Find(index);
    if (take == nullptr) return;
    take->path = path;
    take->modified = false;
    if (take->state == TakeState::kScratch) return;
    const bool is_in_memory = take == takes_.Find(-1) && !take_stream_.IsEmpty();
    take->state = is_in_memory ? TakeState::kLoaded : TakeState::kListed;
    const auto recorded = std::exchange(take->recorded, nullptr);
    if (recorded == nullptr) return;
    // First, or the project would miss the take should the program die between the two.
    CurrentDocument().SetModifiedFlag(true);
    CurrentDocument().NoteNewFile(TakeFilePath(path));
    DeleteRecording(recorded);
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
    if (capturing_ || is_ending_) StopRecording();
  }
  // The same as Save for whoever needs the file now.
  bool SaveAndWait(int index, const std::string& path,
                   const std::function<void(CMoCapArchive&)>& store) {
    bool is_saved = false;
    Save(index, path, store, is_saved).Wait(Format("%s is being saved.", recording_noun_), [&] {
      return GetSavedShare(index);
    });
    return is_saved;
  }

  // No frame group comes any more, but the recording's file is still being written.
  virtual void OnCaptureEnded() {}
  // From here on what was recorded belongs to the current take, as `recorded`. False when that is
  // nothing.
  virtual bool KeepRecording() = 0;
  struct LoadedFrames {
    bool complete = true;
    std::string problem;  // for the user; empty when there is none
  };
  // Puts the take's frames into the take stream, from what was recorded or from its file, and calls
  // ShowTakeStream. Nothing when the take has none. Throws when none can be read.
  virtual std::optional<LoadedFrames> LoadFrames(int index) = 0;
  // Whoever asks for the message tells the user later.
  static void Tell(const std::string& problem, std::string* message) {
    if (!problem.empty()) message ? void(*message = problem) : GetHost().ShowMessage(problem);
  }
  // Another stream is the current one, or it has another take.
  virtual void OnStreamChanged() {}
  // Drops the frames of a stream, and the frames of the current take when that is removed.
  virtual void ClearStream(Stream& stream) = 0;
  virtual void UnloadTake(bool completely) = 0;

  // The take stream has this take's frames, all of them or what could be read, and is played.
  void ShowTakeStream(int index, bool complete);

  Stream live_stream_;
  Stream take_stream_;
  std::atomic<bool> capturing_{false};  // the take stream takes frame groups in
  TakeList<Take> takes_;

 private:
  // Once no take has it any more, because the window may look at the takes meanwhile.
  static void DeleteRecording(const decltype(Take::recorded)& recorded) {
    if (recorded == nullptr || recorded->recording == nullptr) return;
    GetHost().DoOnDisk([recorded] { recorded->recording->Discard(); });
  }
  int FindScratchTake() const {
    int index = GetTakeCount() - 1;
    while (index >= 0 && takes_.Get(index).state != TakeState::kScratch) --index;
    return index;
  }
  void ChangeStream(Stream& stream) {
    SetCurrentStream(stream);
    OnStreamChanged();
  }

  const char* const recording_noun_;
  bool is_ending_ = false;                              // from EndFrames to the end of EndRecording
  std::atomic<Stream*> current_stream_{&live_stream_};  // changes under the take stream's lock
};

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::EndFrames() {
  {
    std::lock_guard guard(take_stream_.GetLock());
    current_stream_ = &live_stream_;
    if (!capturing_.exchange(false)) return;
  }
  OnCaptureEnded();
  take_stream_.FinishWriter();
  is_ending_ = true;
}

template <typename Stream, typename Take>
DiskSteps CTakeManager<Stream, Take>::EndRecording(std::vector<std::string>& remarks) {
  EndFrames();
  if (is_ending_) co_await OnDisk([this] { static_cast<void>(take_stream_.StopWriter()); });
  if (!std::exchange(is_ending_, false)) co_return;  // somebody else has waited for it, too
  const std::string error = take_stream_.GetWriterError();
  const bool is_scratch = take_stream_.GetInMemory();
  const bool has_frames = KeepRecording();
  takes_.Find(-1)->state = is_scratch   ? TakeState::kScratch
                           : has_frames ? TakeState::kUnsaved
                                        : TakeState::kListed;
  if (error.empty()) co_return;
  remarks.push_back(Format("%s broke off after %d frames%s. %s", recording_noun_,
                           GetTakeFrameCount(-1), has_frames ? ", which are kept" : "",
                           error.c_str()));
}

template <typename Stream, typename Take>
bool CTakeManager<Stream, Take>::StopRecording() {
  const WaitCursor wait;
  std::vector<std::string> remarks;
  EndRecording(remarks).Wait(Format("%s is being written to the disk.", recording_noun_),
                             [this] { return take_stream_.GetWrittenShare(); });
  for (const std::string& remark : remarks) GetHost().ShowMessage(remark);
  return remarks.empty();
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::ShowTakeStream(int index, bool complete) {
  takes_.SetCurrent(index);
  Take& take = *takes_.Find(index);
  if (take.recorded == nullptr) take.state = complete ? TakeState::kLoaded : TakeState::kDamaged;
  ChangeStream(take_stream_);
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::SelectTake(int index, bool load) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr || (capturing_ && index == GetCurrentTake())) return;
  EndCapture();
  if (load || IsPlaying()) {
    LoadTake(index);
  } else if (index != GetCurrentTake()) {
    ClearStream(take_stream_);
    takes_.SetCurrent(index);
  }
}

template <typename Stream, typename Take>
bool CTakeManager<Stream, Take>::LoadTake(int index, std::string* message) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr) return false;
  EndCapture();
  if (index == GetCurrentTake() && (takes_.Get(index).IsLoaded() || !take_stream_.IsEmpty())) {
    if (!IsPlaying()) ChangeStream(take_stream_);
    return true;
  }
  try {
    const Take& take = takes_.Get(index);
    // A recording that isn't saved yet is read from elsewhere.
    const std::string file = take.recorded ? "" : TakeFilePath(take.path);
    const std::string change = DescribeChangeByOthers(file);
    if (const std::optional<LoadedFrames> frames = LoadFrames(index)) {
      Tell(frames->problem.empty() ? change : frames->problem, message);
      return frames->complete;
    }
  } catch (const ArchiveError& error) {
    Tell(error.what(), message);
  }
  LeaveTake();
  return false;
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::LeaveTake() {
  EndCapture();
  takes_.SetCurrent(-1);
  ClearStream(take_stream_);
  ChangeStream(live_stream_);
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::RemoveTake(int index, bool completely) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr) return;
  const bool is_current = index == GetCurrentTake();
  if (is_current) EndCapture();
  const bool was_played = is_current && IsPlaying();
  if (is_current) {
    UnloadTake(completely);
    takes_.Find(index)->LeaveMemory();
  }
  const auto recorded = takes_.Find(index)->recorded;
  if (completely) takes_.Remove(index);
  if (was_played && completely && GetCurrentTake() >= 0) {
    LoadTake(-1);
  } else if (was_played) {
    ChangeStream(live_stream_);
  }
  if (completely) DeleteRecording(recorded);
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::RemoveScratchTake() {
  if (const int index = FindScratchTake(); index >= 0) RemoveTake(index, true);
}

template <typename Stream, typename Take>
void CTakeManager<Stream, Take>::RemoveAllTakes() {
  EndCapture();
  takes_.Clear();
  SetCurrentStream(live_stream_);
  ClearStream(live_stream_);
  ClearStream(take_stream_);
  UnloadTake(true);
}

template <typename Stream, typename Take>
DiskSteps CTakeManager<Stream, Take>::Save(int index, std::string path,
                                           std::function<void(CMoCapArchive&)> store,
                                           bool& is_saved) {
  index = takes_.Resolve(index);
  const Take* const take = takes_.Find(index);
  if (take == nullptr) co_return;
  if (index == GetCurrentTake()) EndCapture();
  const bool is_own =
      path == take->path || IsSameFile(TakeFilePath(take->path), TakeFilePath(path));
  is_saved = is_own && take->state == TakeState::kListed && !take->modified;
  if (is_saved) co_return;
  if (!is_own) takes_.CheckIsNoOthersFile(index, TakeFilePath(path));
  const bool is_recording = take->state == TakeState::kUnsaved;
  const bool replaces_nothing = is_recording && path == take->path;
  const auto write = [&] {
    SafeFile file(TakeFilePath(path));
    CMoCapArchive archive(file);
    archive.take_index = index;
    store(archive);
    if (archive.Position() == 0) return;
    if (replaces_nothing) {
      const std::string name = std::filesystem::path(file.CommitAsNew()).filename();
      path = std::filesystem::path(path).parent_path() / name;
    } else {
      file.Commit();
    }
    is_saved = true;
  };
  if (is_recording) {
    co_await OnDisk(write);
  } else {
    write();
  }
  if (is_saved) MarkTakeSaved(index, path);
}
