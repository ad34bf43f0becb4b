/*
 * Turns trajectories into curves of one coordinate over the frames and keeps the range of values
 * that the selected curves span. A curve is computed once, when a track is added or replaced, and
 * is then only read. The selection holds indices rather than pointers, so it outlasts the
 * replacement of a line.
 */
#include "workstation/data/trajectories/graph_lines.h"

#include <algorithm>
#include <stdexcept>

#include "workstation/data/trajectories/track_stream.h"

namespace {

// So that the noise of a marker at rest doesn't fill the graph.
constexpr float kNarrowestRange = 0.01F;  // metres

}  // namespace

int CV2LineArray::AddLine(const C3DTrackStream& track) {
  lines_.push_back(MakeLine(track));
  return GetCount();
}

void CV2LineArray::ReplaceLine(int index, const C3DTrackStream& track) {
  if (GetLine(index) == nullptr) throw std::out_of_range("no such line in the graph");
  lines_[index] = MakeLine(track);
  UpdateRange();
}

void CV2LineArray::RemoveAll() {
  lines_.clear();
  selected_.clear();
  UpdateRange();
}

// The pointer leads into the vector of lines, so it mustn't be kept across AddLine, which may move
// them, or RemoveAll.
const GraphLine* CV2LineArray::GetLine(int index) const {
  return index >= 0 && index < GetCount() ? &lines_[index] : nullptr;
}

const std::vector<TrackGap>* CV2LineArray::GetIndexList(int index) const {
  const GraphLine* const line = GetLine(index);
  return line != nullptr ? &line->gaps : nullptr;
}

int CV2LineArray::SelectLine(int index, bool add) {
  const auto found = std::find(selected_.begin(), selected_.end(), index);
  const bool is_selected = found != selected_.end();
  // Nothing would change, so a line is never in the selection twice. Past this point, a removal
  // has a valid iterator to erase.
  if (is_selected == add) return GetSelectedCount();
  if (add) {
    selected_.push_back(index);
  } else {
    selected_.erase(found);
  }
  // This computes the range anew from the lines, so widening has to come after it.
  UpdateRange();
  WidenRange();
  return GetSelectedCount();
}

int CV2LineArray::GetSelectedId(int position) const {
  if (position < 0) return 0;
  return position < GetSelectedCount() ? selected_[position] : -1;
}

void CV2LineArray::GetValueRange(float& least, float& greatest) const {
  least = range_least_;
  greatest = range_greatest_;
}

GraphLine CV2LineArray::MakeLine(const C3DTrackStream& track) const {
  GraphLine line;
  line.gaps = track.GetSegments();
  line.points.reserve(track.GetCount());
  bool has_samples = false;
  float value = 0;
  for (int frame = 0; frame < track.GetCount(); ++frame) {
    if (const C3DTrack* sample = track.GetTrack(frame)) {
      // The value outlives the loop's pass, which carries it through gaps. Samples of none, 3, 4,
      // none, 2.5 give points of 0, 3, 4, 4, 2.5 and a range of 2.5 to 4, without the 0 at the
      // start.
      value = Coordinate(sample->position, axis_);
      line.least_value = has_samples ? std::min(line.least_value, value) : value;
      line.greatest_value = has_samples ? std::max(line.greatest_value, value) : value;
      has_samples = true;
    }
    line.points.push_back({static_cast<float>(frame), value});
  }
  return line;
}

void CV2LineArray::UpdateRange() {
  range_least_ = -1;
  range_greatest_ = 1;
  for (size_t i = 0; i < selected_.size(); ++i) {
    const GraphLine* line = GetLine(selected_[i]);
    const float least = line != nullptr ? line->least_value : 0;
    const float greatest = line != nullptr ? line->greatest_value : 0;
    // The first line replaces the default of -1 to 1, which would otherwise widen the range of a
    // line from 2 to 9 to -1 to 9.
    range_least_ = i == 0 ? least : std::min(range_least_, least);
    range_greatest_ = i == 0 ? greatest : std::max(range_greatest_, greatest);
  }
}

void CV2LineArray::WidenRange() {
  if (range_greatest_ - range_least_ >= kNarrowestRange) return;
  // The middle stays where it is: 2 to 2 becomes 1.995 to 2.005.
  const float middle = (range_least_ + range_greatest_) / 2;
  range_greatest_ = middle + kNarrowestRange / 2;
  range_least_ = range_greatest_ - kNarrowestRange;
}
