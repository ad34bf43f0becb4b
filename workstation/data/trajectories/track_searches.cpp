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
  CVector3 expected;  // where it would be if it went on as before
  CVector3 to;
};

// Square metres that the two are off less when they are exchanged; 0 unless each is much nearer to
// the other's place than to its own. One that jumps alone, past whomever, is never that much
// nearer.
float GainOfExchange(const CVector3& a, const CVector3& a_to, const CVector3& b,
                     const CVector3& b_to) {
  constexpr float kMuchNearer = 4;  // of squared distances
  const float own = (a_to - a).SquaredLength() + (b_to - b).SquaredLength();
  const float exchanged = (b_to - a).SquaredLength() + (a_to - b).SquaredLength();
  return kMuchNearer * exchanged < own ? own - exchanged : 0;
}

// What is expected tells more of fast markers, but nothing in the frame after a swap.
float GainOfExchange(const Step& a, const Step& b) {
  return std::max(GainOfExchange(a.from, a.to, b.from, b.to),
                  GainOfExchange(a.expected, a.to, b.expected, b.to));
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
    if (from == nullptr || to == nullptr) continue;
    const C3DTrack* const before = track->GetTrack(frame - 1);
    const CVector3 way = before ? from->position - before->position : CVector3();
    steps.push_back({i, from->position, from->position + way, to->position});
  }
  float most = 0;
  for (auto a = steps.begin(); a != steps.end(); ++a) {
    for (auto b = a + 1; b != steps.end(); ++b) {
      const float gain = GainOfExchange(*a, *b);
      if (gain <= most) continue;
      most = gain;
      if (mode == SwapSearch::kGivenPair) continue;
      track_a = a->track;
      track_b = b->track;
    }
  }
  return most > 0;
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
