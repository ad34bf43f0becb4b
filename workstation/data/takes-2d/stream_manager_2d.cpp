/*
 * Feeds groups of camera frames into the live stream or the take being recorded, and moves takes
 * between the streams, temporary recordings and take files. AddFrameGroup hands what it takes in
 * to the reconstruction's queue and works out from the synchronisation device's reports when a
 * take begins and ends. NewTake starts a recording and KeepRecording stores its result with the
 * take, while loading goes through ShowTake, which fills take_stream_. StoreTake writes a take
 * from wherever its state says that the frames are. What the device has said is shared between
 * threads and is used under the stream's lock.
 */
#include "workstation/data/takes-2d/stream_manager_2d.h"

#include <algorithm>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/calibration-engine/files/calibration_file.h"
#include "workstation/calibration-engine/files/calibration_profile.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

// Frames.

C2DStreamManager::GroupResult C2DStreamManager::AddFrameGroup(const Vistrel::FrameGroup& group) {
  // The stream is chosen once and kept for the whole call, so that the frame is added to the
  // stream it was read for.
  C2DPointSetArrayStream& stream = GetCurrentStream();
  const bool live = &stream == &live_stream_;
  if (!live && !capturing_) return kNothingSpecial;
  // Cameras may have come and gone since the take began, but it keeps its slots.
  C2DPointSetArrayStream::GroupContent frame = stream.ReadFrameGroup(group, live_stream_);
  // A second reference, because `frame` is moved into the stream below. Both mean the same object,
  // so a timecode that BridgeLostReport fills in shows up here, too.
  std::shared_ptr<C2DPointSetArray> seen = frame.frame;

  std::lock_guard guard(GetLock());
  // Comes before the second check of capturing_, so that the device's report is remembered even if
  // this frame is dropped.
  BridgeLostReport(frame);
  // The take may have ended meanwhile.
  if (!live && !capturing_) return kNothingSpecial;
  // In memory the frames in the stream are what counts as captured; a take on disk has its own
  // count of captured frames.
  const bool in_memory = take_stream_.GetInMemory();
  const auto count_captured = [&] {
    return in_memory ? take_stream_.GetCount() : take_stream_.GetCapturedCount();
  };
  // Example: a take on disk has 100 frames when a device first reports "off". The report becomes
  // kPoints, so the frame is treated as an ordinary one and the result is kNothingSpecial instead
  // of kRecordingEnded. Once the device has said "on" within the take, its "off" counts.
  if (frame.content == C2DPointSetArray::kRecordingOff && !live && !in_memory &&
      !device_runs_take_ && count_captured() > 0) {
    // Somebody performs already, and the device only tells that it is there.
    frame.content = C2DPointSetArray::kPoints;
  }
  // The stream's answer, not the content passed in, decides everything below.
  const C2DPointSetArray::Content content = stream.AddGroupContent(std::move(frame));
  // Counted again, because the call above may have added the frame: 1 now means that this group
  // was the first.
  const int captured = count_captured();
  // A take that begins now will wait for it, too.
  awaits_device_ = content == C2DPointSetArray::kRecordingOff && (live || captured == 0);
  // Cleared as soon as the waiting is over, or GetCurrentFrame would go on returning an old frame
  // instead of the take's own.
  seen_while_waiting_ = awaits_device_ ? seen : nullptr;
  AddNewFrame(std::move(seen));
  if (live) return kNothingSpecial;

  // True for one group only: the next one that is captured makes the count 2.
  if (content == C2DPointSetArray::kRecordingOn && captured == 1) {
    // Under the lock, because the writer may come for the frame at any moment.
    take_stream_.SetStartTime(group.TimeStamp());
    return kRecordingBegun;
  }
  if (content == C2DPointSetArray::kRecordingOff) {
    // A take in memory gives kNotRecording even when it has frames, so kRecordingEnded is only for
    // takes on disk.
    return captured > 0 && !in_memory ? kRecordingEnded : kNotRecording;
  }
  return kNothingSpecial;
}

// Changes the group in place before the stream sees it. Runs under the lock, as it reads and
// writes device_, device_runs_take_ and last_report_.
void C2DStreamManager::BridgeLostReport(C2DPointSetArrayStream::GroupContent& group) {
  // A device that is silent for longer says nothing about the present. Times don't tell: they begin
  // anew with each take.
  constexpr int kMostLost = 50;
  // A real report is stored and starts the count of silent groups at 0 again.
  if (group.content == C2DPointSetArray::kRecordingOn ||
      group.content == C2DPointSetArray::kRecordingOff) {
    // One that had gone comes back as another, and may have been switched off meanwhile.
    const bool is_another = std::exchange(device_, group.device) != group.device;
    // Has to look at last_report_ before the next line fills it. An empty one means that the
    // former device was silent for too long; if another device answers within the bridged groups,
    // device_runs_take_ stays as it is.
    if (is_another && !last_report_) device_runs_take_ = false;
    last_report_ = {group.content, group.frame->GetTimecode()};
    // Only ever switches on here: an "off" that follows "on" must still be recognised as the end
    // of the take that the device runs.
    device_runs_take_ |= capturing_ && group.content == C2DPointSetArray::kRecordingOn;
  } else if (last_report_ && ++last_report_->groups_since <= kMostLost) {
    // The condition counts the group first, so the 1st to the 50th group after a report get its
    // content and timecode, and the 51st doesn't.
    group.content = last_report_->content;
    group.frame->SetTimecode(last_report_->timecode);
  } else if (last_report_ && is_triggered_ &&
             last_report_->content == C2DPointSetArray::kRecordingOff) {
    // Without a limit, but only for "off" and with a triggering device. The timecode isn't copied,
    // since it would be long out of date. An "on" is dropped in the branch below instead.
    group.content = last_report_->content;  // whoever waits for its signal goes on waiting
  } else {
    // Also lets the next report from another device clear device_runs_take_.
    last_report_.reset();
  }
}

std::shared_ptr<C2DPointSetArray> C2DStreamManager::GetCurrentFrame() const {
  std::lock_guard guard(GetLock());
  // Frames kept out of the recording never become the stream's current frame, so a waiting take
  // would otherwise show nothing new.
  if (capturing_ && seen_while_waiting_ != nullptr) return seen_while_waiting_;
  return GetCurrentStream().GetAt(-1);
}

std::optional<double> C2DStreamManager::GetRecordingStart() const {
  std::lock_guard guard(GetLock());
  // While waiting, any start time in the stream isn't one that the device has given.
  if (awaits_device_) return {};
  return take_stream_.GetStartTime();
}

void C2DStreamManager::AddNewFrame(std::shared_ptr<C2DPointSetArray> frame) {
  // The frame is queued before the event is set, so whoever wakes up finds it there.
  new_frames_.Add(std::move(frame));
  GetCurrentStream().GetNewFrameEvent().Set();
}

// Queues the frame that the take was wound to, so that it is reconstructed like a captured one. A
// failed seek queues nothing.
bool C2DStreamManager::SeekTime(float time) {
  if (!CTakeManager::SeekTime(time)) return false;
  AddNewFrame(GetCurrentFrame());
  return true;
}

C2DPointSetArrayStream::PointSet C2DStreamManager::GetPointSet(int camera, int frame) const {
  return GetCurrentStream().GetPointSet(camera, frame);
}

C2DPointSetArrayStream::PointSet C2DStreamManager::GetPointSetAtTime(int camera, float time,
                                                                     float tolerance) const {
  return take_stream_.GetPointSetAtTime(camera, time, tolerance);
}

C2DPointSetArrayStream::PointSet C2DStreamManager::GetPointSetNearTime(int camera, float time,
                                                                       int frame_id) const {
  return take_stream_.GetPointSetNearTime(camera, time, frame_id);
}

std::optional<Vistrel::sTimeCode> C2DStreamManager::GetTimecodeAtTime(float time) const {
  // Held over both calls, so that the index still belongs to the same frames when it is used.
  std::lock_guard guard(GetLock());
  const int index = take_stream_.FindIndexByTime(time);
  if (index < 0) return {};
  const Vistrel::sTimeCode timecode = take_stream_.GetAt(index)->GetTimecode();
  return timecode.valid ? std::optional(timecode) : std::nullopt;
}

float C2DStreamManager::GetTakeFrameTime(int frame) const {
  std::lock_guard guard(GetLock());
  // Must come before the clamp, whose upper bound would be -1 for an empty take. With 100 frames,
  // -5 gives frame 0 and 250 gives frame 99.
  if (take_stream_.IsEmpty()) return 0;
  return take_stream_.GetAt(std::clamp(frame, 0, take_stream_.GetCount() - 1))->GetTimeStamp();
}

std::array<CEvent*, 2> C2DStreamManager::GetStreamEvents() {
  return {&live_stream_.GetNewFrameEvent(), &take_stream_.GetNewFrameEvent()};
}

// The camera table.

int C2DStreamManager::AddCamera(const CCameraBase& camera) {
  const C2DCamera entry{static_cast<uint32_t>(camera.GetId()), static_cast<uint32_t>(camera.number),
                        camera.image_width, camera.image_height};
  // A take keeps the cameras that it was recorded with.
  if (GetCurrentTake() < 0) take_stream_.AddCamera(entry);
  // The slot returned is the one in the live stream, whether or not the take's stream got the
  // camera as well.
  return live_stream_.AddCamera(entry);
}

void C2DStreamManager::RemoveCamera(const CCameraBase& camera) {
  const auto serial = static_cast<uint32_t>(camera.GetId());
  if (GetCurrentTake() < 0) take_stream_.RemoveCamera(serial);
  live_stream_.RemoveCamera(serial);
}

C2DStreamManager::ImageSize C2DStreamManager::GetCameraImageSize(int camera) const {
  const C2DCamera entry = GetCamera(camera);
  return {entry.width, entry.height};
}

C2DCamera C2DStreamManager::GetCamera(int camera) const {
  // Works on one copy of the table, so the size that is checked and the entry that is returned
  // belong together.
  const std::vector<C2DCamera> cameras = GetCurrentStream().GetCameras();
  return camera >= 0 && camera < static_cast<int>(cameras.size()) ? cameras[camera] : C2DCamera();
}

// Takes.

const C2DStreamManager::Take& C2DStreamManager::GetTakeOrThrow(int index) const {
  // Resolve turns an index below 0 into the current take's position, and stays below 0 when there
  // is none.
  if (takes_.Resolve(index) < 0) throw std::out_of_range("There is no current take.");
  return takes_.Get(index);
}

std::string C2DStreamManager::GetTakeFilePath(int index) const {
  return GetTakeOrThrow(index).path;
}

std::string C2DStreamManager::GetTakeName(int index) const { return GetTakeOrThrow(index).title; }

std::string C2DStreamManager::GetTakeNotes(int index) const { return GetTakeOrThrow(index).notes; }

void C2DStreamManager::SetTakeName(int index, const std::string& name, bool mark) {
  Take* const take = takes_.Find(index);
  if (take == nullptr) return;
  take->title = name;
  // An unmarked change leaves an earlier mark standing. For a take that is only listed, StoreTake
  // looks at this flag to decide whether the file needs a new header.
  take->modified |= mark;
}

void C2DStreamManager::SetTakeNotes(int index, const std::string& notes, bool mark) {
  Take* const take = takes_.Find(index);
  if (take == nullptr) return;
  take->notes = notes;
  take->modified |= mark;
}

bool C2DStreamManager::GetTakeRange(int index, int& first, int& count) const {
  const Take& take = takes_.Get(index);
  first = take.first_frame;
  count = take.frame_count;
  // Both outputs are set even when the answer is false; a new entry has a count of 0 and so no
  // marked part.
  return first >= 0 && count > 0;
}

void C2DStreamManager::SetTakeRange(int index, int first, int count) {
  Take* const take = takes_.Find(index);
  if (take == nullptr) return;
  take->first_frame = first;
  take->frame_count = count;
}

std::string C2DStreamManager::MakeTakeFileName(int index, const std::string& prefix) {
  std::string name = DatedTakeFileName(prefix, "pt2");
  SetTakeFilePath(index, name);
  return name;
}

int C2DStreamManager::GetTakeFrameCount(int index) const {
  const Take* const take = takes_.Find(index);
  // While a recording is prepared, the list doesn't answer for its frames yet, and the result is
  // 0.
  if (take == nullptr || takes_.IsRecordingPrepared()) return 0;
  switch (take->state) {
    case TakeState::kRecording:
      // Frames may be counted as written or as held in the stream; the larger number is taken
      // while both still change.
      return std::max(take_stream_.GetRecordsWritten(), take_stream_.GetCount());
    case TakeState::kUnsaved:
    case TakeState::kScratch:
      return take->recorded->GetFrameCount();
    case TakeState::kLoaded:
    case TakeState::kDamaged:
      return take_stream_.GetCount();
    case TakeState::kListed:
      break;
  }
  if (take->path.empty()) return 0;
  // The frames aren't in memory, so each call opens the file. The header has to be read first,
  // because the count is read from where it ends. An ArchiveError goes on to the caller.
  CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
  Read2DTakeHeader(archive);
  return Read2DTakeFrameCount(archive);
}

int C2DStreamManager::GetTakeLength(int index) const {
  const Take* const take = takes_.Find(index);
  if (take == nullptr || takes_.IsRecordingPrepared()) return 0;
  switch (take->state) {
    case TakeState::kUnsaved:
    case TakeState::kScratch:
      return FramesInTime(take->recorded->duration, take->recorded->frame_rate);
    case TakeState::kRecording:
    case TakeState::kLoaded:
    case TakeState::kDamaged: {
      const float duration = take_stream_.GetDuration();
      // A take without a noted duration, such as one still being recorded, falls back on the time
      // of its last frame.
      return FramesInTime(duration > 0 ? duration : take_stream_.GetLastTime(),
                          take_stream_.GetFrameRate());
    }
    case TakeState::kListed:
      break;
  }
  if (take->path.empty()) return 0;
  CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
  Read2DTakeHeader(archive);
  return Read2DTakeLength(archive);
}

// Calibration.

std::vector<uint8_t> C2DStreamManager::GetPlayedCalibration() const {
  if (!IsPlaying()) return {};
  const Take& take = takes_.Get(-1);
  // An opened block goes before the take's own. SaveTake relies on the same order when it writes
  // what is shown.
  if (!take.opened_calibration.empty()) return take.opened_calibration;
  return take_stream_.GetRecordedTake().setup.camera_block;
}

void C2DStreamManager::OpenCalibration(std::vector<uint8_t> camera_block) {
  if (Take* const take = takes_.Find(-1); take != nullptr && IsPlaying()) {
    take->opened_calibration = std::move(camera_block);
  }
}

// Recording.

bool C2DStreamManager::NewTake(bool in_memory, std::string* message) {
  // Ends the running take and removes the scratch take before the stream is reused. Both have
  // happened even if BeginTake then fails and the result is false.
  EndCapture();
  DiscardRecording();
  try {
    take_stream_.BeginTake(live_stream_.GetCameras(), live_stream_.GetFrameRate(), in_memory);
  } catch (const ArchiveError& error) {
    Tell(error.what(), message);
    return false;
  }
  NoteSetup();
  {
    std::lock_guard guard(GetLock());
    // Reset before BeginCapture, so that an "on" from the previous take can't make this one end at
    // the first "off".
    device_runs_take_ = false;
  }
  BeginCapture();
  return true;
}

namespace {

// What the document's cameras show now.
std::vector<uint8_t> PresentCameraBlock() {
  std::vector<uint8_t> block;
  CArchive cameras(&block);
  DocSerializeCameras(cameras);
  return block;
}

}  // namespace

// At the beginning of a take, in case that it never comes to an end, and again at its end.
void C2DStreamManager::NoteSetup() {
  take_stream_.SetSetup({.sync_flag = frame_id_sync_, .camera_block = PresentCameraBlock()});
}

bool C2DStreamManager::KeepRecording() {
  // Taken out before the stream is emptied below, which would otherwise lose the frame count and
  // the setup.
  C2DRecordedTake recorded = take_stream_.GetRecordedTake();
  const bool is_scratch = take_stream_.GetInMemory();
  // A scratch take has no file to go back to, so its frames stay in the stream, and it is kept
  // even without frames.
  if (!is_scratch) {
    take_stream_.SetRecording(nullptr);
    take_stream_.RemoveAll();
    if (recorded.GetFrameCount() == 0) return false;
    // After a failed write the duration is read again from what reached the file. If that fails
    // too, the take is kept with the duration it had.
    if (!recorded.recording->GetError().empty()) {
      try {
        recorded.duration = Read2DRecordingDuration(*recorded.recording);
      } catch (const ArchiveError& error) {
        LogWarning("%s", error.what());
      }
    }
  }
  takes_.Find(-1)->recorded = std::make_shared<const C2DRecordedTake>(std::move(recorded));
  return true;
}

// Playing.

std::optional<C2DStreamManager::LoadedFrames> C2DStreamManager::LoadFrames(int index) {
  const Take& take = takes_.Get(index);
  // An unsaved recording goes before the path, since the frames may not be in any take file yet.
  if (take.recorded != nullptr) {
    const auto& recording = take.recorded->recording;
    if (recording == nullptr) return ShowTake(index, *take.recorded, C2DTakeHeader::kVersion, "");
    return ShowTake(index, {Load2DRecording(*take.recorded), take.recorded->setup},
                    C2DTakeHeader::kVersion, recording->GetPath());
  }
  if (take.path.empty()) return {};
  CMoCapArchive archive(TakeFilePath(take.path), CArchive::load);
  const C2DTakeHeader header = Read2DTakeHeader(archive);
  // Read completely before ShowTake changes anything, so an error leaves the stream as it was.
  C2DRecordedTake content = Read2DTake(archive, header);
  archive.NoteFileVersion();
  return ShowTake(index, std::move(content), header.version, archive.GetFilePath());
}

bool C2DStreamManager::ShowWithoutFrames(int index) {
  Take* const take = takes_.Find(index);
  if (take == nullptr || take->state != TakeState::kListed) return false;
  if (!take->opened_calibration.empty()) return false;  // which only goes into a file with frames
  const std::string path = TakeFilePath(take->path);
  C2DTakeHeader header;
  C2DRecordedTake content;
  // Everything that can fail comes before EndCapture, so a false result leaves the running capture
  // and the shown take alone.
  try {
    CMoCapArchive archive(path, CArchive::load);
    header = Read2DTakeHeader(archive);
    content = Read2DTakeWithoutFrames(archive, header);
  } catch (const ArchiveError&) {
    return false;
  }
  if (content.setup.camera_block.empty()) return false;
  EndCapture();
  // The index is resolved because ShowTake compares it with positions in the list, which -1 would
  // never match.
  ShowTake(takes_.Resolve(index), std::move(content), header.version, path);
  take->LeaveMemory();
  return true;
}

namespace {

// Older takes, and those from before the cameras were calibrated, have nothing or something else
// there.
bool IsDamaged(const std::vector<uint8_t>& camera_block) {
  if (camera_block.empty()) return false;
  CalibrationProfile profile;
  try {
    CArchive archive(camera_block);
    ReadCalibration(archive, profile);
    return false;
  } catch (const ArchiveError&) {
    // A block that holds no profile at all is no damage; only one that has a profile and can't be
    // read is.
    return profile.error_code != CalibrationProfileError::kNoProfile;
  }
}

// Empty when there is none.
std::string DescribeProblem(const C2DRecordedTake& take, const std::string& path) {
  const std::vector<uint8_t>& camera_block = take.setup.camera_block;
  // A complete take may lack a calibration without complaint, while an incomplete one is reported
  // as lacking it only when the block is empty.
  const bool needs_calibration = take.complete ? IsDamaged(camera_block) : camera_block.empty();
  std::string problem;
  if (!take.complete) {
    // With 80 frames read and 20 lost, the text says "only 80 of its 100 frames".
    problem = Format("\"%s\" is damaged: only %d of its %d frames are there%s.", path.c_str(),
                     take.GetFrameCount(), take.GetFrameCount() + take.lost_frames,
                     needs_calibration ? ", without their calibration" : "");
  } else if (needs_calibration) {
    problem = "There was a problem loading " + path + ".";
  }
  if (needs_calibration) {
    problem +=
        "\nTo playback the file, please reload the calibration file(*.cal) from that session.";
  }
  return problem;
}

}  // namespace

C2DStreamManager::LoadedFrames C2DStreamManager::ShowTake(int index, C2DRecordedTake take,
                                                          int version, const std::string& path) {
  // Made first, because the take is moved from further down.
  LoadedFrames loaded{take.complete, DescribeProblem(take, path)};
  // An opened calibration lasts only while its take is shown; the shown take's own entry is
  // spared, so loading its frames later doesn't lose it.
  for (int other = 0; other < GetTakeCount(); ++other) {
    if (other != index) takes_.Find(other)->opened_calibration.clear();
  }
  frame_id_sync_ = take.setup.sync_flag;
  // The setup is moved out before the rest of the take, so SetTake gets a take whose setup has
  // already been handed over.
  take_stream_.SetSetup(std::move(take.setup));
  take_stream_.SetTake(std::move(take), version);
  ShowTakeStream(index, loaded.complete);
  return loaded;
}

void C2DStreamManager::OnStreamChanged() {
  // Frames of the former stream must not be reconstructed with the cameras of the new one.
  new_frames_.Clear();
  DocRebuildActiveCameras();
}

void C2DStreamManager::UnloadTake(bool completely) {
  take_stream_.Clear();
  // Otherwise the cameras stay, although their frames are gone.
  if (completely) take_stream_.SetCameras({});
}

// Files.

bool C2DStreamManager::SaveTake(int index, const std::string& path, bool include_in_memory,
                                SavedCalibration calibration) {
  // No value means that the take keeps its own block. That differs from an empty block, which
  // would replace it.
  std::optional<std::vector<uint8_t>> camera_block;
  const bool is_played = IsPlaying() && takes_.Resolve(index) == GetCurrentTake();
  if (is_played && calibration == SavedCalibration::kShown) {
    camera_block = GetPlayedCalibration();
    // The take is shown with the live cameras' calibration, which becomes its own.
    if (camera_block->empty()) camera_block = PresentCameraBlock();
  }
  const bool is_saved = SaveAndWait(index, path, [&](CMoCapArchive& archive) {
    archive.include_in_memory_take = include_in_memory;
    StoreTake(archive, camera_block);
  });
  // The shown block becomes the take's own only after the file is written, so a failed save
  // changes nothing. From then on GetPlayedCalibration finds it in the setup.
  if (is_saved && camera_block) {
    takes_.Find(index)->opened_calibration.clear();
    take_stream_.SetSetup({.sync_flag = frame_id_sync_, .camera_block = *std::move(camera_block)});
  }
  return is_saved;
}

bool C2DStreamManager::Serialize(CMoCapArchive& archive) {
  return archive.IsStoring() ? StoreTake(archive) : AddTakeFrom(archive);
}

bool C2DStreamManager::AddTakeFrom(CMoCapArchive& archive) {
  const C2DTakeHeader header = Read2DTakeHeader(archive);
  C2DRecordedTake content;
  // Read before the take is added, so an unreadable file leaves no entry in the list.
  if (archive.make_current) content = Read2DTake(archive, header);

  Take& take = takes_.Add();
  take.path = archive.GetFilePath();
  take.title = header.title;
  take.notes = header.notes;
  if (!archive.make_current) return true;
  EndCapture();
  const auto [complete, problem] =
      ShowTake(GetTakeCount() - 1, std::move(content), header.version, archive.GetFilePath());
  // A complete take with a damaged calibration brings up the message but still returns true.
  if (!problem.empty()) GetHost().ShowMessage(problem);
  return complete;
}

namespace {

// Appends a take's file with a new title and new notes. Files from before there were titles are
// brought into the present form.
void CopyTakeFile(const std::string& path, const std::string& title, const std::string& notes,
                  CMoCapArchive& archive) {
  CMoCapArchive source(path, CArchive::load);
  C2DTakeHeader header = Read2DTakeHeader(source);
  header.title = title;
  header.notes = notes;
  // From version 1 on only the header is replaced. In version 0 the body is read and stored anew,
  // and the header gets the present version so that the two agree.
  if (header.version >= 1) {
    Write2DTakeHeader(archive, header);
  } else {
    const C2DTakeBody body = Read2DTakeBody(source);
    header.version = C2DTakeHeader::kVersion;
    Write2DTakeHeader(archive, header);
    body.Store(archive);
  }
  // Reading has stopped behind the header, or behind the body for version 0, so this appends just
  // what hasn't been written yet.
  CopyRestInto(source, archive);
}

}  // namespace

bool C2DStreamManager::StoreTake(CMoCapArchive& archive,
                                 const std::optional<std::vector<uint8_t>>& camera_block) const {
  const Take* const take = takes_.Find(archive.take_index);
  if (take == nullptr) return false;
  C2DRecordedTake content;
  switch (take->state) {
    case TakeState::kRecording:
      // The frames are still being written, so there is nothing complete to store.
      return false;
    case TakeState::kScratch:
      if (!archive.include_in_memory_take || take->recorded->GetFrameCount() == 0) return false;
      [[fallthrough]];
    case TakeState::kUnsaved:
      content = *take->recorded;
      break;
    case TakeState::kLoaded:
    case TakeState::kDamaged:
      take->CheckTarget(archive.GetFilePath());
      content = take_stream_.GetRecordedTake();
      break;
    case TakeState::kListed:
      if (take->path.empty()) return false;
      // An unchanged file is copied as a whole; a new title or new notes need a new header in
      // front of the old content.
      if (take->modified) {
        CopyTakeFile(TakeFilePath(take->path), take->title, take->notes, archive);
      } else {
        CopyFileInto(TakeFilePath(take->path), archive);
      }
      return true;
  }
  // Changes only the copy in `content`; SaveTake updates the stream itself once the file is
  // complete.
  if (camera_block) content.setup.camera_block = *camera_block;
  content.StoreFile(archive, take->title, take->notes);
  return true;
}
