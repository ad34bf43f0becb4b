#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "workstation/tracking/solvers/rig.h"

class Follower;

// Metres. A marker is looked for so far from where it is expected, and is given up when it is so
// far from where the solved bone has it.
inline constexpr float kAssignmentRadius = 0.040F;
inline constexpr float kLargestMarkerError = 0.025F;
// What a marker that isn't there speaks against a guess, in square metres.
inline constexpr float kMissingMarkerCost = kLargestMarkerError * kLargestMarkerError;

// For each marker of a rig the measurement that it is, or kNoIndex.
using Assignment = std::vector<int>;

int CountAssigned(std::span<const int> assignment);

// The measured markers of one frame, and who has taken which. A measurement serves one model.
class MarkerCloud {
 public:
  struct Claim {
    Follower* owner = nullptr;  // null while it is free
    int marker = kNoIndex;
    // By a bone of which too little was seen to be sure. It yields to one that is found whole.
    bool is_loose = false;
  };

  // All are free. Positions that aren't finite are never found.
  void Set(std::span<const CVector3> positions);

  int GetCount() const { return static_cast<int>(positions_.size()); }
  const CVector3& GetPosition(int index) const { return positions_[index]; }
  Sightings GetSightings(const Assignment& assignment) const;

  Claim& GetClaim(int index) { return claims_[index]; }
  const Claim& GetClaim(int index) const { return claims_[index]; }
  bool IsFree(int index) const { return claims_[index].owner == nullptr; }

  // Calls visit(index) for each.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Entry& entry : by_x_) visit(entry.index);
  }
  // Calls visit(index, squared distance) for each that isn't farther away than the radius.
  template <typename Visit>
  void ForEachNear(const CVector3& point, float radius, Visit visit) const {
    auto entry = std::partition_point(by_x_.begin(), by_x_.end(), [&](const Entry& other) {
      return other.position.x < point.x - radius;
    });
    for (; entry != by_x_.end() && entry->position.x <= point.x + radius; ++entry) {
      const float squared_distance = (entry->position - point).SquaredLength();
      if (squared_distance <= radius * radius) visit(entry->index, squared_distance);
    }
  }

 private:
  struct Entry {
    CVector3 position;
    int index = 0;
  };

  std::vector<CVector3> positions_;  // metres
  std::vector<Claim> claims_;
  std::vector<Entry> by_x_;
};

// Metres by which the distance between two of a bone's markers differs most from the rig's.
float GetLargestPairError(const Rig& rig, int bone, const Assignment& assignment,
                          const MarkerCloud& cloud);

// A measurement that a marker might be.
struct MarkerOffer {
  float squared_distance = 0;
  int* assigned = nullptr;  // the marker's entry in its Assignment
  int measurement = 0;
};

// Accepts offers in the order of their distances, each marker and each measurement once.
void AcceptNearestOffers(std::vector<MarkerOffer>& offers, const MarkerCloud& cloud);
