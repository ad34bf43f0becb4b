/*
 * Runs a thread that solves the models whenever a marker frame or a shown trajectory frame is
 * announced, and passes the outcome to the display, the frame sender and those waiting for poses.
 * Start builds a fresh ModelTracker for the thread, and StopThread takes it away once the thread
 * has ended. Requests for single frames go through a solver of their own, so they don't depend on
 * the thread. Trajectorizing is left to a batch, which stops this tracker while it works.
 */
#include "workstation/tracking/tracker.h"

#include <algorithm>
#include <array>
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/tracking/frame_sender.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/tracking/trajectorize_batch.h"

C3DTracker& GetTracker() {
  static C3DTracker tracker;
  return tracker;
}

C3DTracker::~C3DTracker() { StopThread(); }

void C3DTracker::Start() {
  // The thread would solve the very models whose markers the batch is recording.
  if (IsTrajectorizing()) return batch_->StartTrackerAtEnd();
  std::lock_guard guard(control_lock_);
  StopThread();
  C3DMarkerSetStream* const frames = CurrentDocument().Get3DFrames();
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (frames == nullptr || takes == nullptr) return;

  std::vector<std::shared_ptr<CSkeleton2>> models = DocHoldSkeletons();
  // Held as a shared pointer from here, so that the newcomer can't vanish between the check and
  // its use.
  const std::shared_ptr<CSkeleton2> newcomer = newcomer_.lock();
  if (newcomer != nullptr) std::erase(models, original_.lock());  // which may fit better
  models_ = std::make_unique<ModelTracker>(std::move(models), newcomer);

  // A take may stand still, and the models belong on its frame. A live frame is old by now.
  frames->GetNewFrames().Clear();
  takes->ForgetShownFrames();
  if (CurrentAppMode == AppMode::kEdit) {
    if (const auto current = frames->GetFrame()) frames->GetNewFrames().Add(current);
    frames->GetNewFrameEvent().Set();
    takes->ShowFrameAnew();
  }
  // StopThread has left this event set, and the new loop would return at once if it stayed so.
  stop_event_.Reset();
  running_ = thread_.StartThread([this, frames, takes](ThreadInfo& thread) {
    thread.SetHighPropriority();  // whoever records frames comes first
    TrackingLoop(*frames, *takes);
  });
  ShowStatus(StatusPane::kTracking, running_ ? 1 : 0);
}

void C3DTracker::Stop() {
  std::lock_guard guard(control_lock_);
  StopThread();
  ShowStatus(StatusPane::kTracking, 0);
}

void C3DTracker::SetNewcomer(const std::shared_ptr<CSkeleton2>& newcomer,
                             const std::shared_ptr<CSkeleton2>& original) {
  std::lock_guard guard(control_lock_);
  newcomer_ = newcomer;
  original_ = original;
}

// The order matters: the request and the event wake the loop wherever it is, and the models may go
// only after the thread has ended. Start calls this first too, so it must also work when no thread
// runs.
void C3DTracker::StopThread() {
  thread_.RequestStop();
  stop_event_.Set();
  thread_.StopThread();
  models_.reset();
  tracked_segments_ = 0;
  {
    // Changed under the lock so that a waiter in WaitForPoses can't miss it between its check and
    // falling asleep. Once notified, it finds no poses and returns empty.
    std::lock_guard guard(poses_lock_);
    running_ = false;
    poses_.clear();
  }
  poses_changed_.notify_all();
}

void C3DTracker::SetPaused(bool paused) {
  paused_ = paused;
  // The loop reads the flag while it holds this lock. Having had the lock once after setting the
  // flag, the caller knows that no frame is being solved and that later ones will see the pause.
  if (paused) std::lock_guard wait_for_frame(frame_lock_);
}

void C3DTracker::TrackingLoop(C3DMarkerSetStream& frames, C3DTrackStreamArray& takes) {
  CEvent* const frame_event = &frames.GetNewFrameEvent();
  CEvent* const trajectory_event = &takes.GetTrackChangeEvent();
  const std::array events = {&stop_event_, trajectory_event, frame_event};
  while (!thread_.StopRequested()) {
    CEvent* const event = events[*WaitForAny(events)];
    if (event == &stop_event_) return;

    std::lock_guard guard(frame_lock_);
    // While trajectories are played, the 2D take may be reconstructed alongside.
    const bool plays_trajectories = takes.IsActive();
    if (event == frame_event) {
      // Frames are taken from the queue even when they won't be solved, so none pile up during a
      // pause. An empty queue skips the Set below, which lets the loop sleep; otherwise it comes
      // round again for the next frame.
      const std::shared_ptr<C3DMarkerSet> markers = frames.GetNewFrames().Take();
      if (markers == nullptr) continue;
      if (!plays_trajectories && !paused_) TrackMarkers(*markers);
    } else {
      const std::optional<int> frame = takes.TakeShownFrame();
      if (!frame) continue;
      if (plays_trajectories && !paused_) TrackTrajectories(takes, *frame);
    }
    event->Set();  // Others may wait, but whoever wants the thread to stop comes first.
  }
}

void C3DTracker::TrackMarkers(const C3DMarkerSet& markers) {
  models_->Track(markers);
  std::chrono::duration<float> latency{0};
  // Frames without an arrival time are reported with a latency of 0.
  if (markers.arrival) latency = std::chrono::steady_clock::now() - *markers.arrival;
  FinishFrame(latency.count(), &markers, -1);
  if (keeps_poses_) PublishPoses(markers.GetTimeStamp());
}

// Publishes no poses, so WaitForPoses knows marker frames only.
void C3DTracker::TrackTrajectories(const C3DTrackStreamArray& takes, int frame) {
  models_->TrackTrajectories(takes, frame);
  FinishFrame(0, nullptr, frame);
}

void C3DTracker::FinishFrame(float latency, const C3DMarkerSet* markers, int trajectory_frame) {
  tracked_segments_ = models_->GetTrackedSegmentCount();
  if (TrackingRateCounting != 0) frame_rate_.CountFrame();
  std::shared_ptr<FrameSender> sender;
  {
    std::lock_guard guard(sender_lock_);
    // Copied so that sending happens outside the lock: SetFrameSender needn't wait for it, and the
    // sender lives until it is done.
    sender = sender_;
  }
  if (sender != nullptr) sender->SendStreamingFrame(latency, markers, trajectory_frame);
}

void C3DTracker::SetFrameSender(std::shared_ptr<FrameSender> sender) {
  std::lock_guard guard(sender_lock_);
  // The swap leaves the former sender in the parameter, which outlives the guard, so it isn't
  // destroyed under the lock.
  sender_.swap(sender);
}

void C3DTracker::SolveSkeletonsAtFrame(int frame, int /*mode*/) {
  if (const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes()) {
    trajectory_solver_.Solve(DocHoldSkeletons(), *takes, frame);
  }
}

void C3DTracker::SolveModelAtFrame(CModel& model, int frame) {
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return;
  for (const auto& candidate : DocHoldSkeletons()) {
    // Solves a list of one. A model that the document doesn't hold matches nothing and is left
    // alone.
    if (candidate.get() == &model) trajectory_solver_.Solve({&candidate, 1}, *takes, frame);
  }
}

// --- Trajectorizing ---

void C3DTracker::StartTrajectorize(TrajectorizeProgress& progress, int take,
                                   const TrajectorizeOptions& options) {
  if (take == -1) take = DocGet2DCurrentTakeIndex();
  // The end is exclusive: take 3 gives the range from 3 to 4.
  StartBatch(std::make_shared<TrajectorizeBatch>(progress, take, take + 1, options));
}

void C3DTracker::StartTrajectorizeAll(TrajectorizeProgress& progress,
                                      const TrajectorizeOptions& options) {
  StartBatch(std::make_shared<TrajectorizeBatch>(progress, 0, DocGet2DTakeCount(), options));
}

void C3DTracker::StartBatch(std::shared_ptr<TrajectorizeBatch> batch) {
  CancelTrajectorize();
  // Must be kept here, since the functions that the batch posts hold it only weakly and do nothing
  // once it is gone.
  batch_ = batch;
  batch->Start();
}

void C3DTracker::CancelTrajectorize() {
  // The member is emptied first, so IsTrajectorizing is already false when the ending batch starts
  // the tracker again. The local pointer keeps the batch alive meanwhile.
  if (const auto batch = std::exchange(batch_, nullptr)) batch->Cancel();
}

bool C3DTracker::IsTrajectorizing() const { return batch_ != nullptr && !batch_->IsOver(); }

// --- Poses of single frames ---

void C3DTracker::KeepPoses(bool on) { keeps_poses_ = on; }

void C3DTracker::PublishPoses(double time) {
  FramePoses poses{time, models_->GetBones()};
  {
    std::lock_guard guard(poses_lock_);
    // The clock has begun anew, or a take was wound back.
    if (!poses_.empty() && time <= poses_.back().time) poses_.clear();
    if (poses_.size() == C3DMarkerSetStream::kRingLength) poses_.pop_front();
    poses_.push_back(std::move(poses));
  }
  poses_changed_.notify_all();
}

std::optional<std::vector<TrackedBone>> C3DTracker::WaitForPoses(
    double time, std::chrono::milliseconds timeout) {
  std::unique_lock guard(poses_lock_);
  // A later frame ends the wait too: if 2.0 is wanted and 2.1 is there without it, 2.0 was left
  // out and the answer is empty at once.
  poses_changed_.wait_for(
      guard, timeout, [&] { return !running_ || (!poses_.empty() && poses_.back().time >= time); });
  const auto found = std::ranges::find(poses_, time, &FramePoses::time);
  if (found == poses_.end()) return {};
  // Copied while the lock is held, as the thread may drop this entry afterwards.
  return found->bones;
}
