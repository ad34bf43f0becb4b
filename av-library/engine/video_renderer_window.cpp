#include "av-library/engine/video_renderer_window.h"

#include <X11/Xlib.h>
#include <gst/video/videooverlay.h>

#include <algorithm>
#include <utility>

#include "av-library/common/graph_helpers.h"
#include "av-library/common/texts.h"

namespace mediaweave {

AVRect FitPicture(PictureSize source, const AVRect& client) {
  constexpr int kOffCentre = 4;
  const auto at = [&](int x, int y, int width, int height) {
    return AVRect{client.left + x, client.top + y, client.left + x + width,
                  client.top + y + height};
  };
  if (source.width <= 0 || source.height <= 0) return at(0, 0, 0, 0);
  const int height = int(double(source.height) * client.Width() / source.width);
  if (height <= client.Height()) {
    return at(0, (client.Height() - height) / 2 - kOffCentre, client.Width(), height);
  }
  const int width = int(double(source.width) * client.Height() / source.height);
  return at((client.Width() - width) / 2 - kOffCentre, 0, width, client.Height());
}

VideoRendererWindow::VideoRendererWindow(uintptr_t owner, bool is_live) {
  if (owner) {
    connection_ = XConnection::Open([this](const XEvent& event) {
      if (event.type == Expose && event.xexpose.count == 0) Repaint();
    });
  }
  sink_ = MakeElement(connection_ ? "ximagesink" : "fakesink", "Video Renderer");
  const auto entrance = MakeElement(is_live ? "queue" : "identity");
  if (!sink_ || !entrance) return;
  // However late a frame is, nothing upstream may skip one for the display's sake.
  g_object_set(sink_.get(), "qos", FALSE, "max-lateness", gint64{-1}, "enable-last-sample", FALSE,
               nullptr);
  if (is_live) {
    g_object_set(entrance.get(), "max-size-buffers", 2, "max-size-bytes", 0, nullptr);
    gst_util_set_object_arg(G_OBJECT(entrance.get()), "leaky", "downstream");
  }
  if (!connection_) {
    filter_ = MakeChain({entrance.get(), sink_.get()});
    return;
  }

  scaler_ = MakeElement("videoscale");
  size_filter_ = MakeElement("capsfilter");
  converter_ = MakeElement("videoconvert", "Color Space Converter");
  if (scaler_) g_object_set(scaler_.get(), "add-borders", FALSE, nullptr);
  // A frame that is on its way when the size changes would else end the whole graph.
  if (size_filter_) {
    gst_util_set_object_arg(G_OBJECT(size_filter_.get()), "caps-change-mode", "delayed");
    SetSize();
  }
  // Nobody here asks for mouse events, so X hands them to the owner.
  g_object_set(sink_.get(), "handle-events", FALSE, "force-aspect-ratio", FALSE,
               "pixel-aspect-ratio", "1/1", nullptr);
  frame_ = connection_->MakeWindow(owner, NoEventMask);
  picture_ = connection_->MakeWindow(frame_, ExposureMask);
  connection_->Sync();
  gst_video_overlay_set_window_handle(GST_VIDEO_OVERLAY(sink_.get()), picture_);
  filter_ =
      MakeChain({entrance.get(), scaler_.get(), size_filter_.get(), converter_.get(), sink_.get()});
  if (!filter_ || !is_live) return;
  AddProbe(scaler_.get(), "sink", GST_PAD_PROBE_TYPE_BUFFER,
           [this](GstPad* pad, GstPadProbeInfo* info) {
             const Ref<GstCaps> type(gst_pad_get_current_caps(pad));
             const std::lock_guard lock(last_picture_lock_);
             last_picture_.reset(
                 gst_sample_new(gst_pad_probe_info_get_buffer(info), type.get(), nullptr, nullptr));
             return GST_PAD_PROBE_OK;
           });
}

void VideoRendererWindow::Close() {
  if (connection_) connection_->StopListening();
  if (!sink_) return;
  // The sink has had the window since before it started, and lets go of it only on its way down.
  gst_element_set_state(sink_.get(), GST_STATE_READY);
  gst_element_set_state(sink_.get(), GST_STATE_NULL);
  if (!size_filter_) return;
  // Else it would leak what it has kept of former sizes.
  gst_util_set_object_arg(G_OBJECT(size_filter_.get()), "caps-change-mode", "immediate");
}

bool VideoRendererWindow::Place(const AVRect& place, PictureSize size) {
  if (!connection_ || !filter_) return false;
  size = {std::clamp(size.width, kLeastSize.width, 8192),
          std::clamp(size.height, kLeastSize.height, 8192)};
  connection_->Place(picture_, {0, 0, size.width, size.height});
  connection_->Place(frame_, place);
  connection_->Sync();
  if (std::exchange(size_, size) == size) return false;
  SetSize();
  Repaint();  // which also tells the sink its window's new size
  return true;
}

void VideoRendererWindow::SetSize() {
  gst_util_set_object_arg(
      G_OBJECT(size_filter_.get()), "caps",
      Format("video/x-raw, width=%d, height=%d, pixel-aspect-ratio=1/1", size_.width, size_.height)
          .c_str());
}

void VideoRendererWindow::DrawAgain() {
  Ref<GstSample> picture;
  {
    const std::lock_guard lock(last_picture_lock_);
    picture = std::move(last_picture_);  // It comes back by the same way.
  }
  if (!picture) return;
  // The graph around them stands still, and tells the sink anew when it runs whether to keep time.
  g_object_set(sink_.get(), "sync", FALSE, nullptr);
  GstElement* const filters[] = {sink_.get(), converter_.get(), size_filter_.get(), scaler_.get()};
  for (GstElement* filter : filters) gst_element_set_state(filter, GST_STATE_PLAYING);
  const Ref<GstPad> input = PadOf(scaler_.get(), "sink");
  GstSegment segment;
  gst_segment_init(&segment, GST_FORMAT_TIME);
  gst_pad_send_event(input.get(), gst_event_new_stream_start("again"));
  gst_pad_send_event(input.get(), gst_event_new_caps(gst_sample_get_caps(picture.get())));
  gst_pad_send_event(input.get(), gst_event_new_segment(&segment));
  gst_pad_chain(input.get(), gst_buffer_ref(gst_sample_get_buffer(picture.get())));
  for (GstElement* filter : filters) gst_element_set_state(filter, GST_STATE_READY);
}

void VideoRendererWindow::Repaint() {
  if (connection_ && sink_) gst_video_overlay_expose(GST_VIDEO_OVERLAY(sink_.get()));
}

}  // namespace mediaweave
