// Where an engine's texts and events go. Any thread may write.
#pragma once

#include <mutex>

#include "av-library/api/av_types.h"
#include "av-library/api/av_window.h"
#include "av-library/common/results.h"

namespace mediaweave {

class EngineLog {
 public:
  void SetWindow(AVWindow* window);
  void SetCallback(AVMessageCallback callback, void* user);

  // Behind the engine's prefix, to the window and the callback.
  void Log(const std::string& text);
  // As it stands, to the window alone.
  void PostLogText(const std::string& text);
  void PostFailure(const std::string& text, Result result);
  void PostGraphEvent(int code, int first_parameter, int second_parameter);
  void Post(AVMessage message);

 private:
  std::mutex mutex_;
  AVWindow* window_ = nullptr;
  AVMessageCallback callback_ = nullptr;
  void* user_ = nullptr;
};

}  // namespace mediaweave
