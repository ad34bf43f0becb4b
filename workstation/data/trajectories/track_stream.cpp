/*
 * Keeps one marker's samples by frame, edits them and moves them to and from archives. An empty
 * frame stays in the vector with a time below 0, so deleting never shifts frame numbers. Writes go
 * through ChangeSamples, which renews the samples' id, while the version behind IsModified is
 * renewed separately through SetModified. The gap searches and RemoveShortRuns read the list of
 * gaps, not the samples, so RebuildSegments has to run first after single frames were changed.
 */
#include "workstation/data/trajectories/track_stream.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <utility>

#include "workstation/base/mocap_archive.h"

namespace {

// Files keep the start and length of a gap in 16 bits each.
constexpr int kLongestInFile = std::numeric_limits<uint16_t>::max();

// One counter serves the versions and the sample ids of all trajectories, so two edits never share
// a number. The first one is 1, which leaves 0 to a new trajectory.
uint64_t MakeVersion() {
  static std::atomic<uint64_t> latest{0};
  return ++latest;
}

}  // namespace

// Model 3 and marker 5 give 3 * 65536 + 5 = 196613. The sum is unsigned because a large model id
// would overflow a signed one.
C3DTrackStream::C3DTrackStream(int32_t model_id, std::string model_name, int32_t marker_id,
                               std::string marker_name)
    : key_(static_cast<int32_t>((static_cast<uint32_t>(model_id) << 16) +
                                static_cast<uint32_t>(marker_id))),
      marker_name_(std::move(marker_name)),
      model_name_(std::move(model_name)) {}

C3DTrackStream::C3DTrackStream(int32_t key, std::string marker_name)
    : key_(key), marker_name_(std::move(marker_name)) {}

void C3DTrackStream::SetModified(bool value) {
  if (value) {
    version_ = MakeVersion();
  } else {
    // Only the saved version moves, so an undo that returns to this version counts as unmodified
    // again.
    saved_version_ = version_;
  }
}

// The id changes when the vector is handed out, not when it is written to. Fetch it anew for each
// edit: later writes through a kept reference would leave the id unchanged.
std::vector<C3DTrack>& C3DTrackStream::ChangeSamples() {
  samples_id_ = MakeVersion();
  return samples_;
}

void C3DTrackStream::SetCount(int frames) {
  C3DTrack missing;
  missing.time = kMissing;
  ChangeSamples().resize(static_cast<size_t>(std::max(frames, 0)), missing);
}

void C3DTrackStream::ReplaceAt(int frame, const std::optional<C3DTrack>& sample) {
  if (frame < 0 || frame >= GetCount()) return;
  C3DTrack& place = ChangeSamples()[frame];
  if (sample) {
    place = *sample;
    // A negative time would turn the new sample into a missing one.
    place.time = std::max(place.time, 0.0F);
  } else {
    place.time = kMissing;
  }
}

void C3DTrackStream::SetAtGrow(int frame, const std::optional<C3DTrack>& sample) {
  if (frame >= GetCount()) SetCount(frame + 1);
  ReplaceAt(frame, sample);
}

void C3DTrackStream::ClearSamples() {
  ChangeSamples() = std::vector<C3DTrack>();  // gives the memory back, which clear() doesn't
  gaps_.clear();
}

const C3DTrack* C3DTrackStream::GetTrackBeforeCurrent(bool search) const {
  if (current_frame_ <= 0 || current_frame_ >= GetCount()) return nullptr;
  // The search stops at frame 0 even when that is empty, and GetTrack then gives null.
  int frame = current_frame_ - 1;
  while (search && frame > 0 && !HasTrack(frame)) --frame;
  return GetTrack(frame);
}

bool C3DTrackStream::Interpolate(C3DTrack& between, int frame_a, int frame_b,
                                 float fraction) const {
  const C3DTrack* a = GetTrack(frame_a);
  const C3DTrack* b = GetTrack(frame_b);
  if (!a && !b) return false;
  if (!a || !b) fraction = 0;
  if (!a) a = b;
  if (!b) b = a;
  between =
      C3DTrack(a->time + (b->time - a->time) * fraction, Lerp(a->position, b->position, fraction));
  return true;
}

// --- Gaps ---

int C3DTrackStream::GetSegmentStart(int index) const {
  if (index < 0 || index >= static_cast<int>(gaps_.size())) return -1;
  return gaps_[index].start;
}

int C3DTrackStream::GetSegmentLength(int index) const {
  if (index < 0 || index >= static_cast<int>(gaps_.size())) return -1;
  return gaps_[index].length;
}

// End() is the first frame behind a gap, so a gap of 5 frames from 10 matches 10 to 15. Gaps made
// by RebuildSegments have a sample between them, so no frame matches two, and from_end only
// decides at which side the walk starts.
int C3DTrackStream::FindSegment(int frame, bool from_end) const {
  if (frame < 0) return -1;
  const int count = static_cast<int>(gaps_.size());
  for (int step = 0; step < count; ++step) {
    const int index = from_end ? count - 1 - step : step;
    const TrackGap& gap = gaps_[index];
    if (gap.start <= frame && frame <= gap.End()) return index;
    if (from_end ? gap.End() < frame : gap.start > frame) break;
  }
  return -1;
}

int C3DTrackStream::NextGapAfter(int frame) const {
  const auto next = std::find_if(gaps_.begin(), gaps_.end(),
                                 [&](const TrackGap& gap) { return gap.start > frame; });
  return next != gaps_.end() ? next->start : -1;
}

// The frame directly behind a gap still belongs to it, as in FindSegment: a gap of 5 frames from
// 10 is found from frame 16 on, not from 15.
int C3DTrackStream::LastGapBefore(int frame) const {
  const auto last = std::find_if(gaps_.rbegin(), gaps_.rend(),
                                 [&](const TrackGap& gap) { return gap.End() < frame; });
  return last != gaps_.rend() ? last->start : -1;
}

int C3DTrackStream::RebuildSegments() {
  gaps_.clear();
  for (int frame = 0; frame < GetCount(); ++frame) {
    if (HasTrack(frame)) continue;
    // A gap goes on while its End() is this frame. A new one starts with length 0, and the next
    // line counts the frame in.
    if (gaps_.empty() || gaps_.back().End() != frame) gaps_.push_back({frame, 0});
    ++gaps_.back().length;
  }
  SetModified(true);
  return GetCount();
}

// --- Editing ---

void C3DTrackStream::OffsetAxis(Axis axis, float value, int first_frame, int count) {
  CVector3 offset;
  Coordinate(offset, axis) = value;
  // Summed in 64 bits, as a start of 10 with the largest int as count would overflow.
  const int end = static_cast<int>(std::min<int64_t>(int64_t{first_frame} + count, GetCount()));
  std::vector<C3DTrack>& samples = ChangeSamples();
  for (int frame = std::max(first_frame, 0); frame < end; ++frame) {
    // Empty frames are shifted too, but stay empty, since their time alone marks them.
    samples[frame].position += offset;
  }
  SetModified(true);
}

void C3DTrackStream::DeleteFrames(int first_frame, int count) {
  const int end = static_cast<int>(std::min<int64_t>(int64_t{first_frame} + count, GetCount()));
  MoveFrames(first_frame, end, nullptr);
  SetModified(true);
}

// Empties the frames; what was in them goes to the destination when there is one.
void C3DTrackStream::MoveFrames(int first_frame, int end_frame, C3DTrackStream* destination) {
  for (int frame = std::max(first_frame, 0); frame < end_frame; ++frame) {
    const C3DTrack* sample = GetTrack(frame);
    // The sample is copied before its frame is emptied. Neither list of gaps is touched, which
    // lets RemoveShortRuns call this while it walks through gaps_.
    if (sample && destination) destination->SetAtGrow(frame, *sample);
    ReplaceAt(frame, {});
  }
}

int C3DTrackStream::RemoveShortRuns(int longest, C3DTrackStream* destination) {
  bool removed = false;
  const auto remove_if_short = [&](int first_frame, int end_frame) {
    const int length = end_frame - first_frame;
    if (length <= 0 || length > longest) return;
    MoveFrames(first_frame, end_frame, destination);
    removed = true;
  };
  // With gaps over frames 0 to 4 and 7 to 9 and a longest run of 2, frames 5 and 6 go. The run in
  // front of the first gap has length 0 and is skipped.
  int run_start = 0;
  for (const TrackGap& gap : gaps_) {
    remove_if_short(run_start, gap.start);
    run_start = gap.End();
  }
  // Without a gap the whole trajectory is one run, which stays however short it is.
  if (!gaps_.empty()) remove_if_short(run_start, GetCount());
  if (!removed) return static_cast<int>(gaps_.size());
  return RebuildSegments();
}

bool C3DTrackStream::MergeFrom(C3DTrackStream& other) {
  // All shared frames are compared before the first one moves, so a refusal leaves both as they
  // were.
  const int shared_count = std::min(GetCount(), other.GetCount());
  for (int frame = 0; frame < shared_count; ++frame) {
    if (HasTrack(frame) && other.HasTrack(frame)) return false;
  }
  other.MoveFrames(0, other.GetCount(), this);
  RebuildSegments();
  return true;
}

// --- In files ---

void C3DTrackStream::Serialize(CMoCapArchive& archive) {
  if (archive.IsStoring()) {
    Store(archive);
  } else {
    Load(archive);
  }
}

void C3DTrackStream::Store(CMoCapArchive& archive) const {
  archive.Write<int32_t>(key_);
  archive.WriteString(marker_name_);
  archive.WriteString(model_name_);

  archive.WriteCount(samples_.size());
  for (const C3DTrack& sample : samples_) {
    const bool present = IsPresent(sample);
    archive.Write<float>(present ? sample.time : kMissing);
    archive.Write<float>(present ? sample.position.x : 0);
    archive.Write<float>(present ? sample.position.y : 0);
    archive.Write<float>(present ? sample.position.z : 0);
    archive.Write<uint32_t>(present ? sample.camera_mask : 0);
  }

  std::vector<uint32_t> gaps;
  for (const TrackGap& gap : gaps_) {
    // A gap that doesn't fit needs more than 65535 frames, and for so many Load makes the list
    // anew.
    if (gap.start > kLongestInFile || gap.length > kLongestInFile) continue;
    // Start 10 and length 5 become 5 * 65536 + 10 = 327690.
    gaps.push_back(static_cast<uint32_t>(gap.start) | static_cast<uint32_t>(gap.length) << 16);
  }
  archive.WriteCount(gaps.size());
  for (const uint32_t gap : gaps) archive.Write<uint32_t>(gap);
}

void C3DTrackStream::Load(CMoCapArchive& archive) {
  constexpr size_t kBytesPerSample = 20;
  constexpr size_t kBytesPerGap = 4;

  ClearSamples();
  SetModified(false);
  key_ = archive.Read<int32_t>();
  marker_name_ = archive.ReadString();
  model_name_ = archive.version > 3 ? archive.ReadString() : "";

  SetCount(static_cast<int>(archive.ReadCount(kBytesPerSample)));
  for (C3DTrack& sample : ChangeSamples()) {
    const auto time = archive.Read<float>();
    sample.position.x = archive.Read<float>();
    sample.position.y = archive.Read<float>();
    sample.position.z = archive.Read<float>();
    sample.camera_mask = archive.Read<uint32_t>();
    // The time goes in last: SetCount made the frame a missing one, and it stays so if a read
    // before this throws.
    sample.time = time;
  }

  gaps_.resize(archive.ReadCount(kBytesPerGap));
  for (TrackGap& gap : gaps_) {
    const auto word = archive.Read<uint32_t>();
    gap = {static_cast<int32_t>(word & 0xFFFF), static_cast<int32_t>(word >> 16)};
  }
  if (GetCount() > kLongestInFile) {
    RebuildSegments();
    // RebuildSegments has marked the trajectory as modified, which mere loading must not do.
    SetModified(false);
  }
}
