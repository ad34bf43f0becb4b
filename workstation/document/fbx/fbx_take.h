#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/document/fbx/fbx_text.h"

class C3DTrackStreamArray;
class CMoCapArchive;

// The instants at which a 3D take is exported, and where its markers are then. It is good while the
// take stays the current one.
class FbxTake {
 public:
  // Makes the take current. Throws ExportStopped when its file can't be read, which the user has
  // been told by then.
  FbxTake(C3DTrackStreamArray& takes, int take, const CMoCapArchive& archive);

  const std::string& GetName() const { return name_; }
  // One for each trajectory.
  const std::vector<std::string>& GetMarkerNames() const { return marker_names_; }
  int GetMarkerCount() const { return static_cast<int>(marker_names_.size()); }

  int GetSampleCount() const { return static_cast<int>(instants_.size()); }
  float GetTime(int sample) const;  // seconds within the take
  // In the file's world; zero where the marker wasn't seen.
  CVector3 GetPlace(int marker, int sample) const;
  CVector3 GetPlaceInFirstFrame(int marker) const;

  bool HasTimecode() const { return has_timecode_; }
  // In the file's units of time.
  int64_t GetStart() const { return start_; }
  int64_t GetStop() const { return start_ + GetSampleCount() * kFbxTick; }

 private:
  // Between two frames; -1 for both when there are none with samples.
  struct Instant {
    int before = -1;
    int after = -1;
    float fraction = 0;
  };

  const C3DTrackStreamArray& takes_;
  std::string name_;
  std::vector<std::string> marker_names_;
  double first_time_ = 0;  // seconds
  double interval_ = 0;    // seconds
  std::vector<Instant> instants_;
  bool has_timecode_ = false;
  int64_t start_ = 0;
};

// What a model's marker is called in the file, as a trajectory and in an actor's slot alike.
inline std::string FbxMarkerName(const std::string& model, const std::string& marker) {
  return FbxName(model + "_" + marker);
}
