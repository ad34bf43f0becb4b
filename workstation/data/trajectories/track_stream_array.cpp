/*
 * Manages a list of takes, one of them current, and moves playback through that one. Methods that
 * are given a take look it up with FindTake, where -1 stands for the current take; those for
 * tracks and playing go by Current(). The samples of a take are dropped before another becomes
 * current, and its frame count is kept. SeekTime turns a time into a frame, moves the tracks
 * there, queues the frame and sets an event, and TakeShownFrame fetches it from the queue. Methods
 * that hold lock_ call others that take it again, so it has to be recursive.
 */
#include "workstation/data/trajectories/track_stream_array.h"

#include <algorithm>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "workstation/base/text.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/scene/model.h"
#include "workstation/doors/doc.h"

// --- Takes ---

const C3DTrackStreamArray::Take* C3DTrackStreamArray::FindTake(int take) const {
  // The pointer leads into takes_, so it is good only until a take is added or removed.
  take = Resolve(take);
  return take >= 0 && take < GetTakeCount() ? &takes_[take] : nullptr;
}

// Without a current take this gives an empty content that lives as long as the program, so callers
// can loop over its tracks without a check.
const C3DTakeContent& C3DTrackStreamArray::Current() const {
  static const C3DTakeContent nothing;
  const Take* take = FindTake(-1);
  return take ? take->content : nothing;
}

int C3DTrackStreamArray::GetCurrentTakeId() const {
  const Take* const take = FindTake(-1);
  return take != nullptr ? take->id : 0;
}

int C3DTrackStreamArray::NewTake() {
  // Comes first, while current_take_ still names the old take. With no current take it is -1, and
  // UnloadTake does nothing.
  UnloadTake(current_take_);
  std::lock_guard guard(lock_);
  Take take;
  // The new take isn't in the list yet, hence the 1: after two takes comes "untitled3".
  take.content.title = Format("untitled%d", GetTakeCount() + 1);
  take.content.frame_rate = frame_rate_;
  take.loaded = true;
  takes_.push_back(std::move(take));
  current_take_ = GetTakeCount() - 1;
  model_map_.clear();
  return current_take_;
}

// The callers hold lock_. A loaded take is taken to be the current one, which is why the count is
// asked for with -1.
void C3DTrackStreamArray::ForgetFrames(Take& take) {
  if (take.loaded) {
    recording_ = false;
    // Has to happen while the take is still marked as loaded and has its tracks. Afterwards
    // GetTakeFrameCount answers with this number.
    take.frame_count = GetTakeFrameCount(-1);
    ForgetShownFrames();  // which the next take would be asked for
  }
  take.content.DropFrames();
  take.loaded = false;
  take.incomplete = false;
}

void C3DTrackStreamArray::UnloadTake(int take) {
  if (take < 0 || take >= GetTakeCount()) return;
  {
    std::lock_guard guard(lock_);
    ForgetFrames(takes_[take]);
  }
  // They hold samples of this take and would put them into the next one.
  DocClearUndoEntries(UndoType::kTrackSample);
}

void C3DTrackStreamArray::ClearTrajectories() {
  std::lock_guard guard(lock_);
  for (Take& take : takes_) ForgetFrames(take);
}

void C3DTrackStreamArray::RemoveTake(int take, bool reload) {
  take = Resolve(take);
  if (take < 0 || take >= GetTakeCount()) return;
  // Compared before the erasure, which shifts the indices. Resolve has already turned -1 into a
  // real index, without which the current take wouldn't be recognised.
  const bool was_current = take == current_take_;
  if (was_current) UnloadTake(take);
  {
    std::lock_guard guard(lock_);
    takes_.erase(takes_.begin() + take);
    // Of three takes with the last one current, removing the first makes the current index 1, so
    // it still means the same take. Removing the current last one also gives 1, now the take
    // before it. Removing a current one in the middle leaves the index, which then means the take
    // that followed. When none is left it becomes -1.
    if (take < current_take_ || current_take_ == GetTakeCount()) --current_take_;
    if (was_current) model_map_.clear();
  }
  if (was_current && reload) SelectTake(current_take_);
}

void C3DTrackStreamArray::RemoveAll() {
  std::lock_guard guard(lock_);
  takes_.clear();
  current_take_ = -1;
  recording_ = false;
  model_map_.clear();
}

// The sum of the tracks in all takes before this one. It is the index by which GetAt finds the
// take's first track.
int C3DTrackStreamArray::GetTakeFirstTrack(int take) const {
  take = Resolve(take);
  if (!FindTake(take)) throw std::out_of_range("no such 3D take");
  size_t first = 0;
  for (int i = 0; i < take; ++i) first += takes_[i].content.tracks.size();
  return static_cast<int>(first);
}

int C3DTrackStreamArray::GetTakeTrackCount(int take) const {
  const Take* found = FindTake(take);
  if (!found) throw std::out_of_range("no such 3D take");
  return static_cast<int>(found->content.tracks.size());
}

// Counts through the labelled tracks of all takes, unlike GetTrackStream, which stays in the
// current one. With 3 and 5 tracks, index 4 passes the first take and becomes 1 in the second.
C3DTrackStream* C3DTrackStreamArray::GetAt(int index) const {
  if (index < 0) return nullptr;
  for (const Take& take : takes_) {
    const auto& tracks = take.content.tracks;
    const int count = static_cast<int>(tracks.size());
    if (index < count) return tracks[index].get();
    index -= count;
  }
  return nullptr;
}

std::string C3DTrackStreamArray::GetTakeFilePath(int take) const {
  const Take* found = FindTake(take);
  return found ? found->path : "";
}

std::string C3DTrackStreamArray::GetTakeName(int take) const {
  const Take* found = FindTake(take);
  return found ? found->content.title : "";
}

std::string C3DTrackStreamArray::GetTakeNotes(int take) const {
  const Take* found = FindTake(take);
  return found ? found->content.notes : "";
}

void C3DTrackStreamArray::SetTakeFilePath(int take, const std::string& path) {
  if (Take* found = FindTake(take)) found->path = path;
}

void C3DTrackStreamArray::SetTakeName(int take, const std::string& name) {
  Take* const found = FindTake(take);
  // The exchange stores the new title and gives back the old one, so setting the same title again
  // doesn't mark the take.
  if (found && std::exchange(found->content.title, name) != name) found->retitled = true;
}

void C3DTrackStreamArray::SetTakeNotes(int take, const std::string& notes) {
  Take* const found = FindTake(take);
  if (found && std::exchange(found->content.notes, notes) != notes) found->retitled = true;
}

bool C3DTrackStreamArray::IsTakeModified(int take) const {
  const Take* found = FindTake(take);
  // A changed title or note counts even when the take's samples aren't in memory. IsModified looks
  // at the tracks of the current take, so it is asked only for a loaded one.
  return found && (found->retitled || (found->loaded && IsModified()));
}

bool C3DTrackStreamArray::IsTakeInMemory(int take) const {
  const Take* found = FindTake(take);
  return found && found->loaded;
}

bool C3DTrackStreamArray::IsTakeIncomplete(int take) const {
  const Take* found = FindTake(take);
  return found && found->incomplete;
}

bool C3DTrackStreamArray::GetTakeRange(int take, int& start, int& end) const {
  const Take* found = FindTake(take);
  if (!found) return false;
  start = found->range_start;
  end = found->range_end;
  // For a take that exists, both ends are written even when the answer is false, which means that
  // they don't form a usable range.
  return start >= 0 && end > 0;
}

void C3DTrackStreamArray::SetTakeRange(int take, int start, int end) {
  if (Take* found = FindTake(take)) {
    found->range_start = start;
    found->range_end = end;
  }
}

int C3DTrackStreamArray::GetTakeLength(int take) const {
  const Take* found = FindTake(take);
  return found ? GetLongestTrack(found->content.tracks) : 0;
}

int C3DTrackStreamArray::GetTakeFrameCount(int take) const {
  const Take* found = FindTake(take);
  if (!found) return 0;
  // Unlabelled tracks can be longer than the labelled ones that GetTakeLength measures, so the
  // longer of both counts. An unloaded take has only the number that ForgetFrames kept.
  return found->loaded ? std::max(GetTakeLength(take), GetMaxUnlabeledLength())
                       : found->frame_count;
}

int C3DTrackStreamArray::GetTakeFrameRate(int take) const {
  const Take* found = FindTake(take);
  return found ? found->content.frame_rate : 0;
}

// --- The current take ---

C3DTrackStream* C3DTrackStreamArray::GetTrackStream(int index) const {
  // An index behind the last track gives null, which the searches for gaps and swaps use as the
  // end of their loops.
  const auto& tracks = Current().tracks;
  if (index < 0 || index >= static_cast<int>(tracks.size())) return nullptr;
  return tracks[index].get();
}

int C3DTrackStreamArray::GetUnlabeledCount() const {
  return static_cast<int>(Current().unlabeled_tracks.size());
}

C3DTrackStream* C3DTrackStreamArray::GetUnlabeledTrack(int index) const {
  if (index < 0 || index >= GetUnlabeledCount()) return nullptr;
  return Current().unlabeled_tracks[index].get();
}

int C3DTrackStreamArray::GetMaxUnlabeledLength() const {
  return GetLongestTrack(Current().unlabeled_tracks);
}

int C3DTrackStreamArray::GetUnlabeledMarkers(int frame, C3DMarkerSet& markers) const {
  int32_t id = 0;
  for (const auto& track : Current().unlabeled_tracks) {
    const C3DTrack* sample = track->GetTrack(frame);
    if (!sample) continue;
    // Ids run -1, -2 and so on over the tracks seen in this frame, so the same track can have
    // another id in the next one. If only the first and third are seen, they get -1 and -2.
    markers.AddMarker(std::make_shared<C3DMarker>(--id, sample->position));
    markers.SetTimeStamp(sample->time);
  }
  return markers.GetCount();
}

int C3DTrackStreamArray::CountDistinctNames() const {
  int count = 0;
  std::string_view name;
  for (const auto& track : Current().tracks) {
    // Counts where the name changes from one track to the next, so tracks of one model have to
    // stand together: A, A, B gives 2, but A, B, A gives 3. Tracks without a model at the front
    // add nothing, as the comparison starts with an empty name.
    if (!CaselessStringEqual(track->GetModelName(), name)) ++count;
    name = track->GetModelName();
  }
  return count;
}

bool C3DTrackStreamArray::GetCameraPosition(int index, CVector3& position) const {
  const auto& positions = Current().camera_positions;
  if (index < 0 || index >= static_cast<int>(positions.size())) return false;
  position = positions[index];
  return true;
}

void C3DTrackStreamArray::SetCameraPosition(int index, const CVector3& position) {
  const std::lock_guard guard(lock_);
  Take* const take = FindTake(-1);
  if (take == nullptr) return;
  auto& positions = take->content.camera_positions;
  // The list grows by one place at a time. With 4 positions, index 4 adds a fifth, while 5 is
  // ignored because it would leave a hole.
  if (index == std::ssize(positions)) positions.emplace_back();
  if (index >= 0 && index < std::ssize(positions)) positions[index] = position;
}

Vistrel::sTimeCode C3DTrackStreamArray::GetFrameTimecode(int frame) const {
  const auto& timecodes = Current().timecodes;
  if (frame < 0 || frame >= static_cast<int>(timecodes.size())) return {};
  return timecodes[frame];
}

float C3DTrackStreamArray::GetTakeStartTime() const { return Current().start_time; }

void C3DTrackStreamArray::SetFrameRate(int value) {
  // This rate also turns times into frames in GetExpectedFrame, and NewTake passes it on to the
  // next take.
  frame_rate_ = value < 1 ? C3DTakeContent::kDefaultFrameRate : value;
  if (Take* take = FindTake(-1)) take->content.frame_rate = frame_rate_;
}

bool C3DTrackStreamArray::IsModified() const {
  bool modified = false;
  ForEachTrack([&](const C3DTrackStream& track) { modified = modified || track.IsModified(); });
  return modified;
}

void C3DTrackStreamArray::SetModified(bool value) {
  ForEachTrack([&](C3DTrackStream& track) { track.SetModified(value); });
}

void C3DTrackStreamArray::RebuildAllSegments() {
  std::lock_guard guard(lock_);
  // RebuildSegments marks each track as modified, so IsModified is true afterwards if there are
  // any tracks.
  ForEachTrack([](C3DTrackStream& track) { track.RebuildSegments(); });
}

void C3DTrackStreamArray::SetSelected(int index, bool value) {
  Take* take = FindTake(-1);
  if (!take || index < 0) return;
  const auto place = static_cast<size_t>(index);
  // Places added in between are unselected. CountsAsSelected takes tracks behind the end of this
  // list as selected, so growing it can change the answer for those in front of the index as well.
  if (place >= take->selected.size()) take->selected.resize(place + 1);
  take->selected[place] = value;
}

bool C3DTrackStreamArray::IsSelected(int index) const {
  const Take* take = FindTake(-1);
  return take && index >= 0 && static_cast<size_t>(index) < take->selected.size() &&
         take->selected[index];
}

// --- Playing ---

float C3DTrackStreamArray::GetFrameTime(int frame) const {
  const C3DTakeContent& take = Current();
  // A negative frame means the last one. In a take of length 0 that is -1 again, for which no
  // track has a sample, and the result is -1.
  if (frame < 0) frame = take.length - 1;
  for (const auto* tracks : {&take.tracks, &take.unlabeled_tracks}) {
    for (const auto& track : *tracks) {
      if (const C3DTrack* sample = track->GetTrack(frame)) return sample->time;
    }
  }
  return -1;
}

// Where a frame would be if the take had never missed one.
int C3DTrackStreamArray::GetExpectedFrame(float time) const {
  constexpr double kNearlyNext = 0.9;
  constexpr double kLast = 1 << 30;
  // Clamped before the conversion, since a double beyond the range of int has no defined result.
  // The upper limit leaves room for the frame added below.
  const double exact = std::clamp(double{time} * frame_rate_, 0.0, kLast);
  const int frame = static_cast<int>(exact);
  // A time stored as float can fall just short of its frame: 0.29 at 100 frames per second gives
  // about 28.999999, which has to be frame 29 and not 28. A time of 0.255 gives 25.5 and stays at
  // 25.
  return exact - frame > kNearlyNext ? frame + 1 : frame;
}

bool C3DTrackStreamArray::FindFrameAtTime(float time, int& first, int& second,
                                          float& fraction) const {
  // However the times run, this goes in one direction only and so comes to an end.
  for (int frame = GetExpectedFrame(time); frame >= 0;) {
    const float frame_time = GetFrameTime(frame);
    const float next_time = GetFrameTime(frame + 1);
    // A frame in which no track has a sample has the time -1 and ends the search. So does the end
    // of the take, which is what stops the way upwards.
    if (!(frame_time >= 0 && next_time >= 0)) return false;
    if (time < frame_time) {
      --frame;
    } else if (time >= next_time) {
      ++frame;
    } else {
      first = frame;
      second = frame + 1;
      // The time is at least frame_time and below next_time here, so the divisor is above 0.
      // Between 0.10 and 0.12, a time of 0.115 gives 0.75.
      fraction = (time - frame_time) / (next_time - frame_time);
      return true;
    }
  }
  return false;
}

int C3DTrackStreamArray::FindNearestFrame(float time) const {
  int first = 0;
  int second = 0;
  float fraction = 0;
  if (!FindFrameAtTime(time, first, second, fraction)) {
    // With 200 frames at 100 per second, a time of 2.0 gives frame 200 and so the last one, 199. A
    // time of 2.05 stays at 205, where no track has a sample.
    const int frame = GetExpectedFrame(time), count = GetTakeFrameCount(-1);
    // The last frame lasts until the take's end, up to where it is played.
    return frame == count ? std::max(count - 1, 0) : frame;
  }
  return fraction < 0.5F ? first : second;
}

void C3DTrackStreamArray::MoveTracks(int frame, float time) {
  std::lock_guard guard(lock_);
  ForEachTrack([&](C3DTrackStream& track) { track.SetCurrentFrame(frame); });
  current_frame_ = frame;
  current_time_ = time;
}

void C3DTrackStreamArray::SeekTime(float time) {
  if (!active_ || !Current().HasTracks()) return;
  {
    std::lock_guard guard(lock_);
    // One lock spans the move, the timecode and the queue, so that no other holder of lock_ sees a
    // new frame with an old timecode. FollowTimecode reads the frame that MoveTracks has just set.
    MoveTracks(FindNearestFrame(time), time);
    FollowTimecode();
    sought_frames_.Add(std::make_shared<const int>(current_frame_));
  }
  // Set only after the frame is queued, so whoever wakes up finds it there.
  track_change_event_.Set();
  BumpReaders();
}

void C3DTrackStreamArray::ShowFrameAnew() {
  is_to_be_shown_anew_ = true;
  track_change_event_.Set();
}

void C3DTrackStreamArray::ForgetShownFrames() {
  sought_frames_.Clear();
  is_to_be_shown_anew_ = false;
}

std::optional<int> C3DTrackStreamArray::TakeShownFrame() {
  // Sought frames go first and leave the wish for a repeat standing, so a later call still answers
  // it. Several such wishes before that become one.
  if (const auto frame = sought_frames_.Take()) return *frame;
  if (!is_to_be_shown_anew_.exchange(false)) return {};
  std::lock_guard guard(lock_);
  return current_frame_;
}

void C3DTrackStreamArray::SetCurrentFrame(int frame) {
  if (!active_ || !Current().HasTracks()) return;
  // Moves the tracks without queueing a frame or setting the event, unlike SeekTime. Frame 50 at
  // 100 frames per second becomes the time 0.5.
  MoveTracks(frame, static_cast<float>(frame) / static_cast<float>(frame_rate_));
}

void C3DTrackStreamArray::SetTimecodeTracking(bool on) {
  std::lock_guard guard(lock_);
  timecode_tracking_ = on;
  // Takes effect at once for the frame where playback stands. Switched off, the last timecode
  // stays.
  FollowTimecode();
}

// Frames without a record leave the timecode as it is.
void C3DTrackStreamArray::FollowTimecode() {
  // The callers hold lock_, under which GetTimecode reads the result.
  const int recorded = static_cast<int>(Current().timecodes.size());
  if (!timecode_tracking_ || current_frame_ < 0 || current_frame_ >= recorded) return;
  timecode_ = GetFrameTimecode(current_frame_);
}

bool C3DTrackStreamArray::GetTimecode(Vistrel::sTimeCode& timecode) const {
  std::lock_guard guard(lock_);
  // The caller's timecode stays untouched as long as no valid one has been met.
  if (timecode_.valid) timecode = timecode_;
  return timecode_.valid;
}
