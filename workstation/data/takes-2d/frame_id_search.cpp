#include "workstation/data/takes-2d/frame_id_search.h"

#include <algorithm>
#include <cstdint>

namespace {

constexpr int kRepeat = 256;  // frames after which the IDs start again

// Null where a live ring has no frame yet.
const CS2DPointSet* SetOf(const std::shared_ptr<C2DPointSetArray>& frame, int camera) {
  return frame != nullptr ? frame->GetAt(camera) : nullptr;
}

}  // namespace

int FindFrameByFrameId(const std::vector<std::shared_ptr<C2DPointSetArray>>& frames, int start,
                       int camera, int frame_id, int tolerance) {
  const int count = static_cast<int>(frames.size());
  if (start < 0 || start >= count) return -1;
  const CS2DPointSet* const first = SetOf(frames[start], camera);
  if (first == nullptr) return -1;
  if (frame_id < 0 || first->frame_id == frame_id) return start;

  // IDs from a file may lie farther apart than an int can tell.
  const int64_t distance = int64_t{frame_id} - first->frame_id;
  const int step = (distance > 0 && distance < kRepeat / 2) || distance <= -kRepeat / 2 ? 1 : -1;
  for (int passed = 1; passed < kRepeat; ++passed) {
    const int index = start + passed * step;
    if (index < 0 || index >= count) break;
    const CS2DPointSet* const set = SetOf(frames[index], camera);
    if (set == nullptr) continue;
    const int64_t beyond = (int64_t{set->frame_id} - frame_id) * step;
    if (beyond >= 0 && beyond <= std::max(tolerance, 0)) return index;
  }
  return -1;
}
