#include "av-library/engine/microphone.h"

#include <gst/app/gstappsink.h>

#include <utility>

#include "av-library/common/graph_helpers.h"
#include "av-library/lookup/catalog.h"

namespace mediaweave {
namespace {

constexpr int kBufferMs = 50;
// The next take may begin at once.
constexpr std::chrono::seconds kPatience{5};

Ref<GstElement> MakeOutput() {
  Ref<GstElement> output = MakeElement("appsrc");
  if (output) g_object_set(output.get(), "format", GST_FORMAT_TIME, "is-live", TRUE, nullptr);
  return output;
}

GstFlowReturn Deliver(GstAppSink* end, void* output) {
  const Ref<GstSample> sample(gst_app_sink_pull_sample(end));
  GstBuffer* sound = sample ? gst_sample_get_buffer(sample.get()) : nullptr;
  if (!sound || !GST_BUFFER_PTS_IS_VALID(sound)) return GST_FLOW_OK;
  const GstClockTime time = gst_segment_to_running_time(gst_sample_get_segment(sample.get()),
                                                        GST_FORMAT_TIME, sound->pts);
  PassOn(sound, gst_sample_get_caps(sample.get()),
         GstClockTimeDiff(time + gst_element_get_base_time(GST_ELEMENT(end))), GST_ELEMENT(output));
  return GST_FLOW_OK;
}

Ref<GstElement> BuildPipeline(Ref<GstElement> device, GstElement* output) {
  if (!device) return nullptr;
  gst_object_set_name(GST_OBJECT(device.get()), "VideoVelk Audio Capture");
  SetAudioBufferMs(device.get(), kBufferMs);
  Ref<GstElement> pipeline = Hold(gst_pipeline_new(nullptr));
  const auto end = MakeElement("appsink");
  if (!end || Failed(AddChain(pipeline.get(), {device.get(), end.get()}))) {
    DiscardFilter(device.get());
    return nullptr;
  }
  g_object_set(end.get(), "sync", FALSE, nullptr);
  GstAppSinkCallbacks callbacks{};
  callbacks.new_sample = Deliver;
  gst_app_sink_set_callbacks(GST_APP_SINK(end.get()), &callbacks, gst_object_ref(output),
                             gst_object_unref);
  return pipeline;
}

bool HasSoundServer() {
  const Ref<GstElement> sink = Hold(gst_element_factory_make("pulsesink", nullptr));
  const bool is_there =
      sink && gst_element_set_state(sink.get(), GST_STATE_READY) != GST_STATE_CHANGE_FAILURE;
  DiscardFilter(sink.get());
  return is_there;
}

// The first time it takes the opened device, which may also never run.
SoundDevice::Builder MakeBuilder(const std::string& name, Ref<GstElement> device,
                                 GstElement* output) {
  const std::shared_ptr<Ref<GstElement>> first(new Ref<GstElement>(std::move(device)),
                                               [](Ref<GstElement>* unused) {
                                                 DiscardFilter(unused->get());
                                                 delete unused;
                                               });
  const std::shared_ptr<GstElement> target = Hold(output);
  return [name, first, target, unanswered = 0]() mutable {
    Ref<GstElement> opened = std::move(*first);
    // GStreamer loses 20 kB in every search while no sound server answers, so these become rarer.
    unanswered = opened || HasSoundServer() ? 0 : unanswered + 1;
    const bool looks = unanswered < 5 || unanswered % 8 == 0;
    if (!opened && looks) opened = AwaitAudioCaptureDevice(name).filter;
    return BuildPipeline(std::move(opened), target.get());
  };
}

}  // namespace

Microphone::Microphone(const std::string& name, Ref<GstElement> device, EngineLog& log)
    : output_(MakeOutput()),
      device_(MakeBuilder(name, std::move(device), output_.get()), kPatience,
              [&log](const std::string& problem) {
                log.Log("Error : VideoVelk Audio Capture : " + problem);
              }) {}

}  // namespace mediaweave
