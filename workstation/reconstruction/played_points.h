#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "workstation/base/event.h"
#include "workstation/data/scene/reconstruction_input.h"
#include "workstation/data/takes-2d/point_set.h"

// Takes in the points of recordings that are kept camera by camera, and makes 2D frames of them.
// Any thread may call anything, but the points of one camera come from one thread at a time.
class PlayedPoints : public ReconstructionInput {
 public:
  // Which slot of the frames belongs to a camera, by its id. Drops the points.
  void SetSlots(std::map<int32_t, int> slots);

  bool BeginCameraInput(int32_t camera_id, int point_count, float time_stamp,
                        int32_t camera_index) override;
  bool AddPoint(uint32_t id, float x, float y) override;
  int EndCameraInput(int32_t camera_id) override;

  // Signalled whenever a camera's points are complete.
  CEvent& GetNewPointsEvent() { return new_points_event_; }
  // What the cameras saw last, each of them.
  std::shared_ptr<C2DPointSetArray> MakeFrame();

 private:
  std::mutex lock_;  // guards everything but the event
  std::map<int32_t, int> slots_;
  std::map<int, CS2DPointSet> sets_;  // by slot
  float time_ = 0;                    // of the newest of them, seconds
  CS2DPointSet incoming_;
  size_t room_ = 0;
  int frame_count_ = 0;
  CEvent new_points_event_;
};
