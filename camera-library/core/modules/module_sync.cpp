#include "camera-library/core/modules/module_sync.h"

#include <algorithm>
#include <cmath>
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

// More than any camera takes to deliver an image, in seconds.
constexpr double kFarApart = 0.1;

// Frames that arrive further apart than the above, and than so many frame intervals, don't go into
// one group even when their IDs agree. A busy machine may hold some of an instant's frames up.
constexpr int kFarApartFrames = 64;

// A camera's first time stamp that is older than the newest one by more than this, in seconds,
// means that the clock has started again; less is a thread that was held up.
constexpr double kClockRestart = 1;

// How near two frames must be to pass for one instant where no ID tells, in frame intervals. Above
// one half, so that free-running cameras half an interval apart keep their partners while their
// frames jitter.
constexpr double kNearby = 0.7;

// A network may deliver a frame twice, one right after the other. What has the same ID but comes
// later than this part of the above is another image of a camera that doesn't count.
constexpr double kTwice = 0.25;

// How many frame IDs cameras may be apart while they catch up after a stall.
constexpr int kLongestBacklog = 16;

// How long a camera may be silent, in frame intervals, until groups no longer wait for it, and
// those without it no longer count as synchronised.
constexpr int kPatience = 10;

// Its IDs don't tell which instants its frames belong to.
bool PlacesByArrival(const SynchronisedCamera& camera) { return !camera.count.CountsAlike(); }

// Whether a running camera delivers IDs that it says it skips. Its frames tell what is true.
bool DeliversMoreIDs(const SynchronisedCamera& member) {
  const UnmatchedFrames& frames = member.frames;
  const std::int64_t step = frames.Known() > 1 ? frames[0].id - frames[1].id : 0;
  return step > 0 && step < member.camera->FrameIDStep() && member.camera->IsStarted() &&
         member.camera->State() != eCameraState::kDisconnected;
}

// Judged by their newest frames.
bool CountLikeEachOther(const SynchronisedCamera& one, const SynchronisedCamera& other) {
  return std::abs(IDsAhead(one.frames[0].id, other.frames[0].id)) <= UnmatchedFrames::kOldest &&
         one.frames.RepeatsID() == other.frames.RepeatsID();
}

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
    if (FindMember(camera) != nullptr) return;
    if (CameraCount() == kMaxCameras) throw Error("Unable to add cameras: max cameras reached");
  }
  camera->GiveFramesTo(this);
  std::lock_guard guard(lock_);
  members_.push_back({.camera = camera, .user_data = user_data});
  instants_.LookAgain();
}

void cModuleSync::RemoveCamera(FrameCamera* camera) {
  std::lock_guard membership(membership_mutex_);
  camera->RemoveModule(this);
  std::lock_guard guard(lock_);
  if (Member* member = FindMember(camera)) {
    member->frames.Clear();
    *member = members_.back();
    members_.pop_back();
    instants_.LookAgain();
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
  instants_.LookAgain();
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
  // The two clocks show different times: the groups' goes on from where it is.
  if (std::exchange(last_time_computed_, computed) != computed &&
      last_group_mode_ != FrameGroup::kNone) {
    time_stamp_base_ += time - (computed ? arrival.mean : computed_time);
  }
  if (reset_pending_.exchange(false)) time_stamp_base_ = time;
  group.SetTimeStamp(time - time_stamp_base_);
  group.SetEarliestTimeStamp((computed ? time : arrival.earliest) - time_stamp_base_);
  group.SetTimeSpread(arrival.spread);
  group.SetMode(mode);

  last_group_mode_ = mode;
  last_group_spread_ = computed && mode == FrameGroup::kHardware ? 0 : arrival.spread;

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
  const int expected_count = expected_frame_count_.exchange(0);
  File(*member, frame);
  if (expected_count > 0) DeliverExpected(*member, expected_count);
  DeliverInstants();
  return true;
}

void cModuleSync::File(Member& member, Frame* frame) {
  // A camera's own frames come in order; between cameras a thread may have been held up.
  const double earliest_possible =
      member.frames.Known() > 0 ? member.frames[0].time_stamp : newest_arrival_ - kClockRestart;
  if (frame->TimeStamp() < earliest_possible) RestartClock();
  newest_arrival_ = std::max(newest_arrival_, frame->TimeStamp());

  // The last moment for the frame that has to make room: until now the others' could still come.
  if (const auto& oldest = member.frames[UnmatchedFrames::kOldest]; oldest.frame != nullptr) {
    if (const Instant* instant = FindInstant(member, oldest)) DeliverInstants(instant);
  }
  const std::optional<std::int64_t> step = ContinueID(member, *frame);
  member.frames.Add(frame, member.latest_id);
  member.overdue = 0;

  const bool fits = FitsCount(member, step);
  member.count.Note(fits);
  if (!fits && IsCountOfMost(member)) {
    if (!RejoinCount(member)) BeginCount(member);
  } else if (member.count.CountsAlike()) {
    const bool in_time = JoinInstant(member, 0);
    if (!in_time) member.frames.Drop(0);
    member.count.NoteTime(in_time);
  }
}

// Notes the frame's ID as the camera's latest one. By how much it has gone on; nothing when the
// camera's counter doesn't tell.
std::optional<std::int64_t> cModuleSync::ContinueID(Member& member, const Frame& frame) {
  const double expected = member.frames.Known() > 0
                              ? (frame.TimeStamp() - member.frames[0].time_stamp) / IDPeriod()
                              : 0;
  const std::optional<std::int64_t> step =
      member.counter.StepTo(frame.FrameID(), member.camera->FrameIDBits(), expected);
  const Instant* const newest = instants_.Newest();
  if (step) {
    member.latest_id += *step;
  } else if (newest != nullptr) {
    member.latest_id = newest->id + IDsAhead(frame.FrameID(), newest->id);
  } else {
    member.latest_id = frame.FrameID();
  }
  return step;
}

// Where the camera doesn't count (greyscale images may all carry the ID 0), only arrival tells its
// frames apart.
Instant* cModuleSync::FindInstant(const Member& member, const UnmatchedFrames::Entry& entry) {
  return member.frames.RepeatsID() || !member.count.CountsAlike()
             ? instants_.FindNearest(entry.time_stamp, Nearby())
             : instants_.Find(entry.id);
}

// False when the frame comes too late, or twice.
bool cModuleSync::JoinInstant(const Member& member, int age) {
  const UnmatchedFrames::Entry& entry = member.frames[age];
  const bool counts = !member.frames.RepeatsID();
  if (!counts && entry.time_stamp - member.frames[age + 1].time_stamp < kTwice * Nearby()) {
    return false;
  }
  Instant* instant = FindInstant(member, entry);
  if (instant == nullptr && counts) {
    instant = instants_.NameUncounted(entry.id, entry.time_stamp, Nearby());
  }
  if (counts && instant != nullptr && std::abs(instant->arrival - entry.time_stamp) > FarApart()) {
    return false;
  }
  if (instant == nullptr || (!counts && instant->number == member.last_instant)) {
    instant = instants_.Open(entry.id, entry.time_stamp, counts);
    if (counts && instant != nullptr && instant == instants_.Newest()) {
      group_clock_.Hear(entry.id, IDPeriod(), entry.time_stamp);
    }
    if (instant != nullptr && std::ranges::any_of(members_, PlacesByArrival)) {
      instant = instants_.FillGapBefore(*instant);
    }
  }
  return instant != nullptr && instant->state == Instant::State::kOpen;
}

bool cModuleSync::IsAhead(FrameCamera* camera) {
  std::lock_guard guard(lock_);
  const Member* const member = FindMember(camera);
  return member != nullptr &&
         backlog_gate_.HoldsBack(*member, members_, group_pool_.AvailableCount());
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
  newest_arrival_ = -kNever;
}

void cModuleSync::DropFrames() {
  for (Member& member : members_) member.frames.Clear();
  instants_.Clear();
}

// ---- The common count ----

// Whether the camera's newest ID is one of the common count: because its own counter, which has
// taken this step, goes on, or by the low byte, which tells where a new camera stands.
bool cModuleSync::FitsCount(Member& member, std::optional<std::int64_t> step) {
  if (member.count.CountsAlike() && step && GoesOn(member, *step)) return true;
  const Instant* const newest = instants_.Newest();
  if (newest == nullptr) return false;
  if (!IsNear(member, IDsAhead(member.latest_id, newest->id))) return false;
  member.MoveNear(newest->id);
  return true;
}

// One that is further off couldn't meet the others': they keep four frames.
bool cModuleSync::IsNear(const Member& member, std::int64_t ahead) {
  return ahead >= -UnmatchedFrames::kOldest &&
         ahead <= UnmatchedFrames::kOldest + member.camera->FrameIDStep();
}

// Whether this step, which the camera's own counter has taken, leads to where it can be by now.
bool cModuleSync::GoesOn(const Member& member, std::int64_t step) {
  const UnmatchedFrames::Entry &now = member.frames[0], &before = member.frames[1];
  const Instant* const newest = instants_.Newest();
  const std::int64_t ahead = newest != nullptr ? now.id - newest->id : step;
  if (newest != nullptr && IsNear(member, ahead)) return true;
  if (step <= 0) return false;
  if (ahead > 0) {
    const auto is_possible = [&](std::int64_t id) {
      return group_clock_.IsPossible(id, IDPeriod(), now.time_stamp);
    };
    // A narrow counter may have turned over meanwhile.
    const std::int64_t range = std::int64_t{1} << member.camera->FrameIDBits();
    return is_possible(now.id) && !is_possible(now.id + range);
  }
  // After a stall the others may be far ahead already. A camera that counts otherwise stays behind
  // more and more.
  const double steps =
      member.frames.Known() > 1 ? (now.time_stamp - before.time_stamp) / IDPeriod() : 0;
  return static_cast<double>(ahead) >= -kLongestBacklog - steps ||
         steps < static_cast<double>(step);
}

// Whether more cameras count like this one than otherwise, or nobody else does any more.
bool cModuleSync::IsCountOfMost(const Member& member) const {
  // Nobody is silent because the machine has stood still.
  const double before = member.frames[member.frames.Known() > 1 ? 1 : 0].time_stamp;
  int others = 0, alike = 0;
  bool is_count_kept = false;
  for (const Member& other : members_) {
    if (&other == &member || other.frames.Known() == 0) continue;
    const double silence = before - other.frames[0].time_stamp;
    if (silence > kFarApart) continue;
    ++others;
    alike += CountLikeEachOther(member, other);
    is_count_kept |=
        other.count.CountsAlike() && silence < UnmatchedFrames::kDepth * other.frames.Interval();
  }
  // One that counts for itself comes past the others' IDs from time to time.
  return (2 * alike >= others && member.count.MaySlip()) ||
         (!is_count_kept && member.frames.Count() == UnmatchedFrames::kDepth);
}

// False when the others that count like this camera have left the common count themselves.
bool cModuleSync::RejoinCount(Member& member) {
  const auto other = std::ranges::find_if(members_, [&](const Member& each) {
    return &each != &member && each.frames.Known() > 0 && each.count.CountsAlike() &&
           CountLikeEachOther(member, each);
  });
  if (other == members_.end()) return false;
  member.count = {};
  member.MoveNear(other->latest_id);
  if (!JoinInstant(member, 0)) member.frames.Drop(0);
  return true;
}

// From here on the instants are called as this camera calls them.
void cModuleSync::BeginCount(Member& member) {
  member.count = {};
  const UnmatchedFrames::Entry& now = member.frames[0];
  for (Member& other : members_) {
    if (&other == &member) continue;
    other.counter = {};  // doesn't tell any more where the camera stands
    other.MoveNear(now.id);
  }
  Instant* const newest = instants_.Newest();
  if (newest != nullptr && newest->state == Instant::State::kOpen &&
      std::abs(newest->arrival - now.time_stamp) < Nearby()) {
    instants_.Rename(now.id);
    group_clock_.RestartCount();
    return;
  }
  DeliverInstants(newest);
  instants_.Clear();
  group_clock_.RestartCount();
  for (int age = UnmatchedFrames::kOldest; age >= 0; --age) {
    if (member.frames[age].frame != nullptr) JoinInstant(member, age);
  }
}

// ---- Groups ----

void cModuleSync::DeliverInstants(const Instant* last) {
  while (Instant* const instant = instants_.FirstOpen()) {
    const bool waits = last == nullptr || instant > last;
    if (!Deliver(*instant, waits)) break;
  }
}

void cModuleSync::DeliverExpected(const Member& member, int expected_count) {
  Instant* const instant = FindInstant(member, member.frames[0]);
  if (instant == nullptr || instant->state != Instant::State::kOpen) return;
  Selection selection;
  int found = 0;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    const Sight sight = Look(members_[i], *instant);
    selection[i] = static_cast<std::int8_t>(sight.age);
    found += sight.state == Sight::kHere;
  }
  if (found >= expected_count) Post(*instant, selection);
}

// Makes the instant's group, or gives it up. False when it has to wait: for a camera, as long as
// that is allowed, or for a free group.
bool cModuleSync::Deliver(Instant& instant, bool waits) {
  // Nobody has to look again at those in front of the camera that was missing last.
  for (; waits && instant.awaited < members_.size(); ++instant.awaited) {
    if (Look(members_[instant.awaited], instant).state == Sight::kComing) return false;
  }
  Selection selection;
  std::size_t found = 0;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    const Sight sight = Look(members_[i], instant);
    selection[i] = static_cast<std::int8_t>(sight.age);
    found += sight.state == Sight::kHere;
    members_[i].overdue += sight.state == Sight::kComing;
  }
  if (found == 0 || (found < members_.size() && !allow_incomplete_groups_)) {
    instant.state = Instant::State::kGivenUp;
    return true;
  }
  return Post(instant, selection);
}

cModuleSync::Sight cModuleSync::Look(const Member& member, const Instant& instant) const {
  const UnmatchedFrames& frames = member.frames;
  const bool counts = member.count.CountsAlike() && !frames.RepeatsID();
  int age = UnmatchedFrames::kNotFound;
  if (counts || member.count.MaySlip()) {
    age = counts ? frames.Find(instant.id)
                 : frames.FindNearest(instant.arrival, frames.RepeatsID() ? Nearby() : FarApart(),
                                      instant.id & 0xFF);
  }
  if (age == UnmatchedFrames::kNotFound && !counts) {
    age = frames.FindNearest(instant.arrival, Nearby());
  }
  if (age != UnmatchedFrames::kNotFound) return {Sight::kHere, age};
  if (!IsExpected(*member.camera, instant.id) && !DeliversMoreIDs(member)) {
    return {Sight::kMissing};
  }
  if (member.overdue >= kPatience) return {Sight::kMissing};
  if (frames.Known() == 0) return {Sight::kComing};
  // Where only arrival tells, the next frame may come early by half of the tolerance.
  const bool has_passed =
      counts ? frames.HasPassed(instant.id)
             : frames[0].time_stamp + frames.Interval() > instant.arrival + 1.5 * Nearby();
  return {has_passed ? Sight::kMissing : Sight::kComing};
}

bool cModuleSync::IsExpected(FrameCamera& camera, std::int64_t id) const {
  if (!allow_incomplete_groups_) return true;
  return camera.State() != eCameraState::kDisconnected && camera.IsStarted() &&
         camera.ExpectFrameID(static_cast<int>(id & 0xFF));
}

// How far from an instant a frame may arrive where no ID tells, in seconds.
double cModuleSync::Nearby() const {
  const double interval = instants_.Interval();
  return kNearby * (interval > 0 ? interval : 1 / frame_rate_);
}

double cModuleSync::IDPeriod() const {
  const int own_rate = members_.front().camera->FrameIDRate();
  return 1.0 / (own_rate > 0 ? own_rate : frame_rate_.load());
}

double cModuleSync::FarApart() const { return std::max(kFarApart, kFarApartFrames * IDPeriod()); }

// False when no group is free.
bool cModuleSync::Post(Instant& instant, const Selection& selection) {
  FrameGroup* const group = TakeFreeGroup();
  if (group == nullptr) return false;
  const FrameGroup::Modes mode = ModeOf(instant, selection);
  const Arrival arrival = FillGroup(*group, selection);
  for (std::size_t i = 0; i < members_.size(); ++i) {
    if (selection[i] != UnmatchedFrames::kNotFound) members_[i].last_instant = instant.number;
  }
  instant.state = Instant::State::kDelivered;
  if (!group_clock_.HasStarted()) group_clock_.Start(CounterOf(*group, instant) * IDPeriod());
  const std::optional<std::int64_t> id = instant.counted ? std::optional(instant.id) : std::nullopt;
  const double time = group_clock_.Time(id, IDPeriod(), arrival.mean);
  PostGroup(*group, mode, arrival, time + members_.front().camera->ShutterDelay() / 1e6);
  return true;
}

// What the first camera that counts like most shows itself.
int cModuleSync::CounterOf(const FrameGroup& group, const Instant& instant) {
  for (int i = 0; i < group.Count(); ++i) {
    Frame* const frame = group.GetFrame(i);
    const int id = frame->FrameID();
    frame->Release();
    if (IDsAhead(id, instant.id) == 0) return id;
  }
  return 0;
}

FrameGroup::Modes cModuleSync::ModeOf(const Instant& instant, const Selection& selection) const {
  for (std::size_t i = 0; i < members_.size(); ++i) {
    const UnmatchedFrames& frames = members_[i].frames;
    if (selection[i] != UnmatchedFrames::kNotFound) {
      if (IDsAhead(frames[selection[i]].id, instant.id) != 0) return FrameGroup::kSoftware;
    } else if (IsExpected(*members_[i].camera, instant.id)) {
      const double silence = kPatience * Nearby() / kNearby;
      if (frames.Known() == 0 || frames[0].time_stamp < instant.arrival - silence) {
        return FrameGroup::kSoftware;
      }
    }
  }
  return FrameGroup::kHardware;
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
