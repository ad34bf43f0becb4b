// Plays what passes through a pipeline without being part of it.
#pragma once

#include "av-library/engine/engine_log.h"
#include "av-library/engine/sound_device.h"

namespace mediaweave {

class Loudspeaker {
 public:
  explicit Loudspeaker(EngineLog& log);

  // To be heard at this time of the clock. Nothing happens while there is no loudspeaker.
  void Play(GstBuffer* sound, GstCaps* type, GstClockTimeDiff time);
  SoundDevice& Device() { return device_; }

 private:
  SoundDevice device_;
};

}  // namespace mediaweave
