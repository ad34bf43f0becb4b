/*
 * The synchroniser gathers the cameras' frames into groups and signals an event; a worker thread
 * then takes the groups out one by one and hands them to the document. On the way each group
 * updates the health, is dropped if it is from before a time reset or comes during a pause, and
 * has its time kept from going back. A camera's index in members_ is its slot and must match the
 * user value that the synchroniser holds for its device. Delivery and the public calls that change
 * this state share delivery_lock_, so when such a call returns, no group is halfway through under
 * the old state.
 */
#include "workstation/cameras/frame_listener.h"

#include <algorithm>
#include <exception>
#include <mutex>
#include <utility>

#include "camera-library/core/modules/frame_group.h"
#include "camera-library/devices/camera.h"
#include "workstation/base/log.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/data/takes/held_frame.h"
#include "workstation/doors/doc.h"

namespace {

constexpr double kLongestSilence = 1;  // seconds

}  // namespace

CCameraFrameListener& CCameraFrameListener::Get() {
  static CCameraFrameListener listener;
  return listener;
}

CCameraFrameListener::CCameraFrameListener() {
  // Without this a camera that falls out would keep the frames of the others from being delivered.
  synchroniser_.SetAllowIncompleteGroups(true);
  synchroniser_.SetTimeStampMode(Vistrel::cModuleSync::kFromFrameID);
  synchroniser_.AttachListener(this);
  Start();
}

CCameraFrameListener::~CCameraFrameListener() {
  Stop();
  synchroniser_.RemoveListener(this);
}

void CCameraFrameListener::Start() {
  worker_.StartThread([this](ThreadInfo& thread) { DeliverGroups(thread); });
}

void CCameraFrameListener::Stop() {
  // The order matters: the stop is requested before the event is set, so that the worker, woken
  // from its wait, sees the request and ends. Without the event StopThread could wait for a
  // sleeping worker.
  synchroniser_.RemoveAllCameras();
  worker_.RequestStop();
  group_event_.Set();
  worker_.StopThread();
}

// ---- Cameras ----

void CCameraFrameListener::AddCamera(const CLumoraCam& camera) {
  const std::shared_ptr<Vistrel::Camera> device = camera.GetDevice();
  if (device == nullptr) return;
  std::lock_guard guard(delivery_lock_);
  const auto known = std::ranges::find(members_, device, &Member::device);
  // A device that is known already keeps its slot; only the camera that it belongs to is replaced.
  if (known != members_.end()) {
    known->camera = &camera;
    return;
  }
  Start();
  // The size before the push_back is the new member's slot.
  synchroniser_.AddCamera(device.get(), static_cast<int>(members_.size()));
  members_.push_back({&camera, device});
  DocAdd2DCamera(camera);
}

void CCameraFrameListener::RemoveCamera(const CLumoraCam& camera) {
  std::lock_guard guard(delivery_lock_);
  const auto member = std::ranges::find(members_, &camera, &Member::camera);
  if (member != members_.end()) RemoveMember(member);
}

// Removing from the end means that no remaining camera changes its slot on the way.
void CCameraFrameListener::RemoveAllCameras() {
  std::lock_guard guard(delivery_lock_);
  while (!members_.empty()) RemoveMember(members_.end() - 1);
}

// The synchroniser orders its cameras anew when one leaves, so each is told its slot again. Groups
// from before then have the old ones.
void CCameraFrameListener::RemoveMember(std::vector<Member>::iterator member) {
  // The copy keeps the device alive after the erase, until the synchroniser has let go of it.
  const Member removed = *member;
  members_.erase(member);
  synchroniser_.RemoveCamera(removed.device.get());
  for (size_t slot = 0; slot < members_.size(); ++slot) {
    synchroniser_.UpdateCameraUserData(members_[slot].device.get(), static_cast<int>(slot));
  }
  // With slots 0, 1 and 2, removing 0 turns 1 and 2 into 0 and 1. Groups still waiting would put
  // frames into the wrong slots, so they go before the document removes its camera.
  DropWaitingGroups();
  DocRemove2DCamera(*removed.camera);
}

void CCameraFrameListener::FollowDevice(const CLumoraCam& camera) {
  const std::shared_ptr<Vistrel::Camera> device = camera.GetDevice();
  std::lock_guard guard(delivery_lock_);
  const auto member = std::ranges::find(members_, &camera, &Member::camera);
  if (member == members_.end() || device == nullptr || member->device == device) return;
  synchroniser_.RemoveCamera(member->device.get());
  synchroniser_.AddCamera(device.get(), static_cast<int>(member - members_.begin()));
  // The old device is held until here, after the synchroniser has dropped it. The time since the
  // last frame isn't restarted, so a camera that was missing stays so until its new device is in a
  // group.
  member->device = device;
}

// ---- How it goes ----

void CCameraFrameListener::ExpectFrames() {
  std::lock_guard guard(delivery_lock_);
  since_group_in_step_.CatchUp();
  device_runs_free_ = false;
  for (Member& member : members_) member.since_frame.CatchUp();
}

CCameraFrameListener::Health CCameraFrameListener::GetHealth() {
  std::lock_guard guard(delivery_lock_);
  Health health{.in_step = since_group_in_step_.Elapsed() <= kLongestSilence,
                .runs_free = device_runs_free_};
  for (int slot = 0; const Member& member : members_) {
    // A disconnected device counts at once, a silent one only after more than kLongestSilence.
    // Lateness is asked only of cameras that aren't missing.
    if (member.device->IsDisconnected() || member.since_frame.Elapsed() > kLongestSilence) {
      if (health.missing_cameras++ == 0) health.missing_slot = slot;
    } else if (health.late_slot < 0 && synchroniser_.IsTooLate(member.device.get())) {
      health.late_slot = slot;
    }
    ++slot;
  }
  // Without the first condition a listener with no cameras would report that nothing comes, as 0
  // equals 0.
  health.nothing_comes =
      health.missing_cameras > 0 && health.missing_cameras == std::ssize(members_);
  return health;
}

void CCameraFrameListener::NoteFrames(const Vistrel::FrameGroup& group) {
  if (group.Mode() == Vistrel::FrameGroup::kHardware) since_group_in_step_.CatchUp();
  for (int i = 0; i < group.Count(); ++i) {
    const HeldFrame frame(group.GetFrame(i));
    // Frames without valid synchronisation info leave the last answer standing.
    if (frame->IsSynchInfoValid()) device_runs_free_ = !frame->IsExternalLocked();
    const int slot = group.GetFrameUserData(i);
    // A group formed before a removal may carry a slot that no longer exists.
    if (slot >= 0 && slot < static_cast<int>(members_.size())) members_[slot].since_frame.CatchUp();
  }
}

// ---- Groups ----

void CCameraFrameListener::DeliverGroups(ThreadInfo& thread) {
  thread.SetHighestPropriority();
  while (!thread.StopRequested()) {
    group_event_.Wait();
    // One signal may stand for several groups, so the queue is emptied before the next wait. The
    // lock is taken anew for each group, which lets other threads in between.
    while (!thread.StopRequested() && DeliverNextGroup()) {
    }
  }
}

bool CCameraFrameListener::DeliverNextGroup() {
  std::lock_guard guard(delivery_lock_);
  Vistrel::FrameGroup* const group = synchroniser_.GetFrameGroup();
  if (group == nullptr) return false;
  // Noted before anything is dropped, so cameras don't seem to be missing during a pause or just
  // after a reset.
  NoteFrames(*group);
  const bool is_current = !IsFromBeforeReset(*group);
  if (is_current) {
    KeepTimeFromGoingBack(*group);
    FollowTime();
  }
  if (is_current && pauses_ == 0) {
    try {
      DocOnFrameGroup(*group);
    } catch (const std::exception& error) {
      // One frame less, but the capture goes on.
      LogError("A frame of all cameras was lost: %s", error.what());
    }
  }
  // Reached for dropped groups and after a caught exception too; each group that was taken out
  // must be given back.
  group->Release();
  return true;
}

void CCameraFrameListener::DropWaitingGroups() {
  while (Vistrel::FrameGroup* const group = synchroniser_.GetFrameGroup()) group->Release();
}

// ---- Time ----

void CCameraFrameListener::ResetTimeStamps() {
  std::lock_guard guard(delivery_lock_);
  if (pauses_ > 0) {
    reset_is_due_ = true;
  } else {
    BeginTimeStamps();
  }
}

void CCameraFrameListener::BeginTimeStamps() {
  DropWaitingGroups();
  // At most this many leftovers are skipped, so delivery goes on even if no group with the time 0
  // turns up.
  groups_before_reset_ = Vistrel::Synchronizer::kCapacity;
  latest_time_ = 0;
  time_ahead_.reset();
  synchroniser_.ResetTimeStamp();
}

// A group may have been on its way into the queue while that was emptied. The first one after the
// reset has the time 0.
bool CCameraFrameListener::IsFromBeforeReset(const Vistrel::FrameGroup& group) {
  // If 12.34, 0 and 0.01 come after a reset, the first is skipped, the 0 ends the skipping and
  // 0.01 passes.
  if (groups_before_reset_ > 0 && group.TimeStamp() != 0) {
    --groups_before_reset_;
    return true;
  }
  groups_before_reset_ = 0;
  return false;
}

// Takes are searched by time. Where a group has the mean time of its frames, a camera whose thread
// was held up can put it behind the next one.
void CCameraFrameListener::KeepTimeFromGoingBack(Vistrel::FrameGroup& group) {
  // Times of 1.00, 1.03 and 1.02 become 1.00, 1.03 and 1.03, so neighbours may be equal but never
  // fall.
  latest_time_ = std::max(latest_time_, group.TimeStamp());
  group.SetTimeStamp(latest_time_);
}

void CCameraFrameListener::FollowTime() {
  constexpr double kFastestDrift = 0.002;  // seconds per second
  const double now = stopwatch_.Elapsed(), ahead = latest_time_ - now;
  const double drifted = kFastestDrift * (now - std::exchange(time_followed_, now));
  // A held-up group makes the lead look smaller, so the largest is kept, less a little for drift.
  // With a lead of 5 s, a group 0.01 s later that was held up for 0.02 s suggests 4.98, but
  // 4.99998 stays. The deduction lets the lead sink if the cameras' clock runs slower than the
  // stopwatch. The first group after a reset sets it directly.
  time_ahead_ = std::max(ahead, time_ahead_.value_or(ahead) - drifted);
}

std::optional<double> CCameraFrameListener::GetTimeNow() {
  std::lock_guard guard(delivery_lock_);
  if (!time_ahead_) return {};
  // Runs on between groups: if the time 3.00 came at 10.00 on the stopwatch, the lead is -7, and
  // at 10.004 it is 3.004.
  return stopwatch_.Elapsed() + *time_ahead_;
}

void CCameraFrameListener::Pause() {
  // Waiting for the lock is what lets the group on its way arrive before this returns.
  std::lock_guard guard(delivery_lock_);
  ++pauses_;
}

void CCameraFrameListener::Resume() {
  std::lock_guard guard(delivery_lock_);
  // The exchange is reached only when the outermost pause ends, so an inner Resume leaves a due
  // reset in place.
  if (--pauses_ == 0 && std::exchange(reset_is_due_, false)) BeginTimeStamps();
}
