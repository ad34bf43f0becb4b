/*
 * Turns groups of camera frames into the frames of a stream, finds frames again by time or frame
 * ID, and exchanges whole takes with files and other code. ReadFrameGroup builds a frame outside
 * the ring or recording, AddGroupContent then hands it over, and the event wakes those who wait.
 * Lookups return points that share ownership of their frame, so they outlast its removal. The lock
 * must be recursive, since methods that hold it call others that take it.
 */
#include "workstation/data/takes-2d/point_set_stream.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

#include "camera-library/core/modules/frame_group.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/data/takes-2d/frame_id_search.h"

C2DPointSetArray::Content C2DPointSetArrayStream::AddFrameGroup(const Vistrel::FrameGroup& group) {
  const C2DPointSetArray::Content content = AddGroupContent(ReadFrameGroup(group));
  // Set last, so that whoever wakes finds the group's frame, if it gave one, already in place.
  new_frame_event_.Set();
  return content;
}

namespace {

// Where the cameras of one table stand in another, -1 for those that don't.
std::vector<int> FindSlots(const std::vector<C2DCamera>& cameras,
                           const std::vector<C2DCamera>& table) {
  // The result has one entry for each of the cameras: serials 11, 12, 13 looked up in a table of
  // 13, 11 give 1, -1, 0.
  std::vector<int> slots;
  for (const C2DCamera& camera : cameras) {
    const auto found = std::ranges::find(table, camera.serial, &C2DCamera::serial);
    slots.push_back(found != table.end() ? static_cast<int>(found - table.begin()) : -1);
  }
  return slots;
}

}  // namespace

C2DPointSetArrayStream::GroupContent C2DPointSetArrayStream::ReadFrameGroup(
    const Vistrel::FrameGroup& group, const C2DPointSetArrayStream& slots) {
  MeasureFrameRate(group.TimeStamp());
  // The group's slots count in this table, so it is held for the whole read, even if the stream
  // replaces its own meanwhile.
  const std::shared_ptr<const C2DCameraTable> group_cameras = slots.GetCameraTable();
  GroupContent result;
  result.frame = std::make_shared<C2DPointSetArray>(static_cast<int>(group_cameras->size()));
  result.content = result.frame->FromFrameGroup(group, result.lock_frequency, result.device);
  std::shared_ptr<const C2DCameraTable> cameras = GetCameraTable();
  // Comparing the pointers first spares comparing the cameras in the usual case of one shared
  // table. Different tables with equal cameras need no rearranging either.
  if (cameras != group_cameras && *cameras != *group_cameras) {
    result.frame->Rearrange(FindSlots(*group_cameras, *cameras), static_cast<int>(cameras->size()));
  }
  result.frame->SetCameras(std::move(cameras));
  return result;
}

C2DPointSetArray::Content C2DPointSetArrayStream::AddGroupContent(GroupContent group) {
  // A device that has just lost its signal may tell 0 Hz, by which nobody could find a frame.
  if (group.lock_frequency && *group.lock_frequency >= 1) {
    // ReadFrameGroup has counted the group before this, so the device's rate has the last word
    // over the counted one.
    measured_frame_rate_ = *group.lock_frequency;
    // No two clocks agree: what the sender calls 120 Hz may be 119.999 here.
    SetFrameRate(static_cast<int>(std::lround(*group.lock_frequency)));
  }
  if (group.content == C2DPointSetArray::kNothing) return group.content;

  const bool not_recording = group.content == C2DPointSetArray::kRecordingOff;
  std::lock_guard guard(lock_);
  if (timecode_tracking_) timecode_ = group.frame->GetTimecode();
  // A ring or a take in memory keeps such a frame. Otherwise it is left out before last_time_
  // moves, so it doesn't lengthen the take, though its timecode has been taken over.
  if (not_recording && GetRingLength() == 0 && !GetInMemory()) return group.content;
  last_time_ = group.frame->GetTimeStamp();
  AddCaptured(std::move(group.frame));
  return group.content;
}

void C2DPointSetArrayStream::MeasureFrameRate(double time) {
  constexpr double kWindow = 1;  // seconds
  std::lock_guard guard(lock_);
  // The group that opens a window isn't counted, so the count is that of the intervals: groups at
  // 0, 0.01 and so on to 1.00 s count 100 and give 100 Hz. A time before the window's start means
  // that the clock has begun anew, and so does the window.
  if (!window_start_ || time < *window_start_) {
    window_start_ = time;
    groups_in_window_ = 0;
    return;
  }
  ++groups_in_window_;
  if (time - *window_start_ < kWindow) return;
  measured_frame_rate_ = static_cast<float>(groups_in_window_ / (time - *window_start_));
  window_start_ = time;
  groups_in_window_ = 0;
}

bool C2DPointSetArrayStream::SeekTime(float time) {
  std::lock_guard guard(lock_);
  if (!CFileStream::SeekTime(time)) return false;
  FollowTimecode();
  new_frame_event_.Set();
  return true;
}

C2DPointSetArrayStream::PointSet C2DPointSetArrayStream::GetPointSet(int camera, int frame) const {
  const Record record = GetAt(frame);
  if (record == nullptr) return nullptr;
  const std::shared_ptr<const C2DCameraTable> cameras = GetCameraTable();
  // The camera is a slot of today's table, but the frame may have been taken with another, so the
  // serial number leads to the slot there. Camera -1 has no serial and goes to the frame as it is.
  const bool is_known = camera >= 0 && camera < static_cast<int>(cameras->size());
  const CS2DPointSet* const set =
      is_known ? record->GetOf((*cameras)[camera].serial, camera) : record->GetAt(camera);
  return set != nullptr ? PointSet(record, set) : nullptr;
}

C2DPointSetArrayStream::PointSet C2DPointSetArrayStream::GetPointSetAtTime(int camera, float time,
                                                                           float tolerance) const {
  std::lock_guard guard(lock_);
  const int index = FindIndexByTime(time);
  if (index < 0 || std::abs(records_[index]->GetTimeStamp() - time) > tolerance) return nullptr;
  return GetPointSet(camera, index);
}

int C2DPointSetArrayStream::FindFrameByFrameId(int camera, float time, int frame_id,
                                               int tolerance) const {
  std::lock_guard guard(lock_);
  // Without the leading colons this would name the method itself. When no frame is found for the
  // time, the negative start makes the search return -1.
  return ::FindFrameByFrameId(records_, FindIndexByTime(time), camera, frame_id, tolerance);
}

C2DPointSetArrayStream::PointSet C2DPointSetArrayStream::GetPointSetNearTime(int camera, float time,
                                                                             int frame_id) const {
  constexpr float kNear = 0.5F;  // seconds
  std::lock_guard guard(lock_);
  // An exact ID alone isn't enough, because IDs may repeat after 256 frames: at 100 Hz the search
  // can reach a frame 2.55 s away, which the check below rejects.
  const int index = FindFrameByFrameId(camera, time, frame_id, 0);
  // The frame's time, not the camera's own: only that one counts from the start of the take.
  if (index < 0 || std::abs(GetAt(index)->GetTimeStamp() - time) > kNear) return nullptr;
  return GetPointSet(camera, index);
}

void C2DPointSetArrayStream::SetTimecodeTracking(bool on) {
  std::lock_guard guard(lock_);
  timecode_tracking_ = on;
  FollowTimecode();
}

void C2DPointSetArrayStream::FollowTimecode() {
  // Callers hold the lock. With tracking off or no current frame, the last timecode stays.
  const Record current = GetAt(-1);
  if (timecode_tracking_ && current != nullptr) timecode_ = current->GetTimecode();
}

Vistrel::sTimeCode C2DPointSetArrayStream::GetTimecode() const {
  std::lock_guard guard(lock_);
  return timecode_;
}

int C2DPointSetArrayStream::AddCamera(const C2DCamera& camera) {
  std::lock_guard guard(lock_);
  if (std::ranges::count(*cameras_, camera.serial, &C2DCamera::serial) > 0) return -1;
  // Frames share the table, so a changed copy takes its place. The lock is held from the check to
  // the exchange, so two threads can't both add the same serial number.
  C2DCameraTable cameras = *cameras_;
  cameras.push_back(camera);
  SetCameras(std::move(cameras));
  return GetCameraCount() - 1;
}

void C2DPointSetArrayStream::RemoveCamera(uint32_t serial) {
  std::lock_guard guard(lock_);
  C2DCameraTable cameras = *cameras_;
  std::erase_if(cameras, [&](const C2DCamera& camera) { return camera.serial == serial; });
  SetCameras(std::move(cameras));
}

int C2DPointSetArrayStream::GetCameraCount() const {
  std::lock_guard guard(lock_);
  return static_cast<int>(cameras_->size());
}

std::vector<C2DCamera> C2DPointSetArrayStream::GetCameras() const { return *GetCameraTable(); }

std::shared_ptr<const C2DCameraTable> C2DPointSetArrayStream::GetCameraTable() const {
  std::lock_guard guard(lock_);
  return cameras_;
}

void C2DPointSetArrayStream::SetCameras(std::vector<C2DCamera> cameras) {
  auto table = std::make_shared<const C2DCameraTable>(std::move(cameras));
  std::lock_guard guard(lock_);
  // The old table ends up in a variable declared before the guard, so if this was its last owner,
  // it is freed after the lock is released.
  cameras_.swap(table);
}

void C2DPointSetArrayStream::Clear() {
  C2DTakeBody nothing;
  nothing.cameras = GetCameras();
  nothing.frame_rate = GetFrameRate();
  SetTake(std::move(nothing));
}

void C2DPointSetArrayStream::BeginTake(std::vector<C2DCamera> cameras, int frame_rate,
                                       bool in_memory) {
  // Comes first because it may throw, and nothing of the old take has been touched yet.
  if (!in_memory) StartWriter();
  C2DTakeBody take;
  take.cameras = std::move(cameras);
  take.frame_rate = frame_rate;
  // SetTake replaces the stream's recording with the take's, so without this the new one would be
  // dropped. It also turns the in-memory mode off, which is why that is set after it.
  if (!in_memory) take.recording = GetRecording();
  SetTake(std::move(take));
  SetInMemory(in_memory);
}

void C2DPointSetArrayStream::SetSetup(C2DTakeSetup setup) {
  std::lock_guard guard(lock_);
  setup_ = std::move(setup);
}

C2DRecordedTake C2DPointSetArrayStream::GetRecordedTake() const {
  std::lock_guard guard(lock_);
  return {GetTake(), setup_};
}

C2DTakeBody C2DPointSetArrayStream::GetTake() const {
  std::lock_guard guard(lock_);
  C2DTakeBody take;
  take.cameras = *cameras_;
  take.frame_rate = GetFrameRate();
  take.duration = GetDuration();
  take.start_time = GetStartTime();
  take.recording = GetRecording();
  // Copies pointers, so the take shares its frames with the stream. A take with a recording goes
  // without them.
  if (take.recording == nullptr) take.frames = records_;
  return take;
}

void C2DPointSetArrayStream::SetTake(C2DTakeBody take, int version) {
  std::lock_guard guard(lock_);
  // What was there goes into `take`, which is freed when others may have the lock again.
  records_.swap(take.frames);
  current_index_ = 0;
  SetCameras(std::move(take.cameras));
  version_ = version;
  SetFrameRate(take.frame_rate);
  SetStartTime(take.start_time);
  // Chosen so that GetDuration gives the take's duration again: start 10 and duration 5 make 15,
  // less 10.
  last_time_ = take.start_time + take.duration;
  SetRecording(std::move(take.recording));
  SetInMemory(false);
  window_start_.reset();
  FollowTimecode();
  if (!records_.empty()) new_frame_event_.Set();
}

bool C2DPointSetArrayStream::Serialize(CMoCapArchive& archive) {
  if (archive.IsStoring()) {
    GetTake().Store(archive);
    return true;
  }
  C2DTakeBody take = Read2DTakeBody(archive);
  // Read before the move below gives the take away.
  const bool complete = take.complete;
  SetTake(std::move(take), archive.version);
  return complete;
}

void C2DPointSetArrayStream::WriteRecord(const C2DPointSetArray& record, CArchive& archive) {
  // A frame doesn't know when its take began, so the start time goes along to be subtracted.
  record.Store(archive, GetStartTime());
}
