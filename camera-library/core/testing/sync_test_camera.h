#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/modules/synchronizer.h"

namespace Vistrel {

// A camera without a device for tests of the frame synchroniser: a pool of ten frames, a module
// list under a lock, and whatever frames it is told to post.
class SyncTestCamera : public FrameCamera {
 public:
  // Frames are large; a test of many cameras may do with fewer in each pool.
  explicit SyncTestCamera(int pool_size = Synchronizer::kCapacity) {
    for (int i = Synchronizer::kCapacity; i > 0; --i) {
      int index;
      if (i > pool_size) {
        pool_.GetAvailableFrame(index);
      } else {
        frames_[i - 1] = std::make_unique<Frame>();
      }
    }
  }

  // Takes a frame from the pool and shows it to the modules, as a camera's input thread does; over
  // Ethernet it then waits for the others. False when the pool is empty.
  bool Post(int frame_id, double time_stamp, bool invalid = false) {
    int index;
    if (!pool_.GetAvailableFrame(index)) return false;
    Frame& frame = *frames_[index];
    frame.Clear();
    frame.SetCamera(this);
    frame.SetFrameID(frame_id);
    frame.SetTimeStamp(time_stamp);
    frame.SetInvalid(invalid);
    Decode(frame);
    latest_id = frame_id;

    {
      std::lock_guard guard(module_mutex_);
      bool kept = false;
      for (cCameraModule* module : modules_) kept |= module->PostFrame(this, &frame);
      if (!kept) pool_.ReleaseFrame(index);
    }
    while (ethernet && IsAhead()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return true;
  }

  bool IsAhead() {
    std::lock_guard guard(module_mutex_);
    return std::ranges::any_of(modules_, [this](auto* module) { return module->IsAhead(this); });
  }
  int FreeFrames() const { return pool_.AvailableCount(); }
  int ModuleCount() const {
    std::lock_guard guard(module_mutex_);
    return static_cast<int>(modules_.size());
  }

  // Fills a frame before it is shown to the modules.
  virtual void Decode(Frame& /*frame*/) {}

  std::atomic<eCameraState> state{eCameraState::kInitialized};
  std::atomic<int> latest_id{0};
  int decimation = 1;  // delivers only every n-th frame ID
  int id_bits = 24;
  bool ethernet = false;
  int frame_rate = 0;
  int shutter_delay = 0;  // microseconds
  bool text_overlay = false;
  std::atomic<bool> has_waiting_data{false};

  eCameraState State() const override { return state; }
  bool ExpectFrameID(int id) override {
    return ((id & 0xFF) - (latest_id & 0xFF)) % decimation == 0;
  }
  int FrameIDBits() const override { return id_bits; }
  int FrameIDStep() const override { return decimation; }
  int FrameIDRate() const override { return ethernet ? frame_rate * decimation : 0; }
  bool IsEthernet() const override { return ethernet; }
  int FrameRate() const override { return frame_rate; }
  int ShutterDelay() const override { return shutter_delay; }
  bool TextOverlay() const override { return text_overlay; }
  bool HasWaitingData() override { return has_waiting_data; }

  void AttachModule(cCameraModule* module) override {
    std::lock_guard guard(module_mutex_);
    modules_.push_back(module);
  }
  void RemoveModule(cCameraModule* module) override {
    std::lock_guard guard(module_mutex_);
    const auto found = std::find(modules_.begin(), modules_.end(), module);
    if (found != modules_.end()) modules_.erase(found);
  }
  void ReleaseFrame(Frame* frame) override {
    for (int i = 0; i < Synchronizer::kCapacity; ++i) {
      if (frames_[i].get() == frame) pool_.ReleaseFrame(i);
    }
  }

 private:
  mutable std::mutex module_mutex_;
  std::vector<cCameraModule*> modules_;
  std::array<std::unique_ptr<Frame>, Synchronizer::kCapacity> frames_;
  Synchronizer pool_;
};

}  // namespace Vistrel
