/*
 * Opens a display connection, makes and places windows on it, and hands its events to a listener
 * on a thread of its own. That thread sleeps on two files, the X socket and an eventfd. The
 * eventfd wakes it for events that another thread's call has already read into Xlib's queue, and
 * for the end.
 */
#include "av-library/common/x_connection.h"

#include <X11/Xlib.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace mediaweave {

std::unique_ptr<XConnection> XConnection::Open(Listener listener) {
  // Has to come before other Xlib calls, since the listening thread and the callers share the
  // display.
  XInitThreads();
  _XDisplay* display = XOpenDisplay(nullptr);
  if (!display) return nullptr;
  return std::unique_ptr<XConnection>(new XConnection(display, std::move(listener)));
}

XConnection::XConnection(_XDisplay* display, Listener listener)
    : display_(display),
      listener_(std::move(listener)),
      wake_up_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      thread_([this](std::stop_token stop) { Listen(stop); }) {}

XConnection::~XConnection() {
  // The thread uses both the display and the eventfd, so it has to end before they are closed.
  StopListening();
  XCloseDisplay(display_);
  close(wake_up_);
}

uintptr_t XConnection::MakeWindow(uintptr_t parent, long event_mask) {
  const int screen = DefaultScreen(display_);
  // The parent may have another visual, so nothing is inherited.
  XSetWindowAttributes attributes{};
  attributes.background_pixel = attributes.border_pixel = BlackPixel(display_, screen);
  attributes.colormap = DefaultColormap(display_, screen);
  attributes.event_mask = event_mask;
  return XCreateWindow(display_, parent ? parent : RootWindow(display_, screen), 0, 0, 1, 1, 0,
                       DefaultDepth(display_, screen), InputOutput, DefaultVisual(display_, screen),
                       CWBackPixel | CWBorderPixel | CWColormap | CWEventMask, &attributes);
}

void XConnection::Place(uintptr_t window, const AVRect& rect) {
  // X refuses windows without width or height, so an empty rectangle unmaps instead.
  if (rect.Width() > 0 && rect.Height() > 0) {
    XMoveResizeWindow(display_, window, rect.left, rect.top, rect.Width(), rect.Height());
    XMapWindow(display_, window);
  } else {
    XUnmapWindow(display_, window);
  }
}

void XConnection::Sync() {
  XSync(display_, False);
  // That may have taken events off the socket at which the listener waits.
  eventfd_write(wake_up_, 1);
}

// A second call does nothing, which lets the destructor follow an explicit one. Don't call it from
// the listener: a thread cannot join itself.
void XConnection::StopListening() {
  if (!thread_.joinable()) return;
  // Requested before the wake-up, or the thread could wake, see no request and sleep again.
  thread_.request_stop();
  eventfd_write(wake_up_, 1);
  thread_.join();
}

void XConnection::Listen(std::stop_token stop) {
  while (!stop.stop_requested()) {
    // Empties Xlib's queue before sleeping, because poll sees the socket and not events already
    // read from it.
    if (XPending(display_) > 0) {
      XEvent event;
      XNextEvent(display_, &event);
      listener_(event);
      continue;
    }
    pollfd files[] = {{ConnectionNumber(display_), POLLIN, 0}, {wake_up_, POLLIN, 0}};
    poll(files, 2, -1);
    eventfd_t ignored;
    // Resets the counter, or the next poll would return at once. The eventfd doesn't block, so
    // this is harmless when the socket did the waking.
    eventfd_read(wake_up_, &ignored);
  }
}

}  // namespace mediaweave
