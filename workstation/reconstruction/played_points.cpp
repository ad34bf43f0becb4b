/*
 * Keeps the newest complete point set of each known camera and copies them all into a frame on
 * request. Points gather in incoming_ and join the others at EndCameraInput, so MakeFrame doesn't
 * show a set that is still being filled.
 */
#include "workstation/reconstruction/played_points.h"

#include <algorithm>
#include <utility>

void PlayedPoints::SetSlots(std::map<int32_t, int> slots) {
  std::lock_guard guard(lock_);
  slots_ = std::move(slots);
  sets_.clear();
  new_points_event_.Reset();
}

bool PlayedPoints::BeginCameraInput(int32_t camera_id, int point_count, float time_stamp,
                                    int32_t /*camera_index*/) {
  std::lock_guard guard(lock_);
  if (!slots_.contains(camera_id)) return false;
  incoming_ = {};
  incoming_.time_stamp = time_stamp;
  room_ = static_cast<size_t>(std::max(point_count, 0));
  incoming_.points.reserve(room_);
  return true;
}

bool PlayedPoints::AddPoint(uint32_t id, float x, float y) {
  std::lock_guard guard(lock_);
  // The count announced at the beginning is the limit: after 2, a third point is refused. A
  // negative count leaves no room.
  if (incoming_.points.size() >= room_) return false;
  incoming_.points.push_back({static_cast<int32_t>(id), x, y, 0});
  return true;
}

int PlayedPoints::EndCameraInput(int32_t camera_id) {
  std::lock_guard guard(lock_);
  const auto slot = slots_.find(camera_id);
  if (slot == slots_.end()) return 0;
  time_ = incoming_.time_stamp;
  sets_[slot->second] = std::exchange(incoming_, {});
  new_points_event_.Set();
  return ++frame_count_;
}

std::shared_ptr<C2DPointSetArray> PlayedPoints::MakeFrame() {
  std::lock_guard guard(lock_);
  auto frame = std::make_shared<C2DPointSetArray>(static_cast<int>(slots_.size()));
  frame->SetTimeStamp(time_);
  // The frame gets copies, so later input doesn't change it. Cameras without a set leave their
  // slots alone.
  for (const auto& [slot, set] : sets_) frame->SetAt(slot, std::make_unique<CS2DPointSet>(set));
  return frame;
}
