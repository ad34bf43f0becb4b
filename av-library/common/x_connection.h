// A connection of our own to the X server, with a thread that listens for its events.
#pragma once

#include <functional>
#include <memory>
#include <thread>

#include "av-library/api/av_window.h"

// Xlib's header defines macros with everyday names, so it stays out of ours.
struct _XDisplay;
union _XEvent;

namespace mediaweave {

class XConnection {
 public:
  using Listener = std::function<void(const _XEvent& event)>;

  // Null without a display. The windows that were made go with the connection.
  static std::unique_ptr<XConnection> Open(Listener listener);
  ~XConnection();

  _XDisplay* Display() const { return display_; }
  // Black, unmapped, in the screen's default visual. A parent of 0 is the root window.
  uintptr_t MakeWindow(uintptr_t parent, long event_mask);
  // An empty rectangle hides the window.
  void Place(uintptr_t window, const AVRect& rect);
  // Waits until the server has done what was asked.
  void Sync();
  // Returns when the listener has been called for the last time.
  void StopListening();

 private:
  XConnection(_XDisplay* display, Listener listener);
  void Listen(std::stop_token stop);

  _XDisplay* display_;
  Listener listener_;
  int wake_up_;  // an eventfd
  std::jthread thread_;
};

}  // namespace mediaweave
