#pragma once

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_list.h"
#include "workstation/doors/disk_work.h"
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
  // Back to the live stream: the take has all its frames, which reach the disk by themselves. What
  // they are going to be is settled by StopRecording, which whoever needs the take calls in any
  // case.
  void EndFrames();
  // The same, once everything is on the disk. False, with a message, when the recording broke off;
  // what was recorded until then is the take.
  bool StopRecording();
  // The same for whoever has waited for GetTakeStream().StopWriter() himself. Returns what the user
  // is to be told when the recording broke off, else nothing.
  std::string SettleRecording();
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

  // Writes the take's file, and nothing but that: whoever wants the disk to be waited for elsewhere
  // calls MarkTakeSaved then. Returns the file's path, which is another when a recording finds the
  // name taken that it was given; empty when there is nothing to write. Throws an ArchiveError.
  std::string WriteTake(int index, const std::string& path,
                        const std::function<void(CMoCapArchive&)>& store) const;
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
    DeleteRecording(std::exchange(take->recorded, nullptr));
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
  // Saves what `store` writes of a take; the old file stays until the new one is complete. A
  // recording that is saved under the name that it was given replaces nothing: when the name is
  // taken by now, it gets another. False when there is nothing to write. Throws an ArchiveError
  // when it can't be saved; the take is then as it was.
  bool Save(int index, const std::string& path, const std::function<void(CMoCapArchive&)>& store);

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
    DoOnDisk({"The temporary recording is being deleted.",
              [recorded] { recorded->recording->Discard(); }});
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
  bool is_ending_ = false;                              // between EndFrames and StopRecording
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
bool CTakeManager<Stream, Take>::StopRecording() {
  EndFrames();
  if (!is_ending_) return true;
  const WaitCursor wait;
  GetHost().WaitForDisk(
      Format("%s is being written to the disk.", recording_noun_),
      [&] { static_cast<void>(take_stream_.StopWriter()); },
      [this] { return take_stream_.GetWrittenShare(); });
  const std::string problem = SettleRecording();
  if (!problem.empty()) GetHost().ShowMessage(problem);
  return problem.empty();
}

template <typename Stream, typename Take>
std::string CTakeManager<Stream, Take>::SettleRecording() {
  if (!std::exchange(is_ending_, false)) return {};
  const std::string error = take_stream_.GetWriterError();
  const bool is_scratch = take_stream_.GetInMemory();
  const bool has_frames = KeepRecording();
  takes_.Find(-1)->state = is_scratch   ? TakeState::kScratch
                           : has_frames ? TakeState::kUnsaved
                                        : TakeState::kListed;
  if (error.empty()) return {};
  return Format("%s broke off after %d frames%s. %s", recording_noun_, GetTakeFrameCount(-1),
                has_frames ? ", which are kept" : "", error.c_str());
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
  if (index == GetCurrentTake() && !take_stream_.IsEmpty()) {
    if (!IsPlaying()) ChangeStream(take_stream_);
    return true;
  }
  const auto tell = [&](const std::string& problem) {
    if (!problem.empty()) message ? void(*message = problem) : GetHost().ShowMessage(problem);
  };
  try {
    if (const std::optional<LoadedFrames> frames = LoadFrames(index)) {
      tell(frames->problem);
      return frames->complete;
    }
  } catch (const ArchiveError& error) {
    tell(error.what());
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
bool CTakeManager<Stream, Take>::Save(int index, const std::string& path,
                                      const std::function<void(CMoCapArchive&)>& store) {
  index = takes_.Resolve(index);
  const Take* const take = takes_.Find(index);
  if (take == nullptr) return false;
  if (index == GetCurrentTake()) EndCapture();
  const bool is_there = take->state == TakeState::kListed && !take->modified;
  if (is_there && IsSameFile(TakeFilePath(take->path), TakeFilePath(path))) return true;
  std::string saved_path;
  const auto write = [&] { saved_path = WriteTake(index, path, store); };
  if (take->state == TakeState::kUnsaved && take->recorded->recording != nullptr) {
    GetHost().WaitForDisk(Format("%s is being saved.", recording_noun_), write,
                          [&] { return GetSavedShare(index); });
  } else {
    write();
  }
  if (!saved_path.empty()) MarkTakeSaved(index, saved_path);
  return !saved_path.empty();
}

template <typename Stream, typename Take>
std::string CTakeManager<Stream, Take>::WriteTake(
    int index, const std::string& path, const std::function<void(CMoCapArchive&)>& store) const {
  const Take& take = takes_.Get(index);
  const bool replaces_nothing = take.state == TakeState::kUnsaved && path == take.path;
  SafeFile file(TakeFilePath(path));
  CMoCapArchive archive(file);
  archive.take_index = takes_.Resolve(index);
  store(archive);
  if (archive.Position() == 0) return {};
  if (!replaces_nothing) {
    file.Commit();
    return path;
  }
  const std::filesystem::path given(path);
  return given.parent_path() / std::filesystem::path(file.CommitAsNew()).filename();
}
