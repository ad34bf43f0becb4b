/*
 * Builds a small pipeline that takes pushed sound, converts it to what the sound server wants and
 * plays it. The device object gets the builder as a callback, and what it reports as a problem
 * goes to the log. Each piece of sound finds its way in by the input's name.
 */
#include "av-library/engine/loudspeaker.h"

#include "av-library/common/graph_helpers.h"

namespace mediaweave {
namespace {

constexpr char kInputName[] = "Loudspeaker Input";

// Null on a machine without a sound server.
Ref<GstElement> BuildPipeline() {
  const Ref<GstElement> sink = Hold(gst_element_factory_make("pulsesink", "Audio Renderer"));
  if (!sink) return nullptr;
  // READY makes the sink connect to the server, so a missing one shows before the rest is built.
  if (gst_element_set_state(sink.get(), GST_STATE_READY) == GST_STATE_CHANGE_FAILURE) {
    DiscardFilter(sink.get());
    return nullptr;
  }
  Ref<GstElement> pipeline = Hold(gst_pipeline_new(nullptr));
  const auto input = MakeElement("appsrc", kInputName);
  const auto converter = MakeElement("audioconvert");
  const auto resampler = MakeElement("audioresample");
  if (Failed(
          AddChain(pipeline.get(), {input.get(), converter.get(), resampler.get(), sink.get()}))) {
    DiscardFilter(sink.get());
    return nullptr;
  }
  // With more than a second waiting, the oldest sound is dropped, so a stalled server doesn't
  // block whoever pushes.
  g_object_set(input.get(), "format", GST_FORMAT_TIME, "is-live", TRUE, "max-time",
               guint64{GST_SECOND}, nullptr);
  gst_util_set_object_arg(G_OBJECT(input.get()), "leaky-type", "downstream");
  g_object_set(sink.get(), "async", FALSE, nullptr);
  return pipeline;
}

}  // namespace

Loudspeaker::Loudspeaker(EngineLog& log)
    : device_(BuildPipeline, std::chrono::seconds(0), [&log](const std::string& problem) {
        log.Log("Error : Audio Renderer : " + problem);
      }) {}

void Loudspeaker::Play(GstBuffer* sound, GstCaps* type, GstClockTimeDiff time) {
  const Ref<GstElement> pipeline = device_.Pipeline();
  PassOn(sound, type, time, FindFilterByName(pipeline.get(), kInputName).get());
}

}  // namespace mediaweave
