#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <limits>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "camera-library/core/modules/backlog_gate.h"
#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/modules/frame_group.h"
#include "camera-library/core/modules/group_clock.h"
#include "camera-library/core/modules/instants.h"
#include "camera-library/core/modules/synchronised_camera.h"
#include "camera-library/core/modules/synchronizer.h"
#include "camera-library/core/toolkit/lock_item.h"

namespace Vistrel {

// Turns the frame streams of up to 256 cameras into frame groups, one for each instant.
//
// Frames belong together when the low bytes of their frame IDs agree. An instant is complete when
// every camera has delivered its frame or gone past it; one that stays behind is waited for as long
// as the others' frames can be kept. A camera that counts otherwise than most is noticed by its
// IDs, and its frames are placed by when they arrived.
//
// Complete groups wait in a queue of ten. GetFrameGroup and FrameGroup::Release never wait for the
// cameras' threads.
//
// All time comes from the frames' own time stamps. In time-stamp mode kFromFrameID the groups'
// times rise strictly.
class cModuleSync final : public cCameraModule {
 public:
  // What a group's time stamp is.
  enum eTimeStampCalculation : int {
    kFromFrames = 0,   // the mean of its frames' time stamps
    kFromFrameID = 1,  // computed from the frame ID; from the arrival of groups without a common ID
  };

  static constexpr int kMaxCameras = FrameGroup::kMaxCameras;

  cModuleSync();
  // Removes all cameras and takes all groups back; nobody may be using one.
  ~cModuleSync() override;

  // Adding, removing and ordering take effect at once, whether the cameras are running or not.
  // The other cameras lose no frame by it. None of these may be called from inside a camera's
  // module call.

  // What waits in the camera's own queue is dropped. Throws Vistrel::Error for the 257th camera. A
  // camera that is there already stays as it is.
  void AddCamera(FrameCamera* camera, int user_data);
  // The last camera takes the place of the removed one.
  void RemoveCamera(FrameCamera* camera);
  void RemoveAllCameras();
  // Moves the cameras to the positions that they have in the list.
  void OrderCameras(std::span<FrameCamera* const> cameras);
  void UpdateCameraUserData(FrameCamera* camera, int user_data);
  // Null outside the range.
  FrameCamera* GetCamera(int index) const;
  int CameraCount() const;

  // A listener attached twice is called twice; removing it takes one attachment away. After its
  // removal a listener isn't called any more.
  void AttachListener(cModuleSyncListener* listener);
  void RemoveListener(cModuleSyncListener* listener);

  // The oldest complete group, which the caller releases; null when none is waiting.
  FrameGroup* GetFrameGroup();
  // How many of the ten groups are free.
  int AvailableFrameGroups() const { return group_pool_.AvailableCount(); }
  // Takes all groups back with their frames, the waiting ones too. Nobody may be using one.
  void ReclaimDanglingReferences();
  // For FrameGroup::Release.
  void ReleaseFrameGroup(FrameGroup* group);

  // Whether there are groups of instants for which a camera has no frame: because it skips them, is
  // disconnected or silent, or because the frame was lost.
  void SetAllowIncompleteGroups(bool value) { allow_incomplete_groups_ = value; }
  bool AllowIncompleteGroups() const { return allow_incomplete_groups_; }
  // The groups' time goes on without a leap.
  void SetTimeStampMode(eTimeStampCalculation value) { time_stamp_mode_ = value; }
  eTimeStampCalculation TimeStampMode() const { return time_stamp_mode_; }
  // The next group gets the time stamp 0; frames that wait for their group are dropped, and the
  // others of their instants, too.
  void ResetTimeStamp();
  // How many cameras make the group of the next frame complete; only for that frame.
  void SetExpectedFrameCount(int value) { expected_frame_count_ = value; }
  // Frames per second; 0 and below are ignored.
  void SetFrameRate(float value);

  // Whether the Ethernet camera's frames come so late that the others' can't wait for them: the
  // groups have had frames of earlier instants for a while.
  bool IsTooLate(const FrameCamera* camera) const;

  // FrameGroup::Modes of the last group.
  int LastFrameGroupMode() const { return last_group_mode_; }
  // Seconds; 0 for groups whose time stamp comes from the frame ID.
  double LastFrameGroupSpread() const { return last_group_spread_; }

  bool PostFrame(FrameCamera* camera, Frame* frame) override;
  bool IsAhead(FrameCamera* camera) override;
  void FrameRasterize(FrameCamera* camera, Frame* frame, Bitmap& bitmap) override;

 private:
  using Member = SynchronisedCamera;

  // For each camera position the age of its frame in a group, or UnmatchedFrames::kNotFound.
  using Selection = std::array<std::int8_t, kMaxCameras>;

  // What is known of a camera's frame of an instant.
  struct Sight {
    enum { kHere, kComing, kMissing } state;
    int age = UnmatchedFrames::kNotFound;
  };

  // The arrival of a group's frames, in seconds.
  struct Arrival {
    double mean = 0;
    double earliest = 0;
    double latest = 0;
    double spread = 0;
  };

  Member* FindMember(const FrameCamera* camera);
  void File(Member& member, Frame* frame);
  void RestartClock();
  bool IsRemnant(Member& member, const Frame& frame);
  void DropFrames();

  Instant* FindInstant(const Member& member, const UnmatchedFrames::Entry& entry);
  bool HasComeTwice(const Member& member) const;
  bool JoinInstant(const Member& member, const UnmatchedFrames::Entry& entry);

  // The count by which instants are called is that of most cameras.
  bool MayShareCount(const FrameCamera& camera) const;
  bool FitsCount(const Member& member) const;
  bool GoesOn(const Member& member, int ahead) const;
  bool IsCountOfMost(const Member& member) const;
  void BeginCount(Member& member);

  // Delivers what is complete, oldest first. Up to `last` nothing waits any longer.
  void DeliverInstants(const Instant* last = nullptr);
  void DeliverExpected(const Member& member, int expected_count);
  bool Deliver(Instant& instant, bool waits);
  Sight Look(const Member& member, const Instant& instant) const;
  bool IsExpected(FrameCamera& camera, int id) const;
  int IDsPerInstant() const;
  double Nearby() const;
  double IDPeriod() const;  // seconds from one frame ID to the next
  int IDsBetween(double from, double to) const;
  double FarApart() const;  // seconds

  void NoteLag(Member& member, int lag);
  bool Post(Instant& instant, const Selection& selection, bool is_whole = false);
  FrameGroup::Modes ModeOf(const Instant& instant, const Selection& selection, bool is_whole) const;
  std::optional<GroupClock::Reading> ReadCounter(const Instant& instant,
                                                 const Selection& selection) const;

  FrameGroup* TakeFreeGroup();
  Arrival FillGroup(FrameGroup& group, const Selection& selection);
  void PostGroup(FrameGroup& group, FrameGroup::Modes mode, const Arrival& arrival,
                 double computed_time);

  // Held by whoever changes the list of cameras, so that it can let go of lock_ while it attaches
  // and detaches: cameras hold their module lock when they call PostFrame, which takes lock_.
  std::mutex membership_mutex_;
  mutable LockItem lock_;

  std::vector<Member> members_;  // never grows beyond what it reserved
  std::vector<cModuleSyncListener*> listeners_;

  std::array<FrameGroup, Synchronizer::kCapacity> groups_;
  Synchronizer group_pool_;  // over the indices of groups_

  Instants instants_;
  std::optional<bool> ethernet_counts_;  // else USB; unknown before the first frame
  int dropped_id_ = 0;                   // of the newest instant when the clock began anew
  int ids_per_instant_ = 1;              // as IDsPerInstant() told while the latest one began
  // Seconds; a frame's time stamp is when it arrived.
  double newest_arrival_ = -std::numeric_limits<double>::infinity();
  GroupClock group_clock_;
  BacklogGate backlog_gate_;
  double time_stamp_base_ = 0;  // seconds
  bool last_time_computed_ = false;

  std::atomic<bool> allow_incomplete_groups_{false};
  std::atomic<eTimeStampCalculation> time_stamp_mode_{kFromFrames};
  std::atomic<bool> reset_pending_{false};
  std::atomic<int> expected_frame_count_{0};
  std::atomic<float> frame_rate_{100};  // frames per second
  std::atomic<int> last_group_mode_{FrameGroup::kNone};
  std::atomic<double> last_group_spread_{0};  // seconds
};

}  // namespace Vistrel
