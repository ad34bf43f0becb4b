/*
 * Holds a group's frames from filling to return. AddFrame stores them, AddRef and Release count
 * the holders, and the Release that takes the count from 1 to 0 releases the frames, then hands
 * the group to its sync module.
 */
#include "camera-library/core/modules/frame_group.h"

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/modules/module_sync.h"

namespace Vistrel {

Frame* FrameGroup::GetFrame(int index) const {
  if (index < 0 || index >= count_) return nullptr;
  frames_[index]->AddRef();
  return frames_[index];
}

int FrameGroup::GetFrameUserData(int index) const {
  return index >= 0 && index < count_ ? user_data_[index] : 0;
}

bool FrameGroup::AddFrame(int user_data, Frame* frame) {
  if (count_ == kMaxFrames) return false;
  frames_[count_] = frame;
  user_data_[count_] = user_data;
  ++count_;
  return true;
}

void FrameGroup::Clear() {
  time_stamp_ = earliest_time_stamp_ = 0;
  count_ = 0;
  mode_ = kNone;
  ref_count_ = 0;
}

void FrameGroup::Release() {
  // Never below 0: a holder may come late, after the synchroniser has reclaimed the group.
  int holders = ref_count_;
  // A failed exchange reloads the current count for the next try. Afterwards holders is the count
  // before this call: 1 for the last holder, 0 when nothing was left to give up.
  while (holders > 0 && !ref_count_.compare_exchange_weak(holders, holders - 1)) {
  }
  if (holders != 1) return;

  for (int i = 0; i < count_; ++i) frames_[i]->Release();
  // Emptied before the handover, so the group no longer lists frames it has given up.
  count_ = 0;
  if (sync_module_ != nullptr) sync_module_->ReleaseFrameGroup(this);
}

double FrameGroup::TimeSpreadDeviation(int camera_position) const {
  return camera_position >= 0 && camera_position < kMaxCameras ? deviations_[camera_position] : 0;
}

void FrameGroup::SetIndividualTimeSpreadDeviation(int camera_position, double value) {
  if (camera_position >= 0 && camera_position < kMaxCameras) deviations_[camera_position] = value;
}

}  // namespace Vistrel
