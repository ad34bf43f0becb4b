#include "workstation/tracking/solvers/casting.h"

#include <algorithm>

namespace {

// Square metres by which fits may differ and still be as good as each other: about those of a model
// and its copy with a thigh 5 mm longer. Two people who are 2 cm apart in height differ by more.
constexpr float kEqualMerit = 1e-4F;
// Keeps it short when many models look alike. The first way that it tries is a good one.
constexpr int kMostSteps = 20'000;

}  // namespace

Casting::Casting(std::span<const SearchResult> results, int measurement_count)
    : results_(results), most_(results.size() + 1), taken_(measurement_count) {
  for (size_t i = results.size(); i-- > 0;) {
    float most = 0;
    for (const Candidate& candidate : results[i].candidates) {
      if (candidate.proof.IsImmediate()) most = std::max(most, candidate.merit);
    }
    most_[i] = most_[i + 1] + most;
  }
}

std::vector<Casting::Role> Casting::Choose() {
  TryFrom(0, 0);
  return best_;
}

void Casting::TryFrom(size_t index, float merit) {
  if (merit + most_[index] <= best_merit_ + kEqualMerit || ++steps_ > kMostSteps) return;
  if (index == results_.size()) {
    best_merit_ = merit;
    best_ = roles_;
    return;
  }
  const auto& [follower, candidates] = results_[index];
  for (const Candidate& candidate : candidates) {
    const auto is_taken = [&](int measurement) {
      return measurement != kNoIndex && taken_[measurement] != 0;
    };
    if (!candidate.proof.IsImmediate() || std::ranges::any_of(candidate.assignment, is_taken))
      continue;
    const auto mark = [&](bool taken) {
      for (const int measurement : candidate.assignment) {
        if (measurement != kNoIndex) taken_[measurement] = taken;
      }
    };
    mark(true);
    roles_.push_back({follower, &candidate});
    TryFrom(index + 1, merit + candidate.merit);
    roles_.pop_back();
    mark(false);
  }
  TryFrom(index + 1, merit);
}
