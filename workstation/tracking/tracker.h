#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/base/event.h"
#include "workstation/base/frame_rate.h"
#include "workstation/data/scene/model.h"
#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/trajectorize_options.h"
#include "workstation/tracking/trajectory_solver.h"

class C3DMarkerSetStream;
class C3DTrackStreamArray;
class FrameSender;
class TrajectorizeBatch;

// Keeps the document's models on the markers, on a thread of its own: on each new 3D frame, live or
// played, or on the trajectories while those drive the playback. See FrameQueue for when it can't
// keep up.
//
// Start, Stop and SetPaused wait for the frame at hand, so their caller holds no lock of takes,
// models or the stream. Stop it before the document's data goes. Any thread may call the rest.
class C3DTracker : public CModelSolver {
 public:
  ~C3DTracker() override;

  // Begins anew with the models that the document has now. Does nothing without a document.
  void Start();
  void Stop();
  bool IsRunning() const { return running_; }
  // From the next Start on, this model is followed too, which the document hasn't, as wizards make
  // them, but not the document's one that it is a corrected copy of. Null for none. The tracker
  // keeps neither of them alive.
  void SetNewcomer(const std::shared_ptr<CSkeleton2>& newcomer,
                   const std::shared_ptr<CSkeleton2>& original = nullptr);

  // While it is paused, frames pass by and the models are left alone.
  void SetPaused(bool paused);
  bool IsPaused() const { return paused_; }

  // Works whether the thread runs or not. A frame always gives the same poses, whichever frames
  // were solved before it.
  void SolveSkeletonsAtFrame(int frame, int mode) override;
  void SolveModelAtFrame(CModel& model, int frame) override;

  // Null for nobody. A frame that is on its way may still reach the former sender.
  void SetFrameSender(std::shared_ptr<FrameSender> sender);

  // For the display: frames per second while TrackingRateCounting is on, and the bones that were
  // tracked in the last frame.
  int GetFrameRate() const { return frame_rate_.Get(); }
  int GetTrackedSegmentCount() const { return tracked_segments_; }

  // While it is on, the poses of the latest 3D frames are kept for WaitForPoses.
  void KeepPoses(bool on);
  // The bones as they were solved for the 3D frame with exactly this time stamp. Empty when the
  // tracker has left that frame out, isn't running, or doesn't get to it in time.
  std::optional<std::vector<TrackedBone>> WaitForPoses(double time,
                                                       std::chrono::milliseconds timeout);

  // --- Trajectorizing: for the user interface's thread ---

  // Begins to make a 3D take of a 2D take, -1 for the current one, or of each of them; a run that
  // is under way is cancelled. The reconstruction and this tracker rest until the end. What fails
  // is told to the user. Changes of the current 3D take that weren't saved are lost, so ask first.
  void StartTrajectorize(TrajectorizeProgress& progress, int take,
                         const TrajectorizeOptions& options);
  void StartTrajectorizeAll(TrajectorizeProgress& progress, const TrajectorizeOptions& options);
  // Ends the run at once, if there is one. The take at hand is removed; finished ones stay.
  void CancelTrajectorize();
  bool IsTrajectorizing() const;

 private:
  friend C3DTracker& GetTracker();

  struct FramePoses {
    double time = 0;  // seconds
    std::vector<TrackedBone> bones;
  };

  C3DTracker() = default;

  void StartBatch(std::shared_ptr<TrajectorizeBatch> batch);
  void StopThread();
  void TrackingLoop(C3DMarkerSetStream& frames, C3DTrackStreamArray& takes);
  void TrackMarkers(const C3DMarkerSet& markers);
  void TrackTrajectories(const C3DTrackStreamArray& takes, int frame);
  void FinishFrame(float latency, const C3DMarkerSet* markers, int trajectory_frame);
  void PublishPoses(double time);

  // Under the control lock.
  std::weak_ptr<CSkeleton2> newcomer_;
  std::weak_ptr<CSkeleton2> original_;
  // The thread's own while it runs.
  std::unique_ptr<ModelTracker> models_;
  // For those who ask for frames of their own choice.
  TrajectorySolver trajectory_solver_;

  std::mutex control_lock_;  // one Start or Stop at a time
  std::mutex frame_lock_;    // held while a frame is being worked on, before all other locks
  std::atomic<bool> running_{false};
  std::atomic<bool> paused_{false};
  FrameRate frame_rate_;
  std::atomic<int> tracked_segments_{0};

  std::mutex sender_lock_;
  std::shared_ptr<FrameSender> sender_;  // under its lock

  std::atomic<bool> keeps_poses_{false};
  std::mutex poses_lock_;
  std::condition_variable poses_changed_;
  std::deque<FramePoses> poses_;  // under their lock, oldest first

  std::shared_ptr<TrajectorizeBatch> batch_;  // the last one

  CEvent stop_event_;
  ThreadInfo thread_;
};

// The one tracker.
C3DTracker& GetTracker();

// Keeps the tracker away from the models for as long as it exists, for those who solve frames of
// their own choice.
class TrackerPause {
 public:
  TrackerPause() { GetTracker().SetPaused(true); }
  ~TrackerPause() { GetTracker().SetPaused(was_paused_); }
  TrackerPause(const TrackerPause&) = delete;
  TrackerPause& operator=(const TrackerPause&) = delete;

 private:
  const bool was_paused_ = GetTracker().IsPaused();
};
