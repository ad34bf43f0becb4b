#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/data/scene/axis.h"
#include "workstation/data/trajectories/track.h"

class CMoCapArchive;

enum class GapFill : int {
  kCubic = 0,    // sets off and arrives at the marker's own speeds
  kLinear = 1,   // straight on
  kByModel = 2,  // turns the bone that carries the marker
};

// The trajectory of one marker through a take: a sample for each frame, or none where the marker
// wasn't seen. The list of gaps says where samples are missing; it is made by RebuildSegments and
// not kept up to date by what changes single frames.
//
// Frames outside the trajectory have no sample, and writing there does nothing unless an operation
// says that it grows. Pointers to samples are good until the trajectory changes. One thread at a
// time.
class C3DTrackStream {
 public:
  // Unlabelled: belongs to no model.
  C3DTrackStream() = default;
  C3DTrackStream(int32_t model_id, std::string model_name, int32_t marker_id,
                 std::string marker_name);
  C3DTrackStream(int32_t key, std::string marker_name);

  // The marker's id within its model in the low 16 bits, the model's id above.
  int32_t GetModelId() const { return static_cast<uint32_t>(key_) >> 16; }
  int32_t GetMarkerId() const { return key_ & 0xFFFF; }
  const std::string& GetMarkerName() const { return marker_name_; }
  void SetMarkerName(std::string_view value) { marker_name_ = value; }
  const std::string& GetModelName() const { return model_name_; }  // empty when unlabelled

  // Whether its samples are other ones than when it was loaded or saved. An edit that is undone
  // leaves no trace here.
  bool IsModified() const { return version_ != saved_version_; }
  // As edited just now, or as loaded or saved.
  void SetModified(bool value);
  // Each edit gives the samples another version. Whoever puts the samples of a version back also
  // says so.
  uint64_t GetVersion() const { return version_; }
  void ReturnToVersion(uint64_t version) { version_ = version; }

  // --- Samples ---

  // Other samples always have another number, whoever changed them and how. A copy has its
  // original's.
  uint64_t GetSamplesId() const { return samples_id_; }
  int GetCount() const { return static_cast<int>(samples_.size()); }  // frames
  // New frames at the end are empty.
  void SetCount(int frames);
  const C3DTrack* GetTrack(int frame) const { return HasTrack(frame) ? &samples_[frame] : nullptr; }
  bool HasTrack(int frame) const {
    return frame >= 0 && frame < GetCount() && IsPresent(samples_[frame]);
  }
  // Nothing in place of a sample empties the frame.
  void ReplaceAt(int frame, const std::optional<C3DTrack>& sample);
  // The same, and the trajectory grows up to that frame.
  void SetAtGrow(int frame, const std::optional<C3DTrack>& sample);
  // Of all samples and gaps.
  void ClearSamples();

  // The frame that playback has moved to.
  int GetCurrentFrame() const { return current_frame_; }
  void SetCurrentFrame(int frame) { current_frame_ = frame; }
  const C3DTrack* GetCurrentTrack() const { return GetTrack(current_frame_); }
  // The sample of the frame before the current one or, with search, the last one before it. Null
  // when the current frame lies outside.
  const C3DTrack* GetTrackBeforeCurrent(bool search = false) const;

  // What lies between two samples at a fraction from 0 to 1, or the one that there is. False when
  // both are missing.
  bool Interpolate(C3DTrack& between, int frame_a, int frame_b, float fraction) const;

  // --- Gaps, in the order of their frames ---

  const std::vector<TrackGap>& GetSegments() const { return gaps_; }
  // Both -1 when there is no such gap.
  int GetSegmentStart(int index) const;
  int GetSegmentLength(int index) const;
  // The index of the gap that the frame lies in or directly behind, or -1.
  int FindSegment(int frame, bool from_end) const;
  // The starts of the first gap that starts after a frame and of the last one that ends before it,
  // -1 when there is none.
  int NextGapAfter(int frame) const;
  int LastGapBefore(int frame) const;
  // Makes the list anew from the samples. Returns the number of frames.
  int RebuildSegments();

  // --- Editing: marks the trajectory as modified ---

  void OffsetAxis(Axis axis, float value, int first_frame, int count);
  // Leaves the list of gaps as it is.
  void DeleteFrames(int first_frame, int count);
  // Fills the gap that the frame lies in or directly in front of, and takes it off the list. False,
  // and nothing changed, when there is none, when it touches either end of the trajectory, is
  // longer than the limit or lacks what the fill goes by.
  bool FillGap(int frame, int longest, GapFill mode);
  // Takes the tremble above a frequency out of the frames from first up to, but not including, end;
  // an end below 0 means all. The cut-off is in hertz, the rate in frames per second.
  void Smooth(int first_frame, int end_frame, int cutoff, int frame_rate = 100);
  // The same for one axis, without the mark. False when nothing changed: no such frames, or a
  // cut-off that isn't between 0 and half the rate.
  bool SmoothAxis(Axis axis, int first_frame, int end_frame, int cutoff, int frame_rate = 100);
  // Removes runs of samples that are no longer than this between two gaps, or between a gap and
  // either end, and hands them to the destination when there is one. Returns the number of frames,
  // or that of the gaps when there was nothing to remove.
  int RemoveShortRuns(int longest, C3DTrackStream* destination = nullptr);
  // Takes over all samples of the other trajectory. False, and nothing changed, when a frame has a
  // sample in both.
  bool MergeFrom(C3DTrackStream& other);

  // Reads the form that belongs to the archive's version. The trajectory keeps what was read before
  // an error.
  void Serialize(CMoCapArchive& archive);

 private:
  // A missing sample has a time below 0, here as in files.
  static constexpr float kMissing = -1;
  static bool IsPresent(const C3DTrack& sample) { return !(sample.time < 0); }
  // Whoever writes into the samples gets them here.
  std::vector<C3DTrack>& ChangeSamples();

  void MoveFrames(int first_frame, int end_frame, C3DTrackStream* destination);
  bool FillLinearly(const TrackGap& gap);
  bool FillCubically(const TrackGap& gap, int reach);
  bool FillByModel(const TrackGap& gap);

  void Store(CMoCapArchive& archive) const;
  void Load(CMoCapArchive& archive);

  int32_t key_ = 0;
  std::string marker_name_;
  std::string model_name_;
  std::vector<C3DTrack> samples_;  // by frame; see ChangeSamples
  uint64_t samples_id_ = 0;
  std::vector<TrackGap> gaps_;
  int current_frame_ = 0;
  uint64_t version_ = 0;
  uint64_t saved_version_ = 0;
};
