#include "workstation/tracking/trajectorize_batch.h"

#include <algorithm>
#include <filesystem>
#include <new>
#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/base/render_pause.h"
#include "workstation/base/safe_file.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/take_trajectorizer.h"
#include "workstation/tracking/tracker.h"

namespace {

// Beside the 2D take; for one that has no file yet, where that will be.
std::string TrajectoriesPathOf(int take_2d) {
  std::string name = DocGet2DTakeFilePath(take_2d);
  if (name.empty()) name = FileNameFromTitle(DocGet2DTakeTitle(take_2d));
  if (name.empty()) name = "untitled";
  std::filesystem::path path = TakeFilePath(name);
  if (CaselessStringEqual(path.extension().string(), ".pt2")) path.replace_extension();
  return path.string() + ".pt3";
}

// That of the 2D take. Behind it stands a counter, as in the name of the file, where other
// trajectories are called so.
std::string TrajectoriesTitleOf(int take_2d) {
  const std::string title = DocGet2DTakeTitle(take_2d);
  const auto is_taken = [](const std::string& wanted) {
    int take = DocGet3DTakeCount(true) - 1;
    while (take >= 0 && DocGet3DTakeTitle(take) != wanted) --take;
    return take >= 0;
  };
  std::string free_title = title;
  for (int counter = 1; !title.empty() && is_taken(free_title); ++counter) {
    free_title = Format("%s(%d)", title.c_str(), counter);
  }
  return free_title;
}

// What a recording or memory holds needs no file.
bool IsFileMissing(const C2DStreamManager& takes, int take) {
  const bool is_in_memory =
      take == takes.GetCurrentTake() && !takes.GetCurrentStream().IsEmpty() && takes.IsPlaying();
  const std::string path = TakeFilePath(takes.GetTakeFilePath(take));
  std::error_code error;
  return !is_in_memory && !takes.HasUnsavedRecording(take) && !path.empty() &&
         !std::filesystem::exists(path, error);
}

void ShowChangedTakes() {
  NoteChange(Change::kTakes);
  Host& host = GetHost();
  host.SendMessage(HostMessage::kRefreshTakes);
  host.RefreshTimeline();
}

}  // namespace

TrajectorizeBatch::TrajectorizeBatch(TrajectorizeProgress& progress, int first_take, int end_take,
                                     const TrajectorizeOptions& options)
    : progress_(progress),
      options_(options),
      takes_(CurrentDocument().Get3DTakes()),
      next_take_(first_take),
      end_take_(end_take) {}

TrajectorizeBatch::~TrajectorizeBatch() { thread_.StopThread(); }

void TrajectorizeBatch::Start() {
  const bool has_takes = next_take_ >= 0 && next_take_ < end_take_ && takes_ != nullptr &&
                         end_take_ <= DocGet2DTakeCount();
  if (CamerasRunning || !has_takes) {
    is_over_ = true;
    GetHost().ShowMessage(has_takes ? "No take can be trajectorized while the cameras run."
                                    : "There is no 2D take to trajectorize.");
    progress_.OnProgress(ProgressMessage::kDone, 0, 0);
    return;
  }
  restarts_tracker_ = GetTracker().IsRunning();
  GetTracker().Stop();
  Post([this] { BeginNextTake(); });
}

void TrajectorizeBatch::Cancel() {
  if (is_over_) return;
  if (work_ != nullptr) DiscardTake();
  has_failed_ = true;
  End();
}

// What is still on its way when the batch is over comes to nothing.
void TrajectorizeBatch::Post(std::function<void()> function) {
  progress_.Post([weak = weak_from_this(), function = std::move(function)] {
    const std::shared_ptr<TrajectorizeBatch> batch = weak.lock();
    if (batch != nullptr && !batch->is_over_) function();
  });
}

void TrajectorizeBatch::BeginNextTake() {
  if (next_take_ == end_take_) return End();
  take_ = next_take_++;
  if (!OpenTake()) return;

  const int step_count = work_->GetStepCount();
  Post([=, this] { progress_.OnProgress(ProgressMessage::kRange, 0, step_count); });
  if (!thread_.StartThread(
          [=, this](ThreadInfo& thread) { WorkThroughTake(thread, step_count); })) {
    GiveUpTake("the system has no thread to spare");
  }
}

bool TrajectorizeBatch::OpenTake() {
  C2DStreamManager& takes_2d = *CurrentDocument().Get2DTakes();
  if (IsFileMissing(takes_2d, take_)) {  // perhaps with all others, when their drive is away
    LeaveOut(TakeFilePath(DocGet2DTakeFilePath(take_)), "its file wasn't found");
    return false;
  }
  DocPlayInEditMode(PlayedData::k2D);
  std::string problem;
  takes_2d.LoadTake(take_, &problem);
  if (is_over_) return false;
  if (!problem.empty()) remarks_.Add(problem);
  if (!problem.empty() && takes_2d.GetTakeStream().IsEmpty()) {
    has_failed_ = true;
    Post([this] { BeginNextTake(); });
    return false;
  }
  SetSynchronisationState(takes_2d.GetFrameIdSync());
  CReconstruct3D::Stop();  // Loading a take starts it.

  const C2DTakeBody take = takes_2d.GetTakeStream().GetTake();
  PointCloudEngine engine;
  engine.SetCameras(GetActiveCameraParams());
  if (take.frames.empty() || !engine.HasCalibratedCameras()) {
    GiveUpTake(take.frames.empty() ? "it has no frames" : "its cameras have no calibration");
    return false;
  }
  work_ = std::make_unique<TakeTrajectorizer>(take, std::move(engine), *takes_, options_);
  const std::string title = TrajectoriesTitleOf(take_);
  takes_->ProcessTake(true, work_->GetStartTime(), work_->GetFrameCount());
  if (!title.empty()) takes_->SetTakeName(-1, title);
  takes_->SetTakeNotes(-1, DocGet2DTakeComments(take_));
  return true;
}

// On the batch's thread.
void TrajectorizeBatch::WorkThroughTake(ThreadInfo& thread, int step_count) {
  constexpr int kReports = 200;  // for each take: as many as a progress bar can show
  const int steps_between_reports = std::max(step_count / kReports, 1);
  const auto report = [this](int position) {
    Post([=, this] { progress_.OnProgress(ProgressMessage::kPosition, take_, position); });
  };
  try {
    for (int step = 0; step < step_count; ++step) {
      if (thread.StopRequested()) return;
      if (step % steps_between_reports == 0) report(step);
      work_->Step(step);
    }
    report(step_count);
    Post([this] { CloseTake(); });
  } catch (const std::bad_alloc&) {
    Post([this] { GiveUpTake("there isn't enough memory"); });
  }
}

void TrajectorizeBatch::CloseTake() {
  thread_.StopThread();
  if (takes_->GetTakeTrackCount(-1) == 0 && takes_->GetUnlabeledCount() == 0) {
    return GiveUpTake("it shows no markers");
  }
  work_.reset();
  takes_->ProcessTake(false);
  has_made_take_ = true;
  CurrentDocument().SetModifiedFlag(true);
  if (options_.save && !DocSave3DTake(takes_->GetCurrentTake(), TrajectoriesPathOf(take_))) {
    // The next take would push this one out of the memory, which is the only place that has it.
    has_failed_ = true;
    next_take_ = end_take_;
  }
  if (is_over_) return;
  DocSetPlaybackTime(0);
  ShowChangedTakes();
  Post([this] { BeginNextTake(); });
}

void TrajectorizeBatch::GiveUpTake(const std::string& why) {
  if (work_ != nullptr) DiscardTake();
  LeaveOut(DocGet2DTakeTitle(take_), why);
}

// The batch goes on with the next one. The user is told at its end: whoever has left it alone with
// many takes doesn't find it waiting for an answer.
void TrajectorizeBatch::LeaveOut(const std::string& name, const std::string& why) {
  has_failed_ = true;
  remarks_.Add("\"" + name + "\" can't be trajectorized: " + why + ".");
  Post([this] { BeginNextTake(); });
}

void TrajectorizeBatch::DiscardTake() {
  thread_.StopThread();
  work_.reset();
  const bool was_paused = RenderPaused.exchange(true);
  takes_->RemoveCurrentTake();
  RenderPaused = was_paused;
  DocPlay(PlayedData::k2D);
  takes_->SelectTake(takes_->GetCurrentTake());  // which had to make room
  ShowChangedTakes();
}

void TrajectorizeBatch::End() {
  is_over_ = true;
  if (has_made_take_) {
    DocPlay(PlayedData::k3D);  // A later take may have been given up.
    DocFollowPlayedTake();
    ShowChangedTakes();
  }
  if (DocIsCalibrated()) CReconstruct3D::Start();
  if (restarts_tracker_) GetTracker().Start();
  if (!remarks_.IsEmpty()) GetHost().ShowMessage(remarks_.GetLines().substr(1));
  progress_.OnProgress(ProgressMessage::kDone, has_failed_ ? 0 : 1, 0);
}
