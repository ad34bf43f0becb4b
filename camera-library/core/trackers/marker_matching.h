#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "camera-library/core/toolkit/identity_counter.h"

namespace Core {

// The error of two markers that can't be the same one.
inline constexpr float kOutOfReach = std::numeric_limits<float>::infinity();

// Gives the markers of a frame the identities of those that they continue in the previous frame.
//
// Every marker claims the previous one whose predicted position it is nearest to. A nearer marker
// takes a claim over, and the loser looks among the remaining ones in the next pass. A marker that
// finds none gets a new identity.
//
// Rules holds what differs between kinds of markers:
//   static constexpr float kGate;
//       how far along x, at most, a marker may lie from where the velocity of the previous one
//       leads
//   float Error(const Marker& previous, const Marker& current) const;
//       how far current lies from where previous was expected, or kOutOfReach
//   void Continue(const Marker& previous, Marker& current) const;
//       passes identity and motion on
//   static constexpr bool kFirstClaimHolds;
//       whether a nearer marker that comes later in the frame has to look elsewhere
template <typename Frame, typename Rules>
class MarkerMatcher {
 public:
  MarkerMatcher(const Frame& previous, Frame& current, const Rules& rules)
      : previous_(previous), current_(current), rules_(rules) {}

  void Match(IdentityCounter& identities) {
    SortPreviousMarkers();
    while (settled_count_ < current_.Count()) {
      ClaimPreviousMarkers(identities);
      HandOverIdentities();
    }
  }

  // After Match: whether the previous marker goes on in the current frame.
  bool IsContinued(int previous) const { return claims_[previous].claimant != kNobody; }

 private:
  static constexpr int kNobody = -1;
  static constexpr float kFinal = 0;  // no error is smaller

  struct Claim {
    int claimant = kNobody;
    float error = kOutOfReach;  // what another marker must undercut to take the claim over
    bool handed_over = false;
  };

  struct Expected {
    float x;
    int marker;  // the previous one
  };

  void SortPreviousMarkers() {
    for (int i = 0; i < previous_.Count(); ++i) {
      const float x = previous_[i].x + previous_[i].vx;
      if (!std::isnan(x)) expected_[expected_count_++] = {x, i};  // others are never continued
    }
    std::sort(expected_.begin(), expected_.begin() + expected_count_,
              [](const Expected& a, const Expected& b) { return a.x < b.x; });
  }

  void ClaimPreviousMarkers(IdentityCounter& identities) {
    for (int i = 0; i < current_.Count(); ++i) {
      if (settled_[i]) continue;
      if (!ClaimNearest(i)) {
        current_[i].id = identities.Next();
        Settle(i);
      }
    }
  }

  // Of markers that are equally near, the first one.
  bool ClaimNearest(int claimant) {
    constexpr float kFarthest = 1.1F * Rules::kGate;  // the rules round in their own way
    const float x = current_[claimant].x;
    int nearest = kNobody;
    float least_error = kOutOfReach;
    const auto end = expected_.begin() + expected_count_;
    auto expected =
        std::lower_bound(expected_.begin(), end, x - kFarthest,
                         [](const Expected& marker, float least) { return marker.x < least; });
    for (; expected != end && expected->x <= x + kFarthest; ++expected) {
      const int i = expected->marker;
      const float error = rules_.Error(previous_[i], current_[claimant]);
      if (!(error < claims_[i].error) || error > least_error) continue;
      if (error < least_error || i < nearest) nearest = i;
      least_error = error;
    }
    if (nearest == kNobody) return false;
    claims_[nearest] = {claimant, Rules::kFirstClaimHolds ? kFinal : least_error};
    return true;
  }

  void HandOverIdentities() {
    for (int i = 0; i < previous_.Count(); ++i) {
      Claim& claim = claims_[i];
      if (claim.claimant == kNobody || claim.handed_over) continue;
      rules_.Continue(previous_[i], current_[claim.claimant]);
      Settle(claim.claimant);
      claim.handed_over = true;
      claim.error = kFinal;
    }
  }

  void Settle(int i) {
    settled_[i] = true;
    ++settled_count_;
  }

  const Frame& previous_;
  Frame& current_;
  const Rules& rules_;
  std::array<Expected, Frame::kCapacity> expected_;  // the first ones, by x
  int expected_count_ = 0;
  std::array<Claim, Frame::kCapacity> claims_{};  // by previous marker
  std::array<bool, Frame::kCapacity> settled_{};  // by current marker: has its identity
  int settled_count_ = 0;
};

template <typename Frame, typename Rules>
void MatchMarkers(const Frame& previous, Frame& current, const Rules& rules,
                  IdentityCounter& identities) {
  MarkerMatcher(previous, current, rules).Match(identities);
}

// Follows a velocity slowly, so that the jitter of a still marker averages out.
inline float SmoothVelocity(float smoothed, float velocity) {
  return 0.92f * smoothed + 0.08f * velocity;
}

// The number of frames in a row that a marker has been moving or, negative, still. The speed is the
// sum of its smoothed velocity's absolute components.
inline int CountMotion(int previous, float speed) {
  const bool is_moving = speed > 0.1f;
  if (is_moving) return previous < 0 ? 1 : previous + 1;
  return previous < 1 ? previous - 1 : -1;
}

}  // namespace Core
