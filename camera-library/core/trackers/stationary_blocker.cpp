/*
 * Gathers evidence, in seconds, for each place where points keep appearing. BeginFrame works out
 * how much time the frame counts and clears the hits, AddPoint marks the blocks that are lit or
 * starts a new one, and Process adds the time to blocks that were hit and takes it from the
 * others. IsBlocked goes by the state that the last Process left.
 */
#include "camera-library/core/trackers/stationary_blocker.h"

#include <algorithm>
#include <cmath>

namespace Core {
namespace {

constexpr double kFirstTimeStep = 2;    // what shines from the start is blocked at once
constexpr double kLongestTimeStep = 1;  // so that a gap in the stream proves little
constexpr double kActiveLevel = 2;
constexpr double kHighestLevel = 4;

bool Covers(const sStationaryBlockLocation& block, float x, float y) {
  constexpr double kRadius = 10;  // pixels; half the side of a square
  return std::abs(static_cast<double>(x) - block.x) < kRadius &&
         std::abs(static_cast<double>(y) - block.y) < kRadius;
}

}  // namespace

void cStationaryBlocker::BeginFrame(double time) {
  time_step_ =
      previous_time_ ? std::clamp(time - *previous_time_, 0.0, kLongestTimeStep) : kFirstTimeStep;
  previous_time_ = time;
  for (sStationaryBlockLocation& block : blocks_) block.hit = false;
}

void cStationaryBlocker::AddPoint(float x, float y) {
  bool is_known = false;
  for (sStationaryBlockLocation& block : blocks_) {
    // The loop doesn't stop at the first match, since blocks can overlap: those at 100 and 112
    // both cover 106.
    if (!Covers(block, x, y)) continue;
    block.hit = true;
    is_known = true;
  }
  if (!is_known) blocks_.Add({.x = x, .y = y, .hit = true});
}

void cStationaryBlocker::Process() {
  for (int i = 0; i < blocks_.Count();) {
    sStationaryBlockLocation& block = blocks_[i];
    block.level = std::min(block.level + (block.hit ? time_step_ : -time_step_), kHighestLevel);
    // Exactly 2 isn't enough, so a place lit in the very first frame needs one more hit.
    block.active = block.level > kActiveLevel;
    // A level of exactly 0 stays, so a place that first shines in a frame of 0 seconds isn't lost.
    if (block.level < 0) {
      // Another block may now have index i, so i stays.
      blocks_.Remove(i);
    } else {
      ++i;
    }
  }
}

bool cStationaryBlocker::IsBlocked(float x, float y) const {
  return std::ranges::any_of(blocks_, [&](const sStationaryBlockLocation& block) {
    return block.active && Covers(block, x, y);
  });
}

const sStationaryBlockLocation* cStationaryBlocker::GetBlock(int i) const {
  return i >= 0 && i < blocks_.Count() ? &blocks_[i] : nullptr;
}

}  // namespace Core
