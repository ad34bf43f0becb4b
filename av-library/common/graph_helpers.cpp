#include "av-library/common/graph_helpers.h"

#include <map>

namespace mediaweave {
namespace {

Ref<GstPad> PeerOf(const Ref<GstPad>& pad) {
  return Ref<GstPad>(pad ? gst_pad_get_peer(pad.get()) : nullptr);
}

bool Connect(const Ref<GstPad>& output, const Ref<GstPad>& input) {
  return gst_pad_link(output.get(), input.get()) == GST_PAD_LINK_OK;
}

}  // namespace

Ref<GstElement> FindFilterByName(GstElement* graph, const std::string& name) {
  return Ref<GstElement>(graph ? gst_bin_get_by_name(GST_BIN(graph), name.c_str()) : nullptr);
}

Result AddChain(GstElement* graph, const std::vector<GstElement*>& filters) {
  GstElement* previous = nullptr;
  for (GstElement* filter : filters) {
    if (!filter) return kNullPointer;
    if (GST_ELEMENT_PARENT(filter) != graph) {
      if (FindFilterByName(graph, GST_ELEMENT_NAME(filter))) return kInvalidArgument;
      if (!gst_bin_add(GST_BIN(graph), filter)) return kFail;
    }
    if (previous && !gst_element_link(previous, filter)) return kCannotConnect;
    previous = filter;
  }
  return kOk;
}

Ref<GstElement> MakeChain(const std::vector<GstElement*>& filters) {
  Ref<GstElement> chain = Hold(gst_bin_new(nullptr));
  if (Failed(AddChain(chain.get(), filters))) return nullptr;
  for (const auto& [end, name] : {std::pair(filters.front(), "sink"), {filters.back(), "src"}}) {
    if (const Ref<GstPad> pad = PadOf(end, name)) {
      gst_element_add_pad(chain.get(), gst_ghost_pad_new(name, pad.get()));
    }
  }
  return chain;
}

void DiscardFilter(GstElement* filter) {
  if (!filter) return;
  gst_element_set_state(filter, GST_STATE_NULL);
  if (GstElement* graph = GST_ELEMENT_PARENT(filter)) gst_bin_remove(GST_BIN(graph), filter);
}

Result InsertFilterBefore(GstElement* filter, GstElement* new_filter) {
  if (!filter || !new_filter) return kFail;
  const Ref<GstPad> input = PadOf(filter, "sink");
  const Ref<GstPad> upstream = PeerOf(input);
  const Ref<GstPad> new_input = PadOf(new_filter, "sink");
  const Ref<GstPad> new_output = PadOf(new_filter, "src");
  if (!upstream || !new_input || !new_output) return kNullPointer;
  if (GST_ELEMENT_PARENT(filter) != GST_ELEMENT_PARENT(new_filter)) return kNotInGraph;

  gst_pad_unlink(upstream.get(), input.get());
  if (Connect(upstream, new_input)) {
    if (Connect(new_output, input)) return kOk;
    gst_pad_unlink(upstream.get(), new_input.get());
  }
  Connect(upstream, input);
  return kCannotConnect;
}

Result RemoveFilterAndReconnect(GstElement* filter) {
  const Ref<GstPad> input = PadOf(filter, "sink");
  const Ref<GstPad> output = PadOf(filter, "src");
  const Ref<GstPad> upstream = PeerOf(input);
  const Ref<GstPad> downstream = PeerOf(output);
  if (!upstream || !downstream) return kFail;
  gst_pad_unlink(upstream.get(), input.get());
  gst_pad_unlink(output.get(), downstream.get());
  return Connect(upstream, downstream) ? kOk : kFail;
}

PictureSize GetVideoSize(GstElement* filter) {
  const Ref<GstPad> input = PadOf(filter, "sink");
  return SizeOf(Ref<GstCaps>(input ? gst_pad_get_current_caps(input.get()) : nullptr).get());
}

Result SetAudioBufferMs(GstElement* source, int milliseconds) {
  if (!g_object_class_find_property(G_OBJECT_GET_CLASS(source), "latency-time")) {
    return kNoInterface;
  }
  g_object_set(source, "latency-time", gint64{milliseconds} * 1000, nullptr);
  return kOk;
}

MediaTypeNames GetMediaTypeNames(const GstStructure* type) {
  static const std::map<std::string, std::string> kSubtypes = {
      {"BGR", "RGB24"},    {"BGRx", "RGB32"},      {"BGRA", "ARGB32"},    {"RGB15", "RGB555"},
      {"RGB16", "RGB565"}, {"YUY2", "YUY2"},       {"UYVY", "UYVY"},      {"YVYU", "YVYU"},
      {"I420", "IYUV"},    {"YV12", "YV12"},       {"NV12", "NV12"},      {"YVU9", "YVU9"},
      {"GRAY8", "Y800"},   {"image/jpeg", "MJPG"}, {"video/x-dv", "dvsd"}};
  const std::string name = gst_structure_get_name(type);
  const char* format = gst_structure_get_string(type, "format");
  const auto subtype = kSubtypes.find(format ? format : name);
  return {name.starts_with("video/") || name.starts_with("image/") ? "MEDIATYPE_Video" : "Unknown",
          subtype == kSubtypes.end() ? "Unknown" : "MEDIASUBTYPE_" + subtype->second};
}

}  // namespace mediaweave
