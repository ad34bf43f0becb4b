/*
 * Keeps two streams of camera images, one live and one for the current take, and moves takes
 * between memory, the take stream and files. Frame groups go to the active stream; when a
 * recording ends, its sets leave the take stream and stay with the take's entry until it is saved.
 * Playing, counting and storing each pick their source by where the take's images are: the entry,
 * the take stream or the file. The base class drives recording and loading through the overrides
 * here.
 */
#include "workstation/data/greyscale/stream_manager_grayscale.h"

#include <algorithm>
#include <mutex>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

// Streams.

void CGrayscaleStreamManager::AddFrameGroup(const Vistrel::FrameGroup& group) {
  // The group is read before the lock is taken, so that the lock is held just for adding the set.
  // While a take is played, the take stream is active but nothing is captured, and the group is
  // dropped.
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
  // With a current take and no capture, the take stream belongs to that take and keeps its
  // cameras. Otherwise it follows the live stream.
  if (capturing_ || GetCurrentTake() < 0) take_stream_.SetCamera(slot, camera, on);
  pictures_.Forget(slot);
}

void CGrayscaleStreamManager::FollowCameras(const std::vector<uint32_t>& serials) {
  live_stream_.FollowCameras(serials);
  if (capturing_) {
    take_stream_.FollowGroups(serials);
  } else if (GetCurrentTake() < 0) {
    take_stream_.FollowCameras(serials);
  }
  // Any slot may have another camera now, so no slot may go on showing its old picture.
  pictures_.ForgetAll();
}

void CGrayscaleStreamManager::ToggleRecordedCamera(uint32_t camera_id) {
  live_stream_.ToggleRecordedCamera(camera_id);
  if (capturing_ || GetCurrentTake() < 0) take_stream_.ToggleRecordedCamera(camera_id);
}

// Takes.

void CGrayscaleStreamManager::SetTakeTitle(int index, const std::string& title) {
  Take* const take = takes_.Find(index);
  if (take == nullptr || (index < 0 && !HasRecordedCameras())) return;
  // Or-ing keeps an earlier change on record when the same text is set again. StoreTake looks at
  // this flag to decide whether the file needs a new header.
  take->modified |= take->title != title;
  take->title = title;
}

void CGrayscaleStreamManager::SetTakeComments(int index, const std::string& comments) {
  Take* const take = takes_.Find(index);
  if (take == nullptr || (index < 0 && !HasRecordedCameras())) return;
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
  // Sets are counted, not frames, so each count is multiplied by the longest interval between a
  // camera's images: 10 sets at an interval of 4 stand for 40 frames.
  const int interval = take_stream_.GetLongestFrameInterval();
  switch (take->state) {
    case TakeState::kUnsaved:
    case TakeState::kScratch:
      // A recording has its own camera settings, which may differ from those now in the take
      // stream.
      return take->recorded->cameras.GetLongestFrameInterval() * take->recorded->GetSetCount();
    case TakeState::kRecording:
      return interval * std::max(take_stream_.GetRecordsWritten(), take_stream_.GetCount());
    case TakeState::kLoaded:
    case TakeState::kDamaged:
      return interval * take_stream_.GetCount();
    case TakeState::kListed:
      break;
  }
  if (take->path.empty()) return 0;
  CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
  // The header comes first in the file and has to be read to reach the set count.
  ReadGrayscaleTakeHeader(archive);
  return interval * ReadGrayscaleSetCount(archive);
}

int CGrayscaleStreamManager::GetTakeLength(int index) const {
  const TakeState state = takes_.Get(index).state;
  // For a finished take in memory the time of the last image gives the length. One that is still
  // being recorded, or isn't loaded, falls back to the count of sets.
  const bool is_in_memory = takes_.Resolve(index) == GetCurrentTake() && !take_stream_.IsEmpty();
  if (!is_in_memory || state == TakeState::kRecording) return GetTakeFrameCount(index);
  return FramesInTime(take_stream_.GetLastTime(), take_stream_.GetFrameRate());
}

// Recording.

void CGrayscaleStreamManager::PrepareRecording() {
  if (live_stream_.HasRecordedCameras()) takes_.PrepareRecording();
}

bool CGrayscaleStreamManager::AddTake(bool scratch, std::string* message) {
  // Having nothing to record is no failure, so callers can start all kinds of takes together.
  if (!live_stream_.HasRecordedCameras()) return true;
  // The old capture must end before the sets are cleared, or arriving groups would still be added.
  // Starting the writer can fail; by then the scratch take is gone, but no new capture has begun.
  EndCapture();
  RemoveScratchTake();
  take_stream_.ClearSets();
  try {
    if (!scratch) take_stream_.StartWriter();
  } catch (const ArchiveError& error) {
    Tell(error.what(), message);
    return false;
  }
  take_stream_.SetInMemory(scratch);
  // The take stream may still have the cameras of a take that was played. They are replaced before
  // the capture begins, so that the first group already meets the right ones.
  take_stream_.CopyCameraConfig(live_stream_);
  BeginCapture();
  return true;
}

bool CGrayscaleStreamManager::KeepRecording() {
  const bool is_scratch = take_stream_.GetInMemory();
  // Has to be taken out before ClearSets empties the stream. An empty recording is given up, but
  // an empty scratch take is kept.
  GrayscaleTakeBody recorded = take_stream_.GetTake();
  take_stream_.ClearSets();
  if (recorded.GetSetCount() == 0 && !is_scratch) return false;
  // It may have been calibrated since it began to film.
  for (GrayscaleCamera& entry : recorded.cameras.slots) {
    const auto camera = DocFindCamera(static_cast<int32_t>(entry.id), false);
    // A camera that the document doesn't know keeps the calibration it had when the recording
    // began.
    if (entry.id != 0 && camera != nullptr) entry.calibration = camera->calib_result;
  }
  takes_.Find(-1)->recorded = std::make_shared<const GrayscaleTakeBody>(std::move(recorded));
  return true;
}

// Playing.

std::optional<CGrayscaleStreamManager::LoadedFrames> CGrayscaleStreamManager::LoadFrames(
    int index) {
  const Take& take = takes_.Get(index);
  // A recording that is still in memory goes before the file, so a take can be played before it is
  // saved.
  if (take.recorded != nullptr) return ShowTake(index, take.recorded->LoadSets(), "");
  if (take.path.empty()) return {};
  CMoCapArchive archive(TakeFilePath(take.path), CArchive::load);
  ReadGrayscaleTakeHeader(archive);
  GrayscaleTakeBody body = ReadGrayscaleTakeBody(archive);
  archive.NoteFileVersion();
  return ShowTake(index, std::move(body), archive.GetFilePath());
}

CGrayscaleStreamManager::LoadedFrames CGrayscaleStreamManager::ShowTake(int index,
                                                                        GrayscaleTakeBody body,
                                                                        const std::string& path) {
  // Read now, because the body is moved away in the next line.
  const bool complete = body.complete;
  take_stream_.SetTake(std::move(body));
  ShowTakeStream(index, complete);
  if (complete) return {};
  return {complete, "There was a problem loading " + path +
                        ".\nOnly the images in front of the damage can be shown."};
}

void CGrayscaleStreamManager::UnloadTake(bool completely) {
  take_stream_.ClearSets();
  if (completely) take_stream_.ClearCameraConfig();
}

// Files.

bool CGrayscaleStreamManager::SaveTake(int index, const std::string& path) {
  return SaveAndWait(index, path, [this](CMoCapArchive& archive) { StoreTake(archive); });
}

AviResult CGrayscaleStreamManager::ExportTakeAvi(int index, const std::string& path,
                                                 const ExportProgress& progress) {
  // Resolved before loading, so that the checks below compare the same take even when the index
  // was negative. The result of LoadTake is ignored: a damaged take gives false, yet its readable
  // images can be exported.
  index = takes_.Resolve(index);
  LoadTake(index);
  const Take* const take = takes_.Find(index);
  if (take == nullptr || take->state == TakeState::kScratch) return AviResult::kBadArgument;
  if (index != GetCurrentTake() || take_stream_.IsEmpty()) return AviResult::kBadArgument;
  return take_stream_.ExportAvi(path, progress);
}

bool CGrayscaleStreamManager::Serialize(CMoCapArchive& archive) {
  return archive.IsStoring() ? StoreTake(archive) : AddTakeFrom(archive);
}

bool CGrayscaleStreamManager::AddTakeFrom(CMoCapArchive& archive) {
  const GrayscaleTakeHeader header = ReadGrayscaleTakeHeader(archive);
  GrayscaleTakeBody body;
  // Everything is read before the take is added, so an error in the file leaves the list as it
  // was. Without make_current the images stay in the file.
  if (archive.make_current) body = ReadGrayscaleTakeBody(archive);

  Take& take = takes_.Add();
  take.path = archive.GetFilePath();
  take.title = header.title;
  take.notes = header.comments;
  if (!archive.make_current) return true;
  EndCapture();
  const auto [complete, problem] =
      ShowTake(GetTakeCount() - 1, std::move(body), archive.GetFilePath());
  if (!problem.empty()) GetHost().ShowMessage(problem);
  return complete;
}

namespace {

// Appends a take's file with a new title and new comments.
void CopyTakeFile(const std::string& path, const GrayscaleTakeHeader& header,
                  CMoCapArchive& archive) {
  CMoCapArchive source(path, CArchive::load);
  ReadGrayscaleTakeHeader(source);
  // The rest of the file is copied as it is, so the new header must carry the version that the
  // rest was written in, though at least 1.
  WriteGrayscaleTakeHeader(archive, header, std::max(source.version, 1));
  CopyRestInto(source, archive);
}

}  // namespace

// Writes from the recording, from the take stream or from the take's old file, depending on the
// state. False means that nothing was written.
bool CGrayscaleStreamManager::StoreTake(CMoCapArchive& archive) const {
  const Take* const take = takes_.Find(archive.take_index);
  if (take == nullptr) return false;
  const GrayscaleTakeHeader header{take->title, take->notes};
  const std::string path = TakeFilePath(take->path);
  switch (take->state) {
    case TakeState::kRecording:
    case TakeState::kScratch:
      return false;
    case TakeState::kUnsaved:
      WriteGrayscaleTakeHeader(archive, header);
      take->recorded->Store(archive);
      return true;
    case TakeState::kLoaded:
    case TakeState::kDamaged:
      // Checked before the first byte is written, since this throws when the target must not be
      // replaced, such as a damaged take's own file.
      take->CheckTarget(archive.GetFilePath());
      WriteGrayscaleTakeHeader(archive, header);
      take_stream_.GetTake().Store(archive);
      return true;
    case TakeState::kListed:
      break;
  }
  if (path.empty()) return false;
  // Without changes the file is copied whole and stays the same byte for byte. A new title or
  // comment needs a new header in front of the old images.
  if (take->modified) {
    CopyTakeFile(path, header, archive);
  } else {
    CopyFileInto(path, archive);
  }
  return true;
}
