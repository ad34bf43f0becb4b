#include "av-library/filters/picture_layout.h"

#include <utility>

namespace mediaweave {
namespace {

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

void PictureLayout::DescribeClass(GstElementClass* element_class) {
  constexpr char kUncompressed[] = "video/x-raw(ANY)";
  DescribeElement(element_class, "Picture Layout", "Filter/Video", kUncompressed, kUncompressed);
}

PictureLayout::PictureLayout(GstElement* element) : TransformFilter(element) {
  // Else decoders would have to copy each picture.
  GST_PAD_SET_PROXY_ALLOCATION(input_);
}

GstFlowReturn PictureLayout::Receive(Ref<GstBuffer> picture) {
  picture.reset(gst_buffer_make_writable(picture.release()));
  if (!DescribeRows(picture.get(), layout_)) return GST_FLOW_OK;
  return gst_pad_push(output_, picture.release());
}

Ref<GstCaps> PictureLayout::SetInputType(GstCaps* type) {
  Ref<GstCaps> output(gst_caps_copy(type));
  GstStructure* video = gst_caps_get_structure(output.get(), 0);
  // An AVI file whose rows run from top to bottom has a negative height, from which GStreamer
  // reckons the pixels' shape too.
  int width = 0, height = 0;
  if (gst_structure_get_fraction(video, "pixel-aspect-ratio", &width, &height) && width < 0) {
    gst_structure_set(video, "pixel-aspect-ratio", GST_TYPE_FRACTION, -width, height, nullptr);
  }
  return gst_video_info_from_caps(&layout_, output.get()) ? std::move(output) : nullptr;
}

}  // namespace mediaweave
