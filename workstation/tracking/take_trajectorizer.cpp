#include "workstation/tracking/take_trajectorizer.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <ranges>
#include <utility>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// Three searches, with ten frames from one to the next.
constexpr int kMostFramesUntilFound = 30;

int RateOfTrajectories(int asked, int of_take) {
  if (of_take < 1) of_take = C3DTakeContent::kDefaultFrameRate;
  return asked > 0 ? std::min(asked, of_take) : of_take;
}

}  // namespace

TakeTrajectorizer::TakeTrajectorizer(const C2DTakeBody& take, PointCloudEngine engine,
                                     C3DTrackStreamArray& takes, const TrajectorizeOptions& options)
    : takes_(takes),
      options_(options),
      engine_(std::move(engine)),
      models_(DocHoldSkeletons()),
      tracker_(models_),
      rate_(RateOfTrajectories(options.frame_rate, take.frame_rate)),
      start_time_(take.frames.front()->GetTimeStamp()) {
  NumberFrames(take);
}

// By their times, so that instants which the take lacks stay empty.
void TakeTrajectorizer::NumberFrames(const C2DTakeBody& take) {
  // An hour at 200 frames a second. Only a damaged time lies farther out, and it would ask for all
  // the memory that there is.
  constexpr double kMostEmptyFrames = 720'000;
  const double latest = static_cast<double>(take.frames.size()) + kMostEmptyFrames;

  struct Nearest {
    size_t frame = 0;
    double distance = 0;  // from the instant, in frames
  };
  std::map<int, Nearest> instants;
  int number = -1;
  for (const auto& points : take.frames) {
    const double exact = (double{points->GetTimeStamp()} - start_time_) * rate_;
    if (!(exact >= 0 && exact < latest)) continue;
    // The times of an external signal's frames tremble, and its rate is seldom quite the take's.
    // Between two instants they would fall to either side by chance, so a frame belongs to the next
    // one until it is clearly off.
    constexpr double kClearlyOff = 0.75;  // instants
    const int next = number + 1;
    const bool is_next = rate_ >= take.frame_rate && std::abs(exact - next) < kClearlyOff;
    number = is_next ? next : static_cast<int>(std::lround(exact));
    const Nearest candidate{frames_.size(), std::abs(exact - number)};
    Nearest& nearest = instants.try_emplace(number, candidate).first->second;
    if (candidate.distance < nearest.distance) nearest = candidate;
    frames_.push_back({points});
  }
  for (const auto& [instant, nearest] : instants) {
    frames_[nearest.frame].number = instant;
    frame_count_ = instant + 1;
  }
}

int TakeTrajectorizer::GetStepCount() const {
  const int fills = options_.fill_gaps ? takes_.GetTakeTrackCount(-1) : 0;
  return static_cast<int>(frames_.size()) + 1 + fills;
}

void TakeTrajectorizer::Step(int step) {
  const auto frame_steps = static_cast<int>(frames_.size());
  if (step < frame_steps) {
    TrackFrame(frames_[step]);
  } else if (step == frame_steps) {
    TidyUp();
  } else {
    FillGaps(*takes_.GetTrackStream(step - frame_steps - 1));
  }
}

void TakeTrajectorizer::TrackFrame(const Frame& frame) {
  tracker_.Track(*engine_.Reconstruct(*frame.points));
  ++frames_since_recorded_;
  if (frame.number < 0) return;
  const float time = frame.points->GetTimeStamp();
  for (const auto& model : models_) {
    if (!model->IsEnabled()) continue;
    takes_.AddFrame(frame.number, time, *model);
    const int tracked_frames = model->GetRootBone()->tracked_frames;
    if (tracked_frames > 0 && tracked_frames <= frames_since_recorded_) LabelFramesBefore(*model);
  }
  const std::shared_ptr<C3DMarkerSet> unlabeled = tracker_.GetUnlabeledMarkers();
  takes_.AddUnlabeledFrame(frame.number, time, *unlabeled, options_.distance, false);
  takes_.SetFrameTimecode(frame.number, frame.points->GetTimecode());
  unlabeled_.emplace_back(frame.number, unlabeled);
  if (std::ssize(unlabeled_) > kMostFramesUntilFound) unlabeled_.pop_front();
  frames_since_recorded_ = 0;
}

// Whoever comes in is found some frames later, because searches are dear and some of them want to
// be repeated. Markers keep their ids, so they tell where he was until then.
void TakeTrajectorizer::LabelFramesBefore(CSkeleton2& model) {
  for (int marker = 0; marker < model.GetMarkerCount(); ++marker) {
    const C3DMarker* const seen = model.GetMarker(marker)->GetAssignedMarker();
    if (seen == nullptr) continue;
    for (const auto& [frame, markers] : unlabeled_ | std::views::reverse) {
      const auto earlier = markers->FindById(seen->GetId());
      if (earlier == nullptr) break;
      if (!takes_.LabelSample(frame, earlier->position, model, marker)) break;
    }
  }
}

void TakeTrajectorizer::TidyUp() {
  std::lock_guard guard(takes_.GetLock());
  takes_.RebuildAllSegments();
  takes_.ApplyToUnlabeled(options_.shortest_run);
  takes_.MergeUnlabeledTracks(1);
  if (options_.fill_gaps) takes_.RebuildAllSegments();
  takes_.SetFrameRate(rate_);
}

void TakeTrajectorizer::FillGaps(C3DTrackStream& track) const {
  constexpr int kMargin = 10;  // frames at both ends, where models are still being found or lost
  constexpr int kShortestByModel = 4;
  constexpr int kCubicReach = 5;
  const std::vector<TrackGap> gaps = track.GetSegments();  // filling takes them off the list
  for (const TrackGap& gap : gaps | std::views::reverse) {
    const bool is_inside = gap.start > kMargin && gap.End() < track.GetCount() - kMargin;
    if (!is_inside || gap.length > options_.maximum_gap) continue;
    std::lock_guard guard(takes_.GetLock());
    if (gap.length >= kShortestByModel) {
      track.FillGap(gap.start, options_.maximum_gap, GapFill::kByModel);
    } else {
      track.FillGap(gap.start, kCubicReach, GapFill::kCubic);
    }
  }
}
