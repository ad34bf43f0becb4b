/*
 * Passes the engine's texts and events on to a window and a callback, either of which may be
 * absent. Texts are cut to a fixed length and also go to the debug output, and everything for the
 * window ends up in Post. One mutex guards both targets.
 */
#include "av-library/engine/engine_log.h"

#include "av-library/common/gstreamer.h"
#include "av-library/common/texts.h"

namespace mediaweave {

void EngineLog::SetWindow(AVWindow* window) {
  std::lock_guard lock(mutex_);
  window_ = window;
}

void EngineLog::SetCallback(AVMessageCallback callback, void* user) {
  std::lock_guard lock(mutex_);
  callback_ = callback;
  user_ = user;
}

void EngineLog::Log(const std::string& text) {
  std::string line = CutText("[DVRecorder] " + text, 511);
  PostLogText(line);
  std::unique_lock lock(mutex_);
  // Copied as a pair under the lock but called without it, so the callback may itself log. One
  // that has just been replaced can therefore still get a last call.
  const auto [callback, user] = std::pair(callback_, user_);
  lock.unlock();
  if (callback) callback(line.data(), nullptr, user);
}

void EngineLog::PostLogText(const std::string& text) {
  DebugOutput(text);
  Post({AVMessageId::kLogText, CutText(text, 2047), ""});
}

void EngineLog::PostFailure(const std::string& text, Result result) {
  PostLogText(Format("[DVRecorder] %s. [Error: %s]", text.c_str(), GetErrorText(result).c_str()));
}

void EngineLog::PostGraphEvent(int code, int first_parameter, int second_parameter) {
  Post({AVMessageId::kStepEvent, Format("%d", code),
        Format("%d,%d", first_parameter, second_parameter)});
}

void EngineLog::Post(AVMessage message) {
  // Under the lock, so that a window which has been given up gets nothing more.
  std::lock_guard lock(mutex_);
  if (window_) window_->PostMessage(std::move(message));
}

}  // namespace mediaweave
