#include "workstation/tracking/take_trajectorizer.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <ranges>
#include <utility>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/data/trajectories/take_samples.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// Somebody who stands close to others is often found only when they have moved apart. What comes
// before that is forgotten, or a long take would ask for much memory.
constexpr int kMostFramesUntilFound = 240;

int RateOf(const C2DTakeBody& take) {
  return take.frame_rate > 0 ? take.frame_rate : C3DTakeContent::kDefaultFrameRate;
}

// On the way from one frame to another, at most so many frames apart, which have the marker.
std::optional<C3DTrack> SampleBetween(const C3DTrackStream& track,
                                      const TakeSamples::Instant& instant, int longest) {
  int from = instant.before;
  int to = instant.after;
  while (!track.HasTrack(from) && to - from < longest) --from;
  while (!track.HasTrack(to) && to - from < longest) ++to;
  if (!track.HasTrack(from) || !track.HasTrack(to)) return {};
  const float way = static_cast<float>(instant.before - from) + instant.fraction;
  C3DTrack sample = *track.GetTrack(from);
  track.Interpolate(sample, from, to, from < to ? way / static_cast<float>(to - from) : 0);
  sample.camera_mask = track.GetTrack(from)->camera_mask;
  return sample;
}

void Resample(C3DTrackStream& track, const TakeSamples& samples, int longest) {
  std::vector<std::optional<C3DTrack>> resampled;
  for (int i = 0; i < samples.GetCount(); ++i) {
    resampled.push_back(SampleBetween(track, samples.GetAt(i), longest));
  }
  track.ClearSamples();
  for (int i = 0; i < samples.GetCount(); ++i) {
    if (resampled[i]) track.SetAtGrow(i, resampled[i]);
  }
}

}  // namespace

TakeTrajectorizer::TakeTrajectorizer(const C2DTakeBody& take, PointCloudEngine engine,
                                     C3DTrackStreamArray& takes, const TrajectorizeOptions& options)
    : takes_(takes),
      options_(options),
      engine_(std::move(engine)),
      models_(DocHoldSkeletons()),
      tracker_(models_),
      take_rate_(RateOf(take)),
      rate_(options.frame_rate > 0 ? std::min(options.frame_rate, take_rate_) : take_rate_),
      start_time_(take.frames.front()->GetTimeStamp()) {
  // They are counted in frames of the trajectories.
  for (int* const frames : {&options_.maximum_gap, &options_.shortest_run}) {
    constexpr double kMost = 1e9;  // a damaged take may have any rate
    *frames = static_cast<int>(std::min(1.0 * *frames * take_rate_ / rate_, kMost));
  }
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
    const double exact = (double{points->GetTimeStamp()} - start_time_) * take_rate_;
    if (!(exact >= 0 && exact < latest)) continue;
    // The times of an external signal's frames tremble, and its rate is seldom quite the take's.
    // Between two instants they would fall to either side by chance, so a frame belongs to the next
    // one until it is clearly off.
    constexpr double kClearlyOff = 0.75;  // instants
    const int next = number + 1;
    const bool is_next = std::abs(exact - next) < kClearlyOff;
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
  return static_cast<int>(frames_.size()) + 1 + fills + 1;
}

void TakeTrajectorizer::Step(int step) {
  const auto frame_steps = static_cast<int>(frames_.size());
  if (step < frame_steps) {
    TrackFrame(frames_[step]);
  } else if (step == frame_steps) {
    TidyUp();
  } else if (step < GetStepCount() - 1) {
    FillGaps(*takes_.GetTrackStream(step - frame_steps - 1));
  } else {
    BringToRate();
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
  takes_.SetFrameRate(take_rate_);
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

// The last step, so that those before have all that was filmed. Instants lie between two frames
// unless one rate is a multiple of the other; with the nearest frame in their place, fast hands and
// feet would tremble by a centimetre. What is missing for no longer than from one instant to the
// next is crossed.
void TakeTrajectorizer::BringToRate() {
  std::lock_guard guard(takes_.GetLock());
  if (rate_ != take_rate_ && takes_.GetTakeFrameCount(-1) > 0) {
    const TakeSamples samples(takes_, {.frame_rate = rate_});
    const int longest = (take_rate_ - 1) / rate_ + 1;
    for (int i = 0; C3DTrackStream* const track = takes_.GetTrackStream(i); ++i) {
      Resample(*track, samples, longest);
    }
    // Behind a longer gap an unlabelled trajectory may go on with another marker.
    const int same_marker = std::min(longest, C3DTrackStreamArray::kSilence - 1);
    for (int i = 0; C3DTrackStream* const track = takes_.GetUnlabeledTrack(i); ++i) {
      Resample(*track, samples, same_marker);
    }
    frame_count_ = samples.GetCount();
    takes_.SetTakeLength(frame_count_);
    takes_.SetFrameRate(rate_);
  }
  for (const Frame& frame : frames_) {
    if (frame.number < 0) continue;
    // Each instant has that of the frame that it lies on or behind.
    const int64_t instant = (int64_t{frame.number} * rate_ + take_rate_ - 1) / take_rate_;
    const bool is_latest = instant * take_rate_ / rate_ == frame.number;
    if (is_latest && instant < frame_count_) {
      takes_.SetFrameTimecode(static_cast<int>(instant), frame.points->GetTimecode());
    }
  }
}
