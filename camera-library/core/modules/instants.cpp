/*
 * Keeps a short, ordered history of instants. Open puts each new one in its place, FillGapBefore
 * adds those that were skipped, and Find and FirstOpen look them up. The pointers they return
 * point into the vector, so a later Open or FillGapBefore may leave them at a different instant.
 */
#include "camera-library/core/modules/instants.h"

#include <algorithm>
#include <cmath>

#include "camera-library/core/modules/unmatched_frames.h"

namespace Vistrel {

Instant* Instants::Find(int id, double arrival, double tolerance) {
  Instant* nearest = nullptr;
  for (auto instant = instants_.rbegin(); instant != instants_.rend(); ++instant) {
    if (id != UnmatchedFrames::kAnyID && IDsAhead(instant->id, id) != 0) continue;
    const double distance = std::abs(instant->arrival - arrival);
    if (distance > tolerance) continue;
    // Without an ID the search goes on, and the shrinking tolerance lets only an instant at least
    // as near replace this one.
    tolerance = distance;
    nearest = &*instant;
    if (id != UnmatchedFrames::kAnyID) break;
  }
  return nearest;
}

Instant* Instants::Open(int id, double arrival, double far_apart) {
  const auto is_earlier = [&](const Instant& instant) {
    if (std::abs(arrival - instant.arrival) > far_apart) return instant.arrival < arrival;
    const int ahead = IDsAhead(id, instant.id);
    return ahead > 0 || (ahead == 0 && instant.arrival <= arrival);
  };
  auto place = instants_.end();
  while (place != instants_.begin() && !is_earlier(place[-1])) --place;
  // The new instant would stand in front of one that is already over.
  if (place != instants_.end() && place->state != Instant::State::kOpen) return nullptr;
  // When full, the oldest makes way and the place moves down by one. An instant older than all of
  // them is turned away instead.
  if (instants_.size() == kMost) {
    if (place == instants_.begin()) return nullptr;
    place = instants_.erase(instants_.begin()) + (place - instants_.begin() - 1);
  }
  return &*instants_.insert(place, {.id = id, .arrival = arrival, .number = ++last_number_});
}

Instant* Instants::FillGapBefore(Instant& instant, int id_step, double far_apart) {
  const auto place = instants_.begin() + (&instant - instants_.data());
  if (place == instants_.begin()) return &instant;
  // Copies, because each Open may shift the elements that the references point to.
  const Instant before = place[-1], after = instant;
  const int steps = IDsAhead(after.id, before.id);
  // Of more than these, nobody has kept the first ones' frames.
  if (steps - 1 > UnmatchedFrames::kDepth) return &instant;
  // Arrivals are spread evenly: between ID 4 at 1.0 s and ID 7 at 1.3 s, a step of 1 opens ID 5 at
  // 1.1 s and ID 6 at 1.2 s.
  for (int i = id_step; i < steps; i += id_step) {
    Open(before.id + i, before.arrival + i * (after.arrival - before.arrival) / steps, far_apart);
  }
  return Find(after.id, after.arrival, 0);
}

Instant* Instants::FirstOpen() {
  const auto last_closed = std::find_if(instants_.rbegin(), instants_.rend(), [](const Instant& i) {
    return i.state != Instant::State::kOpen;
  });
  // The base of a reverse iterator is the element after it, here the one that follows the last
  // closed instant. With none closed it is the first of all, and an empty history gives null.
  return last_closed == instants_.rbegin() ? nullptr : &*last_closed.base();
}

void Instants::LookAgain() {
  for (Instant& instant : instants_) instant.awaited = 0;
}

double Instants::Interval() const {
  if (instants_.size() < 2) return 0;
  const double duration = instants_.back().arrival - instants_.front().arrival;
  const int counted = IDsAhead(instants_.back().id, instants_.front().id);
  if (counted > 0) return duration / counted;

  // Greyscale images may all carry the same ID, so that nobody knows how many a pause has cost.
  const int count = static_cast<int>(instants_.size()) - 1;
  if (count == 1) return duration;
  double longest = 0;
  for (int i = 0; i < count; ++i) {
    longest = std::max(longest, instants_[i + 1].arrival - instants_[i].arrival);
  }
  // The longest gap is left out as the possible pause: arrivals at 0, 0.1, 0.5 and 0.6 s give (0.6
  // - 0.4) / 2 = 0.1 s.
  return (duration - longest) / (count - 1);
}

}  // namespace Vistrel
