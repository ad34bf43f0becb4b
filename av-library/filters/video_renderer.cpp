/*
 * Scales BGR pictures into an X11 window in software and passes the window's events on as
 * messages. The base sink's callbacks drive it: new caps bring the size and reset both rectangles,
 * preroll and render hand over pictures, and stop drops the last one. One mutex guards the state
 * shared by the drawing calls, the event callback and the methods for outside callers; Paint,
 * OpenWindow and ApplyCursor expect it to be held already. Without a connection the state is still
 * kept, so rectangles and the static image work without a display.
 */
#include "av-library/filters/video_renderer.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include "av-library/common/texts.h"

namespace mediaweave {

// Members are destroyed in reverse order, so picture_ and screen_pixels_ go before connection_.
// Listening has to end first, or an Expose could still paint from them.
DSWindow::~DSWindow() {
  if (connection_) connection_->StopListening();
}

void DSWindow::Activate(PictureSize video_size) {
  std::lock_guard lock(mutex_);
  video_size_ = video_size;
  rects_[kSource] = rects_[kTarget] = {0, 0, video_size.width, video_size.height};
  // The old picture has the old size; Paint would read it with the new stride, perhaps past its
  // end.
  picture_.reset();
  // The window is made at the first activation and kept for later ones. If opening fails,
  // connection_ stays null and the next activation tries again.
  if (!connection_) OpenWindow();
  if (!connection_) return;
  XResizeWindow(connection_->Display(), window_, video_size.width, video_size.height);
  connection_->Sync();
}

void DSWindow::Deactivate() {
  std::lock_guard lock(mutex_);
  picture_.reset();
  // Lets the first picture after the next activation map the window again.
  was_shown_ = false;
  if (!connection_) return;
  connection_->Place(window_, {});
  connection_->Sync();
}

void DSWindow::OpenWindow() {
  connection_ = XConnection::Open([this](const XEvent& event) { OnEvent(event); });
  if (!connection_) return;
  Display* display = connection_->Display();
  window_ = connection_->MakeWindow(0, ExposureMask | FocusChangeMask);
  char name[] = "VideoRenderer";
  XClassHint hint{name, name};
  XSetClassHint(display, window_, &hint);
  XStoreName(display, window_, name);
  // With this protocol the window manager sends a ClientMessage, which OnEvent handles, instead of
  // cutting the connection when the user closes the window.
  Atom close = XInternAtom(display, "WM_DELETE_WINDOW", False);
  XSetWMProtocols(display, window_, &close, 1);
  // HideCursor may have been called before there was a window, and then has stored nothing but the
  // flag.
  ApplyCursor();
}

void DSWindow::Draw(GstBuffer* picture) {
  std::lock_guard lock(mutex_);
  // Paint would read beyond the end of a shorter buffer, so the previous picture stays.
  if (gst_buffer_get_size(picture) < video_size_.Bytes()) return;
  picture_.reset(gst_buffer_ref(picture));
  if (connection_ && auto_show_ && !was_shown_) {
    XMapRaised(connection_->Display(), window_);
    was_shown_ = true;
  }
  Paint();
}

void DSWindow::Paint() {
  if (!connection_ || !picture_) return;
  Display* display = connection_->Display();
  const int screen = DefaultScreen(display);
  // The pixels below are packed with eight bits a colour, which a shallower screen can't take.
  if (DefaultDepth(display, screen) < 24) return;
  const AVRect &from = rects_[kSource], &to = rects_[kTarget];
  const MappedBuffer picture(picture_.get(), GST_MAP_READ);
  screen_pixels_.clear();
  for (int y = 0; y < to.Height(); ++y) {
    // Takes the nearest source row at or above: with 480 rows shown on 240, y = 100 reads row 200.
    // Columns work likewise.
    const size_t row = from.top + y * from.Height() / to.Height();
    for (int x = 0; x < to.Width(); ++x) {
      const uint8_t* bgr = &picture.Bytes()[row * PictureStride(video_size_.width) +
                                            3 * (from.left + x * from.Width() / to.Width())];
      // Blue goes into the low byte: the bytes 10, 20, 30 (hex) become 0x302010.
      screen_pixels_.push_back(bgr[0] | bgr[1] << 8 | bgr[2] << 16);
    }
  }
  XImage* image = XCreateImage(
      display, DefaultVisual(display, screen), DefaultDepth(display, screen), ZPixmap, 0,
      reinterpret_cast<char*>(screen_pixels_.data()), to.Width(), to.Height(), 32, 0);
  if (!image) return;
  XPutImage(display, window_, DefaultGC(display, screen), image, 0, 0, to.left, to.top, to.Width(),
            to.Height());
  // XDestroyImage would also free the pixels, which belong to screen_pixels_.
  XFree(image);
  connection_->Sync();
}

void DSWindow::OnEvent(const XEvent& event) {
  // The count tells how many Expose events are still to follow, so a series of them is painted
  // once, at its end.
  if (event.type == Expose && event.xexpose.count == 0) {
    std::lock_guard lock(mutex_);
    Paint();
  } else if (event.type == FocusIn || event.type == FocusOut) {
    // Called without the lock, so that the receiver may call the window's methods; the mutex isn't
    // recursive.
    notify_(kActivate, event.type == FocusIn);
  } else if (event.type == ClientMessage &&
             Atom(event.xclient.data.l[0]) ==
                 XInternAtom(event.xany.display, "WM_DELETE_WINDOW", False)) {
    // The window is just hidden. As was_shown_ stays true, Draw doesn't bring it back before the
    // next activation.
    XUnmapWindow(event.xany.display, event.xany.window);
    XSync(event.xany.display, False);
    notify_(kUserAbort, 0);
  }
}

uintptr_t DSWindow::Handle() {
  std::lock_guard lock(mutex_);
  return window_;
}

void DSWindow::SetAutoShow(bool show) {
  std::lock_guard lock(mutex_);
  auto_show_ = show;
}

void DSWindow::HideCursor(bool hide) {
  std::lock_guard lock(mutex_);
  cursor_hidden_ = hide;
  if (connection_) ApplyCursor();
}

void DSWindow::ApplyCursor() {
  Display* display = connection_->Display();
  if (cursor_hidden_) {
    const Pixmap blank = XCreateBitmapFromData(display, window_, "", 1, 1);
    XColor black{};
    const Cursor cursor = XCreatePixmapCursor(display, blank, blank, &black, &black, 0, 0);
    XDefineCursor(display, window_, cursor);
    // The server keeps the cursor for as long as the window uses it, so both handles can be
    // released at once.
    XFreeCursor(display, cursor);
    XFreePixmap(display, blank);
  } else {
    XUndefineCursor(display, window_);
  }
  connection_->Sync();
}

Result DSWindow::SetRect(Side side, std::optional<AVRect> rect) {
  constexpr int kFarthest = 16384;
  std::lock_guard lock(mutex_);
  const AVRect whole{0, 0, video_size_.width, video_size_.height};
  const AVRect bounds =
      side == kSource ? whole : AVRect{-kFarthest, -kFarthest, kFarthest, kFarthest};
  // Right and bottom are exclusive. In a 640 x 480 video a source with right = 641 is refused, and
  // so is an empty or inverted rectangle on either side; nothing changes then.
  if (rect &&
      (rect->left < bounds.left || rect->top < bounds.top || rect->right > bounds.right ||
       rect->bottom > bounds.bottom || rect->right <= rect->left || rect->bottom <= rect->top)) {
    return kInvalidArgument;
  }
  rects_[side] = rect.value_or(whole);
  // Paint covers the new target only, so what was drawn at the old place must be wiped first.
  if (connection_) XClearWindow(connection_->Display(), window_);
  Paint();
  return kOk;
}

AVRect DSWindow::GetRect(Side side) {
  std::lock_guard lock(mutex_);
  return rects_[side];
}

AVRect DSWindow::GetDefaultRect() {
  std::lock_guard lock(mutex_);
  return {0, 0, video_size_.width, video_size_.height};
}

std::vector<uint8_t> DSWindow::GetStaticImage() {
  std::lock_guard lock(mutex_);
  std::vector<uint8_t> image;
  if (!picture_) return image;
  const MappedBuffer picture(picture_.get(), GST_MAP_READ);
  const AVRect& from = rects_[kSource];
  // The buffer holds the top row first. Source rows 0 to 2 are therefore copied as 2, 1, 0, each
  // without its padding.
  for (int y = from.bottom - 1; y >= from.top; --y) {
    const uint8_t* row = &picture.Bytes()[size_t(y) * PictureStride(video_size_.width)];
    image.insert(image.end(), row + 3 * from.left, row + 3 * from.right);
  }
  return image;
}

void DSRendererFilter::DescribeClass(GstElementClass* element_class) {
  using Self = Element<DSRendererFilter>;
  DescribeElement(element_class, "Halvard Video Renderer", "Sink/Video", kPictureCaps, nullptr);
  GstBaseSinkClass* sink_class = GST_BASE_SINK_CLASS(element_class);
  sink_class->set_caps = [](GstBaseSink* sink, GstCaps* type) -> gboolean {
    Self::Of(sink).window_.Activate(SizeOf(type));
    return TRUE;
  };
  sink_class->stop = [](GstBaseSink* sink) -> gboolean {
    Self::Of(sink).window_.Deactivate();
    return TRUE;
  };
  // A paused graph shows its first picture, which is logged when its time has come.
  sink_class->preroll = [](GstBaseSink* sink, GstBuffer* sample) {
    Self::Of(sink).window_.Draw(sample);
    return GST_FLOW_OK;
  };
  sink_class->render = [](GstBaseSink* sink, GstBuffer* sample) {
    Self::Of(sink).DoRenderSample(sample);
    return GST_FLOW_OK;
  };
}

DSRendererFilter::DSRendererFilter(GstElement* element)
    : log_("VC_VideoRenderer.log"), window_([element](DSWindow::EventCode code, int parameter) {
        // Only an element in a graph has a bus; one that is being destroyed has none any more.
        const Ref<GstBus> bus(gst_element_get_bus(element));
        if (!bus) return;
        // The bus takes over the message, and the Ref gives back the bus.
        gst_bus_post(bus.get(),
                     gst_message_new_element(
                         GST_OBJECT(element),
                         gst_structure_new("renderer-event", "code", G_TYPE_INT, code, "parameter",
                                           G_TYPE_INT, parameter, nullptr)));
      }) {
  log_ << "Custom Video Renderer Sample Times\n\nWallTime\tSecs\tUSecs\tFrameType\tBytes\n"
       << std::string(96, '-') << '\n';
}

void DSRendererFilter::DoRenderSample(GstBuffer* sample) {
  const SplitTime time = SplitReferenceTime(ToReferenceTime(sample->pts));
  // A buffer that depends on others is noted as P, the rest as I. The line is written before
  // drawing and so doesn't depend on a window.
  log_ << Format("%s\t%u\t%u\t%c\t%zu\n", GetWallClockText().c_str(), time.seconds,
                 time.microseconds,
                 GST_BUFFER_FLAG_IS_SET(sample, GST_BUFFER_FLAG_DELTA_UNIT) ? 'P' : 'I',
                 gst_buffer_get_size(sample));
  window_.Draw(sample);
}

}  // namespace mediaweave
