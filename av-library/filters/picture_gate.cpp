#include "av-library/filters/picture_gate.h"

#include <utility>

namespace mediaweave {
namespace {

// What a window that shows few pictures a second leaves out. Farther on, a key frame may be nearer.
constexpr GstClockTime kSoon = GST_SECOND / 4;

// GStreamer expects rows that are padded to 4 bytes, which not all files have. False for a picture
// that is too short.
bool DescribeRows(GstBuffer* picture, const GstVideoInfo& layout) {
  const size_t size = gst_buffer_get_size(picture);
  if (size >= layout.size || gst_buffer_get_video_meta(picture)) return true;
  const GstVideoFormatInfo* format = layout.finfo;
  if (format->flags & (GST_VIDEO_FORMAT_FLAG_PALETTE | GST_VIDEO_FORMAT_FLAG_COMPLEX)) return false;
  size_t offsets[GST_VIDEO_MAX_PLANES] = {}, end = 0;
  int strides[GST_VIDEO_MAX_PLANES] = {};
  for (guint plane = 0; plane < format->n_planes; ++plane) {
    int components[GST_VIDEO_MAX_COMPONENTS];
    gst_video_format_info_component(format, plane, components);
    const int first = components[0];
    strides[plane] = GST_VIDEO_FORMAT_INFO_SCALE_WIDTH(format, first, layout.width) *
                     GST_VIDEO_FORMAT_INFO_PSTRIDE(format, first);
    offsets[plane] =
        std::exchange(end, end + size_t(strides[plane]) * GST_VIDEO_FORMAT_INFO_SCALE_HEIGHT(
                                                              format, first, layout.height));
  }
  if (size < end) return false;
  gst_buffer_add_video_meta_full(picture, GST_VIDEO_FRAME_FLAG_NONE, format->format, layout.width,
                                 layout.height, format->n_planes, offsets, strides);
  return true;
}

}  // namespace

void PictureGate::DescribeClass(GstElementClass* element_class) {
  DescribeElement(element_class, "Picture Gate", "Filter/Video", "ANY", "ANY");
}

PictureGate::PictureGate(GstElement* element) : TransformFilter(element) {
  // Else decoders would have to copy each picture.
  GST_PAD_SET_PROXY_ALLOCATION(input_);
}

bool PictureGate::GoOnTo(GstClockTime start) {
  const std::lock_guard lock(mutex_);
  const bool is_near = GST_CLOCK_TIME_IS_VALID(waiting_begin_) && start >= waiting_begin_ &&
                       start < waiting_end_ + kSoon;
  if (!is_near) return false;
  next_start_ = start;
  gst_pad_push_event(output_, gst_event_new_flush_start());  // releases the picture
  return true;
}

bool PictureGate::BeginAnew() {
  {
    const std::lock_guard lock(mutex_);
    waiting_begin_ = GST_CLOCK_TIME_NONE;
    if (!next_start_) return false;
    segment_.start += *next_start_ - segment_.time;
    segment_.position = segment_.start;
    segment_.time = *std::exchange(next_start_, std::nullopt);
  }
  gst_pad_push_event(output_, gst_event_new_flush_stop(TRUE));
  gst_pad_push_event(output_, gst_event_new_segment(&segment_));
  return true;
}

GstFlowReturn PictureGate::Receive(Ref<GstBuffer> picture) {
  picture.reset(gst_buffer_make_writable(picture.release()));
  if (layout_ && !DescribeRows(picture.get(), *layout_)) return GST_FLOW_OK;
  GstFlowReturn result = GST_FLOW_OK;
  do {
    if (GST_BUFFER_PTS_IS_VALID(picture.get()) && GST_BUFFER_DURATION_IS_VALID(picture.get())) {
      const std::lock_guard lock(mutex_);
      waiting_begin_ = PositionInSource(segment_, picture->pts);
      waiting_end_ = waiting_begin_ + picture->duration;
    }
    result = TransformFilter::Receive(Ref<GstBuffer>(gst_buffer_copy(picture.get())));
  } while (BeginAnew());
  return result;
}

// One that began earlier counts from where the segment begins, as decoders have it.
Ref<GstBuffer> PictureGate::Transform(Ref<GstBuffer> picture) {
  guint64 begin = 0, end = 0;
  if (GST_BUFFER_PTS_IS_VALID(picture.get()) && GST_BUFFER_DURATION_IS_VALID(picture.get()) &&
      gst_segment_clip(&segment_, GST_FORMAT_TIME, picture->pts, picture->pts + picture->duration,
                       &begin, &end)) {
    picture->pts = begin;
    picture->duration = end - begin;
  }
  return picture;
}

Ref<GstCaps> PictureGate::SetInputType(GstCaps* type) {
  GstVideoInfo layout;
  layout_.reset();
  Ref<GstCaps> output(gst_caps_copy(type));
  GstStructure* video = gst_caps_get_structure(output.get(), 0);
  // An AVI file whose rows run from top to bottom has a negative height, from which GStreamer
  // reckons the pixels' shape too.
  int width = 0, height = 0;
  if (gst_structure_get_fraction(video, "pixel-aspect-ratio", &width, &height) && width < 0) {
    gst_structure_set(video, "pixel-aspect-ratio", GST_TYPE_FRACTION, -width, height, nullptr);
  }
  if (gst_structure_has_name(video, "video/x-raw") &&
      gst_video_info_from_caps(&layout, output.get())) {
    layout_ = layout;
  }
  return output;
}

}  // namespace mediaweave
