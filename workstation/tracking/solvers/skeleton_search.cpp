#include "workstation/tracking/solvers/skeleton_search.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <ranges>
#include <utility>

#include "workstation/tracking/solvers/found.h"

namespace {

constexpr size_t kMostStarts = 12;
constexpr size_t kMostBoneCandidates = 6;
// Bones that are tried in one search, which keeps it to some milliseconds in any cloud.
constexpr int kMostBoneTrials = 400;
constexpr size_t kMostUprightHips = 3;
constexpr int kSearchIterations = 4;

// Metres by which a marker may miss its distance from a joint, and from one that isn't sure.
constexpr float kJointTolerance = 0.020F;
constexpr float kLooseJointTolerance = 0.050F;

// The same as kBonePairTolerance where nothing else is known: a step shakes the hip's markers.
constexpr float kLoosePairTolerance = 0.009F;

// Square metres.
constexpr float kCostOfSquareRadian = 0.005F * 0.005F;
// Of a shoulder, for each square metre between it and its place at rest: 8 cm count like a missing
// marker.
constexpr float kCostOfShiftedShoulder = 0.1F;
constexpr float kCostOfMetreAway = 0.003F * 0.003F;
constexpr float kNoCostBound = std::numeric_limits<float>::infinity();

// All of its measurements are those of the other as well.
bool IsPartOfMatch(const PatternMatch& part, const PatternMatch& whole) {
  for (size_t i = 0; i < part.measurements.size(); ++i) {
    const int measurement = part.measurements[i];
    if (measurement != kNoIndex && measurement != whole.measurements[i]) return false;
  }
  return true;
}

// The same of two ways to see a skeleton: most of the one is part of the other.
bool IsSamePerson(const Assignment& one, const Assignment& other) {
  const auto shared = std::ranges::count_if(one, [&](int measurement) {
    return measurement != kNoIndex && std::ranges::count(other, measurement) > 0;
  });
  return static_cast<int>(shared) * 4 > CountAssigned(one);
}

}  // namespace

SkeletonSearch::SkeletonSearch(const Rig& rig, const MarkerCloud& cloud,
                               std::vector<Availability> available, PostureSolver& solver)
    : rig_(rig), cloud_(cloud), available_(std::move(available)), solver_(solver) {}

std::vector<SkeletonGuess> SkeletonSearch::FindSkeletons(const CVector3& near, float radius,
                                                         float least_presence) {
  std::vector<SkeletonGuess> found;
  const auto taken = std::ranges::count(available_, kTaken);
  if (std::ssize(available_) - taken < CountOfShare(least_presence)) return found;
  // Most people are nearly whole, with joints that turn little. Looked for first, they are seldom
  // seen with one arm for the other.
  SearchRules rules{.near = near,
                    .radius = radius,
                    .least_share = kShareOfWholeSkeleton,
                    .largest_turn = kUsualJointTurn,
                    .is_followed = std::isfinite(radius)};
  FindFrom(rules, found);
  rules.least_share = least_presence;
  rules.largest_turn = kLargestJointTurn;
  if (found.empty()) FindFrom(rules, found);
  // Two of the hip's markers may be covered, as those of somebody who comes in are by the body.
  if (found.empty()) FindUpright(rules, found);
  // Then the chest may tell, or else the head.
  int other_starts = 2;
  for (int bone = 1; found.empty() && other_starts > 0 && bone < rig_.GetBoneCount(); ++bone) {
    if (rig_.GetMarkersOf(bone).size() < 3) continue;
    rules.start = bone;
    FindFrom(rules, found);
    --other_starts;
  }
  std::ranges::sort(found, {}, &SkeletonGuess::cost);
  return found;
}

int SkeletonSearch::CountOfShare(float share) const {
  return static_cast<int>(std::ceil(share * static_cast<float>(rig_.GetMarkerCount()) - 1e-3F));
}

void SkeletonSearch::FindFrom(SearchRules rules, std::vector<SkeletonGuess>& found) {
  rules.trials_left = kMostBoneTrials;
  for (const PatternMatch& start : FindStarts(rules)) {
    SkeletonGuess begun{Assignment(rig_.GetMarkerCount(), kNoIndex), Posture(rig_)};
    BeginAt(rules.start, start, begun);
    for (SkeletonGuess& guess : ListHips(rules, begun)) GrowWhole(rules, std::move(guess), found);
  }
}

void SkeletonSearch::FindUpright(SearchRules rules, std::vector<SkeletonGuess>& found) {
  rules.trials_left = kMostBoneTrials / 4;
  for (SkeletonGuess& guess : ListUprightHips(rules)) GrowWhole(rules, std::move(guess), found);
}

void SkeletonSearch::GrowWhole(SearchRules& rules, SkeletonGuess guess,
                               std::vector<SkeletonGuess>& found) {
  const int needed = CountOfShare(rules.least_share);
  const float bound = static_cast<float>(rig_.GetMarkerCount() - needed) * kMissingMarkerCost +
                      static_cast<float>(needed) * std::pow(GetLargestSkeletonError(1), 2.0F);
  const auto rival = std::ranges::find_if(found, [&](const SkeletonGuess& other) {
    return IsSamePerson(guess.assignment, other.assignment);
  });
  // Somebody else who looks like the performer may hide some markers more.
  const float limit = found.empty()          ? bound
                      : rival == found.end() ? found.front().cost + 3 * kMissingMarkerCost
                                             : rival->cost + kMissingMarkerCost;
  if (!GrowChildren(rules, 0, std::min(bound, limit), guess)) return;
  if (!Complete(rules.near, guess)) return;
  if (rival == found.end()) {
    found.push_back(std::move(guess));
  } else if (guess.cost < rival->cost) {
    *rival = std::move(guess);
  }
}

bool SkeletonSearch::Complete(const CVector3& near, SkeletonGuess& guess) {
  Reassign(guess);
  guess.cost = GetCost(guess) + kCostOfMetreAway * Distance(guess.posture.root_position, near);
  guess.presence = GetPresence(guess);
  return guess.presence >= kPresenceOfDoubtfulSkeleton;
}

bool SkeletonSearch::Renew(const CVector3& near, SkeletonGuess& guess) {
  for (int& measurement : guess.assignment) {
    if (measurement != kNoIndex && !available_[measurement]) measurement = kNoIndex;
  }
  if (CountAssigned(guess.assignment) < 3) return false;
  const Sightings sightings = cloud_.GetSightings(guess.assignment);
  for (int bone = 0; bone < rig_.GetBoneCount(); ++bone) {
    PlaceBone(rig_, sightings, bone, guess.posture);
  }
  solver_.Solve(rig_, sightings, {}, kSearchIterations, guess.posture);
  return Complete(near, guess);
}

std::optional<SkeletonGuess> SkeletonSearch::FindLimb(int bone, const SkeletonGuess& present) {
  SearchRules rules{
      .largest_turn = kLargestJointTurn, .trials_left = kMostBoneTrials / 10, .is_limb = true};
  SkeletonGuess guess = present;
  for (int marker = 0; marker < rig_.GetMarkerCount(); ++marker) {
    // What other bones hold loosely is free for the limb; they get the rest back afterwards.
    int& measurement = guess.assignment[marker];
    const int carrier = rig_.GetMarkers()[marker].bone;
    const bool holds_limb = carrier != bone && rig_.IsInLimb(bone, carrier);
    if (measurement != kNoIndex && available_[measurement] && !holds_limb) measurement = kNoIndex;
  }
  const auto is_new = [&](const PatternMatch& match) {
    return !std::ranges::equal(match.measurements, rig_.GetMarkersOf(bone), {}, {},
                               [&](int marker) { return present.assignment[marker]; });
  };
  if (std::ranges::none_of(FindBone(rules, bone, guess), is_new)) return {};

  GrowLimb(rules, bone, kNoCostBound, guess);
  Reassign(guess);
  return guess;
}

std::vector<PatternMatch> SkeletonSearch::FindStarts(const SearchRules& rules) const {
  const auto admits = [&](int, int measurement) {
    return available_[measurement] &&
           Distance(cloud_.GetPosition(measurement), rules.near) <= rules.radius;
  };
  std::vector<PatternMatch> starts;
  for (PatternMatch& match :
       FindPattern({rig_.GetPatternOf(rules.start), kBonePairTolerance, 3, 1, admits}, cloud_)) {
    const auto contains = [&](const PatternMatch& start) { return IsPartOfMatch(match, start); };
    if (std::ranges::none_of(starts, contains)) starts.push_back(std::move(match));
    if (starts.size() == kMostStarts) break;
  }
  return starts;
}

// Two markers tell how the hip of somebody stands who is upright. Those come first around whom most
// other markers are where a body has them; with hardly any there, it isn't worth the time.
std::vector<SkeletonGuess> SkeletonSearch::ListUprightHips(const SearchRules& rules) const {
  const std::span<const int> markers = rig_.GetMarkersOf(0);
  const auto admits = [&](int, int measurement) {
    return available_[measurement] &&
           Distance(cloud_.GetPosition(measurement), rules.near) <= rules.radius;
  };
  std::vector<std::pair<int, SkeletonGuess>> hips;  // each with its support
  for (const PatternMatch& match :
       FindPattern({rig_.GetPatternOf(0), kLoosePairTolerance, 2, 1, admits}, cloud_)) {
    SkeletonGuess guess{Assignment(rig_.GetMarkerCount(), kNoIndex), Posture(rig_)};
    for (size_t i = 0; i < markers.size(); ++i) {
      guess.assignment[markers[i]] = match.measurements[i];
    }
    StandUpright(guess);
    const int support = CountSupport(guess.posture);
    if (support * 6 >= rig_.GetMarkerCount()) hips.emplace_back(support, std::move(guess));
  }
  std::ranges::stable_sort(hips, std::greater(), [](const auto& hip) { return hip.first; });
  std::vector<SkeletonGuess> best;
  for (auto& hip : hips | std::views::take(kMostUprightHips)) {
    best.push_back(std::move(hip.second));
  }
  return best;
}

// Everything between the root and the bone is as at rest.
void SkeletonSearch::BeginAt(int bone, const PatternMatch& match, SkeletonGuess& guess) const {
  const std::span<const int> markers = rig_.GetMarkersOf(bone);
  for (size_t i = 0; i < markers.size(); ++i) guess.assignment[markers[i]] = match.measurements[i];
  const RigidPose fit = FitRigid(rig_.GetPairs(bone, cloud_.GetSightings(guess.assignment)));
  const RigidPose at_rest = guess.posture.bones[bone];
  const CQuaternion turn = QuaternionProduct(at_rest.rotation.Conjugate(), fit.rotation);
  const RigidPose root{
      QuaternionProduct(guess.posture.bones[0].rotation, turn),
      fit.position - Rotated(at_rest.position - guess.posture.root_position, turn)};
  guess.posture.SetRoot(rig_, root);
}

// Turns the hip about the vertical until two markers lie as they were seen.
void SkeletonSearch::StandUpright(SkeletonGuess& guess) const {
  const PointPairs pairs = rig_.GetPairs(0, cloud_.GetSightings(guess.assignment));
  const CQuaternion at_rest = guess.posture.bones[0].rotation;
  const CVector3 across = Rotated(pairs[1].local - pairs[0].local, at_rest);
  const CVector3 seen = pairs[1].world - pairs[0].world;
  const float turn = std::atan2(seen.x, seen.z) - std::atan2(across.x, across.z);
  const CQuaternion rotation =
      QuaternionProduct(at_rest, QuaternionFromAxis(CVector3{0, 1, 0}, turn));
  guess.posture.SetRoot(rig_, FitPosition(pairs, rotation));
}

// The markers near whose places in this posture something was seen.
int SkeletonSearch::CountSupport(const Posture& posture) const {
  constexpr float kAround = 0.12F;  // metres, by which limbs swing
  return static_cast<int>(std::ranges::count_if(posture.markers, [&](const CVector3& marker) {
    bool is_there = false;
    cloud_.ForEachNear(marker, kAround, [&](int measurement, float) {
      is_there = is_there || available_[measurement];
    });
    return is_there;
  }));
}

// What the rest may grow from. Begun elsewhere than at the hip, the search needs to know first
// where that is, for which one or two of its markers are enough.
std::vector<SkeletonGuess> SkeletonSearch::ListHips(SearchRules& rules,
                                                    const SkeletonGuess& begun) {
  if (rules.start == 0) return {begun};
  const std::span<const int> markers = rig_.GetMarkersOf(0);
  const CVector3& joint = begun.posture.bones[rules.start].position;
  const auto admits = [&](int point, int measurement) {
    const float distance = Distance(begun.posture.markers[markers[point]], joint);
    return available_[measurement] && std::ranges::count(begun.assignment, measurement) == 0 &&
           std::abs(Distance(cloud_.GetPosition(measurement), joint) - distance) <=
               kLooseJointTolerance;
  };
  std::vector<SkeletonGuess> hips;
  for (const PatternMatch& match :
       FindPattern({rig_.GetPatternOf(0), kBonePairTolerance, 1, 1, admits}, cloud_)) {
    if (hips.size() == kMostBoneCandidates || --rules.trials_left < 0) break;
    SkeletonGuess guess = begun;
    for (size_t i = 0; i < markers.size(); ++i) {
      guess.assignment[markers[i]] = match.measurements[i];
    }
    solver_.Solve(rig_, cloud_.GetSightings(guess.assignment), {}, kSearchIterations,
                  guess.posture);
    hips.push_back(std::move(guess));
  }
  return hips;
}

std::vector<PatternMatch> SkeletonSearch::FindBone(const SearchRules& rules, int bone,
                                                   const SkeletonGuess& guess) const {
  const Sightings sightings = cloud_.GetSightings(guess.assignment);
  const int known = FindKnownJoint(rig_, sightings, bone);
  const CVector3 joint = guess.posture.bones[known].position;
  float play =
      rig_.IsDetermined(rig_.GetParent(known), sightings) ? kJointTolerance : kLooseJointTolerance;
  for (int between = bone; between != known; between = rig_.GetParent(between)) {
    play += rig_.GetBones()[between].offset.Length();
  }

  // Within the reach of a bone whose joint isn't sure, the other foot and half a hand fit as well.
  // So a limb that is looked for on its own takes only what nobody else has.
  const int support = rig_.GetSupport(bone);
  const bool is_joint_sure = support <= 0 || rig_.IsDetermined(support, sightings);
  const Availability least = rules.is_limb && !is_joint_sure ? kFree : kHeldLoosely;
  const std::span<const CVector3> pattern = rig_.GetPatternOf(bone);
  float reach = 0;
  for (const CVector3& point : pattern) reach = std::max(reach, point.Length() + play);
  std::vector<uint8_t> is_open(cloud_.GetCount());
  cloud_.ForEachNear(joint, reach, [&](int measurement, float) {
    is_open[measurement] = available_[measurement] >= least;
  });
  for (const int measurement : guess.assignment) {
    if (measurement != kNoIndex) is_open[measurement] = false;
  }
  const auto admits = [&](int point, int measurement) {
    return is_open[measurement] && std::abs(Distance(cloud_.GetPosition(measurement), joint) -
                                            pattern[point].Length()) <= play;
  };
  const int needed = rig_.GetNeededCount(bone);
  // A sure joint stands for a marker that is hidden.
  const bool is_whole_needed = rules.is_limb && !(is_joint_sure && rig_.HasSoftSkin(bone));
  // Behind a hidden bone a single marker may be anybody's.
  const bool is_support_hidden = support > 0 && rig_.CountSeen(support, sightings) == 0;
  const int fewest = rules.is_followed && is_support_hidden ? std::min(needed, 2) : 1;
  const int least_count = is_whole_needed ? needed : std::max(needed - 1, fewest);
  // Usually a hidden marker leaves nothing in reach that could be it.
  if (std::ranges::count(is_open, true) < least_count) return {};
  std::vector<PatternMatch> matches =
      FindPattern({pattern, kBonePairTolerance, least_count, 1, admits}, cloud_);
  // Where muscles move the skin, all markers that fit loosely say more than some that fit well. So
  // do those that were put on anew: two of a hand's fit as well when it is turned over. But of a
  // limb that is looked for on its own a missing marker is rather hidden, and what fits loosely is
  // a prop's in that hand.
  const float tolerance = rig_.HasSoftSkin(bone) ? kSoftPairTolerance
                          : rules.is_limb        ? kBonePairTolerance
                                                 : kWornPairTolerance;
  if (tolerance > kBonePairTolerance && (matches.empty() || matches.front().count < needed)) {
    const std::vector<PatternMatch> moved =
        FindPattern({pattern, tolerance, needed, 0, admits}, cloud_);
    matches.insert(matches.end(), moved.begin(), moved.end());
  }
  // A single marker fits everywhere. It is likely where the limb needs to turn least.
  const std::span<const int> markers = rig_.GetMarkersOf(bone);
  const auto rank = [&](const PatternMatch& match) {
    float error = match.squared_error;
    for (size_t i = 0; match.count == 1 && i < markers.size(); ++i) {
      if (match.measurements[i] == kNoIndex) continue;
      const CVector3& place = guess.posture.markers[markers[i]];
      error = (cloud_.GetPosition(match.measurements[i]) - place).SquaredLength();
    }
    return std::pair(-match.count, error);
  };
  std::ranges::sort(matches, {}, rank);
  if (matches.size() > kMostBoneCandidates) matches.resize(kMostBoneCandidates);
  return matches;
}

bool SkeletonSearch::PutBone(SearchRules& rules, int bone, const PatternMatch& match,
                             SkeletonGuess& guess) {
  if (--rules.trials_left < 0) return false;
  const std::span<const int> markers = rig_.GetMarkersOf(bone);
  for (size_t i = 0; i < markers.size(); ++i) guess.assignment[markers[i]] = match.measurements[i];
  const Sightings sightings = cloud_.GetSightings(guess.assignment);
  Posture& posture = guess.posture;

  // However these stood before says nothing about the new markers.
  const int above = rig_.GetParent(FindKnownJoint(rig_, sightings, bone));
  for (int moved = bone; moved != above; moved = rig_.GetParent(moved)) {
    posture.rotations[moved] = rig_.GetBones()[moved].reference;
  }
  posture.Update(rig_);
  PlaceBone(rig_, sightings, bone, posture);
  solver_.Solve(rig_, sightings, {}, kSearchIterations, posture);

  for (int moved = bone; moved != above; moved = rig_.GetParent(moved)) {
    const CVector3 turn = TurnBetween(rig_.GetBones()[moved].reference, posture.rotations[moved]);
    if (turn.Length() > rules.largest_turn) return false;
  }
  return true;
}

bool SkeletonSearch::GrowLimb(SearchRules& rules, int bone, float bound, SkeletonGuess& guess) {
  if (rig_.GetGuide(bone) == kNoIndex) return true;
  if (bone == rules.start) return GrowChildren(rules, bone, bound, guess);
  const int marker_count = static_cast<int>(rig_.GetMarkersOf(bone).size());
  if (marker_count == 0) return GrowChildren(rules, bone, bound, guess);

  std::vector<PatternMatch> matches = FindBone(rules, bone, guess);
  matches.emplace_back();  // the bone may be hidden altogether
  std::optional<SkeletonGuess> best;
  for (const PatternMatch& match : matches) {
    if (static_cast<float>(marker_count - match.count) * kMissingMarkerCost >= bound) break;
    SkeletonGuess trial = guess;
    if (match.count > 0 && !PutBone(rules, bone, match, trial)) continue;
    if (!GrowChildren(rules, bone, bound, trial)) continue;
    bound = GetCost(trial, bone);
    best = std::move(trial);
  }
  if (best) guess = *std::move(best);
  return best.has_value();
}

bool SkeletonSearch::GrowChildren(SearchRules& rules, int bone, float bound, SkeletonGuess& guess) {
  float cost = GetOwnCost(guess, bone);
  for (int child = bone + 1; child < rig_.GetLimbEnd(bone); child = rig_.GetLimbEnd(child)) {
    if (cost >= bound || !GrowLimb(rules, child, bound - cost, guess)) return false;
    cost += GetCost(guess, child);
  }
  return GetCost(guess, bone) < bound;
}

// Every marker takes what lies nearest to where the posture has it.
void SkeletonSearch::Reassign(SkeletonGuess& guess) {
  std::vector<MarkerOffer> offers;
  for (int marker = 0; marker < rig_.GetMarkerCount(); ++marker) {
    int& assigned = guess.assignment[marker];
    const int before = std::exchange(assigned, kNoIndex);
    cloud_.ForEachNear(guess.posture.markers[marker], kLargestMarkerError,
                       [&](int measurement, float squared_distance) {
                         if (available_[measurement] || measurement == before) {
                           offers.push_back({squared_distance, &assigned, measurement});
                         }
                       });
  }
  AcceptNearestOffers(offers, cloud_);
  solver_.Solve(rig_, cloud_.GetSightings(guess.assignment), {}, kSearchIterations, guess.posture);
}

float SkeletonSearch::GetCost(const SkeletonGuess& guess, int limb) const {
  float cost = 0;
  for (int bone = limb; bone < rig_.GetLimbEnd(limb); ++bone) cost += GetOwnCost(guess, bone);
  return cost;
}

float SkeletonSearch::GetOwnCost(const SkeletonGuess& guess, int bone) const {
  float cost = 0;
  for (const int marker : rig_.GetMarkersOf(bone)) {
    const int measurement = guess.assignment[marker];
    cost += measurement == kNoIndex
                ? kMissingMarkerCost
                : (cloud_.GetPosition(measurement) - guess.posture.markers[marker]).SquaredLength();
  }
  if (bone == 0 || rig_.GetGuide(bone) == kNoIndex) return cost;
  const CQuaternion& reference = rig_.GetBones()[bone].reference;
  const CQuaternion& rotation = guess.posture.rotations[bone];
  if (rig_.IsBareCollarBone(bone)) {
    const CVector3& shoulder = rig_.GetBones()[bone + 1].offset;
    const CVector3 shift = Rotated(shoulder, rotation) - Rotated(shoulder, reference);
    cost += kCostOfShiftedShoulder * shift.SquaredLength();
  }
  return cost + kCostOfSquareRadian * TurnBetween(reference, rotation).SquaredLength();
}

// 0 when what was found fits too badly.
float SkeletonSearch::GetPresence(const SkeletonGuess& guess) const {
  constexpr float kAround = 0.25F;  // metres
  std::vector<uint8_t> is_stranger(cloud_.GetCount());
  for (const CVector3& marker : guess.posture.markers) {
    cloud_.ForEachNear(marker, kAround, [&](int measurement, float) {
      is_stranger[measurement] = available_[measurement] != kTaken;
    });
  }
  for (const int measurement : guess.assignment) {
    if (measurement != kNoIndex) is_stranger[measurement] = false;
  }
  const auto count = static_cast<float>(CountAssigned(guess.assignment));
  const auto marker_count = static_cast<float>(rig_.GetMarkerCount());
  const auto strangers = static_cast<float>(std::ranges::count(is_stranger, 1));
  const float share = count / marker_count;
  const float presence = share >= kShareOfWholeSkeleton ? share : share - strangers / marker_count;
  const float error =
      std::sqrt(GetSquaredErrors(cloud_.GetSightings(guess.assignment), guess.posture) / count);
  float largest_error = GetLargestSkeletonError(presence);
  if (HasMovedSkin(guess)) largest_error = std::min(largest_error, kLargestErrorOfSoftSkeleton);
  return error <= largest_error ? presence : 0;
}

bool SkeletonSearch::HasMovedSkin(const SkeletonGuess& guess) const {
  for (int bone = 1; bone < rig_.GetBoneCount(); ++bone) {
    if (rig_.HasSoftSkin(bone) &&
        GetLargestPairError(rig_, bone, guess.assignment, cloud_) > kBonePairTolerance) {
      return true;
    }
  }
  return false;
}
