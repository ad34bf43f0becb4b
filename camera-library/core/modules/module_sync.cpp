#include "camera-library/core/modules/module_sync.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <string>
#include <utility>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/frames/bitmap_fonts.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/toolkit/error.h"
#include "camera-library/core/toolkit/text_format.h"

namespace Vistrel {
namespace {

constexpr double kNever = std::numeric_limits<double>::infinity();

// Frames that arrive further apart than this, in seconds, belong to different instants even when
// the low bytes of their IDs agree. More than any camera takes to deliver an image, and less than
// the 256 frames after which the byte comes round, at up to 1,000 frames per second.
constexpr double kFarApart = 0.1;

// A camera's first time stamp that is older than the newest one by more than this, in seconds,
// means that the clock has started again; less is a thread that was held up.
constexpr double kClockRestart = 1;

// How near two frames must be to pass for one instant where no ID tells, in frame intervals. Above
// one half, so that free-running cameras half an interval apart keep their partners while their
// frames jitter.
constexpr double kNearby = 0.7;

// Frames per camera that may come without a complete group before arrival decides.
constexpr int kPatience = 10;

// How long cameras may wait for each other and for the consumer after the program was held up, in
// seconds. Whoever is still behind then is simply too slow.
constexpr double kLongestCatchUp = 1;

constexpr int kOwnRateRevision = 21;

int TextWidth(const char* text) {
  return kMediumFont.advance * static_cast<int>(std::strlen(text));
}

}  // namespace

cModuleSync::cModuleSync() {
  members_.reserve(kMaxCameras);
  for (FrameGroup& group : groups_) group.SetSyncModule(this);
}

cModuleSync::~cModuleSync() {
  RemoveAllCameras();
  ReclaimDanglingReferences();
}

// ---- Cameras and listeners ----

void cModuleSync::AddCamera(FrameCamera* camera, int user_data) {
  std::lock_guard membership(membership_mutex_);
  {
    std::lock_guard guard(lock_);
    DropFrames();
    if (FindMember(camera) != nullptr) return;
    if (CameraCount() == kMaxCameras) throw Error("Unable to add cameras: max cameras reached");
  }
  camera->AttachModule(this);
  std::lock_guard guard(lock_);
  DropFrames();
  members_.push_back({camera, user_data, {}});
}

void cModuleSync::RemoveCamera(FrameCamera* camera) {
  std::lock_guard membership(membership_mutex_);
  camera->RemoveModule(this);
  std::lock_guard guard(lock_);
  DropFrames();
  if (Member* member = FindMember(camera)) {
    *member = members_.back();
    members_.pop_back();
  }
}

void cModuleSync::RemoveAllCameras() {
  std::lock_guard membership(membership_mutex_);
  // The list stays as it is without lock_, because only holders of membership_mutex_ change it.
  for (Member& member : members_) member.camera->RemoveModule(this);
  std::lock_guard guard(lock_);
  DropFrames();
  members_.clear();
}

void cModuleSync::OrderCameras(std::span<FrameCamera* const> cameras) {
  std::lock_guard membership(membership_mutex_);
  std::lock_guard guard(lock_);
  const std::size_t count = std::min(cameras.size(), members_.size());
  for (std::size_t i = 0; i < count; ++i) {
    if (Member* member = FindMember(cameras[i])) std::swap(*member, members_[i]);
  }
}

void cModuleSync::UpdateCameraUserData(FrameCamera* camera, int user_data) {
  std::lock_guard guard(lock_);
  if (Member* member = FindMember(camera)) member->user_data = user_data;
}

FrameCamera* cModuleSync::GetCamera(int index) const {
  std::lock_guard guard(lock_);
  return index >= 0 && index < CameraCount() ? members_[index].camera : nullptr;
}

int cModuleSync::CameraCount() const {
  std::lock_guard guard(lock_);
  return static_cast<int>(members_.size());
}

void cModuleSync::AttachListener(cModuleSyncListener* listener) {
  std::lock_guard guard(lock_);
  listeners_.push_back(listener);
}

void cModuleSync::RemoveListener(cModuleSyncListener* listener) {
  std::lock_guard guard(lock_);
  const auto found = std::find(listeners_.begin(), listeners_.end(), listener);
  if (found != listeners_.end()) listeners_.erase(found);
}

void cModuleSync::SetFrameRate(float value) {
  if (value > 0) frame_rate_ = value;
}

cModuleSync::Member* cModuleSync::FindMember(const FrameCamera* camera) {
  const auto found = std::find_if(members_.begin(), members_.end(),
                                  [&](const Member& member) { return member.camera == camera; });
  return found == members_.end() ? nullptr : &*found;
}

// ---- Groups and their holders ----

FrameGroup* cModuleSync::GetFrameGroup() {
  int index;
  return group_pool_.GetCompletedFrame(index) ? &groups_[index] : nullptr;
}

void cModuleSync::ReclaimDanglingReferences() {
  std::lock_guard guard(lock_);
  while (GetFrameGroup() != nullptr) {
  }
  for (FrameGroup& group : groups_) {
    while (group.RefCount() > 0) group.Release();
  }
}

void cModuleSync::ReleaseFrameGroup(FrameGroup* group) {
  group_pool_.ReleaseFrame(static_cast<int>(group - groups_.data()));
}

FrameGroup* cModuleSync::TakeFreeGroup() {
  int index;
  if (!group_pool_.GetAvailableFrame(index)) {
    for (Member& member : members_) {
      member.camera->Health().Report(HealthMonitor::kFrameGroupQueueOverflow, 1.0,
                                     "Frame Group Queue Overflow");
    }
    return nullptr;
  }
  groups_[index].Clear();
  groups_[index].AddRef();
  return &groups_[index];
}

// Moves the selected frames into the group.
cModuleSync::Arrival cModuleSync::FillGroup(FrameGroup& group, const Selection& selection) {
  Arrival arrival{.earliest = kNever};
  double earliest_known = kNever;  // of the frames that have a time stamp
  double sum = 0;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    if (selection[i] == UnmatchedFrames::kNotFound) continue;
    Frame* frame = members_[i].frames.Take(selection[i]);
    if (!group.AddFrame(members_[i].user_data, frame)) {
      frame->Release();
      continue;
    }
    const double time_stamp = frame->TimeStamp();
    sum += time_stamp;
    arrival.earliest = std::min(arrival.earliest, time_stamp);
    arrival.latest = std::max(arrival.latest, time_stamp);
    if (time_stamp != 0) earliest_known = std::min(earliest_known, time_stamp);
  }
  arrival.mean = sum / group.Count();
  arrival.spread = std::max(arrival.latest - earliest_known, 0.0);

  for (std::size_t i = 0; i < members_.size(); ++i) {
    const int age = selection[i];
    group.SetIndividualTimeSpreadDeviation(
        static_cast<int>(i),
        age == UnmatchedFrames::kNotFound ? 0 : members_[i].frames[age].time_stamp - arrival.mean);
  }
  return arrival;
}

void cModuleSync::PostGroup(FrameGroup& group, FrameGroup::Modes mode, const Arrival& arrival,
                            double computed_time) {
  const bool computed = time_stamp_mode_ == kFromFrameID;
  const double time = computed ? computed_time : arrival.mean;
  if (reset_pending_.exchange(false)) time_stamp_base_ = time;
  group.SetTimeStamp(time - time_stamp_base_);
  group.SetEarliestTimeStamp((computed ? time : arrival.earliest) - time_stamp_base_);
  group.SetTimeSpread(arrival.spread);
  group.SetMode(mode);

  last_group_mode_ = mode;
  last_group_spread_ = computed && mode == FrameGroup::kHardware ? 0 : arrival.spread;
  last_group_arrival_ = arrival.earliest;

  // From here on the group is its consumer's.
  group_pool_.PostFrame(static_cast<int>(&group - groups_.data()));
  for (cModuleSyncListener* listener : listeners_) listener->FrameGroupAvailable();
}

// ---- Incoming frames ----

bool cModuleSync::PostFrame(FrameCamera* camera, Frame* frame) {
  frame->AddRef();
  std::lock_guard guard(lock_);
  Member* member = FindMember(camera);
  if (member == nullptr || frame->IsInvalid()) {
    frame->Release();
    return true;
  }

  File(*member, frame);
  if (PostFrameIDGroups(member->frames, expected_frame_count_.exchange(0))) {
    // Later groups may have waited for this one.
    for (const Member& other : members_) PostFrameIDGroups(other.frames, 0);
  }
  ReconsiderGrouping();
  return true;
}

void cModuleSync::File(Member& member, Frame* frame) {
  // A camera's own frames come in order; between cameras a thread may have been held up.
  const double earliest_possible =
      member.frames.Known() > 0 ? member.frames[0].time_stamp : newest_arrival_ - kClockRestart;
  if (frame->TimeStamp() < earliest_possible) RestartClock();
  newest_arrival_ = std::max(newest_arrival_, frame->TimeStamp());

  if (grouping_by_arrival_) {
    // The last moment for the frame that has to make room: until now its ID could still come.
    while (member.frames[UnmatchedFrames::kOldest].frame != nullptr &&
           PostArrivalGroup(UnmatchedFrames::kOldest, kNever)) {
    }
  }
  member.frames.Add(frame);
}

// Grouping by frame ID proves right when all cameras meet in a group, grouping by arrival when it
// finds a group that no ID has given. Whichever hasn't for a while gives way to the other. That
// costs nothing where it was a misjudgement: complete IDs always go first.
void cModuleSync::ReconsiderGrouping() {
  if (++frames_since_proof_ <= kPatience * CameraCount()) return;
  grouping_by_arrival_ = !grouping_by_arrival_;
  frames_since_proof_ = 0;
}

bool cModuleSync::IsAhead(FrameCamera* camera) {
  std::lock_guard guard(lock_);
  if (catching_up_ && !HasBacklog()) catching_up_ = false;
  const Member* const member = FindMember(camera);
  if (member == nullptr || HasRoomForNext(*member)) return false;
  if (!std::exchange(catching_up_, true)) catch_up_time_.CatchUp();
  return catch_up_time_.Elapsed() <= kLongestCatchUp;
}

bool cModuleSync::HasRoomForNext(const Member& member) const {
  // A camera has as many frames as there are groups.
  const int groups = Synchronizer::kCapacity - group_pool_.AvailableCount();
  if (member.frames.Count() + groups >= Synchronizer::kCapacity) return false;
  const UnmatchedFrames::Entry& oldest = member.frames[UnmatchedFrames::kOldest];
  if (oldest.frame == nullptr) return true;
  return std::ranges::none_of(members_, [&](const Member& other) {
    // USB cameras' frames are stamped only when their turn comes, so their IDs have to tell.
    const bool is_behind = other.frames.Known() == 0 ||
                           other.frames[0].time_stamp < oldest.time_stamp ||
                           (!grouping_by_arrival_ && !other.frames.HasPassed(oldest.id));
    return is_behind && other.camera->HasWaitingData();
  });
}

bool cModuleSync::HasBacklog() const {
  if (group_pool_.AvailableCount() < Synchronizer::kCapacity / 2) return true;
  return std::ranges::any_of(members_,
                             [](const Member& member) { return member.camera->HasWaitingData(); });
}

void cModuleSync::ResetTimeStamp() {
  std::lock_guard guard(lock_);
  reset_pending_ = true;
  RestartClock();
}

// What was stamped before can't be compared any more.
void cModuleSync::RestartClock() {
  DropFrames();
  group_clock_.RestartArrivals();
  newest_arrival_ = last_group_arrival_ = -kNever;
}

void cModuleSync::DropFrames() {
  for (Member& member : members_) member.frames.Clear();
}

// ---- Grouping by frame ID ----

// Posts every complete group that one of these frames belongs to, oldest first. A group behind one
// that may still become complete waits for it, so that a camera that lags by a few frames isn't
// overtaken by those that deliver more IDs. True when a group was posted.
bool cModuleSync::PostFrameIDGroups(const UnmatchedFrames& frames, int expected_count) {
  bool posted = false;
  for (int age = expected_count > 0 ? 0 : UnmatchedFrames::kOldest; age >= 0; --age) {
    if (frames[age].frame == nullptr) continue;
    Selection selection;
    const Match match = MatchFrameID(frames, age, expected_count, selection);
    if (match == Match::kLost) continue;
    if (match == Match::kWaiting || !IsConvincing(selection)) break;
    if (!PostFrameIDGroup(selection)) break;
    posted = true;
  }
  return posted;
}

// Selects the frames that share an ID with the one of this age.
cModuleSync::Match cModuleSync::MatchFrameID(const UnmatchedFrames& frames, int age,
                                             int expected_count, Selection& selection) const {
  const UnmatchedFrames::Entry& wanted = frames[age];
  if (wanted.time_stamp < last_group_arrival_ - kFarApart) return Match::kLost;
  // Where a camera doesn't count (greyscale images may all carry the ID 0), only arrival tells its
  // frames apart.
  const double tolerance = frames.RepeatsID() ? kNearby * frames.Interval() : kFarApart;
  int found = 0;
  Match match = Match::kComplete;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    const Member& member = members_[i];
    selection[i] = member.frames.FindNearest(wanted.time_stamp, tolerance, wanted.id & 0xFF);
    if (selection[i] != UnmatchedFrames::kNotFound) {
      ++found;
    } else if (expected_count == 0 && IsExpected(*member.camera, wanted.id)) {
      if (member.frames.HasPassed(wanted.id)) return Match::kLost;
      if (age == 0) return Match::kWaiting;  // no other frame asks whether it's lost
      match = Match::kWaiting;
    }
  }
  return found >= expected_count ? match : Match::kWaiting;
}

bool cModuleSync::IsExpected(FrameCamera& camera, int id) const {
  if (!allow_incomplete_groups_) return true;
  return camera.State() != eCameraState::kDisconnected && camera.ExpectFrameID(id);
}

// False when no group is free.
bool cModuleSync::PostFrameIDGroup(const Selection& selection) {
  if (grouping_by_arrival_) {
    // What came before belongs to the take as well.
    const double before = EarliestArrival(selection);
    while (PostArrivalGroup(1, before)) {
    }
  } else if (HasEveryCamera(selection)) {
    frames_since_proof_ = 0;
  }
  FrameGroup* group = TakeFreeGroup();
  if (group == nullptr) return false;
  const GroupClock::Reading counter = ReadCounter(selection);
  const Arrival arrival = FillGroup(*group, selection);
  PostGroup(*group, FrameGroup::kHardware, arrival,
            group_clock_.FromFrameID(counter, arrival.mean));
  return true;
}

// While arrival decides, the ID of a single camera says nothing about those that seem to skip it.
bool cModuleSync::IsConvincing(const Selection& selection) const {
  if (!grouping_by_arrival_ || last_group_mode_ == FrameGroup::kHardware) return true;
  const auto end = selection.begin() + members_.size();
  const auto missing = std::count(selection.begin(), end, UnmatchedFrames::kNotFound);
  return members_.size() - missing > 1 || HasEveryCamera(selection);
}

bool cModuleSync::HasEveryCamera(const Selection& selection) const {
  for (std::size_t i = 0; i < members_.size(); ++i) {
    if (selection[i] != UnmatchedFrames::kNotFound) continue;
    if (members_[i].camera->State() != eCameraState::kDisconnected) return false;
  }
  return true;
}

GroupClock::Reading cModuleSync::ReadCounter(const Selection& selection) const {
  const Member* chosen = nullptr;
  int id = 0;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    if (selection[i] == UnmatchedFrames::kNotFound) continue;
    const bool read_before = members_[i].camera == group_clock_.CounterCamera();
    if (chosen != nullptr && !read_before) continue;
    chosen = &members_[i];
    id = members_[i].frames[selection[i]].id;
  }
  return {.camera = chosen->camera,
          .id = id,
          .id_bits = chosen->camera->FrameIDBits(),
          .period = FrameIDPeriod(),
          .shutter_delay = members_.front().camera->ShutterDelay() / 1e6};
}

// Seconds from one frame ID to the next. Some cameras run at their own rate; the fastest of them
// counts every ID.
double cModuleSync::FrameIDPeriod() const {
  const auto sets_own_rate = [](const FrameCamera& camera) {
    return camera.IsEthernet() || camera.Revision() == kOwnRateRevision;
  };
  int own_rate = 0;
  if (sets_own_rate(*members_.front().camera)) {
    for (const Member& member : members_) {
      if (!sets_own_rate(*member.camera)) continue;
      if (member.camera->State() == eCameraState::kDisconnected) continue;
      own_rate = std::max(own_rate, member.camera->FrameRate());
    }
  }
  return 1.0 / (own_rate > 0 ? own_rate : frame_rate_.load());
}

// ---- Grouping by arrival ----

// Groups the frames around the earliest one that is at least this old, in its camera's frames, and
// came before the given time. False when there is none or no group is free.
bool cModuleSync::PostArrivalGroup(int least_age, double before) {
  double instant = before;
  double tolerance = 0;
  for (const Member& member : members_) {
    for (int age = least_age; age < member.frames.Known(); ++age) {
      const UnmatchedFrames::Entry& entry = member.frames[age];
      if (entry.frame == nullptr || entry.time_stamp >= instant) continue;
      if (entry.time_stamp < last_group_arrival_) continue;  // too late for its group
      instant = entry.time_stamp;
      tolerance = kNearby * member.frames.Interval();
    }
  }
  if (instant == before) return false;
  tolerance = std::min(tolerance, 0.99 * (before - instant));

  Selection selection;
  std::size_t found = 0;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    selection[i] = members_[i].frames.FindNearest(instant, tolerance);
    found += selection[i] != UnmatchedFrames::kNotFound;
  }
  if (found < members_.size() && !allow_incomplete_groups_) {
    for (std::size_t i = 0; i < members_.size(); ++i) {
      if (selection[i] != UnmatchedFrames::kNotFound) {
        members_[i].frames.Take(selection[i])->Release();
      }
    }
    return true;
  }

  FrameGroup* group = TakeFreeGroup();
  if (group == nullptr) return false;
  frames_since_proof_ = 0;
  const Arrival arrival = FillGroup(*group, selection);
  PostGroup(*group, FrameGroup::kSoftware, arrival, group_clock_.FromArrival(arrival.mean));
  return true;
}

double cModuleSync::EarliestArrival(const Selection& selection) const {
  double earliest = kNever;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    if (selection[i] == UnmatchedFrames::kNotFound) continue;
    earliest = std::min(earliest, members_[i].frames[selection[i]].time_stamp);
  }
  return earliest;
}

// ---- Overlay ----

void cModuleSync::FrameRasterize(FrameCamera* camera, Frame* /*frame*/, Bitmap& bitmap) {
  if (!camera->TextOverlay()) return;
  const int mode = last_group_mode_;
  const auto print = [&](int y, const char* text) {
    bitmap.PrintMedium(bitmap.PixelWidth() - TextWidth(text) - 15, y, text, 0xFFFFFF);
  };

  const int y = bitmap.PixelHeight() - (mode == FrameGroup::kNone ? 26 : 37);
  print(y, mode == FrameGroup::kSoftware   ? "Sync: Software"
           : mode == FrameGroup::kHardware ? "Sync: Hardware"
                                           : "Sync: None");
  if (mode == FrameGroup::kNone) return;

  const std::string spread = Core::Format(
      mode == FrameGroup::kSoftware ? "Frame Spread: %.1fms" : "USB Packet Spread: %.1fms",
      last_group_spread_ * 1000);
  print(y + 11, spread.c_str());
}

}  // namespace Vistrel
