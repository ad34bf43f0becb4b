#include "camera-library/core/modules/backlog_gate.h"

#include <algorithm>
#include <utility>

#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/modules/synchronizer.h"

namespace Vistrel {
namespace {

// How long cameras may wait for each other and for the consumer, in seconds. Whoever is still
// behind then is simply too slow.
constexpr double kLongestCatchUp = 1;

bool HasBacklog(std::span<const SynchronisedCamera> cameras) {
  return std::ranges::any_of(
      cameras, [](const SynchronisedCamera& each) { return each.camera->HasWaitingData(); });
}

// Whether its next frame costs nobody else one.
bool HasRoomForNext(const SynchronisedCamera& camera, std::span<const SynchronisedCamera> cameras,
                    int free_groups) {
  // A camera has as many frames as there are groups.
  const int groups = Synchronizer::kCapacity - free_groups;
  if (camera.frames.Count() + groups >= Synchronizer::kCapacity) return false;
  const UnmatchedFrames::Entry& oldest = camera.frames[UnmatchedFrames::kOldest];
  if (oldest.frame == nullptr) return true;
  return std::ranges::none_of(cameras, [&](const SynchronisedCamera& other) {
    // USB cameras' frames are stamped only when their turn comes, so their IDs have to tell. Those
    // of cameras that count otherwise say nothing: each would wait for the other.
    const bool count_alike = camera.count.CountsAlike() && other.count.CountsAlike();
    const bool is_behind = other.frames[0].time_stamp < oldest.time_stamp ||
                           (count_alike && !other.frames.HasPassed(oldest.id));
    return is_behind && other.camera->HasWaitingData();
  });
}

}  // namespace

bool BacklogGate::HoldsBack(const SynchronisedCamera& camera,
                            std::span<const SynchronisedCamera> cameras, int free_groups) {
  if (catching_up_ && !HasBacklog(cameras)) catching_up_ = false;
  if (HasRoomForNext(camera, cameras, free_groups)) return false;
  if (!std::exchange(catching_up_, true)) since_.CatchUp();
  return since_.Elapsed() <= kLongestCatchUp;
}

}  // namespace Vistrel
