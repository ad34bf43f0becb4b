/*
 * Keeps the list of grayscale image takes and steers camera frame groups into one of two streams:
 * one for live images, one for the take being recorded or shown. AddTake starts a capture into the
 * take stream; StopRecording ends it, goes back to the live stream and moves the images into the
 * take's entry. A take's images can thus be in the take stream, in its entry or in its file, and
 * counting, loading and saving look through these places. Code that switches to another take ends
 * a running capture first, because KeepRecording files the images under current_take_.
 */
#include "workstation/data/stream_manager_grayscale.h"

#include <algorithm>
#include <mutex>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/take_file_name.h"
#include "workstation/document/host.h"

// Streams.

// The take stream's lock covers which stream is active and whether it takes frame groups in.
void CGrayscaleStreamManager::SetActiveStream(CGrayscaleFrameStream& stream) {
  std::lock_guard guard(take_stream_.GetLock());
  active_stream_ = &stream;
}

void CGrayscaleStreamManager::AddFrameGroup(const Vistrel::FrameGroup& group) {
  CGrayscaleFrameStream& stream = GetActiveStream();
  const bool live = &stream == &live_stream_;
  // Outside a capture the take stream holds a finished take, which new images mustn't join.
  if (!live && !capturing_) return;
  auto set = stream.ReadFrameGroup(group);
  if (set == nullptr) return;
  std::lock_guard guard(take_stream_.GetLock());
  // The take may have ended meanwhile.
  if (live || capturing_) stream.AddSet(std::move(set));
}

void CGrayscaleStreamManager::SetCamera(int slot, const CCameraBase& camera, bool on) {
  live_stream_.SetCamera(slot, camera, on);
  // While a finished take is selected, the take stream keeps that take's cameras and only the live
  // stream changes.
  if (capturing_ || current_take_ < 0) take_stream_.SetCamera(slot, camera, on);
}

void CGrayscaleStreamManager::ToggleRecordedCamera(uint32_t camera_id) {
  live_stream_.ToggleRecordedCamera(camera_id);
  if (capturing_ || current_take_ < 0) take_stream_.ToggleRecordedCamera(camera_id);
}

void CGrayscaleStreamManager::SetTimecodeTracking(bool on) {
  live_stream_.SetTimecodeTracking(on);
  take_stream_.SetTimecodeTracking(on);
}

bool CGrayscaleStreamManager::GetTimecode(Vistrel::sTimeCode& timecode) const {
  timecode = GetActiveStream().GetTimecode();
  return timecode.valid;
}

// Takes.

const CGrayscaleStreamManager::Take* CGrayscaleStreamManager::FindTake(int index) const {
  index = Resolve(index);
  // The pointer leads into takes_, so it mustn't be kept while takes are added or removed.
  return index >= 0 && index < GetTakeCount() ? &takes_[index] : nullptr;
}

std::string CGrayscaleStreamManager::GetTakeFilePath(int index) const {
  const Take* const take = FindTake(index);
  return take != nullptr ? take->path : std::string();
}

std::string CGrayscaleStreamManager::GetTakeTitle(int index) const {
  const Take* const take = FindTake(index);
  return take != nullptr ? take->title : std::string();
}

std::string CGrayscaleStreamManager::GetTakeComments(int index) const {
  const Take* const take = FindTake(index);
  return take != nullptr ? take->comments : std::string();
}

void CGrayscaleStreamManager::SetTakeFilePath(int index, const std::string& path) {
  if (Take* const take = FindTake(index)) take->path = path;
}

void CGrayscaleStreamManager::SetTakeTitle(int index, const std::string& title) {
  Take* const take = FindTake(index);
  if (take == nullptr || !HasRecordedCameras()) return;
  // Compared before the title is replaced, and or-ed in so that an earlier unsaved change stays
  // marked.
  take->modified |= take->title != title;
  take->title = title;
}

void CGrayscaleStreamManager::SetTakeComments(int index, const std::string& comments) {
  Take* const take = FindTake(index);
  if (take == nullptr || !HasRecordedCameras()) return;
  take->modified |= take->comments != comments;
  take->comments = comments;
}

void CGrayscaleStreamManager::SetTakeDatedFilePath(int index, const std::string& base_name) {
  if (HasRecordedCameras()) SetTakeFilePath(index, DatedTakeFileName(base_name, "grs"));
}

bool CGrayscaleStreamManager::GetTakeRange(int /*index*/, int& start, int& end) const {
  start = end = 0;
  return false;
}

int CGrayscaleStreamManager::GetTakeFrameCount(int index) const {
  const Take* const take = FindTake(index);
  // PrepareRecording points recording_take_ one past the list. With 3 takes it is 3, and every
  // count reads 0 until AddTake has added the new one.
  if (take == nullptr || recording_take_ >= GetTakeCount()) return 0;
  if (take->recorded != nullptr) {
    // A set counts for as many frames as the longest interval: 25 sets at an interval of 4 make
    // 100 frames.
    return take->recorded->cameras.GetLongestFrameInterval() * take->recorded->GetSetCount();
  }
  const int interval = take_stream_.GetLongestFrameInterval();
  if (Resolve(index) == current_take_) {
    if (const int written = take_stream_.GetRecordsWritten(); written > 0) {
      return interval * written;
    }
    if (const int held = take_stream_.GetCount(); held > 0) return interval * held;
    // A recording that has brought nothing yet is 0 frames long; its file isn't consulted.
    if (current_take_ == recording_take_) return 0;
  }
  if (take->path.empty()) return 0;
  CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
  // The set count follows the header in the file, so the header has to be read first although its
  // contents aren't used.
  ReadGrayscaleTakeHeader(archive);
  return interval * ReadGrayscaleSetCount(archive);
}

// Recording.

void CGrayscaleStreamManager::PrepareRecording() {
  if (live_stream_.HasRecordedCameras()) recording_take_ = GetTakeCount();
}

void CGrayscaleStreamManager::DiscardRecordingTake() {
  if (current_take_ >= 0 && current_take_ == recording_take_) RemoveTake(current_take_, true);
  recording_take_ = -1;
}

bool CGrayscaleStreamManager::AddTake(bool scratch) {
  // Having no camera to record counts as success, but no take is added.
  if (!live_stream_.HasRecordedCameras()) return true;
  EndCapture();
  RemoveScratchTake();
  // Needed even after EndCapture: if the scratch take was the first and current one, removing it
  // loads the next take into this stream.
  take_stream_.ClearSets();
  try {
    // The writer starts before the new take enters the list, so a failure here adds none.
    if (!scratch) take_stream_.StartWriter();
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    return false;
  }
  take_stream_.SetInMemory(scratch);
  take_stream_.CopyCameraConfig(live_stream_);
  takes_.emplace_back().scratch = scratch;
  current_take_ = GetTakeCount() - 1;
  // Removing a scratch take shifts the indices. With 3 takes, one of them scratch,
  // PrepareRecording chose 3, but the new take ends up at 2.
  if (recording_take_ >= 0) recording_take_ = current_take_;
  // Set before the stream becomes active, since AddFrameGroup drops groups for a take stream that
  // isn't capturing.
  capturing_ = true;
  SetActiveStream(take_stream_);
  return true;
}

bool CGrayscaleStreamManager::StopRecording() {
  {
    std::lock_guard guard(take_stream_.GetLock());
    active_stream_ = &live_stream_;
    // Without a capture, the call just switches back to the live stream.
    if (!capturing_.exchange(false)) return true;
  }
  const WaitCursor wait;
  // AddFrameGroup checks capturing_ under the same lock, so no further set can get into the take
  // stream by now.
  const bool complete = take_stream_.StopWriter();
  const std::string error = take_stream_.GetWriterError();
  KeepRecording();
  if (!complete) {
    GetHost().ShowMessage(Format("The recording of images broke off after %d frames. %s",
                                 GetTakeFrameCount(current_take_), error.c_str()));
  }
  return complete;
}

void CGrayscaleStreamManager::EndCapture() {
  if (capturing_) StopRecording();
}

// From here on what was recorded belongs to its take and no longer to the stream.
void CGrayscaleStreamManager::KeepRecording() {
  GrayscaleTakeBody recorded = take_stream_.GetTake();
  take_stream_.ClearSets();
  // An empty recording leaves the take without a body of its own.
  if (recorded.GetSetCount() == 0) return;
  takes_[current_take_].recorded = std::make_shared<const GrayscaleTakeBody>(std::move(recorded));
}

void CGrayscaleStreamManager::RemoveScratchTake() {
  // AddTake removes the old scratch take before it adds another, so the first match is enough.
  const auto scratch = std::ranges::find(takes_, true, &Take::scratch);
  if (scratch != takes_.end()) RemoveTake(static_cast<int>(scratch - takes_.begin()), true);
}

// Playing.

void CGrayscaleStreamManager::SelectTake(int index, bool load) {
  index = Resolve(index);
  if (FindTake(index) == nullptr) return;
  // Selecting the current take again neither stops its capture nor throws away loaded images.
  if (index == current_take_ && (capturing_ || !take_stream_.IsEmpty())) return;
  EndCapture();
  take_stream_.ClearSets();
  current_take_ = index;
  if (load) LoadTake(index);
}

bool CGrayscaleStreamManager::LoadTake(int index) {
  index = Resolve(index);
  const Take* const take = FindTake(index);
  if (take == nullptr) return false;
  EndCapture();
  // The images are already loaded, so showing them takes no more than a switch of streams. A
  // capture that EndCapture has just ended isn't found here: its images have moved to the take's
  // entry and are loaded from there.
  if (index == current_take_ && !take_stream_.IsEmpty()) {
    SetActiveStream(take_stream_);
    return true;
  }
  try {
    if (take->recorded != nullptr) return ShowTake(index, take->recorded->LoadSets(), "");
    if (take->path.empty()) return false;
    CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
    ReadGrayscaleTakeHeader(archive);
    // The body is read before ShowTake changes anything, so a failed read leaves the current take
    // and its images in place.
    return ShowTake(index, ReadGrayscaleTakeBody(archive), archive.GetFilePath());
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    return false;
  }
}

bool CGrayscaleStreamManager::ShowTake(int index, GrayscaleTakeBody body, const std::string& path) {
  const bool complete = body.complete;
  // StoreTake relies on this to keep a partly loaded take from being written over its own file.
  takes_[index].incomplete = !complete;
  current_take_ = index;
  take_stream_.SetTake(std::move(body));
  SetActiveStream(take_stream_);
  if (!complete) {
    GetHost().ShowMessage("There was a problem loading " + path +
                          ".\nOnly the images in front of the damage can be shown.");
  }
  return complete;
}

void CGrayscaleStreamManager::ReloadCurrentTake() {
  if (!active_ || current_take_ < 0) return;
  const WaitCursor wait;
  LoadTake(current_take_);
}

void CGrayscaleStreamManager::RemoveTake(int index, bool completely) {
  index = Resolve(index);
  if (FindTake(index) == nullptr) return;
  if (index == current_take_) {
    EndCapture();
    take_stream_.ClearSets();
    if (completely) take_stream_.ClearCameraConfig();
  }
  // Otherwise only the loaded images go, and the take stays in the list.
  if (!completely) return;
  takes_.erase(takes_.begin() + index);
  // With take 3 current, removing take 1 makes it 2, still the same take. Removing the current
  // take 2 makes the one before it current, without loading it.
  if (current_take_ >= index) --current_take_;
  // The first take was removed while it was current, or none was selected; the take that is now
  // first gets shown.
  if (current_take_ < 0 && !takes_.empty()) LoadTake(0);
}

void CGrayscaleStreamManager::RemoveAllTakes() {
  // Must come before the list is emptied, as KeepRecording writes to takes_[current_take_].
  EndCapture();
  takes_.clear();
  current_take_ = -1;
  live_stream_.ClearSets();
  take_stream_.ClearSets();
  take_stream_.ClearCameraConfig();
}

// Files.

bool CGrayscaleStreamManager::SaveTake(int index, const std::string& path) {
  index = Resolve(index);
  const Take* const take = FindTake(index);
  if (take == nullptr) return false;
  // Moves a running recording into the take's entry, which the check below and StoreTake look at.
  if (index == current_take_) EndCapture();
  const std::string target = TakeFilePath(path);
  const bool only_on_disk = index != current_take_ && take->recorded == nullptr;
  // The file already holds just this take, so there is nothing to write.
  if (only_on_disk && !take->modified && IsSameFile(TakeFilePath(take->path), target)) return true;
  SafeFile file(target);
  CMoCapArchive archive(file);
  archive.take_index = index;
  // A false result or an exception leaves before Commit.
  if (!Serialize(archive)) return false;
  file.Commit();
  MarkTakeSaved(index, path);
  return true;
}

void CGrayscaleStreamManager::MarkTakeSaved(int index, const std::string& path) {
  Take* const take = FindTake(index);
  if (take == nullptr) return;
  take->path = path;
  take->modified = false;
  take->incomplete = false;
  // From now on the take is loaded from its file, so the recorded body can go.
  take->recorded.reset();
}

AviResult CGrayscaleStreamManager::ExportTakeAvi(int index, const std::string& path) {
  index = Resolve(index);
  // The result is ignored because it is also false for a damaged take, whose readable images can
  // still be exported. Whether there are any is checked on the stream below.
  LoadTake(index);
  const Take* const take = FindTake(index);
  if (take == nullptr || take->scratch) return AviResult::kBadArgument;
  if (index != current_take_ || take_stream_.IsEmpty()) return AviResult::kBadArgument;
  return take_stream_.ExportAvi(path);
}

bool CGrayscaleStreamManager::Serialize(CMoCapArchive& archive) {
  return archive.IsStoring() ? StoreTake(archive) : AddTakeFrom(archive);
}

bool CGrayscaleStreamManager::AddTakeFrom(CMoCapArchive& archive) {
  const GrayscaleTakeHeader header = ReadGrayscaleTakeHeader(archive);
  GrayscaleTakeBody body;
  // Header and body are read before the list changes, so a file that can't be read adds no take.
  // Unless the take is to be shown, its images wait for LoadTake.
  if (archive.make_current) body = ReadGrayscaleTakeBody(archive);

  Take take;
  take.path = archive.GetFilePath();
  take.title = header.title;
  take.comments = header.comments;
  takes_.push_back(std::move(take));
  if (!archive.make_current) return true;
  // Has to happen while current_take_ still names the recorded take; ShowTake changes it.
  EndCapture();
  return ShowTake(GetTakeCount() - 1, std::move(body), archive.GetFilePath());
}

namespace {

// Appends a take's file with a new title and new comments.
void CopyTakeFile(const std::string& path, const GrayscaleTakeHeader& header,
                  CMoCapArchive& archive) {
  CMoCapArchive source(path, CArchive::load);
  ReadGrayscaleTakeHeader(source);
  // The rest is copied as it stands, so the new header keeps the version that the source has, but
  // at least 1: 0 becomes 1, 3 stays 3.
  WriteGrayscaleTakeHeader(archive, header, std::max(source.version, 1));
  std::vector<uint8_t> chunk(CArchive::kDefaultBufferSize);
  while (const size_t count = source.ReadUpTo(chunk.data(), chunk.size())) {
    archive.WriteBytes(chunk.data(), count);
  }
}

}  // namespace

bool CGrayscaleStreamManager::StoreTake(CMoCapArchive& archive) const {
  const Take* const take = FindTake(archive.take_index);
  if (take == nullptr || take->scratch) return false;
  const GrayscaleTakeHeader header{take->title, take->comments};
  const std::string path = TakeFilePath(take->path);
  // A recorded body comes first, then the images in the take stream, and last the take's own file.
  if (take->recorded != nullptr) {
    WriteGrayscaleTakeHeader(archive, header);
    take->recorded->Store(archive);
    return true;
  }
  if (take == FindTake(-1) && !take_stream_.IsEmpty()) {
    // Storing the loaded part over the file it came from would lose the rest. Under another name
    // it is allowed.
    if (take->incomplete && IsSameFile(path, archive.GetFilePath())) {
      throw ArchiveDataError("\"" + path +
                             "\" is damaged, and only a part of the take could be loaded. Save it "
                             "under another name.");
    }
    WriteGrayscaleTakeHeader(archive, header);
    take_stream_.GetTake().Store(archive);
    return true;
  }
  if (path.empty()) return false;
  // Title and comments are in the header, so a change to them needs a new header but no decoding
  // of images.
  if (take->modified) {
    CopyTakeFile(path, header, archive);
  } else {
    CopyFileInto(path, archive);
  }
  return true;
}
