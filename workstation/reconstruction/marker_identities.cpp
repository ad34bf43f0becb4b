/*
 * Carries ids from one frame's markers to the next in three rounds. Each collects chances and then
 * takes the least doubtful first: who is where their own motion led, who has strayed as their
 * neighbours did, and who is on one course with a marker just lost. A marker that is left over
 * gets a new id. Expect has to be called once before each Identify, since it sets the time step
 * and the expected places that the rounds use. At the end the frame at hand becomes the known one.
 */
#include "workstation/reconstruction/marker_identities.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr float kLongestGap = 0.1F;     // seconds
constexpr float kNeighbourhood = 0.4F;  // metres within which markers go the same way

}  // namespace

void MarkerIdentities::Places::Set(std::span<const Marker> markers) {
  places_.clear();
  for (const Marker& marker : markers) {
    places_.push_back({marker.position, static_cast<int>(places_.size())});
  }
  std::ranges::sort(places_, {}, [](const Place& place) { return place.position.x; });
}

template <typename Visit>
void MarkerIdentities::Places::ForEachNear(const CVector3& point, float radius, Visit visit) const {
  auto place = std::ranges::partition_point(
      places_, [&](const Place& other) { return other.position.x < point.x - radius; });
  for (; place != places_.end() && place->position.x <= point.x + radius; ++place) {
    const float squared = (place->position - point).SquaredLength();
    if (squared <= radius * radius) visit(place->marker, squared);
  }
}

void MarkerIdentities::Places::ListNear(const CVector3& point, float radius, int most,
                                        std::vector<Near>& near) const {
  near.clear();
  ForEachNear(point, radius, [&](int marker, float squared) {
    near.push_back({marker, std::sqrt(squared)});
  });
  if (std::ssize(near) <= most) return;
  std::ranges::nth_element(near, near.begin() + most, {}, &Near::distance);
  near.resize(most);
}

void MarkerIdentities::Forget() {
  known_.clear();
  known_places_.Set(known_);
}

std::span<const CVector3> MarkerIdentities::Expect(double time) {
  since_before_ = since_;
  // Subtracted as doubles: a day into the clock, floats are 1/128 s apart, about a whole frame at
  // 120 a second.
  since_ = static_cast<float>(time - time_);
  time_ = time;
  if (!(std::abs(since_) <= kLongestGap)) Forget();
  expected_.clear();
  for (const Marker& marker : known_) {
    expected_.push_back(marker.position + marker.velocity * since_);
  }
  return expected_;
}

std::span<const int32_t> MarkerIdentities::Identify(std::span<const MarkerSolver::Marker> markers) {
  markers_.clear();
  for (const MarkerSolver::Marker& marker : markers) {
    markers_.push_back({.position = marker.position});
  }
  places_.Set(markers_);
  // What known_places_ still holds from the last call are the markers now in before_, under the
  // same indices.
  std::swap(before_places_, known_places_);
  known_places_.Set(known_);

  for (int known = 0; known < std::ssize(known_); ++known) {
    // A new marker's velocity is only borrowed, so its expected place proves nothing yet.
    if (!known_[known].is_new) AddObvious(known, expected_[known]);
  }
  TakeChances();
  for (Marker& marker : markers_) marker.is_sure = marker.id != 0;
  for (int known = 0; known < std::ssize(known_); ++known) {
    if (known_[known].next == kUnknown) AddPossible(known);
  }
  TakeChances();
  for (int known = 0; known < std::ssize(known_); ++known) {
    if (known_[known].is_new && known_[known].next == kUnknown) AddOnCourse(known);
  }
  TakeChances();
  NumberNewMarkers();

  ids_.clear();
  for (const Marker& marker : markers_) ids_.push_back(marker.id);
  before_.swap(known_);
  known_.swap(markers_);
  // The ids were read in the caller's order before this. After it, the next of those in before_ no
  // longer point to the right marker and may only be compared with kUnknown.
  std::ranges::sort(known_, {}, &Marker::id);
  return ids_;
}

void MarkerIdentities::AddObvious(int known, const CVector3& place) {
  constexpr float kThere = 0.01F;  // metres
  constexpr float kAlone = 4;      // times as far away are the others
  Chance nearest{known, kUnknown, std::numeric_limits<float>::infinity()};
  float second = nearest.doubt;
  // Nothing beyond four times kThere can matter, as the nearest must lie within kThere. Doubts are
  // square metres here: with one marker 3 mm off, another at 10 mm spoils it (9 * 16 > 100), one
  // at 13 mm doesn't (144 < 169).
  places_.ForEachNear(place, kThere * kAlone, [&](int marker, float squared) {
    // The farther of this one and the nearest so far, which thereby becomes the second when it is
    // overtaken.
    second = std::min(second, std::max(squared, nearest.doubt));
    if (squared < nearest.doubt) nearest = {known, marker, squared};
  });
  const bool is_there = nearest.doubt < kThere * kThere;
  if (is_there && nearest.doubt * kAlone * kAlone < second) chances_.push_back(nearest);
}

void MarkerIdentities::AddPossible(int known) {
  // What hands, feet and props may do between two frames; farther away, others stand.
  constexpr float kFastest = 10;  // metres per second
  constexpr float kLeastReach = 0.06F, kFarthestReach = 0.4F;
  // So many that a cloud of reflections doesn't hold up the frame.
  constexpr int kMostNeighbours = 16, kMostCandidates = 32;
  constexpr float kMostDoubt = 0.8F;
  constexpr float kDoubtOfReach = 0.3F;  // so that of equal ones the nearest counts

  const float reach = std::clamp(kFastest * std::abs(since_), kLeastReach, kFarthestReach);
  known_places_.ListNear(known_[known].position, kNeighbourhood, kMostNeighbours, neighbours_);
  // It would agree with any miss of its own, and with the greatest weight.
  std::erase_if(neighbours_, [&](const Near& neighbour) { return neighbour.marker == known; });
  places_.ListNear(expected_[known], reach, kMostCandidates, candidates_);
  for (const auto& [marker, distance] : candidates_) {
    if (markers_[marker].id != 0) continue;
    const float doubt = AskNeighbours(markers_[marker].position - expected_[known]);
    if (doubt > kMostDoubt) continue;
    // Without neighbours the first part is 0 and distance alone decides; at half the reach it adds
    // 0.075.
    chances_.push_back({known, marker, doubt + kDoubtOfReach * std::pow(distance / reach, 2.0F)});
  }
}

void MarkerIdentities::AddOnCourse(int known) {
  constexpr float kFastest = 20;  // metres per second
  constexpr int kMostCandidates = 32;
  if (since_before_ == 0) return;
  const CVector3& place = known_[known].position;
  before_places_.ListNear(place, kFastest * std::abs(since_before_), kMostCandidates, candidates_);
  for (const Near& near : candidates_) {
    const Marker& lost = before_[near.marker];
    if (lost.next != kUnknown) continue;
    // Scaled by both steps, whose signs may differ: after a step back of the same length, this is
    // the lost one's own place.
    AddObvious(known, place + (place - lost.position) * (since_ / since_before_));
  }
}

float MarkerIdentities::AskNeighbours(const CVector3& miss) const {
  constexpr float kPlay = 0.008F;     // metres, of skin and noise
  constexpr float kFastestTurn = 12;  // radians per second
  float sum = 0, weights = 0;
  for (const auto& [known, distance] : neighbours_) {
    const CVector3 place = expected_[known] + miss;
    // Neighbours on a turning limb miss by different amounts, the more so the farther apart they
    // are: 0.1 m away and 0.01 s later, 0.008 + 0.012 = 0.02 m are allowed. One that misses by
    // more counts as 1 and no worse.
    const float tolerance = kPlay + distance * kFastestTurn * std::abs(since_);
    float least = tolerance * tolerance;
    if (const int next = known_[known].next; next != kUnknown) {
      // One that is already matched can only speak for its own marker, not for whatever else is
      // near.
      least = std::min(least, (markers_[next].position - place).SquaredLength());
    } else {
      places_.ForEachNear(place, tolerance, [&](int marker, float squared) {
        if (markers_[marker].id == 0) least = std::min(least, squared);
      });
    }
    const float weight = 1 - distance / kNeighbourhood;
    sum += weight * least / (tolerance * tolerance);
    weights += weight;
  }
  return weights > 0 ? sum / weights : 0;
}

void MarkerIdentities::TakeChances() {
  std::ranges::stable_sort(chances_, {}, &Chance::doubt);
  for (const Chance& chance : chances_) {
    Marker& known = known_[chance.known];
    Marker& marker = markers_[chance.marker];
    if (known.next != kUnknown || marker.id != 0) continue;
    known.next = chance.marker;
    marker.id = known.id;
    marker.velocity = since_ != 0 ? (marker.position - known.position) / since_ : known.velocity;
  }
  chances_.clear();
}

// They are taken to go the way of their nearest neighbour. One that was mistaken for another has a
// wrong velocity, which would have its neighbours mistaken in the next frame, and so on.
void MarkerIdentities::NumberNewMarkers() {
  // Square metres. With much more, a hand's markers would be taken to go the way of the arm.
  constexpr float kCostOfDoubt = 0.1F * 0.1F;
  for (Marker& marker : markers_) {
    if (marker.id != 0) continue;
    float least = std::numeric_limits<float>::infinity();
    places_.ForEachNear(marker.position, kNeighbourhood, [&](int other, float squared) {
      // A sure marker 0.12 m away (0.0144) thus wins against an unsure one at 0.08 m (0.0064 +
      // 0.01).
      if (!markers_[other].is_sure) squared += kCostOfDoubt;
      if (markers_[other].id == 0 || squared >= least) return;
      least = squared;
      marker.velocity = markers_[other].velocity;
    });
    marker.id = counter_.Next();
    marker.is_new = true;
  }
}
