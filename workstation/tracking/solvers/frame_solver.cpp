#include "workstation/tracking/solvers/frame_solver.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kFramesBetweenSearches = 10;

// Performers, that is.
bool HasSeenSomebody(std::span<const SearchResult> results) {
  return std::ranges::any_of(results, [](const SearchResult& result) {
    return result.follower->IsSearchCostly() && !result.candidates.empty();
  });
}

}  // namespace

void FrameSolver::Solve(std::span<Follower* const> followers, const MeasuredFrame& measured,
                        const TrackingSettings& settings) {
  followers_ = followers;
  frame_.cloud.Set(measured.positions);
  frame_.ids.assign(measured.ids.begin(), measured.ids.end());
  // Seconds. Takes are also played backwards.
  constexpr double kLongestStep = 0.5, kLongestStepBack = 0.1;
  const double step = measured.time - std::exchange(frame_.time, measured.time);
  has_jumped_ = step == 0 || step < -kLongestStepBack || step > kLongestStep;
  frame_.is_live = measured.is_live;
  frame_.settings = settings;

  AssignExpected();
  ForEachFound(&Follower::Fit);
  if (settings.fix_swap) FixSwaps();
  ForEachFound(&Follower::Verify);
  for (Follower* follower : followers) {
    if (follower->IsFound()) follower->Yield(frame_);
    if (follower->IsFound()) follower->Repair(frame_);
  }
  SearchLost();
  ForEachFound(&Follower::Yield);
  if (settings.snap_to_cloud) SnapToCloud();
  for (Follower* follower : followers) follower->EndFrame(frame_);
}

void FrameSolver::ForEachFound(void (Follower::*step)(FrameAtHand&)) {
  for (Follower* follower : followers_) {
    if (follower->IsFound()) (follower->*step)(frame_);
  }
}

void FrameSolver::AssignExpected() {
  offers_.clear();
  for (Follower* follower : followers_) follower->OfferExpected(frame_, offers_);
  AcceptNearestOffers(offers_, frame_.cloud);
}

// Also between two models, whose hands may touch.
void FrameSolver::FixSwaps() {
  MarkerCloud& cloud = frame_.cloud;
  const float radius = static_cast<float>(frame_.settings.swap_distance) / 1000;
  const auto squared_error = [&](const MarkerCloud::Claim& claim, int measurement) {
    const CVector3& solved = claim.owner->GetPosture().markers[claim.marker];
    return (solved - cloud.GetPosition(measurement)).SquaredLength();
  };

  std::vector<Follower*> changed;
  for (int own = 0; own < cloud.GetCount(); ++own) {
    if (cloud.IsFree(own)) continue;
    MarkerCloud::Claim& claim = cloud.GetClaim(own);
    int partner = kNoIndex;
    float best_gain = 0;
    const CVector3& solved = claim.owner->GetPosture().markers[claim.marker];
    cloud.ForEachNear(solved, radius, [&](int other, float error_with_other) {
      if (other == own || cloud.IsFree(other)) return;
      const MarkerCloud::Claim& rival = cloud.GetClaim(other);
      const float rival_error = squared_error(rival, own);
      const float gain =
          squared_error(claim, own) + squared_error(rival, other) - error_with_other - rival_error;
      if (gain > best_gain && rival_error <= radius * radius) {
        best_gain = gain;
        partner = other;
      }
    });
    if (partner == kNoIndex) continue;

    MarkerCloud::Claim& rival = cloud.GetClaim(partner);
    claim.owner->Assign(claim.marker, partner);
    rival.owner->Assign(rival.marker, own);
    changed.insert(changed.end(), {claim.owner, rival.owner});
    std::swap(claim, rival);
  }
  for (Follower* follower : followers_) {
    if (std::ranges::count(changed, follower) > 0) follower->Fit(frame_);
  }
}

void FrameSolver::SnapToCloud() {
  const float radius = static_cast<float>(frame_.settings.snap_distance) / 1000;
  offers_.clear();
  for (Follower* follower : followers_) {
    if (follower->IsFound()) follower->OfferFree(frame_, radius, offers_);
  }
  if (offers_.empty()) return;
  AcceptNearestOffers(offers_, frame_.cloud);
  ForEachFound(&Follower::Fit);
}

// Rigid bodies search in every frame, unless they and the free measurements are so many that the
// frames of all others would be late. Skeletons need milliseconds to see that they aren't there,
// and so do faces whose caps are hidden. While live frames come, a search party does what takes
// long.
void FrameSolver::SearchLost() {
  constexpr double kAffordableWork = 5e6;  // about half a millisecond

  std::vector<Follower*> costly;
  bool has_lost_one = false;
  double marker_pairs = 0;
  double free_count = frame_.cloud.GetCount();
  for (Follower* follower : followers_) {
    free_count -= CountAssigned(follower->GetAssignment());
    if (follower->IsFound()) continue;
    has_lost_one = has_lost_one || follower->WasFound();
    if (MustWait(*follower)) {
      costly.push_back(follower);
    } else {
      const auto count = static_cast<double>(follower->GetRig().GetMarkersOf(0).size());
      marker_pairs += count * count;
    }
  }
  const bool is_due =
      ++frames_since_search_ >= kFramesBetweenSearches || has_lost_one || has_jumped_;
  if (is_due) frames_since_search_ = 0;

  const bool are_bodies_quick = marker_pairs * free_count * free_count <= kAffordableWork;
  std::vector<SearchResult> results;
  // One that comes back during this frame stays for the next, or what it has found would be lost.
  const bool is_party_home = !party_.IsOut();
  if (!frame_.is_live) {
    SearchCostlyInTurns(costly, is_due, results);
  } else if (is_party_home) {
    results = TakePartyResults();
  }
  if (are_bodies_quick || (is_due && !frame_.is_live)) {
    // The party may have looked for some of them while they were many.
    std::erase_if(results, [&](const SearchResult& result) { return !MustWait(*result.follower); });
    for (Follower* follower : followers_) {
      if (follower->IsFound() || MustWait(*follower)) continue;
      results.push_back({follower, follower->Search(frame_)});
    }
  }
  // Of equal claims, that of the first follower counts.
  std::ranges::sort(results, {}, [&](const SearchResult& result) {
    return std::ranges::find(followers_, result.follower) - followers_.begin();
  });

  for (const auto& [follower, candidate] : Casting(results, frame_.cloud.GetCount()).Choose()) {
    follower->Take(frame_, *candidate);
  }
  // What may be an accident must not stand in the way of the others.
  for (const auto& [follower, candidates] : results) {
    if (follower->IsFound()) continue;
    const auto doubtful = std::ranges::find_if(candidates, [&](const Candidate& candidate) {
      return !candidate.proof.IsImmediate() && IsFree(candidate.assignment);
    });
    const Candidate* const awaited = doubtful == candidates.end() ? nullptr : &*doubtful;
    if (follower->Believes(frame_, awaited)) follower->Take(frame_, *awaited);
  }
  if (frame_.is_live) SendSearchParty(is_party_home, !are_bodies_quick);
}

bool FrameSolver::MustWait(const Follower& follower) const {
  return frame_.is_live ? follower.IsSearchSlow() : follower.IsSearchCostly();
}

// Each performer gets the model that fits best, so whenever somebody may have come, all search in
// the same frame: then, in every tenth while it lasts, and where somebody has gone to another place
// in a take, who may look at that one frame for long. Else they take turns; two of them search as
// often as one alone.
void FrameSolver::SearchCostlyInTurns(std::span<Follower* const> costly, bool is_due,
                                      std::vector<SearchResult>& results) {
  const auto search = [&](Follower* follower) {
    const auto is_same = [&](const SearchResult& result) { return result.follower == follower; };
    if (std::ranges::any_of(results, is_same)) return;
    results.push_back({follower, follower->Search(frame_)});
  };
  if (is_somebody_there_ || has_jumped_) {
    if (is_due) std::ranges::for_each(costly, search);
  } else {
    for (Follower* follower : costly) {
      if (follower->WasFound()) search(follower);
    }
    const int frames_of_turn = kFramesBetweenSearches / (costly.size() > 1 ? 2 : 1);
    if (!costly.empty() && frames_since_search_ % frames_of_turn == 0) {
      search(costly[turn_++ % costly.size()]);
    }
    if (HasSeenSomebody(results)) std::ranges::for_each(costly, search);
  }
  if (!results.empty()) is_somebody_there_ = HasSeenSomebody(results);
}

std::vector<SearchResult> FrameSolver::TakePartyResults() {
  std::vector<SearchResult> results = party_.TakeResults(frame_, followers_);
  for (const auto& [follower, candidates] : results) {
    if (follower->IsFound() && !candidates.empty()) {
      follower->Reconsider(frame_, candidates.front());
    }
  }
  std::erase_if(results, [](const SearchResult& result) { return result.follower->IsFound(); });
  if (!results.empty()) is_somebody_there_ = HasSeenSomebody(results);
  return results;
}

// It searches for all at once. While nobody is there, it rests as long as it was out.
void FrameSolver::SendSearchParty(bool is_home, bool for_bodies) {
  std::vector<Follower*> wanted;
  for (Follower* follower : followers_) {
    if (!MustWait(*follower) && !for_bodies) continue;
    if (follower->IsFound() && !follower->WantsOtherView()) continue;
    wanted.push_back(follower);
    is_party_urgent_ = is_party_urgent_ || (!follower->IsFound() && follower->WasFound());
  }
  if (!is_home) {
    ++frames_out_;
    return;
  }
  const int rest =
      std::max(kFramesBetweenSearches - frames_out_, is_somebody_there_ ? 0 : frames_out_);
  if (wanted.empty() || (++frames_at_home_ < rest && !is_party_urgent_)) return;
  party_.SendOut(frame_, wanted);
  is_party_urgent_ = false;
  frames_out_ = frames_at_home_ = 0;
}

bool FrameSolver::IsFree(const Assignment& assignment) const {
  return std::ranges::all_of(assignment, [&](int measurement) {
    return measurement == kNoIndex || frame_.cloud.IsFree(measurement);
  });
}
