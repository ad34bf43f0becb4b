/*
 * Runs long searches on a thread of its own against a copy of one frame, and carries their
 * candidates over into a later frame. SendOut fills frame_ and reports_ before the thread starts,
 * which then uses them without a lock, so SendOut and TakeResults may only be called while IsOut
 * is false. TakeResults translates measurements by marker id, turns to FindAgain when too few ids
 * have survived, and has the follower renew each candidate in the present frame.
 */
#include "workstation/tracking/solvers/search_party.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "workstation/tracking/solvers/common_shift.h"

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
    // A stop is noticed only between searches. The reports have their full number already, so
    // writing into one moves none of the others.
    for (size_t i = 0; i < searches.size() && !thread.StopRequested(); ++i) {
      reports_[i].candidates = searches[i](frame_);
    }
  });
}

// The markers of somebody who runs at 30 frames a second get new ids all the time.
Assignment SearchParty::FindAgain(const Assignment& before, const FrameAtHand& frame) const {
  std::vector<CVector3> places;
  for (const int measurement : before) {
    if (measurement != kNoIndex) places.push_back(frame_.cloud.GetPosition(measurement));
  }
  const CVector3 shift =
      FindCommonShift(places, frame.cloud, GetFarthestRun(std::abs(frame.time - frame_.time)));
  Assignment now(before.size(), kNoIndex);
  // The offers point into now, which must not change its size until they have been accepted.
  std::vector<MarkerOffer> offers;
  for (size_t marker = 0; marker < before.size(); ++marker) {
    if (before[marker] == kNoIndex) continue;
    frame.cloud.ForEachNear(frame_.cloud.GetPosition(before[marker]) + shift, kAssignmentRadius,
                            [&](int measurement, float squared) {
                              offers.push_back({squared, &now[marker], measurement});
                            });
  }
  AcceptNearestOffers(offers, frame.cloud);
  return now;
}

std::vector<SearchResult> SearchParty::TakeResults(const FrameAtHand& frame,
                                                   std::span<Follower* const> followers) {
  std::unordered_map<int32_t, int> measurements;  // of this frame, by id
  for (int i = 0; i < std::ssize(frame.ids); ++i) measurements[frame.ids[i]] = i;
  std::vector<SearchResult> results;
  for (const Report& report : std::exchange(reports_, {})) {
    const auto follower = std::ranges::find(followers, report.follower_id, &Follower::GetId);
    // Followers are looked up by id because those that were sent for may no longer exist.
    if (follower == followers.end()) continue;
    SearchResult& result = results.emplace_back(*follower);
    for (Candidate candidate : report.candidates) {
      const Assignment before = candidate.assignment;
      for (int& measurement : candidate.assignment) {
        if (measurement == kNoIndex) continue;
        const auto now = measurements.find(frame_.ids[measurement]);
        measurement = now != measurements.end() ? now->second : kNoIndex;
      }
      // Of 8 markers, 4 that kept their ids are enough, while with 3 the places decide. These need
      // the indices into the searched frame, hence the copy made before the translation.
      if (CountAssigned(candidate.assignment) * 2 < CountAssigned(before)) {
        candidate.assignment = FindAgain(before, frame);
      }
      if (auto renewed = (*follower)->Renew(frame, std::move(candidate))) {
        result.candidates.push_back(*std::move(renewed));
      }
    }
  }
  return results;
}
