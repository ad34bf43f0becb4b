#include <algorithm>

#include "workstation/data/trajectories/track_stream_array.h"

bool C3DTrackStreamArray::CountsAsSelected(int index) const {
  const Take* take = FindTake(-1);
  return IsSelected(index) || !take || static_cast<size_t>(index) >= take->selected.size();
}

int C3DTrackStreamArray::FirstGapAfter(int frame) const {
  int first = -1;
  for (int i = 0; C3DTrackStream* track = GetTrackStream(i); ++i) {
    if (!CountsAsSelected(i)) continue;
    const int start = track->NextGapAfter(frame);
    if (start >= 0 && (first < 0 || start < first)) first = start;
  }
  return first;
}

int C3DTrackStreamArray::LastGapBefore(int frame, bool selected_only) const {
  int last = -1;
  for (int i = 0; C3DTrackStream* track = GetTrackStream(i); ++i) {
    if (selected_only && !CountsAsSelected(i)) continue;
    last = std::max(last, track->LastGapBefore(frame));
  }
  return last;
}

namespace {

// How a trajectory goes on from one frame to the next.
struct Step {
  int track = 0;
  CVector3 from;
  CVector3 to;
};

bool ChangeOrder(float a_from, float a_to, float b_from, float b_to) {
  return (b_from < a_from && b_to > a_to) || (b_from > a_from && b_to < a_to);
}

// Whether each is much nearer to where the other was than to its own place. Markers at one height,
// such as those of the hips, change places without changing their order on every axis.
bool TakeEachOthersPlace(const Step& a, const Step& b) {
  const auto way = [](const CVector3& from, const CVector3& to) {
    return (to - from).SquaredLength();
  };
  return 4 * (way(a.from, b.to) + way(b.from, a.to)) < way(a.from, a.to) + way(b.from, b.to);
}

bool Swap(const Step& a, const Step& b) {
  return (ChangeOrder(a.from.x, a.to.x, b.from.x, b.to.x) &&
          ChangeOrder(a.from.y, a.to.y, b.from.y, b.to.y) &&
          ChangeOrder(a.from.z, a.to.z, b.from.z, b.to.z)) ||
         TakeEachOthersPlace(a, b);
}

}  // namespace

// Between a frame and the next one.
bool C3DTrackStreamArray::FindSwapAt(int frame, SwapSearch mode, int& track_a, int& track_b) const {
  std::vector<Step> steps;
  for (int i = 0; const C3DTrackStream* track = GetTrackStream(i); ++i) {
    if (mode == SwapSearch::kGivenPair && i != track_a && i != track_b) continue;
    if (mode == SwapSearch::kSelectedPairs && !CountsAsSelected(i)) continue;
    const C3DTrack* from = track->GetTrack(frame);
    const C3DTrack* to = track->GetTrack(frame + 1);
    if (from && to) steps.push_back({i, from->position, to->position});
  }
  for (auto a = steps.begin(); a != steps.end(); ++a) {
    const auto b =
        std::find_if(a + 1, steps.end(), [&](const Step& step) { return Swap(*a, step); });
    if (b == steps.end()) continue;
    if (mode != SwapSearch::kGivenPair) {
      track_a = a->track;
      track_b = b->track;
    }
    return true;
  }
  return false;
}

int C3DTrackStreamArray::FindNextSwap(int frame, SwapSearch mode, int& track_a,
                                      int& track_b) const {
  const int last = GetTakeLength(-1) - 1;
  for (int i = std::max(frame + 1, 0); i < last; ++i) {
    if (FindSwapAt(i, mode, track_a, track_b)) return i + 1;
  }
  track_a = track_b = -1;
  return last;
}

int C3DTrackStreamArray::FindPrevSwap(int frame, SwapSearch mode, int& track_a,
                                      int& track_b) const {
  for (int i = std::min(frame, GetTakeLength(-1) - 1) - 1; i >= 0; --i) {
    if (FindSwapAt(i, mode, track_a, track_b)) return i + 1;
  }
  track_a = track_b = -1;
  return 0;
}
