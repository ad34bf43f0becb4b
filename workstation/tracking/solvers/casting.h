#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "workstation/tracking/solvers/follower.h"

// What a lost follower has found.
struct SearchResult {
  Follower* follower = nullptr;
  std::vector<Candidate> candidates;
};

// Decides which lost model is which of the performers and bodies in view.
class Casting {
 public:
  struct Role {
    Follower* follower = nullptr;
    const Candidate* candidate = nullptr;
  };

  Casting(std::span<const SearchResult> results, int measurement_count);

  // At most one candidate for each follower and one follower for each measurement, so that together
  // they explain most. Among equals, the followers that come first get theirs. Doubtful candidates
  // don't take part.
  std::vector<Role> Choose();

 private:
  void TryFrom(size_t index, float merit);

  std::span<const SearchResult> results_;
  std::vector<float> most_;  // merit that the results from this one on can add
  std::vector<uint8_t> taken_;
  std::vector<Role> roles_;  // as far as it has got
  std::vector<Role> best_;
  float best_merit_ = 0;
  int steps_ = 0;
};
