// The way by which a file's pictures come in.
//
// Whoever looks at one picture after the other would have each of them sought, and decoded from the
// last key frame on. So a seek to one that soon follows is answered here: those before it are
// passed over, and behind the gate all is as after a seek in the file.
//
// It also tells GStreamer how the rows of uncompressed pictures really lie.
#pragma once

#include <gst/video/video.h>

#include <mutex>
#include <optional>

#include "av-library/filters/element.h"

namespace mediaweave {

class PictureGate : public TransformFilter {
 public:
  static constexpr char kTypeName[] = "MediaweavePictureGate";
  static void DescribeClass(GstElementClass* element_class);
  explicit PictureGate(GstElement* element);

  // For a paused graph in which a picture waits. False when `start`, a time in the source, lies
  // neither in that picture nor soon after it: then the file has to seek.
  bool GoOnTo(GstClockTime start);

 private:
  Ref<GstCaps> SetInputType(GstCaps* type) override;
  GstFlowReturn Receive(Ref<GstBuffer> picture) override;
  Ref<GstBuffer> Transform(Ref<GstBuffer> picture) override;
  // Whether GoOnTo has released the picture that waited.
  bool BeginAnew();

  std::optional<GstVideoInfo> layout_;  // of uncompressed pictures

  std::mutex mutex_;  // for the rest
  GstClockTime waiting_begin_ = GST_CLOCK_TIME_NONE;
  GstClockTime waiting_end_ = GST_CLOCK_TIME_NONE;
  std::optional<GstClockTime> next_start_;
};

}  // namespace mediaweave
