#include "av-library/common/gstreamer.h"

#include <algorithm>

#include "av-library/common/texts.h"

namespace mediaweave {
namespace {

GstDebugCategory* debug_category = nullptr;

}  // namespace

Ref<GstElement> Hold(GstElement* element) {
  return Ref<GstElement>(element ? GST_ELEMENT(gst_object_ref_sink(element)) : nullptr);
}

bool StartGStreamer() {
  static const bool started = [] {
    if (!gst_init_check(nullptr, nullptr, nullptr)) return false;
    GST_DEBUG_CATEGORY_INIT(debug_category, "mediaweave", 0, "Mediaweave");
    return true;
  }();
  return started;
}

void DebugOutput(const std::string& text) {
  if (StartGStreamer()) GST_CAT_INFO(debug_category, "%s", text.c_str());
}

Ref<GstElement> MakeElement(const char* factory, const char* name) {
  Ref<GstElement> element =
      Hold(StartGStreamer() ? gst_element_factory_make(factory, name) : nullptr);
  if (!element) ShowErrorBox(Format("The GStreamer element \"%s\" is not installed.", factory));
  return element;
}

Ref<GstElement> MakeCapsFilter(const std::string& caps) {
  Ref<GstElement> filter = MakeElement("capsfilter");
  if (filter) gst_util_set_object_arg(G_OBJECT(filter.get()), "caps", caps.c_str());
  return filter;
}

Ref<GstPad> PadOf(GstElement* element, const char* name) {
  return Ref<GstPad>(element ? gst_element_get_static_pad(element, name) : nullptr);
}

std::string TakeText(char* text) {
  std::string copy = text ? text : "";
  g_free(text);
  return copy;
}

std::string ErrorTextOf(GstMessage* message) {
  GError* error = nullptr;
  gst_message_parse_error(message, &error, nullptr);
  std::string text = error->message;
  g_error_free(error);
  return text;
}

void AddProbe(GstElement* element, const char* pad, int types, Probe probe) {
  gst_pad_add_probe(
      PadOf(element, pad).get(), GstPadProbeType(types),
      [](GstPad* probed, GstPadProbeInfo* info, void* function) {
        return (*static_cast<Probe*>(function))(probed, info);
      },
      new Probe(std::move(probe)), [](void* function) { delete static_cast<Probe*>(function); });
}

void HandleMessages(GstElement* pipeline, std::function<void(GstMessage*)> handler) {
  using Handler = decltype(handler);
  gst_bus_set_sync_handler(
      Ref<GstBus>(gst_element_get_bus(pipeline)).get(),
      [](GstBus*, GstMessage* message, void* function) {
        (*static_cast<Handler*>(function))(message);
        gst_message_unref(message);
        return GST_BUS_DROP;
      },
      new Handler(std::move(handler)),
      [](void* function) { delete static_cast<Handler*>(function); });
}

PictureSize SizeOf(const GstCaps* caps) {
  PictureSize size;
  const bool known = caps && gst_caps_get_size(caps) > 0 &&
                     gst_structure_get(gst_caps_get_structure(caps, 0), "width", G_TYPE_INT,
                                       &size.width, "height", G_TYPE_INT, &size.height, nullptr);
  return known ? size : PictureSize{};
}

GstClockTime PositionInSource(const GstSegment& segment, GstClockTime stamp) {
  if (segment.format != GST_FORMAT_TIME || !GST_CLOCK_TIME_IS_VALID(stamp)) return stamp;
  guint64 position = 0;
  return gst_segment_to_stream_time_full(&segment, GST_FORMAT_TIME, stamp, &position) > 0 ? position
                                                                                          : 0;
}

void BeginAt(GstClockTime start, GstSegment& segment) {
  segment.start += start - segment.time;
  // Where only sound is left, the pictures have ended before.
  if (GST_CLOCK_TIME_IS_VALID(segment.stop)) segment.stop = std::max(segment.stop, segment.start);
  segment.position = segment.start;
  segment.time = start;
}

}  // namespace mediaweave
