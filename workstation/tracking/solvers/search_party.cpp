#include "workstation/tracking/solvers/search_party.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

void SearchParty::SendOut(const FrameAtHand& frame, std::span<Follower* const> wanted) {
  frame_ = frame;
  reports_.clear();
  std::vector<Follower::LongSearch> searches;
  for (const Follower* follower : wanted) {
    reports_.push_back({follower->GetId(), {}});
    searches.push_back(follower->PlanSearch(frame));
  }
  thread_.StartThread([this, searches = std::move(searches)](ThreadInfo& thread) {
    thread.SetNormalPropriority();  // the tracker's own is high
    for (size_t i = 0; i < searches.size() && !thread.StopRequested(); ++i) {
      reports_[i].candidates = searches[i](frame_);
    }
  });
}

std::vector<SearchResult> SearchParty::TakeResults(const FrameAtHand& frame,
                                                   std::span<Follower* const> followers) {
  std::unordered_map<int32_t, int> measurements;  // of this frame, by id
  for (int i = 0; i < std::ssize(frame.ids); ++i) measurements[frame.ids[i]] = i;
  std::vector<SearchResult> results;
  for (const Report& report : std::exchange(reports_, {})) {
    const auto follower = std::ranges::find(followers, report.follower_id, &Follower::GetId);
    if (follower == followers.end()) continue;
    SearchResult& result = results.emplace_back(*follower);
    for (Candidate candidate : report.candidates) {
      for (int& measurement : candidate.assignment) {
        if (measurement == kNoIndex) continue;
        const auto now = measurements.find(frame_.ids[measurement]);
        measurement = now != measurements.end() ? now->second : kNoIndex;
      }
      if (auto renewed = (*follower)->Renew(frame, std::move(candidate))) {
        result.candidates.push_back(*std::move(renewed));
      }
    }
  }
  return results;
}
