#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/modules/module_sync.h"
#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/precision_time_base.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/base/event.h"

class CLumoraCam;

namespace Vistrel {
class Camera;
}

// Brings the frames of all cameras to the document, one group for each instant, on a thread of its
// own. The cameras' threads only signal and never wait for it.
//
// In a group a camera's frame carries as its user value the slot that the camera has in 2D frames.
// Slots count from 0 in the order in which cameras were added; those behind a removed camera move
// up.
class CCameraFrameListener final : private Vistrel::cModuleSyncListener {
 public:
  // The one of the program, made at the first call.
  static CCameraFrameListener& Get();

  CCameraFrameListener();
  ~CCameraFrameListener() override;
  CCameraFrameListener(const CCameraFrameListener&) = delete;
  CCameraFrameListener& operator=(const CCameraFrameListener&) = delete;

  // Before the cameras are shut down. Groups are delivered again from the next AddCamera on.
  void Stop();

  // From here on the frames of a bound camera are in the groups and in the document's 2D frames, or
  // no longer: after its removal no group with the camera is on its way. Removing a camera that
  // isn't there does nothing. Not from inside the delivery of a group.
  void AddCamera(const CLumoraCam& camera);
  void RemoveCamera(const CLumoraCam& camera);
  void RemoveAllCameras();

  // The camera has another device than before, whose frames get the same slot.
  void FollowDevice(const CLumoraCam& camera);

  struct Health {
    int missing_cameras = 0;     // that have no device, or haven't been in a group for a second
    int missing_slot = -1;       // of the first one
    int late_slot = -1;          // of the first one whose frames come too late for their groups
    bool nothing_comes = false;  // all of them are missing
    bool in_step = false;        // the latest groups belong together by frame ID
    bool runs_free = false;      // the synchronisation device has no signal that it follows
  };
  Health GetHealth();
  // Begins that second for all cameras.
  void ExpectFrames();

  Vistrel::cModuleSync& GetSynchroniser() { return synchroniser_; }

  // The document's next group gets the time 0, and none from before comes after it.
  void ResetTimeStamps();
  // What time it is now by the cameras' count, in seconds, which no other clock keeps step with for
  // long. Empty until a group has come since the reset.
  std::optional<double> GetTimeNow();

  // Groups are dropped from here on; the one that was on its way has arrived. Calls may nest, and
  // there must be as many of Resume. Time stamps that are reset meanwhile begin with the last one.
  void Pause();
  void Resume();

 private:
  struct Member {
    const CLumoraCam* camera;
    std::shared_ptr<Vistrel::Camera> device;
    cPrecisionTimeBase since_frame = {};  // the latest one came
  };

  void Start();  // unless it runs
  void FrameGroupAvailable() override { group_event_.Set(); }
  void DeliverGroups(ThreadInfo& thread);
  // False when none was waiting.
  bool DeliverNextGroup();

  // All of these under the lock.
  bool IsFromBeforeReset(const Vistrel::FrameGroup& group);
  void KeepTimeFromGoingBack(Vistrel::FrameGroup& group);
  void FollowTime();
  void BeginTimeStamps();
  void DropWaitingGroups();
  void NoteFrames(const Vistrel::FrameGroup& group);
  void RemoveMember(std::vector<Member>::iterator member);

  Vistrel::cModuleSync synchroniser_;
  CEvent group_event_;

  LockItem delivery_lock_;  // held while the document takes in a group
  std::vector<Member> members_;
  cPrecisionTimeBase since_group_in_step_;  // the latest one came
  bool device_runs_free_ = false;           // as it has said last
  int pauses_ = 0;
  bool reset_is_due_ = false;    // when the pause ends
  int groups_before_reset_ = 0;  // that may still come
  double latest_time_ = 0;       // of the groups since the reset, in seconds
  // How far that is ahead of the stopwatch, as the groups tell it that came quickest.
  std::optional<double> time_ahead_;
  double time_followed_ = 0;  // by the stopwatch, when the latest group came
  const cPrecisionTimeBase stopwatch_;

  ThreadInfo worker_;
};

// While one exists, no frame groups reach the document.
class FrameGroupPause {
 public:
  FrameGroupPause() { CCameraFrameListener::Get().Pause(); }
  ~FrameGroupPause() { CCameraFrameListener::Get().Resume(); }
  FrameGroupPause(const FrameGroupPause&) = delete;
  FrameGroupPause& operator=(const FrameGroupPause&) = delete;
};
