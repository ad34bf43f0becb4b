#include "workstation/data/greyscale/stream_manager_grayscale.h"

#include <algorithm>
#include <mutex>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/host.h"

// Streams.

// The take stream's lock covers which stream is active and whether it takes frame groups in.
void CGrayscaleStreamManager::SetActiveStream(CGrayscaleFrameStream& stream) {
  std::lock_guard guard(take_stream_.GetLock());
  active_stream_ = &stream;
}

void CGrayscaleStreamManager::AddFrameGroup(const Vistrel::FrameGroup& group) {
  CGrayscaleFrameStream& stream = GetActiveStream();
  const bool live = &stream == &live_stream_;
  if (!live && !capturing_) return;
  auto set = stream.ReadFrameGroup(group);
  if (set == nullptr) return;
  std::lock_guard guard(take_stream_.GetLock());
  // The take may have ended meanwhile.
  if (live || capturing_) stream.AddSet(std::move(set));
}

void CGrayscaleStreamManager::SetCamera(int slot, const CCameraBase& camera, bool on) {
  live_stream_.SetCamera(slot, camera, on);
  if (capturing_ || GetCurrentTake() < 0) take_stream_.SetCamera(slot, camera, on);
}

void CGrayscaleStreamManager::ToggleRecordedCamera(uint32_t camera_id) {
  live_stream_.ToggleRecordedCamera(camera_id);
  if (capturing_ || GetCurrentTake() < 0) take_stream_.ToggleRecordedCamera(camera_id);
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

void CGrayscaleStreamManager::SetTakeFilePath(int index, const std::string& path) {
  if (Take* const take = takes_.Find(index)) take->path = path;
}

void CGrayscaleStreamManager::SetTakeTitle(int index, const std::string& title) {
  Take* const take = takes_.Find(index);
  if (take == nullptr || !HasRecordedCameras()) return;
  take->modified |= take->title != title;
  take->title = title;
}

void CGrayscaleStreamManager::SetTakeComments(int index, const std::string& comments) {
  Take* const take = takes_.Find(index);
  if (take == nullptr || !HasRecordedCameras()) return;
  take->modified |= take->notes != comments;
  take->notes = comments;
}

void CGrayscaleStreamManager::SetTakeDatedFilePath(int index, const std::string& base_name) {
  if (HasRecordedCameras()) SetTakeFilePath(index, DatedTakeFileName(base_name, "grs"));
}

bool CGrayscaleStreamManager::GetTakeRange(int /*index*/, int& start, int& end) const {
  start = end = 0;
  return false;
}

int CGrayscaleStreamManager::GetTakeFrameCount(int index) const {
  const Take* const take = takes_.Find(index);
  if (take == nullptr || takes_.IsRecordingPrepared()) return 0;
  if (take->recorded != nullptr) {
    return take->recorded->cameras.GetLongestFrameInterval() * take->recorded->GetSetCount();
  }
  const int interval = take_stream_.GetLongestFrameInterval();
  if (takes_.Resolve(index) == GetCurrentTake()) {
    if (const int written = take_stream_.GetRecordsWritten(); written > 0) {
      return interval * written;
    }
    if (const int held = take_stream_.GetCount(); held > 0) return interval * held;
    if (takes_.IsCurrentPending()) return 0;
  }
  if (take->path.empty()) return 0;
  CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
  ReadGrayscaleTakeHeader(archive);
  return interval * ReadGrayscaleSetCount(archive);
}

// Recording.

void CGrayscaleStreamManager::PrepareRecording() {
  if (live_stream_.HasRecordedCameras()) takes_.PrepareRecording();
}

void CGrayscaleStreamManager::DiscardRecordingTake() {
  if (takes_.IsCurrentPending()) RemoveTake(-1, true);
  takes_.SettleRecording();
}

bool CGrayscaleStreamManager::AddTake(bool scratch) {
  if (!live_stream_.HasRecordedCameras()) return true;
  EndCapture();
  RemoveScratchTake();
  take_stream_.ClearSets();
  try {
    if (!scratch) take_stream_.StartWriter();
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    return false;
  }
  take_stream_.SetInMemory(scratch);
  take_stream_.CopyCameraConfig(live_stream_);
  takes_.BeginRecording().scratch = scratch;
  capturing_ = true;
  SetActiveStream(take_stream_);
  return true;
}

bool CGrayscaleStreamManager::StopRecording() {
  {
    std::lock_guard guard(take_stream_.GetLock());
    active_stream_ = &live_stream_;
    if (!capturing_.exchange(false)) return true;
  }
  const WaitCursor wait;
  const bool complete = take_stream_.StopWriter();
  const std::string error = take_stream_.GetWriterError();
  KeepRecording();
  if (!complete) {
    GetHost().ShowMessage(Format("The recording of images broke off after %d frames. %s",
                                 GetTakeFrameCount(-1), error.c_str()));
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
  if (recorded.GetSetCount() == 0) return;
  takes_.Find(-1)->recorded = std::make_shared<const GrayscaleTakeBody>(std::move(recorded));
}

void CGrayscaleStreamManager::RemoveScratchTake() {
  for (int index = 0; index < GetTakeCount(); ++index) {
    if (takes_.Get(index).scratch) return RemoveTake(index, true);  // there is only one
  }
}

// Playing.

void CGrayscaleStreamManager::SelectTake(int index, bool load) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr) return;
  if (index == GetCurrentTake() && (capturing_ || !take_stream_.IsEmpty())) return;
  EndCapture();
  take_stream_.ClearSets();
  takes_.SetCurrent(index);
  if (load) LoadTake(index);
}

bool CGrayscaleStreamManager::LoadTake(int index) {
  index = takes_.Resolve(index);
  const Take* const take = takes_.Find(index);
  if (take == nullptr) return false;
  EndCapture();
  if (index == GetCurrentTake() && !take_stream_.IsEmpty()) {
    SetActiveStream(take_stream_);
    return true;
  }
  try {
    if (take->recorded != nullptr) return ShowTake(index, take->recorded->LoadSets(), "");
    if (take->path.empty()) return false;
    CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
    ReadGrayscaleTakeHeader(archive);
    return ShowTake(index, ReadGrayscaleTakeBody(archive), archive.GetFilePath());
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    return false;
  }
}

bool CGrayscaleStreamManager::ShowTake(int index, GrayscaleTakeBody body, const std::string& path) {
  const bool complete = body.complete;
  takes_.Find(index)->incomplete = !complete;
  takes_.SetCurrent(index);
  take_stream_.SetTake(std::move(body));
  SetActiveStream(take_stream_);
  if (!complete) {
    GetHost().ShowMessage("There was a problem loading " + path +
                          ".\nOnly the images in front of the damage can be shown.");
  }
  return complete;
}

void CGrayscaleStreamManager::ReloadCurrentTake() {
  if (!active_ || GetCurrentTake() < 0) return;
  const WaitCursor wait;
  LoadTake(-1);
}

void CGrayscaleStreamManager::RemoveTake(int index, bool completely) {
  index = takes_.Resolve(index);
  if (takes_.Find(index) == nullptr) return;
  if (index == GetCurrentTake()) {
    EndCapture();
    take_stream_.ClearSets();
    if (completely) take_stream_.ClearCameraConfig();
  }
  if (!completely) return;
  takes_.Remove(index);
  if (GetCurrentTake() < 0) LoadTake(0);
}

void CGrayscaleStreamManager::RemoveAllTakes() {
  EndCapture();
  takes_.Clear();
  live_stream_.ClearSets();
  take_stream_.ClearSets();
  take_stream_.ClearCameraConfig();
}

// Files.

bool CGrayscaleStreamManager::HasUnsavedRecording(int index) const {
  const Take* const take = takes_.Find(takes_.Resolve(index));
  return take != nullptr && take->recorded != nullptr;
}

bool CGrayscaleStreamManager::SaveTake(int index, const std::string& path) {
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
  if (!Serialize(archive)) return false;
  file.Commit();
  MarkTakeSaved(index, path);
  return true;
}

void CGrayscaleStreamManager::MarkTakeSaved(int index, const std::string& path) {
  Take* const take = takes_.Find(index);
  if (take == nullptr) return;
  take->MarkSaved(path);
  take->recorded.reset();
}

AviResult CGrayscaleStreamManager::ExportTakeAvi(int index, const std::string& path) {
  index = takes_.Resolve(index);
  LoadTake(index);
  const Take* const take = takes_.Find(index);
  if (take == nullptr || take->scratch) return AviResult::kBadArgument;
  if (index != GetCurrentTake() || take_stream_.IsEmpty()) return AviResult::kBadArgument;
  return take_stream_.ExportAvi(path);
}

bool CGrayscaleStreamManager::Serialize(CMoCapArchive& archive) {
  return archive.IsStoring() ? StoreTake(archive) : AddTakeFrom(archive);
}

bool CGrayscaleStreamManager::AddTakeFrom(CMoCapArchive& archive) {
  const GrayscaleTakeHeader header = ReadGrayscaleTakeHeader(archive);
  GrayscaleTakeBody body;
  if (archive.make_current) body = ReadGrayscaleTakeBody(archive);

  Take& take = takes_.Add();
  take.path = archive.GetFilePath();
  take.title = header.title;
  take.notes = header.comments;
  if (!archive.make_current) return true;
  EndCapture();
  return ShowTake(GetTakeCount() - 1, std::move(body), archive.GetFilePath());
}

namespace {

// Appends a take's file with a new title and new comments.
void CopyTakeFile(const std::string& path, const GrayscaleTakeHeader& header,
                  CMoCapArchive& archive) {
  CMoCapArchive source(path, CArchive::load);
  ReadGrayscaleTakeHeader(source);
  WriteGrayscaleTakeHeader(archive, header, std::max(source.version, 1));
  std::vector<uint8_t> chunk(CArchive::kDefaultBufferSize);
  while (const size_t count = source.ReadUpTo(chunk.data(), chunk.size())) {
    archive.WriteBytes(chunk.data(), count);
  }
}

}  // namespace

bool CGrayscaleStreamManager::StoreTake(CMoCapArchive& archive) const {
  const Take* const take = takes_.Find(archive.take_index);
  if (take == nullptr || take->scratch) return false;
  const GrayscaleTakeHeader header{take->title, take->notes};
  const std::string path = TakeFilePath(take->path);
  if (take->recorded != nullptr) {
    WriteGrayscaleTakeHeader(archive, header);
    take->recorded->Store(archive);
    return true;
  }
  if (take == takes_.Find(-1) && !take_stream_.IsEmpty()) {
    take->CheckTarget(archive.GetFilePath());
    WriteGrayscaleTakeHeader(archive, header);
    take_stream_.GetTake().Store(archive);
    return true;
  }
  if (path.empty()) return false;
  if (take->modified) {
    CopyTakeFile(path, header, archive);
  } else {
    CopyFileInto(path, archive);
  }
  return true;
}
