#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/trajectories/export_names.h"
#include "workstation/data/trajectories/take_samples.h"

class C3DTrackStreamArray;

// Characters of a model's name, where others follow it.
inline constexpr size_t kLongestFbxModelName = 49;

// A 3D take as it is exported: its samples, and where its markers are then. It is good while the
// take stays the current one.
class FbxTake {
 public:
  // Makes the take current. Throws ExportStopped when its file can't be read, which the user has
  // been told by then.
  FbxTake(C3DTrackStreamArray& takes, int take, const TakeSpan& span);

  // One for each trajectory.
  const std::vector<TrajectoryName>& GetMarkerNames() const { return marker_names_; }
  const ExportNames& GetModelNames() const { return model_names_; }
  const std::string& GetRemark() const { return remark_; }  // on the names
  int GetMarkerCount() const { return static_cast<int>(marker_names_.size()); }

  const TakeSamples& GetSamples() const { return samples_; }
  int GetSampleCount() const { return samples_.GetCount(); }
  // In the file's world; empty where the marker wasn't seen.
  std::optional<CVector3> FindPlace(int marker, int sample) const;

  // The samples from first up to, but not including, end.
  struct Run {
    int first = 0;
    int end = 0;
  };
  // Those in which the marker was seen without a gap.
  std::vector<Run> FindRuns(int marker) const;

  bool HasTimecode() const { return has_timecode_; }
  // In the file's units of time.
  int64_t GetPeriod() const;
  int64_t GetTime(int sample) const;
  int64_t GetStart() const { return GetTime(0); }
  int64_t GetStop() const { return GetTime(GetSampleCount() - 1); }

 private:
  const C3DTrackStreamArray& takes_;
  TakeSamples samples_;
  ExportNames model_names_{kLongestFbxModelName};
  std::vector<TrajectoryName> marker_names_;
  std::string remark_;
  bool has_timecode_ = false;
  int64_t start_ = 0;
};
