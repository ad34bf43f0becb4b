/*
 * Keeps one camera's latest frames in a ring of four entries, with ages counted back from newest_.
 * A frame's pointer is nulled as it leaves, so its reference is given up once, while ID and time
 * stamp stay for HasPassed and Interval.
 */
#include "camera-library/core/modules/unmatched_frames.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camera-library/core/frames/frame.h"

namespace Vistrel {
namespace {

void ReleaseFrame(Frame*& frame) {
  if (frame != nullptr) std::exchange(frame, nullptr)->Release();
}

}  // namespace

void UnmatchedFrames::Add(Frame* frame) {
  newest_ = (newest_ + 1) % kDepth;
  // Age 0 is now the slot of the oldest entry.
  ReleaseFrame(At(0).frame);
  At(0) = {frame, frame->FrameID(), frame->TimeStamp()};
  known_ = std::min(known_ + 1, kDepth);
}

Frame* UnmatchedFrames::Take(int age) {
  for (int older = age + 1; older < kDepth; ++older) ReleaseFrame(At(older).frame);
  return std::exchange(At(age).frame, nullptr);
}

void UnmatchedFrames::Drop(int age) { ReleaseFrame(At(age).frame); }

void UnmatchedFrames::Clear() {
  for (Entry& entry : entries_) ReleaseFrame(entry.frame);
  known_ = 0;
}

int UnmatchedFrames::Count() const {
  return static_cast<int>(
      std::ranges::count_if(entries_, [](const Entry& entry) { return entry.frame != nullptr; }));
}

int UnmatchedFrames::FindNearest(double time_stamp, double tolerance, int id_byte) const {
  int nearest = kNotFound;
  for (int age = 0; age < kDepth; ++age) {
    const Entry& entry = (*this)[age];
    if (entry.frame == nullptr || (id_byte != kAnyID && (entry.id & 0xFF) != id_byte)) continue;
    const double distance = std::abs(entry.time_stamp - time_stamp);
    if (distance > tolerance) continue;
    // From here only a nearer or equally near frame counts; of two equally near ones the older
    // wins.
    tolerance = distance;
    nearest = age;
  }
  return nearest;
}

bool UnmatchedFrames::HasPassed(int id) const {
  // The same ID counts as passed. The byte may wrap: 2 against 254 gives -252, which is 4 as
  // int8_t.
  return known_ > 0 && IDsAhead((*this)[0].id, id) >= 0;
}

double UnmatchedFrames::Interval() const {
  if (known_ < 2) return 0;
  const int count = known_ - 1;
  std::array<double, kDepth> steps;
  for (int i = 0; i < count; ++i) steps[i] = (*this)[i].time_stamp - (*this)[i + 1].time_stamp;
  // The median ignores a single pause: 0.04, 1 and 0.04 give 0.04. Of two steps it is the longer.
  const auto middle = steps.begin() + count / 2;
  std::nth_element(steps.begin(), middle, steps.begin() + count);
  return *middle;
}

}  // namespace Vistrel
