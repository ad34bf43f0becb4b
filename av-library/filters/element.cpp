/*
 * Runs a TransformFilter as a GStreamer element with an input and an output pad, whose C callbacks
 * find the filter through the pad's private pointer. A caps event must come first: SetInputType
 * turns it into the output's type, and only then does Receive hand samples to Transform and push
 * the results. The segment event is kept to drop samples outside it.
 */
#include "av-library/filters/element.h"

namespace mediaweave {
namespace {

TransformFilter& FilterOfPad(GstPad* pad) {
  return *static_cast<TransformFilter*>(gst_pad_get_element_private(pad));
}

}  // namespace

// The templates are named "sink" and "src" because TransformFilter's constructor looks them up by
// these names. Without `output_caps` there is no "src" for it to find.
void DescribeElement(GstElementClass* element_class, const char* name, const char* kind,
                     const char* input_caps, const char* output_caps) {
  gst_element_class_set_static_metadata(element_class, name, kind, name, "Halvard");
  const auto add = [element_class](const char* pad, GstPadDirection direction, const char* caps) {
    gst_element_class_add_pad_template(
        element_class, gst_pad_template_new(pad, direction, GST_PAD_ALWAYS,
                                            Ref<GstCaps>(gst_caps_from_string(caps)).get()));
  };
  add("sink", GST_PAD_SINK, input_caps);
  if (output_caps) add("src", GST_PAD_SRC, output_caps);
}

TransformFilter::TransformFilter(GstElement* element) : element_(element) {
  gst_segment_init(&segment_, GST_FORMAT_UNDEFINED);
  const auto add = [this](const char* name) {
    GstPad* pad = gst_pad_new_from_template(gst_element_get_pad_template(element_, name), name);
    gst_pad_set_element_private(pad, this);
    gst_pad_set_query_function(pad, [](GstPad* asked, GstObject*, GstQuery* query) -> gboolean {
      return FilterOfPad(asked).AnswerQuery(asked, query);
    });
    gst_element_add_pad(element_, pad);
    return pad;
  };
  input_ = add("sink");
  output_ = add("src");
  gst_pad_set_chain_function(input_, [](GstPad* pad, GstObject*, GstBuffer* sample) {
    return FilterOfPad(pad).Receive(Ref<GstBuffer>(sample));
  });
  gst_pad_set_event_function(input_, [](GstPad* pad, GstObject*, GstEvent* event) -> gboolean {
    return FilterOfPad(pad).ReceiveEvent(Ref<GstEvent>(event));
  });
}

bool TransformFilter::AnswerQuery(GstPad* pad, GstQuery* query) {
  return gst_pad_query_default(pad, GST_OBJECT(element_), query);
}

GstFlowReturn TransformFilter::Receive(Ref<GstBuffer> sample) {
  if (!has_type_) return GST_FLOW_NOT_NEGOTIATED;
  const GstClockTime start = GST_BUFFER_DTS_OR_PTS(sample.get());
  if (!GST_BUFFER_PTS_IS_VALID(sample.get()) && GST_CLOCK_TIME_IS_VALID(start)) {
    // The decoding time serves where the presentation time is missing. Others may share the
    // buffer, so it is made writable, by a copy if needed, before the time is set.
    sample.reset(gst_buffer_make_writable(sample.release()));
    sample->pts = start;
  }
  if (segment_.format == GST_FORMAT_TIME && GST_BUFFER_PTS_IS_VALID(sample.get())) {
    const GstClockTime stop = GST_BUFFER_DURATION_IS_VALID(sample.get())
                                  ? sample->pts + sample->duration
                                  : GST_CLOCK_TIME_NONE;
    // The clipped bounds aren't used, so a sample partly inside passes whole: with a segment from
    // 1 s, 40 ms from 0.98 s pass and 40 ms from 0.9 s are dropped. OK keeps the source going.
    if (!gst_segment_clip(&segment_, GST_FORMAT_TIME, sample->pts, stop, nullptr, nullptr)) {
      return GST_FLOW_OK;
    }
  }
  return gst_pad_push(output_, Transform(std::move(sample)).release());
}

bool TransformFilter::ReceiveEvent(Ref<GstEvent> event) {
  if (GST_EVENT_TYPE(event.get()) == GST_EVENT_CAPS) {
    GstCaps* type = nullptr;
    gst_event_parse_caps(event.get(), &type);
    const Ref<GstCaps> output_type = SetInputType(type);
    has_type_ = output_type != nullptr;
    // The input's own caps event ends here, and the next element gets one with the output's type.
    // After a null type, Receive refuses samples.
    return has_type_ && gst_pad_push_event(output_, gst_event_new_caps(output_type.get()));
  }
  if (GST_EVENT_TYPE(event.get()) == GST_EVENT_SEGMENT) {
    gst_event_copy_segment(event.get(), &segment_);
  }
  return gst_pad_event_default(input_, GST_OBJECT(element_), event.release());
}

}  // namespace mediaweave
