#include "camera-library/core/modules/module_sync.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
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

// Frames that arrive further apart than the above, and than so many frame intervals, belong to
// different instants even when the low bytes of their IDs agree: these come round after 256 frames.
// Until then a busy machine may hold some of an instant's frames up.
constexpr int kFarApartFrames = 64;

// A camera's first time stamp that is older than the newest one by more than this, in seconds,
// means that the clock has started again; less is a thread that was held up.
constexpr double kClockRestart = 1;

// How near two frames must be to pass for one instant where no ID tells, in frame intervals. Above
// one half, so that free-running cameras half an interval apart keep their partners while their
// frames jitter.
constexpr double kNearby = 0.7;

// A network may deliver a frame twice, with what the other cameras send at that moment in between.
// What has the same ID but comes later than this, in seconds, or than this part of Nearby(), is
// another image of a camera that doesn't count.
constexpr double kTwice = 0.001;
constexpr double kTwiceOfNearby = 0.25;

// How many frame IDs cameras may be apart while they catch up after a stall.
constexpr int kLongestBacklog = 16;

// How long a camera may be silent, in frame intervals, until groups no longer wait for it, and
// those without it no longer count as synchronised.
constexpr int kPatience = 10;

// After so many groups with an earlier frame of it, a camera isn't just held up.
constexpr int kOutdatedGroups = 50;

// More than any frame is on its way, in seconds. A camera that was switched off meanwhile and
// counts from zero again is further behind.
constexpr double kLongestDelay = 1;

// Its IDs don't tell which instants its frames belong to: it counts otherwise than most, or not at
// all, as greyscale images may all carry the ID 0.
bool PlacesByArrival(const SynchronisedCamera& camera) {
  return !camera.count.CountsAlike() || camera.frames.RepeatsID();
}

// Whether a running camera delivers IDs that it says it skips. Its frames tell what is true.
bool DeliversMoreIDs(const SynchronisedCamera& member) {
  const UnmatchedFrames& frames = member.frames;
  const int step = frames.Known() > 1 ? IDsAhead(frames[0].id, frames[1].id) : 0;
  return step > 0 && step < member.camera->FrameIDStep();
}

// How far the camera has counted from one of its IDs to the other. One that was switched off and
// begins anew shows it in the whole ID, hardly in the low byte.
int IDsCounted(const FrameCamera& camera, int from, int to) {
  const int unused_bits = 32 - camera.FrameIDBits();
  const auto step = static_cast<std::uint32_t>(to) - static_cast<std::uint32_t>(from);
  return static_cast<std::int32_t>(step << unused_bits) >> unused_bits;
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
  if (members_.empty()) ethernet_counts_.reset();
  members_.push_back(
      {.camera = camera, .user_data = user_data, .count = CountAgreement(MayShareCount(*camera))});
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

bool cModuleSync::IsTooLate(const FrameCamera* camera) const {
  std::lock_guard guard(lock_);
  const auto member = std::ranges::find(members_, camera, &Member::camera);
  return member != members_.end() && member->outdated >= kOutdatedGroups;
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
  if (IsRemnant(member, *frame)) {
    frame->Release();
    return;
  }

  // The last moment for the frame that has to make room: until now the others' could still come.
  // Four at once have been held up, and by their arrival nobody can tell where they belong.
  const UnmatchedFrames::Entry& oldest = member.frames[UnmatchedFrames::kOldest];
  const bool at_once = frame->TimeStamp() - oldest.time_stamp < IDPeriod();
  if (oldest.frame != nullptr && (member.count.CountsAlike() || !at_once)) {
    const Instant* const newest = instants_.Newest();
    if (newest == nullptr || newest->arrival < oldest.time_stamp) BeginCount(member);
    if (const Instant* instant = FindInstant(member, oldest)) DeliverInstants(instant);
  }
  member.frames.Add(frame);
  member.overdue = 0;
  if (HasComeTwice(member)) {
    member.frames.Drop(0);
    return;
  }

  const bool fits = FitsCount(member);
  member.count.Note(fits);
  if (!fits && IsCountOfMost(member)) {
    BeginCount(member);
  } else if (member.count.CountsAlike()) {
    const bool in_time = JoinInstant(member, member.frames[0]);
    if (!in_time) member.frames.Drop(0);
    // One that has waited for its thread says nothing about the camera.
    const double arrival = member.frames[0].time_stamp;
    if (in_time || IDsBetween(arrival, newest_arrival_) <= UnmatchedFrames::kDepth) {
      member.count.NoteTime(in_time);
    }
  }
}

Instant* cModuleSync::FindInstant(const Member& member, const UnmatchedFrames::Entry& entry) {
  return PlacesByArrival(member)
             ? instants_.Find(UnmatchedFrames::kAnyID, entry.time_stamp, Nearby())
             : instants_.Find(entry.id, entry.time_stamp, FarApart());
}

bool cModuleSync::HasComeTwice(const Member& member) const {
  const UnmatchedFrames& frames = member.frames;
  const double twice = std::min(kTwice, kTwiceOfNearby * Nearby());
  return frames.HasSameIDAgain() &&
         (!frames.RepeatsID() || frames[0].time_stamp - frames[1].time_stamp < twice);
}

// False when the frame comes too late.
bool cModuleSync::JoinInstant(const Member& member, const UnmatchedFrames::Entry& entry) {
  Instant* instant = FindInstant(member, entry);
  if (instant == nullptr || instant->number == member.last_instant) {
    instant = instants_.Open(entry.id, entry.time_stamp, FarApart());
    if (instant != nullptr) {
      ids_per_instant_ = IDsPerInstant();
      instant = instants_.FillGapBefore(*instant, ids_per_instant_, FarApart());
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
  if (const Instant* const newest = instants_.Newest()) {
    dropped_id_ = newest->id;
    for (Member& member : members_) {
      member.remnants = PlacesByArrival(member) ? 0 : UnmatchedFrames::kDepth;
    }
  }
  DropFrames();
  group_clock_.RestartArrivals();
  newest_arrival_ = -kNever;
}

// Whether other cameras' frames of the same instant have been dropped, so that this one would make
// a group without them.
bool cModuleSync::IsRemnant(Member& member, const Frame& frame) {
  const int ahead = IDsAhead(frame.FrameID(), dropped_id_);
  const bool is_remnant = member.remnants > 0 && ahead <= 0 && ahead > -UnmatchedFrames::kDepth;
  member.remnants = is_remnant ? member.remnants - 1 : 0;
  return is_remnant;
}

void cModuleSync::DropFrames() {
  for (Member& member : members_) member.frames.Clear();
  instants_.Clear();
}

// ---- The common count ----

// USB and Ethernet cameras have no counter in common, however near their IDs may be by chance.
bool cModuleSync::MayShareCount(const FrameCamera& camera) const {
  return !ethernet_counts_ || camera.IsEthernet() == *ethernet_counts_;
}

// Whether the camera's newest ID is about where the count stands. One that is further off couldn't
// meet the others': they keep four frames.
bool cModuleSync::FitsCount(const Member& member) const {
  const Instant* const newest = instants_.Newest();
  if (newest == nullptr || !MayShareCount(*member.camera)) return false;
  const UnmatchedFrames::Entry& now = member.frames[0];
  const int ahead = IDsAhead(now.id, newest->id);
  if (std::abs(ahead) <= UnmatchedFrames::kOldest) return true;
  // After a stall some cameras' threads still read what has waited for them, while others are past
  // the gap in which nothing was kept. When the frames arrived tells how far apart that is.
  const int expected = IDsBetween(newest->arrival, now.time_stamp);
  if (std::abs(expected) > UnmatchedFrames::kOldest &&
      std::abs(IDsAhead(ahead, expected)) <= UnmatchedFrames::kOldest) {
    return true;
  }
  return member.count.CountsAlike() && GoesOn(member, ahead);
}

// Whether the camera's newest ID, so far ahead of the others', follows from its former ones: where
// frames came late, their times don't tell, but each camera still goes on from where it was, or by
// as many IDs as it has lost frames meanwhile.
bool cModuleSync::GoesOn(const Member& member, int ahead) const {
  const UnmatchedFrames::Entry& now = member.frames[0];
  // The last frames before the gap may have come late.
  for (int age = 1; age < member.frames.Known(); ++age) {
    const UnmatchedFrames::Entry& before = member.frames[age];
    const int step = IDsCounted(*member.camera, before.id, now.id);
    const int lost = IDsBetween(before.time_stamp, now.time_stamp);
    // An external signal may be quicker than the rate that is set.
    const int longest = std::max(UnmatchedFrames::kOldest + lost, member.camera->FrameIDStep());
    const bool goes_on = step > 0 && step <= longest;
    if (goes_on && std::abs(ahead) <= kLongestBacklog + lost) return true;
  }
  return false;
}

// Whether more cameras count like this one than otherwise.
bool cModuleSync::IsCountOfMost(const Member& member) const {
  const UnmatchedFrames::Entry& now = member.frames[0];
  int others = 0, alike = 0;
  for (const Member& other : members_) {
    if (&other == &member || other.frames.Known() == 0) continue;
    const bool is_silent = now.time_stamp - other.frames[0].time_stamp > kFarApart;
    if (is_silent || other.camera->IsEthernet() != member.camera->IsEthernet()) continue;
    ++others;
    alike += std::abs(IDsAhead(other.frames[0].id, now.id)) <= UnmatchedFrames::kOldest;
  }
  // The rarer kind is placed by arrival, whichever of them began.
  if (!MayShareCount(*member.camera) && 2 * alike >= std::ssize(members_) - 1) return true;
  // One that counts for itself comes past the others' IDs from time to time.
  return 2 * alike >= others && member.count.MaySlip();
}

// From here on the instants are called as this camera calls them, also those of its frames that
// have waited for a name.
void cModuleSync::BeginCount(Member& member) {
  if (ethernet_counts_ != member.camera->IsEthernet()) {
    ethernet_counts_ = member.camera->IsEthernet();
    for (Member& each : members_) each.count = CountAgreement(MayShareCount(*each.camera));
  }
  member.count = CountAgreement();
  instants_.Clear();
  for (int age = UnmatchedFrames::kOldest; age >= 0; --age) {
    if (member.frames[age].frame != nullptr) JoinInstant(member, member.frames[age]);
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
  if (found >= expected_count) Post(*instant, selection, /*is_whole=*/true);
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
  const bool counts = !PlacesByArrival(member);
  const double tolerance = counts ? FarApart() : Nearby() * ids_per_instant_;
  const int id_byte = counts ? instant.id & 0xFF : UnmatchedFrames::kAnyID;
  const int age = frames.FindNearest(instant.arrival, tolerance, id_byte);
  if (age != UnmatchedFrames::kNotFound) return {Sight::kHere, age};
  if (!IsExpected(*member.camera, instant.id) && !DeliversMoreIDs(member)) {
    return {Sight::kMissing};
  }
  if (member.overdue >= kPatience) return {Sight::kMissing};
  if (frames.Known() == 0) return {Sight::kComing};
  // Where only arrival tells, the next frame may come early by half of the tolerance.
  const double since = frames[0].time_stamp - instant.arrival;
  const bool has_passed =
      counts ? since >= 0 && (frames.HasPassed(instant.id) || since > tolerance)
             : frames[0].time_stamp + frames.Interval() > instant.arrival + 1.5 * tolerance;
  return {has_passed ? Sight::kMissing : Sight::kComing};
}

bool cModuleSync::IsExpected(FrameCamera& camera, int id) const {
  if (!allow_incomplete_groups_) return true;
  return camera.State() != eCameraState::kDisconnected && camera.IsStarted() &&
         camera.ExpectFrameID(id);
}

// More than one where all cameras that share the count leave IDs out, as USB cameras do to be
// slower, unless another one is so much quicker that its frames need the instants between.
int cModuleSync::IDsPerInstant() const {
  int step = std::numeric_limits<int>::max();
  double quickest = kNever;  // seconds from one frame to the next
  for (const Member& member : members_) {
    if (member.frames.Known() == 0) continue;
    if (PlacesByArrival(member)) {
      quickest = std::min(quickest, member.frames.Interval());
    } else {
      step = std::min(step, DeliversMoreIDs(member) ? 1 : member.camera->FrameIDStep());
    }
  }
  return step > 1 && step * Nearby() / kNearby < 1.5 * quickest ? step : 1;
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

// How far the cameras count from one moment to another.
int cModuleSync::IDsBetween(double from, double to) const {
  return static_cast<int>(std::lround((to - from) / IDPeriod()));
}

double cModuleSync::FarApart() const { return std::max(kFarApart, kFarApartFrames * IDPeriod()); }

// False when no group is free. Nobody is missed in a whole one.
bool cModuleSync::Post(Instant& instant, const Selection& selection, bool is_whole) {
  FrameGroup* const group = TakeFreeGroup();
  if (group == nullptr) return false;
  const FrameGroup::Modes mode = ModeOf(instant, selection, is_whole);
  const std::optional<GroupClock::Reading> counter = ReadCounter(instant, selection);
  const Arrival arrival = FillGroup(*group, selection);
  const double time = counter ? group_clock_.FromFrameID(*counter, arrival.mean)
                              : group_clock_.FromArrival(arrival.mean);
  for (std::size_t i = 0; i < members_.size(); ++i) {
    if (selection[i] == UnmatchedFrames::kNotFound) continue;
    members_[i].last_instant = instant.number;
    const int id = members_[i].frames[selection[i]].id;
    const bool counts_alike = IDsAhead(instant.id, id) == 0;
    if (counts_alike) members_[i].mark = {id, group_clock_.Count()};
    NoteLag(members_[i], counts_alike ? 0 : IDsCounted(*members_[i].camera, id, instant.id));
  }
  instant.state = Instant::State::kDelivered;
  PostGroup(*group, mode, arrival, time);
  return true;
}

// By how many IDs the camera's frame in the latest group is behind the others'. A late camera stays
// as far behind; one that counts for itself falls back further and further. USB cameras count from
// when each of them was started, which tells nothing.
void cModuleSync::NoteLag(Member& member, int lag) {
  const bool is_late = lag > UnmatchedFrames::kOldest && lag * IDPeriod() < kLongestDelay &&
                       member.camera->IsEthernet() && MayShareCount(*member.camera);
  const bool stays = is_late && std::abs(lag - member.lag) <= UnmatchedFrames::kOldest;
  member.outdated = stays ? member.outdated + 1 : 0;
  if (!stays) member.lag = lag;
}

FrameGroup::Modes cModuleSync::ModeOf(const Instant& instant, const Selection& selection,
                                      bool is_whole) const {
  for (std::size_t i = 0; i < members_.size(); ++i) {
    const UnmatchedFrames& frames = members_[i].frames;
    if (selection[i] != UnmatchedFrames::kNotFound) {
      if (IDsAhead(frames[selection[i]].id, instant.id) != 0) return FrameGroup::kSoftware;
    } else if (!is_whole && IsExpected(*members_[i].camera, instant.id)) {
      const double silence = kPatience * Nearby() / kNearby;
      if (frames.Known() == 0 || frames[0].time_stamp < instant.arrival - silence) {
        return FrameGroup::kSoftware;
      }
    }
  }
  return FrameGroup::kHardware;
}

// Of a camera that counts like most, and best of one that did so in the last group; nothing when
// the group has none.
std::optional<GroupClock::Reading> cModuleSync::ReadCounter(const Instant& instant,
                                                            const Selection& selection) const {
  const Member* chosen = nullptr;
  int id = 0;
  for (std::size_t i = 0; i < members_.size(); ++i) {
    if (selection[i] == UnmatchedFrames::kNotFound) continue;
    const int own_id = members_[i].frames[selection[i]].id;
    const bool was_in_last = members_[i].mark && members_[i].mark->count == group_clock_.Count();
    if (IDsAhead(own_id, instant.id) != 0 || (chosen != nullptr && !was_in_last)) continue;
    chosen = &members_[i];
    id = own_id;
    if (was_in_last) break;
  }
  if (chosen == nullptr) return {};
  return GroupClock::Reading{.before = chosen->mark,
                             .id = id,
                             .id_bits = chosen->camera->FrameIDBits(),
                             .period = IDPeriod(),
                             .shutter_delay = members_.front().camera->ShutterDelay() / 1e6};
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
