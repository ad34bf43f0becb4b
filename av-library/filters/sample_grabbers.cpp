/*
 * Hands video and sound passing through a pipeline to callbacks. The video grabber sits in the
 * stream: it negotiates types between its neighbours, lets the callback change each picture and
 * passes it on. The audio grabber is a sink that gives the callback a copy of the sound. Each
 * stores its callback under the lock that is also held while the callback runs, so a callback must
 * not set a new one on its own filter.
 */
#include "av-library/filters/sample_grabbers.h"

#include <gst/video/video.h>

#include <utility>
#include <vector>

namespace mediaweave {

void DSVideoSampleGrabber::DescribeClass(GstElementClass* element_class) {
  DescribeElement(element_class, "Sample Grabber Example", "Filter/Video", "ANY", "ANY");
}

void DSVideoSampleGrabber::SetAcceptedMediaType(const GstCaps* type) {
  std::lock_guard lock(type_mutex_);
  // A copy, so that later changes to the caller's type have no effect here.
  accepted_type_.reset(type ? gst_caps_copy(type) : gst_caps_new_any());
}

Ref<GstCaps> DSVideoSampleGrabber::AcceptedType() {
  std::lock_guard lock(type_mutex_);
  // The reference keeps the type alive after the lock is released, even if another is set
  // meanwhile.
  return Ref<GstCaps>(gst_caps_ref(accepted_type_.get()));
}

Ref<GstCaps> DSVideoSampleGrabber::GetConnectedMediaType() const {
  return Ref<GstCaps>(gst_pad_get_current_caps(input_));
}

void DSVideoSampleGrabber::SetCallback(Callback callback) {
  std::lock_guard lock(mutex_);
  callback_ = std::move(callback);
}

// The memory stays the caller's and has to outlast its use here.
Result DSVideoSampleGrabber::SetDeliveryBuffer(const MWAllocatorProperties& properties,
                                               uint8_t* buffer) {
  if (gst_pad_is_linked(input_) || gst_pad_is_linked(output_) || properties.buffer_count != 1 ||
      properties.buffer_size <= 0 || properties.prefix < 0) {
    return kInvalidArgument;
  }
  if (!buffer) return kNullPointer;
  std::lock_guard lock(mutex_);
  // With a prefix of 16 and a size of 1000, bytes 16 to 1015 are used, so the memory has to hold
  // prefix and size together.
  delivery_buffer_ = {buffer + properties.prefix, size_t(properties.buffer_size)};
  return kOk;
}

bool DSVideoSampleGrabber::AnswerQuery(GstPad* pad, GstQuery* query) {
  if (GST_QUERY_TYPE(query) != GST_QUERY_CAPS) return TransformFilter::AnswerQuery(pad, query);
  GstCaps* wanted = nullptr;
  gst_query_parse_caps(query, &wanted);
  // Asks the neighbour on the other side, so each end learns what the other can do, as if the two
  // were linked directly.
  const Ref<GstCaps> beyond(gst_pad_peer_query_caps(pad == input_ ? output_ : input_, wanted));
  // INTERSECT_FIRST keeps the neighbour's order of preference.
  const Ref<GstCaps> possible(
      gst_caps_intersect_full(beyond.get(), AcceptedType().get(), GST_CAPS_INTERSECT_FIRST));
  gst_query_set_caps_result(query, possible.get());
  return true;
}

Ref<GstCaps> DSVideoSampleGrabber::SetInputType(GstCaps* type) {
  std::lock_guard lock(mutex_);
  GstVideoInfo video;
  // A buffer of 921,600 bytes takes 640x480 in BGR, while 800x600 needs 1,440,000 and is refused.
  // Types that aren't raw video have no size to compare and pass.
  if (!delivery_buffer_.empty() && gst_video_info_from_caps(&video, type) &&
      video.size > delivery_buffer_.size()) {
    return nullptr;
  }
  type_.reset(gst_caps_ref(type));
  type_changed_ = true;
  return Ref<GstCaps>(gst_caps_ref(type));
}

Ref<GstBuffer> DSVideoSampleGrabber::Transform(Ref<GstBuffer> sample) {
  std::lock_guard lock(mutex_);
  // type_changed_ stays set here, so a callback that is set later still learns of the type.
  if (!callback_) return sample;
  // Others may hold the sample too; then this makes a copy of it to change.
  sample.reset(gst_buffer_make_writable(sample.release()));
  const size_t size = gst_buffer_get_size(sample.get());
  Ref<GstBuffer> delivered;
  // Without a delivery buffer its size is 0, so the callback gets the sample itself.
  if (size > 0 && size <= delivery_buffer_.size()) {
    gst_buffer_extract(sample.get(), 0, delivery_buffer_.data(), size);
    // Wraps the caller's memory without copying it, and with no function to free it.
    delivered.reset(gst_buffer_new_wrapped_full(GstMemoryFlags(0), delivery_buffer_.data(), size, 0,
                                                size, nullptr, nullptr));
  }
  // A picture at 1 s that lasts 40 ms gives 10,000,000 and 10,400,000.
  const int64_t start = ToReferenceTime(PositionInSource(segment_, sample->pts));
  callback_({delivered ? delivered.get() : sample.get(), type_.get(), start,
             start + ToReferenceTime(sample->duration), std::exchange(type_changed_, false)});
  // Brings what the callback has drawn in the caller's buffer back into the sample that goes on.
  if (delivered) gst_buffer_fill(sample.get(), 0, delivery_buffer_.data(), size);
  return sample;
}

void DSAudioSampleGrabberFilter::DescribeClass(GstElementClass* element_class) {
  using Self = Element<DSAudioSampleGrabberFilter>;
  DescribeElement(element_class, "Oscilloscope", "Sink/Audio",
                  "audio/x-raw, format={S16LE,U8,S24LE,S32LE}, layout=interleaved", nullptr);
  GstBaseSinkClass* sink_class = GST_BASE_SINK_CLASS(element_class);
  // The base sink calls this before it renders samples of the type, so Receive finds `format_`
  // filled in. False refuses the type.
  sink_class->set_caps = [](GstBaseSink* sink, GstCaps* type) {
    return gst_audio_info_from_caps(&Self::Of(sink).format_, type);
  };
  sink_class->render = [](GstBaseSink* sink, GstBuffer* sample) {
    Self::Of(sink).Receive(sink, sample);
    return GST_FLOW_OK;
  };
}

DSAudioSampleGrabberFilter::DSAudioSampleGrabberFilter(GstElement* element) {
  // Else the base sink would hold each sample until its time on the clock.
  gst_base_sink_set_sync(GST_BASE_SINK(element), FALSE);
}

void DSAudioSampleGrabberFilter::SetCallback(AVAudioFrameCallback callback, void* user) {
  // Both change under one lock, so a callback is never called with another's `user`.
  std::lock_guard lock(mutex_);
  callback_ = callback;
  user_ = user;
}

void DSAudioSampleGrabberFilter::Receive(GstBaseSink* sink, GstBuffer* sample) {
  std::lock_guard lock(mutex_);
  if (!callback_) return;
  // The callback may write, and the loudspeaker and the recording share the sample.
  std::vector<uint8_t> sound(gst_buffer_get_size(sample));
  if (sound.empty()) return;
  gst_buffer_extract(sample, 0, sound.data(), sound.size());
  // For 16-bit stereo the width is 16 and `bpf`, the bytes of one sample across all channels, is
  // 4.
  callback_(double(ToReferenceTime(PositionInSource(sink->segment, sample->pts))), sound.data(),
            long(sound.size()), format_.channels, GST_AUDIO_INFO_WIDTH(&format_), format_.rate,
            format_.bpf, user_);
}

}  // namespace mediaweave
