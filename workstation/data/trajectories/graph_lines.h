#pragma once

#include <vector>

#include "workstation/data/scene/axis.h"
#include "workstation/data/trajectories/track.h"

class C3DTrackStream;

// One trajectory's coordinate over the frames of its take.
struct GraphLine {
  struct Point {
    float frame = 0;
    float value = 0;
  };

  std::vector<Point> points;  // one for each frame; without a sample the value stays
  std::vector<TrackGap> gaps;
  // Over the samples; both 0 when there are none.
  float least_value = 0;
  float greatest_value = 0;
};

// The curves of the trajectory graph for one axis, a line for each trajectory. The lines that are
// selected give the range of values that the graph shows.
class CV2LineArray {
 public:
  explicit CV2LineArray(Axis axis) : axis_(axis) {}

  // Returns the number of lines.
  int AddLine(const C3DTrackStream& track);
  // Throws std::out_of_range when there is no such line.
  void ReplaceLine(int index, const C3DTrackStream& track);
  void RemoveAll();

  int GetCount() const { return static_cast<int>(lines_.size()); }
  // Null when there is no such line.
  const GraphLine* GetLine(int index) const;
  // The frames in which a line has no samples; null when there is no such line.
  const std::vector<TrackGap>* GetIndexList(int index) const;

  // Adds a line to the selection or takes it out. A line that isn't there yet may be selected; it
  // counts as one of zeros. Returns the number of selected lines.
  int SelectLine(int index, bool add);
  int GetSelectedCount() const { return static_cast<int>(selected_.size()); }
  // -1 past the end, 0 for a negative position.
  int GetSelectedId(int position) const;
  // Over the selected lines; -1 to 1 when there are none.
  void GetValueRange(float& least, float& greatest) const;

 private:
  GraphLine MakeLine(const C3DTrackStream& track) const;
  void UpdateRange();
  void WidenRange();

  const Axis axis_;
  std::vector<GraphLine> lines_;
  std::vector<int> selected_;  // indices of lines, in the order in which they were selected
  float range_least_ = -1;
  float range_greatest_ = 1;
};
