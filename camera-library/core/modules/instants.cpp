#include "camera-library/core/modules/instants.h"

#include <algorithm>
#include <cmath>

#include "camera-library/core/modules/unmatched_frames.h"

namespace Vistrel {

Instant* Instants::Find(std::int64_t id) {
  const auto found = std::ranges::find(instants_.rbegin(), instants_.rend(), id, &Instant::id);
  return found == instants_.rend() ? nullptr : &*found;
}

Instant* Instants::FindNearest(double arrival, double tolerance) {
  Instant* nearest = nullptr;
  for (auto instant = instants_.rbegin(); instant != instants_.rend(); ++instant) {
    const double distance = std::abs(instant->arrival - arrival);
    if (distance > tolerance) continue;
    tolerance = distance;
    nearest = &*instant;
  }
  return nearest;
}

Instant* Instants::Open(std::int64_t id, double arrival, bool counted) {
  const auto is_earlier = [&](const Instant& instant) {
    return id > instant.id || (id == instant.id && instant.arrival <= arrival);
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

Instant* Instants::FillGapBefore(Instant& instant) {
  const auto place = instants_.begin() + (&instant - instants_.data());
  if (place == instants_.begin()) return &instant;
  const Instant before = place[-1], after = instant;
  const std::int64_t steps = after.id - before.id;
  if (steps > UnmatchedFrames::kDepth) return &instant;
  for (int i = 1; i < steps; ++i) {
    Open(before.id + i,
         before.arrival + i * (after.arrival - before.arrival) / static_cast<double>(steps));
  }
  return Find(after.id);
}

Instant* Instants::NameUncounted(std::int64_t id, double arrival, double tolerance) {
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

void Instants::Rename(std::int64_t id) {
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
  // Greyscale images may all carry the same ID.
  const std::int64_t counted = last.id - first.id;
  const std::int64_t steps = counted > 0 ? counted : std::ssize(instants_) - 1;
  return std::max(last.arrival - first.arrival, 0.0) / static_cast<double>(steps);
}

}  // namespace Vistrel
