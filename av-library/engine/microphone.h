// A microphone by its name. Its sound comes out of an appsrc in the pictures' pipeline, where
// nothing can fail: while the microphone is away, no sound comes.
#pragma once

#include "av-library/engine/engine_log.h"
#include "av-library/engine/sound_device.h"

namespace mediaweave {

class Microphone {
 public:
  // `device` is the opened microphone; null while it is away.
  Microphone(const std::string& name, Ref<GstElement> device, EngineLog& log);

  GstElement* Output() const { return output_.get(); }
  SoundDevice& Device() { return device_; }

 private:
  const Ref<GstElement> output_;
  SoundDevice device_;
};

}  // namespace mediaweave
