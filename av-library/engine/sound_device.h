// Keeps the pipeline of a microphone or a loudspeaker running, on a thread of its own. A device
// that fails is closed, and opened again as soon as it is back: the pictures never notice.
//
// When a sound server dies, GStreamer's part of it may never return from a call. So nobody waits
// for the thread without a limit, and one that hangs is left behind with all that it holds.
#pragma once

#include <chrono>
#include <thread>

#include "av-library/common/gstreamer.h"

namespace mediaweave {

class SoundDevice {
 public:
  // A pipeline that is ready to run; null while there is no such device.
  using Builder = std::function<Ref<GstElement>()>;
  using Report = std::function<void(const std::string& problem)>;

  // A device that isn't wanted any more stays open for `patience`. Neither function is called on
  // the caller's thread. `report` tells why a device that ran has failed, and isn't called any more
  // when this object is gone; `build` may be.
  SoundDevice(Builder build, std::chrono::seconds patience, Report report);
  ~SoundDevice();
  SoundDevice(const SoundDevice&) = delete;
  SoundDevice& operator=(const SoundDevice&) = delete;

  // Returns at once.
  void Run(bool on);
  // Until it runs, a microphone with its first sample. False when it has failed; one that only
  // takes its time hasn't.
  bool WaitForStart(std::chrono::milliseconds limit);
  // Null while there is no such device.
  Ref<GstElement> Pipeline() const;

 private:
  struct Shared;

  const std::shared_ptr<Shared> shared_;
  std::thread thread_;
};

// Hands a sound to the appsrc of another pipeline, which runs by the same clock. `time` is the
// clock's. Only the type arrives while that pipeline doesn't run.
void PassOn(GstBuffer* sound, GstCaps* type, GstClockTimeDiff time, GstElement* input);

}  // namespace mediaweave
