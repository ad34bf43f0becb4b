// Two filters that hand what flows through them to a callback, on the streaming thread and under
// the filter's lock: setting a callback waits for a running one.
#pragma once

#include <gst/audio/audio.h>

#include <mutex>

#include "av-library/api/av_types.h"
#include "av-library/common/results.h"
#include "av-library/filters/element.h"

namespace mediaweave {

// Passes every sample on, with what the callback has drawn into it.
class DSVideoSampleGrabber : public TransformFilter {
 public:
  struct Sample {
    GstBuffer* buffer;  // writable
    GstCaps* type;
    int64_t start;  // position in the source, in units of 100 ns
    int64_t stop;
    bool type_changed;
  };
  using Callback = std::function<void(const Sample& sample)>;

  static constexpr char kTypeName[] = "MediaweaveSampleGrabber";
  static void DescribeClass(GstElementClass* element_class);
  explicit DSVideoSampleGrabber(GstElement* element) : TransformFilter(element) {}

  // Null accepts everything.
  void SetAcceptedMediaType(const GstCaps* type);
  // Null while nothing is connected.
  Ref<GstCaps> GetConnectedMediaType() const;
  void SetCallback(Callback callback);
  // The callback finds every sample in the caller's one buffer, and a type whose pictures don't
  // fit is refused. Only while both pads are unconnected.
  Result SetDeliveryBuffer(const MWAllocatorProperties& properties, uint8_t* buffer);

 private:
  Ref<GstCaps> SetInputType(GstCaps* type) override;
  Ref<GstBuffer> Transform(Ref<GstBuffer> sample) override;
  bool AnswerQuery(GstPad* pad, GstQuery* query) override;
  Ref<GstCaps> AcceptedType();

  std::mutex type_mutex_;  // its own, so that a question about types never waits for a callback
  Ref<GstCaps> accepted_type_{gst_caps_new_any()};

  std::mutex mutex_;
  Callback callback_;
  std::span<uint8_t> delivery_buffer_;
  Ref<GstCaps> type_;
  bool type_changed_ = false;
};

// Takes PCM sound and renders nothing.
class DSAudioSampleGrabberFilter : public SinkFilter {
 public:
  static constexpr char kTypeName[] = "MediaweaveAudioGrabber";
  static void DescribeClass(GstElementClass* element_class);
  explicit DSAudioSampleGrabberFilter(GstElement* element);

  void SetCallback(AVAudioFrameCallback callback, void* user);

 private:
  void Receive(GstBaseSink* sink, GstBuffer* sample);

  std::mutex mutex_;
  AVAudioFrameCallback callback_ = nullptr;
  void* user_ = nullptr;
  GstAudioInfo format_{};
};

}  // namespace mediaweave
