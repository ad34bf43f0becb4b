#include <algorithm>
#include <optional>
#include <vector>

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

// How a trajectory goes on from a frame to a later one.
struct Step {
  Step(const C3DTrackStream& track, int first, int last)
      : from(track.GetTrack(first)->position), expected(from), to(track.GetTrack(last)->position) {
    const C3DTrack* const before = track.GetTrack(first - 1);
    if (before != nullptr) expected += (from - before->position) * static_cast<float>(last - first);
  }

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

// The latest frame up to this one in which both were seen. Empty when that is too long ago to tell
// which is which.
std::optional<int> FindLastTogether(const C3DTrackStream& a, const C3DTrackStream& b, int frame) {
  constexpr int kLongestPause = 10;  // frames
  for (int last = frame; last > frame - kLongestPause; --last) {
    if (a.HasTrack(last) && b.HasTrack(last)) return last;
  }
  return {};
}

}  // namespace

// Between a frame and the next one, or while either was hidden in front of that: markers that hide
// each other are the likeliest to come back exchanged.
bool C3DTrackStreamArray::FindSwapAt(int frame, SwapSearch mode, int& track_a, int& track_b) const {
  struct Candidate {
    int index = 0;
    const C3DTrackStream* track = nullptr;
    std::optional<Step> step;  // from the frame, unless it was hidden there
  };
  std::vector<Candidate> candidates;
  for (int i = 0; const C3DTrackStream* track = GetTrackStream(i); ++i) {
    if (mode == SwapSearch::kGivenPair && i != track_a && i != track_b) continue;
    if (mode == SwapSearch::kSelectedPairs && !CountsAsSelected(i)) continue;
    if (!track->HasTrack(frame + 1)) continue;
    candidates.push_back({i, track, {}});
    if (track->HasTrack(frame)) candidates.back().step.emplace(*track, frame, frame + 1);
  }
  const auto gain_of = [&](const Candidate& a, const Candidate& b) -> float {
    if (a.step && b.step) return GainOfExchange(*a.step, *b.step);
    const std::optional<int> last = FindLastTogether(*a.track, *b.track, frame);
    if (!last) return 0;
    return GainOfExchange(Step(*a.track, *last, frame + 1), Step(*b.track, *last, frame + 1));
  };
  float most = 0;
  for (auto a = candidates.begin(); a != candidates.end(); ++a) {
    for (auto b = a + 1; b != candidates.end(); ++b) {
      const float gain = gain_of(*a, *b);
      if (gain <= most) continue;
      most = gain;
      if (mode == SwapSearch::kGivenPair) continue;
      track_a = a->index;
      track_b = b->index;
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
