#include "camera-library/core/modules/instants.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "camera-library/core/modules/unmatched_frames.h"

namespace Vistrel {

Instant* Instants::Find(int id, double arrival, double tolerance) {
  Instant* nearest = nullptr;
  for (auto instant = instants_.rbegin(); instant != instants_.rend(); ++instant) {
    if (id != UnmatchedFrames::kAnyID && IDsAhead(instant->id, id) != 0) continue;
    const double distance = std::abs(instant->arrival - arrival);
    if (distance > tolerance) continue;
    tolerance = distance;
    nearest = &*instant;
    if (id != UnmatchedFrames::kAnyID && instant->counted) break;
  }
  return nearest;
}

Instant* Instants::Open(int id, double arrival, double far_apart, bool counted) {
  const auto is_earlier = [&](const Instant& instant) {
    if (std::abs(arrival - instant.arrival) > far_apart) return instant.arrival < arrival;
    const int ahead = IDsAhead(id, instant.id);
    return ahead > 0 || (ahead == 0 && instant.arrival <= arrival);
  };
  auto place = instants_.end();
  while (place != instants_.begin() && !is_earlier(place[-1])) --place;
  if (place != instants_.end() && place->state != Instant::State::kOpen) return nullptr;
  if (instants_.size() == kMost) {
    if (place == instants_.begin()) return nullptr;
    place = instants_.erase(instants_.begin()) + (place - instants_.begin() - 1);
  }
  return &*instants_.insert(
      place, {.id = id, .counted = counted, .arrival = arrival, .number = ++last_number_});
}

Instant* Instants::FillGapBefore(Instant& instant, int id_step, double far_apart) {
  const auto place = instants_.begin() + (&instant - instants_.data());
  if (place == instants_.begin()) return &instant;
  const Instant before = place[-1], after = instant;
  const int steps = IDsAhead(after.id, before.id);
  if (steps > UnmatchedFrames::kDepth) return &instant;
  for (int i = id_step; i < steps; i += id_step) {
    Open(before.id + i, before.arrival + i * (after.arrival - before.arrival) / steps, far_apart);
  }
  return Find(after.id, after.arrival, 0);
}

Instant* Instants::NameUncounted(int id, double arrival, double tolerance) {
  Instant* const last = Newest();
  if (last == nullptr || last->counted || last->state != Instant::State::kOpen) return nullptr;
  if (std::abs(last->arrival - arrival) > tolerance) return nullptr;
  last->id = id;
  last->counted = true;
  last->awaited = 0;
  return last;
}

Instant* Instants::FirstOpen() {
  const auto last_closed = std::find_if(instants_.rbegin(), instants_.rend(), [](const Instant& i) {
    return i.state != Instant::State::kOpen;
  });
  return last_closed == instants_.rbegin() ? nullptr : &*last_closed.base();
}

void Instants::Rename(int id) {
  instants_.erase(instants_.begin(), instants_.end() - 1);
  instants_.front().id = id;
  LookAgain();
}

void Instants::LookAgain() {
  for (Instant& instant : instants_) instant.awaited = 0;
}

double Instants::Interval() const {
  if (instants_.size() < 2) return 0;
  const Instant &first = instants_.front(), &last = instants_.back();
  const double duration = std::max(last.arrival - first.arrival, 0.0);
  const int counted = IDsAhead(last.id, first.id);
  if (counted > 0) return duration / counted;

  // Greyscale images may all carry the same ID, so that nobody knows how many a pause has cost.
  const int count = static_cast<int>(instants_.size()) - 1;
  if (count == 1) return duration;
  std::array<double, kMost> steps;
  for (int i = 0; i < count; ++i) {
    steps[i] = std::max(instants_[i + 1].arrival - instants_[i].arrival, 0.0);
  }
  const auto end = steps.begin() + count, middle = steps.begin() + (count - 1) / 2;
  const double longest = *std::max_element(steps.begin(), end);
  std::nth_element(steps.begin(), middle, end);
  // Many may come at once after the pause, which makes the median too short.
  return std::max(*middle, (duration - longest) / (count - 1));
}

}  // namespace Vistrel
