/*
 * Builds a frame of 2D points from a group of live camera frames or from a take's archive, and
 * writes it to one. FromFrameGroup lets ReadPoints turn each camera's blobs into a set and puts
 * that into the slot registered for the camera. A slot owns its set and is null without one. Load
 * reads the fields in the order in which Store writes them, so the two have to change together.
 */
#include "workstation/data/takes-2d/point_set.h"

#include <algorithm>
#include <array>
#include <utility>

#include "camera-library/core/modules/frame_group.h"
#include "camera-library/core/toolkit/library_clock.h"
#include "workstation/base/archive.h"
#include "workstation/data/takes-2d/object_filter.h"
#include "workstation/data/takes/held_frame.h"
#include "workstation/data/takes/timecode_record.h"
#include "workstation/doors/doc.h"

namespace {

// The blobs that pass the filter, numbered from 1. Null when there are none.
std::unique_ptr<CS2DPointSet> ReadPoints(Vistrel::Frame& frame,
                                         const ObjectFilterSettings& filter) {
  if (frame.IsGrayscale() || frame.IsEmpty()) return nullptr;
  const bool is_filtered = filter.IsOn();
  auto set = std::make_unique<CS2DPointSet>();
  // Room for all objects is made first, so the pointer below stays valid while the loop writes;
  // the second AddPoints cuts off the rest. When 2 of 5 objects fail, 3 points remain, numbered 1
  // to 3 without a gap.
  set->AddPoints(frame.ObjectCount());
  s2DPoint* const points = set->points.data();
  int32_t count = 0;
  for (int i = 0; i < frame.ObjectCount(); ++i) {
    Vistrel::cObject& object = *frame.Object(i);
    const float area = object.Area();
    // Roundness is costly, so it is asked for only when it counts.
    if (is_filtered && !filter.Accepts(area, filter.roundness_filter ? object.Roundness() : 1)) {
      continue;
    }
    points[count] = {count + 1, object.X(), object.Y(), area};
    ++count;
  }
  if (count == 0) return nullptr;
  set->AddPoints(count);
  set->frame_id = frame.FrameID();
  return set;
}

void PassOnSyncInputPeriods(const Vistrel::Frame& frame) {
  std::array<uint32_t, 6> periods;
  for (int i = 0; i < static_cast<int>(periods.size()); ++i) periods[i] = frame.SyncInputPeriod(i);
  DocSetSyncInputPeriods(periods);
}

// The camera library's clock begins anew with every take; a stamp from before that counts as now.
std::chrono::steady_clock::time_point InstantOf(double library_time) {
  // The age carries a stamp from one clock to the other: at library time 12.0 a stamp of 11.9 is
  // 0.1 s old and becomes the steady clock's now less 0.1 s.
  const std::chrono::duration<double> age(std::max(Vistrel::LibraryTime() - library_time, 0.0));
  return std::chrono::steady_clock::now() - std::chrono::round<std::chrono::nanoseconds>(age);
}

}  // namespace

int CS2DPointSet::AddPoints(int count) {
  points.resize(std::max(count, 0));
  return GetCount();
}

bool CS2DPointSet::SetPoint(int index, int32_t id, float x, float y, float area) {
  if (index < 0 || index >= GetCount()) return false;
  points[index] = {id, x, y, area};
  return true;
}

const CS2DPointSet* C2DPointSetArray::GetAt(int camera) const {
  if (camera == -1) {
    const auto first =
        std::find_if(sets_.begin(), sets_.end(), [](const auto& set) { return set != nullptr; });
    return first != sets_.end() ? first->get() : nullptr;
  }
  return camera >= 0 && camera < GetCount() ? sets_[camera].get() : nullptr;
}

const CS2DPointSet* C2DPointSetArray::GetOf(uint32_t serial, int slot) const {
  // Slot -1 is refused here because GetAt would take it as the first slot with a set, which may be
  // another camera's.
  if (cameras_ == nullptr) return slot >= 0 ? GetAt(slot) : nullptr;
  const auto camera = std::ranges::find(*cameras_, serial, &C2DCamera::serial);
  return camera != cameras_->end() ? GetAt(static_cast<int>(camera - cameras_->begin())) : nullptr;
}

void C2DPointSetArray::SetAt(int camera, std::unique_ptr<CS2DPointSet> set) {
  if (camera >= GetCount()) sets_.resize(camera + 1);
  sets_[camera] = std::move(set);
}

void C2DPointSetArray::Rearrange(const std::vector<int>& new_slots, int slot_count) {
  // The old sets are taken out first, so that moving one can't overwrite another still to be
  // moved. With new_slots {1, -1, 0} and 2 slots, set 0 goes to slot 1, set 1 is freed and set 2
  // goes to slot 0.
  auto sets = std::exchange(sets_, std::vector<std::unique_ptr<CS2DPointSet>>(slot_count));
  for (size_t i = 0; i < std::min(sets.size(), new_slots.size()); ++i) {
    if (new_slots[i] >= 0) SetAt(new_slots[i], std::move(sets[i]));
  }
}

C2DPointSetArray::Content C2DPointSetArray::FromFrameGroup(const Vistrel::FrameGroup& group,
                                                           std::optional<float>& lock_frequency,
                                                           const Vistrel::FrameCamera*& device) {
  // One copy serves the whole group, so a change of the settings meanwhile can't filter its
  // cameras differently.
  const ObjectFilterSettings filter = GetObjectFilterSettings();
  const bool hardware_synchronised = group.Mode() == Vistrel::FrameGroup::kHardware;
  SetTimeStamp(group.TimeStamp());
  Content content = kNothing;
  std::optional<double> last_arrival;  // in the camera library's time, seconds
  for (int i = 0; i < group.Count(); ++i) {
    const HeldFrame frame(group.GetFrame(i));
    // A device's frame fills no slot. Its report replaces kPoints, while kPoints is set only over
    // kNothing, so it doesn't matter where in the group the device stands.
    if (frame->IsSynchInfoValid()) {
      device = frame->GetCamera();
      content = frame->IsRecording() ? kRecordingOn : kRecordingOff;
      if (frame->IsExternalLocked()) lock_frequency = frame->LockFrequency();
      if (frame->IsTimeCodeValid()) timecode_ = frame->TimeCode();
      PassOnSyncInputPeriods(*frame);
      continue;
    }
    // An empty optional is less than any value, so the first camera frame sets this. It comes
    // before the checks below because a camera without a slot or points has delivered its data
    // too.
    last_arrival = std::max(last_arrival, std::optional(frame->TimeStamp()));
    const int camera = group.GetFrameUserData(i);
    if (camera < 0 || camera >= GetCount()) continue;
    std::unique_ptr<CS2DPointSet> set = ReadPoints(*frame, filter);
    if (set == nullptr) continue;
    set->time_stamp = hardware_synchronised ? group.TimeStamp() : frame->TimeStamp();
    sets_[camera] = std::move(set);
    if (content == kNothing) content = kPoints;
  }
  if (last_arrival) arrival_ = InstantOf(*last_arrival);
  return content;
}

void C2DPointSetArray::Store(CArchive& archive, double start_time) const {
  archive.WriteCount(sets_.size());
  // Subtracted as double, before digits are lost: around 86400 s, a day, neighbouring floats lie
  // about 0.008 s apart, longer than a frame at 200 Hz.
  archive.Write<float>(static_cast<float>(time_stamp_ - start_time));
  StoreTimecode(timecode_, archive);
  for (const auto& set : sets_) {
    // An empty set is stored like a missing one, and both come back as an empty slot.
    archive.WriteCount(set != nullptr ? set->points.size() : 0);
    if (set == nullptr || set->points.empty()) continue;
    archive.Write<float>(static_cast<float>(set->time_stamp));
    archive.Write<int32_t>(set->frame_id);
    static_assert(sizeof(s2DPoint) == 16, "points are stored as they are in memory");
    archive.WriteBytes(set->points.data(), set->points.size() * sizeof(s2DPoint));
  }
}

void C2DPointSetArray::Load(CArchive& archive, int version) {
  const size_t slot_count = archive.ReadCount(sizeof(int32_t));
  if (slot_count > kMaxSlots) {
    throw ArchiveDataError("A frame is damaged: it has more cameras than there can be.");
  }
  sets_.clear();
  sets_.resize(slot_count);
  time_stamp_ = archive.Read<float>();
  arrival_.reset();
  timecode_ = version >= 9 ? LoadTimecode(archive) : Vistrel::sTimeCode();
  // Before version 8 a point is just the 12 bytes of id, x and y, which relies on area being the
  // last member.
  const size_t point_size = version >= 8 ? sizeof(s2DPoint) : offsetof(s2DPoint, area);
  for (auto& slot : sets_) {
    const size_t count = archive.ReadCount(point_size);
    if (count == 0) continue;
    auto set = std::make_unique<CS2DPointSet>();
    set->time_stamp = archive.Read<float>();
    set->frame_id = archive.Read<int32_t>();
    set->points.resize(archive.CheckCount(static_cast<int64_t>(count), point_size));
    if (point_size == sizeof(s2DPoint)) {
      archive.ReadBytes(set->points.data(), count * sizeof(s2DPoint));
    } else {
      for (s2DPoint& point : set->points) archive.ReadBytes(&point, point_size);
    }
    slot = std::move(set);
  }
}
