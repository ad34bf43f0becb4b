/*
 * Builds frame groups by hand for tests. Begin empties the group and sets its time and mode, then
 * AddCamera and AddSyncDevice append frames, and Get hands out the result. The maker owns both the
 * group and the frames, so a group and the references to its frames hold their content only until
 * the next Begin and the calls after it.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/modules/frame_group.h"

// Frame groups without cameras or a synchroniser. The frames are used again by the next group.
class FrameGroupMaker {
 public:
  struct Blob {
    float x;
    float y;
    float area;
  };

  FrameGroupMaker& Begin(double time, int mode = Vistrel::FrameGroup::kHardware) {
    group_.Clear();
    group_.SetTimeStamp(time);
    group_.SetMode(mode);
    return *this;
  }

  // The returned frame is already in the group, and a test may go on to change it, for instance to
  // give it an image.
  Vistrel::Frame& AddCamera(int slot, int frame_id, const std::vector<Blob>& blobs) {
    Vistrel::Frame& frame = AddFrame(slot);
    frame.SetFrameID(frame_id);
    for (size_t i = 0; i < blobs.size(); ++i) {
      frame.Object(static_cast<int>(i))->SetObject(blobs[i].x, blobs[i].y, blobs[i].area, 1024);
    }
    frame.SetObjectCount(static_cast<int>(blobs.size()));
    return frame;
  }

  // The frame of a synchronisation device that reports its recording input.
  Vistrel::Frame& AddSyncDevice(bool recording) {
    Vistrel::Frame& frame = AddFrame(-1);
    frame.SetSyncInfo(recording ? 5 : 1);
    return frame;
  }

  const Vistrel::FrameGroup& Get() const { return group_; }

 private:
  Vistrel::Frame& AddFrame(int slot) {
    // The count of the group, not the slot, picks the frame to use again. Slots 4, -1 and 7 take
    // frames 0, 1 and 2. A new frame is made only when the group outgrows all earlier ones.
    const auto position = static_cast<size_t>(group_.Count());
    if (position == frames_.size()) frames_.push_back(std::make_unique<Vistrel::Frame>());
    Vistrel::Frame& frame = *frames_[position];
    frame.Clear();
    frame.SetFrameType(eVideoMode::kObject);
    frame.AddRef();
    group_.AddFrame(slot, &frame);
    return frame;
  }

  Vistrel::FrameGroup group_;
  // Held by pointer so that frames already in the group stay where they are when the vector grows.
  std::vector<std::unique_ptr<Vistrel::Frame>> frames_;
};
