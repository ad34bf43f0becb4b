#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/scene/model.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"

namespace {

// Those whose markers trajectories can belong to.
std::vector<std::shared_ptr<CModel>> BindableModels() {
  auto models = DocHoldModels();
  std::erase_if(models, [](const auto& model) {
    return !model->IsEnabled() || model->GetTypeCode() == SceneItemType::kSkinnedMesh;
  });
  return models;
}

bool IsNamedAfter(const C3DTrackStream& track, const CModel& model) {
  return !track.GetModelName().empty() && model.GetName() == track.GetModelName() &&
         model.GetTypeCode() != SceneItemType::kSkinnedMesh;
}

// Also after one that is switched off.
bool IsNamedAfterAny(const C3DTrackStream& track) {
  return std::ranges::any_of(DocHoldModels(),
                             [&](const auto& model) { return IsNamedAfter(track, *model); });
}

std::vector<CVector3> CameraPositions() {
  std::vector<CVector3> positions;
  for (int i = 0; i < DocGetCameraCount(); ++i) {
    const auto camera = DocGetCamera(i);
    positions.push_back(camera ? camera->Shown().position : CVector3{});
  }
  return positions;
}

// Puts a model's markers where its recording options want them.
class RecordedPlace {
 public:
  explicit RecordedPlace(const CModel& model)
      : options_(model.GetRecordingOptions()), root_(model.GetRootPosition()) {
    if (options_.local_frame) to_local_ = model.GetRootMatrix().Inverse() * options_.matrix;
  }

  CVector3 Of(const CVector3& position) const {
    return options_.local_frame ? InLocalFrame(position) : InWorld(position);
  }

 private:
  CVector3 InLocalFrame(const CVector3& position) const {
    CVector3 place = TransformPoint(position, to_local_);
    const bool everywhere = options_.offset_mode == 0;
    if (everywhere || options_.offset_mode == 1) place.y += root_.y;
    if (everywhere || options_.offset_mode == 2) {
      place.x += root_.x;
      place.z += root_.z;
    }
    return place;
  }

  CVector3 InWorld(const CVector3& position) const {
    const CVector3 moved = position - root_ + options_.offset;
    switch (options_.offset_mode) {
      case 1:
        return {moved.x, position.y, moved.z};
      case 2:
        return {position.x, moved.y, position.z};
      case 3:
        return moved;
      default:
        return position;
    }
  }

  ModelRecordingOptions options_;
  CVector3 root_;
  CMatrix4 to_local_;
};

// Whether the trajectory has no sample at the frame nor at the four next to it on either side that
// counts.
bool IsSilentAround(const C3DTrackStream& track, int frame, bool forward) {
  for (int i = 0; i < C3DTrackStreamArray::kSilence; ++i) {
    if (track.HasTrack(frame - i) || (forward && track.HasTrack(frame + i))) return false;
  }
  return true;
}

// Where the trajectory's marker would have got by the frame, had it kept the speed that it had when
// it was seen so many frames ago, which it must have been.
CVector3 PlaceOnCourse(const C3DTrackStream& track, int frame, int pause, bool forward) {
  const int step = forward ? 1 : -1;
  const CVector3& last = track.GetTrack(frame + step * pause)->position;
  const C3DTrack* const before = track.GetTrack(frame + step * (pause + 1));
  return before != nullptr ? last + (last - before->position) * static_cast<float>(pause) : last;
}

// The squared distance of the nearest frame's sample; beyond the limit when that is, or when there
// is none. While frames are lost, a marker can get to where its neighbour was.
float DistanceToTrack(const C3DTrackStream& track, int frame, const CVector3& position,
                      float squared_limit, bool forward) {
  constexpr int kLongestPause = 5;
  for (int i = 1; i <= kLongestPause; ++i) {
    const C3DTrack* sample = track.GetTrack(forward ? frame + i : frame - i);
    if (!sample) continue;
    const CVector3 place = i > 1 ? PlaceOnCourse(track, frame, i, forward) : sample->position;
    const float distance = (place - position).SquaredLength();
    if (distance <= squared_limit) return distance;
    break;
  }
  return std::numeric_limits<float>::infinity();
}

// How many frames ago the trajectory's marker was seen. Empty when that was too long ago to tell
// where it is.
std::optional<int> FindPause(const C3DTrackStream& track, int frame, bool forward) {
  constexpr int kLongestPause = 30;
  for (int pause = 1; pause <= kLongestPause; ++pause) {
    if (track.HasTrack(forward ? frame + pause : frame - pause)) return pause;
  }
  return {};
}

// How far the position is from the trajectory's course. Empty when the marker would have strayed
// by more than the distance for each frame since it was last seen.
std::optional<float> DistanceToCourse(const C3DTrackStream& track, int frame,
                                      const CVector3& position, float max_distance, bool forward) {
  const std::optional<int> pause = FindPause(track, frame, forward);
  if (!pause) return {};
  const float distance = Distance(PlaceOnCourse(track, frame, *pause, forward), position);
  const float limit = max_distance * static_cast<float>(*pause);
  return distance <= limit ? std::optional(distance) : std::nullopt;
}

// Whether a marker with the id of the trajectory's last one may be the same. Whoever numbers them
// anew in each frame would mix them up.
bool IsPlausible(const C3DTrackStream& track, int frame, const C3DTrack& sample, bool forward) {
  constexpr float kFastest = 12;      // metres per second
  constexpr float kAtAnyRate = 0.1F;  // metres
  const std::optional<int> pause = FindPause(track, frame, forward);
  if (!pause) return false;
  const C3DTrack& last = *track.GetTrack(forward ? frame + *pause : frame - *pause);
  const float limit = std::max(kAtAnyRate, kFastest * std::abs(sample.time - last.time));
  return Distance(PlaceOnCourse(track, frame, *pause, forward), sample.position) <= limit;
}

int CountSamples(const C3DTrackStream& track) {
  int count = 0;
  for (int frame = 0; frame < track.GetCount(); ++frame) count += track.HasTrack(frame) ? 1 : 0;
  return count;
}

}  // namespace

bool C3DTrackStreamArray::ProcessTake(bool on, float start_time, int frame_count) {
  if (on) {
    OpenTake(start_time, frame_count);
  } else {
    RebuildAllSegments();
  }
  active_ = true;
  recording_ = on;
  return on;
}

void C3DTrackStreamArray::OpenTake(float start_time, int frame_count) {
  NewTake();
  recorded_ids_.clear();
  missed_places_.clear();
  for (const auto& model : DocHoldModels()) {
    model->ClearAssignedMarkers();
    for (int i = 0; model->IsEnabled() && i < model->GetMarkerCount(); ++i) {
      const ModelMarker* marker = model->GetMarker(i);
      AppendToCurrentTake(std::make_unique<C3DTrackStream>(model->GetId(), model->GetName(),
                                                           marker->GetId(), marker->GetName()));
    }
  }
  BindTakeModels();
  std::vector<CVector3> cameras = CameraPositions();

  std::lock_guard guard(lock_);
  C3DTakeContent& take = FindTake(-1)->content;
  take.start_time = start_time;
  take.camera_positions = std::move(cameras);
  if (frame_count > 0) SetTakeLength(frame_count);
}

int C3DTrackStreamArray::AppendToCurrentTake(std::unique_ptr<C3DTrackStream> track) {
  if (current_take_ < 0) NewTake();
  std::lock_guard guard(lock_);
  FindTake(-1)->content.tracks.push_back(std::move(track));
  return GetTakeFirstTrack(-1) + GetTakeTrackCount(-1) - 1;
}

void C3DTrackStreamArray::SetTakeLength(int frames) {
  Take* take = FindTake(-1);
  if (!take) return;
  std::lock_guard guard(lock_);
  for (const auto& track : take->content.tracks) track->SetCount(frames);
  take->content.length = std::max(frames, 0);
}

// From the start of the take, in seconds.
float C3DTrackStreamArray::TakeTime(float time) const {
  return std::max(time - Current().start_time, 0.0F);
}

int C3DTrackStreamArray::AddFrame(int frame, float time, CModel& model) {
  if (!recording_ || frame < 0) return 0;
  {
    std::lock_guard guard(lock_);
    int& length = FindTake(-1)->content.length;
    const RecordedPlace place(model);
    const float sample_time = TakeTime(time);
    const ModelBone* const root = model.GetRootBone();
    const bool is_tracked = root != nullptr && root->GetSolvedCount() > 0;
    for (int i = 0; C3DTrackStream * track : GetTracksOf(model)) {
      const ModelMarker* marker = model.GetMarker(i++);
      if (!track || !marker) continue;
      length = std::max(length, frame + 1);
      CVector3 solved;
      if (const C3DMarker* seen = marker->GetAssignedMarker()) {
        track->SetAtGrow(frame, C3DTrack(sample_time, place.Of(seen->position), seen->camera_mask));
      } else if (marker->GetSolvedPosition(solved)) {
        track->SetAtGrow(frame, C3DTrack(sample_time, solved));
      } else {
        if (is_tracked) missed_places_[track] = marker->GetWorldPosition();
        continue;
      }
      track->SetCurrentFrame(frame);
    }
  }
  BumpReaders();
  return Current().length;
}

int C3DTrackStreamArray::AddUnlabeledFrame(int frame, float time, const C3DMarkerSet& markers,
                                           float max_distance, bool forward) {
  if (!recording_ || frame < 0 || markers.GetCount() == 0) return 0;
  std::lock_guard guard(lock_);
  std::unordered_map<int32_t, C3DTrackStream*> known;
  ForEachTrack([&](C3DTrackStream& track) {
    const auto last = recorded_ids_.find(&track);
    if (last != recorded_ids_.end() && !track.HasTrack(frame)) known.emplace(last->second, &track);
  });
  recorded_ids_.clear();
  const float sample_time = TakeTime(time);
  const auto record = [&](C3DTrackStream& track, const C3DMarker& marker) {
    track.SetAtGrow(frame, C3DTrack(sample_time, marker));
    if (marker.GetId() > 0) recorded_ids_[&track] = marker.GetId();
  };

  std::vector<const C3DMarker*> others;
  for (const auto& marker : markers.GetAll()) {
    const auto own = known.find(marker->GetId());
    if (own != known.end() && MayContinue(*own->second, marker->position) &&
        IsPlausible(*own->second, frame, C3DTrack(sample_time, *marker), forward)) {
      record(*own->second, *marker);
      known.erase(own);
    } else {
      others.push_back(marker.get());
    }
  }
  for (const C3DMarker* marker : others) {
    record(FindTrackToContinue(frame, marker->position, max_distance, forward), *marker);
  }
  missed_places_.clear();
  return GetUnlabeledCount();
}

// People who touch lose markers to each other's trajectories, and one would carry the other's away.
bool C3DTrackStreamArray::MayContinue(const C3DTrackStream& track, const CVector3& position) const {
  constexpr float kFarthest = 0.08F;  // metres that skin and a badly fitted model make
  const auto missed = missed_places_.find(&track);
  return missed == missed_places_.end() || Distance(missed->second, position) <= kFarthest;
}

bool C3DTrackStreamArray::LabelSample(int frame, const CVector3& position, CModel& model,
                                      int marker) {
  std::lock_guard guard(lock_);
  const std::vector<C3DTrackStream*> tracks = GetTracksOf(model);
  C3DTrackStream* const own = marker < std::ssize(tracks) ? tracks[marker] : nullptr;
  // Where its samples depend on how it stands, nobody knows that of this frame.
  const bool is_moved = RecordedPlace(model).Of(position) != position;
  if (!recording_ || own == nullptr || own->HasTrack(frame) || is_moved) return false;
  for (const auto& track : Current().unlabeled_tracks) {
    const C3DTrack* const sample = track->GetTrack(frame);
    if (sample == nullptr || sample->position != position) continue;
    own->SetAtGrow(frame, *sample);
    track->ReplaceAt(frame, {});
    return true;
  }
  return false;
}

C3DTrackStream& C3DTrackStreamArray::FindTrackToContinue(int frame, const CVector3& position,
                                                         float max_distance, bool forward) {
  C3DTrackStream* nearest = nullptr;
  float least = max_distance * max_distance;
  ForEachTrack([&](C3DTrackStream& track) {
    if (track.HasTrack(frame) || !MayContinue(track, position)) return;
    const float distance = DistanceToTrack(track, frame, position, least, forward);
    if (distance > least) return;
    least = distance;
    nearest = &track;
  });
  if (nearest) return *nearest;

  if (C3DTrackStream* const track = FindTrackOnCourse(frame, position, max_distance, forward)) {
    return *track;
  }
  auto& unlabeled = FindTake(-1)->content.unlabeled_tracks;
  for (const auto& track : unlabeled) {
    if (IsSilentAround(*track, frame, forward)) return *track;
  }
  const auto number = static_cast<int>(unlabeled.size()) + 1;
  unlabeled.push_back(std::make_unique<C3DTrackStream>(0, Format("Unlabeled%d", number)));
  return *unlabeled.back();
}

// Markers move on while frames are lost, and those of a prop would change places otherwise. Null
// when none fits.
C3DTrackStream* C3DTrackStreamArray::FindTrackOnCourse(int frame, const CVector3& position,
                                                       float max_distance, bool forward) const {
  C3DTrackStream* nearest = nullptr;
  float least = std::numeric_limits<float>::infinity();
  for (const auto& track : Current().unlabeled_tracks) {
    if (track->HasTrack(frame)) continue;
    const auto distance = DistanceToCourse(*track, frame, position, max_distance, forward);
    if (!distance || *distance >= least) continue;
    least = *distance;
    nearest = track.get();
  }
  return nearest;
}

void C3DTrackStreamArray::SetFrameTimecode(int frame, const Vistrel::sTimeCode& timecode) {
  Take* take = FindTake(-1);
  if (!take || frame < 0) return;
  std::lock_guard guard(lock_);
  auto& timecodes = take->content.timecodes;
  const auto place = static_cast<size_t>(frame);
  if (place >= timecodes.size()) timecodes.resize(place + 1);
  timecodes[place] = timecode;
}

void C3DTrackStreamArray::ApplyToUnlabeled(int longest_run) {
  std::lock_guard guard(lock_);
  for (const auto& track : Current().unlabeled_tracks) {
    track->RemoveShortRuns(longest_run);
    // A trajectory ends with its last sample, so one that only the take's first frames have shows
    // no gap.
    const bool is_moment = track->GetCount() <= longest_run && track->GetCount() < Current().length;
    if (is_moment) track->ClearSamples();
  }
}

void C3DTrackStreamArray::MergeUnlabeledTracks(int most_samples) {
  Take* take = FindTake(-1);
  if (!take) return;
  std::lock_guard guard(lock_);
  auto& tracks = take->content.unlabeled_tracks;
  for (auto track = tracks.end(); track != tracks.begin();) {
    --track;
    const bool merged = std::any_of(std::make_reverse_iterator(track), tracks.rend(),
                                    [&](const auto& other) { return other->MergeFrom(**track); });
    if (merged) track = tracks.erase(track);
  }
  std::erase_if(tracks, [&](const auto& track) { return CountSamples(*track) <= most_samples; });
  for (size_t i = 0; i < tracks.size(); ++i) {
    tracks[i]->SetMarkerName(Format("Unlabeled%d", static_cast<int>(i) + 1));
  }
}

// --- Whose trajectories they are ---

namespace {

// How far apart two markers mostly are in the take, in metres. Empty when they are never seen at
// the same time.
std::optional<float> UsualDistance(const C3DTrackStream& a, const C3DTrackStream& b) {
  constexpr int kMoments = 50;
  std::vector<float> distances;
  for (int frame = 0; frame < a.GetCount(); frame += a.GetCount() / kMoments + 1) {
    const C3DTrack* const of_a = a.GetTrack(frame);
    const C3DTrack* const of_b = b.GetTrack(frame);
    if (of_a && of_b) distances.push_back(Distance(of_a->position, of_b->position));
  }
  if (distances.empty()) return {};
  const auto middle = distances.begin() + std::ssize(distances) / 2;
  std::ranges::nth_element(distances, middle);
  return *middle;
}

// Whether the markers were as far apart on their bones as the model wears them. Two people with the
// same set of markers never wear them alike. True when the take doesn't tell.
bool Fits(std::span<const std::unique_ptr<C3DTrackStream>> run, CModel& model) {
  constexpr float kMostOff = 0.06F;  // of the distance, on average, as skin and suits move
  float off = 0;
  float worn = 0;
  for (int a = 0; a < std::ssize(run); ++a) {
    for (int b = 0; b < a; ++b) {
      if (model.GetMarkerBone(a) != model.GetMarkerBone(b)) continue;
      const std::optional<float> seen = UsualDistance(*run[a], *run[b]);
      if (!seen) continue;
      const float own =
          Distance(model.GetMarker(a)->GetWorldPosition(), model.GetMarker(b)->GetWorldPosition());
      off += std::abs(*seen - own);
      worn += own;
    }
  }
  return off <= kMostOff * worn;
}

}  // namespace

void C3DTrackStreamArray::BindTakeModels(int take) {
  std::lock_guard guard(lock_);
  model_map_.clear();
  const Take* found = FindTake(take);
  if (!found) return;
  BindRuns(found->content, [](const C3DTrackStream& track, int, const CModel& model) {
    return IsNamedAfter(track, model);
  });
  const bool knows_names = !model_map_.empty();
  const C3DTakeContent::Tracks& tracks = found->content.tracks;
  const auto fits = [&](const C3DTrackStream& track, int count, CModel& model) {
    return model.GetMarkerCount() == count &&
           Fits({std::ranges::find(tracks, &track, &std::unique_ptr<C3DTrackStream>::get),
                 static_cast<size_t>(count)},
                model);
  };
  BindRuns(found->content, [&](const C3DTrackStream& track, int count, CModel& model) {
    // One that has got another name since. The id may be that of a model that was closed.
    return model.GetId() == track.GetModelId() && !IsNamedAfterAny(track) &&
           fits(track, count, model);
  });
  // Beside others that are known by their names, whoever is missing lends his to nobody.
  if (knows_names) return;
  BindRuns(found->content, fits);
  BindRuns(found->content, [](const C3DTrackStream&, int count, const CModel& model) {
    return model.GetMarkerCount() == count;
  });
}

const C3DTrackStreamArray::ModelBinding* C3DTrackStreamArray::FindBinding(int32_t model_id) const {
  const auto found = std::ranges::find(model_map_, model_id, &ModelBinding::model_id);
  return found != model_map_.end() ? &*found : nullptr;
}

std::vector<C3DTrackStream*> C3DTrackStreamArray::GetTracksOf(CModel& model) const {
  const ModelBinding* binding = FindBinding(model.GetId());
  if (!binding) return {};
  std::vector<C3DTrackStream*> run;
  for (int i = 0; i < binding->track_count; ++i) {
    if (auto* track = GetTrackStream(binding->first_track + i)) run.push_back(track);
  }

  std::vector<C3DTrackStream*> tracks(model.GetMarkerCount());
  for (size_t i = 0; i < tracks.size(); ++i) {
    const ModelMarker* marker = model.GetMarker(static_cast<int>(i));
    if (!marker) continue;
    const auto own = std::ranges::find(run, marker->GetId(), &C3DTrackStream::GetMarkerId);
    if (own != run.end()) tracks[i] = *own;
  }
  const bool knows_ids = std::ranges::any_of(tracks, std::identity());
  if (!knows_ids) std::copy_n(run.begin(), std::min(run.size(), tracks.size()), tracks.begin());
  return tracks;
}

// Models get their ids as they are opened, so the one in a take's file may be another's by now.
CModel* C3DTrackStreamArray::FindModelOf(const C3DTrackStream& track) const {
  for (const ModelBinding& binding : model_map_) {
    for (int i = 0; i < binding.track_count; ++i) {
      const bool is_own = GetTrackStream(binding.first_track + i) == &track;
      if (is_own) return DocFindSkeletonById(binding.model_id);
    }
  }
  return nullptr;
}

namespace {

// Calls function(first, count) for each run of trajectories that came from one model.
template <typename Function>
void ForEachModelRun(const C3DTakeContent::Tracks& tracks, Function function) {
  const auto same_model = [](const auto& a, const auto& b) {
    return a->GetModelId() == b->GetModelId() && a->GetModelName() == b->GetModelName();
  };
  for (auto first = tracks.begin(); first != tracks.end();) {
    const auto end = std::find_if_not(first, tracks.end(),
                                      [&](const auto& track) { return same_model(track, *first); });
    function(static_cast<int>(first - tracks.begin()), static_cast<int>(end - first));
    first = end;
  }
}

}  // namespace

// Each run of trajectories takes the first model that is left and may be its own.
void C3DTrackStreamArray::BindRuns(
    const C3DTakeContent& content,
    const std::function<bool(const C3DTrackStream& first, int count, CModel& model)>& is_own) {
  const auto models = BindableModels();
  ForEachModelRun(content.tracks, [&](int first, int count) {
    if (std::ranges::count(model_map_, first, &ModelBinding::first_track) > 0) return;
    const auto model = std::ranges::find_if(models, [&](const auto& candidate) {
      return !FindBinding(candidate->GetId()) && is_own(*content.tracks[first], count, *candidate);
    });
    if (model != models.end()) model_map_.push_back({(*model)->GetId(), first, count});
  });
}
