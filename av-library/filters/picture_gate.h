// Lets a file's pictures in from the start of their segment on. What is seen there may have begun
// earlier: where pictures are missing, the last one before them stays.
//
// Whoever looks at one picture after the other would have each of them sought, and decoded from the
// last key frame on. So a seek to one that soon follows is answered here: those before it are
// passed over, and behind the gate all is as after a seek in the file.
#pragma once

#include <mutex>
#include <optional>

#include "av-library/filters/element.h"

namespace mediaweave {

class PictureGate : public TransformFilter {
 public:
  static constexpr char kTypeName[] = "MediaweavePictureGate";
  static void DescribeClass(GstElementClass* element_class);
  explicit PictureGate(GstElement* element);

  // Whether the last picture also stays behind the film's end, as it does unless told otherwise.
  void KeepLast(bool keep) { keeps_last_ = keep; }
  // For a paused graph in which a picture waits. False when `start`, a time in the source, lies
  // neither in that picture nor soon after it: then the file has to seek.
  bool GoOnTo(GstClockTime start);

 private:
  Ref<GstCaps> SetInputType(GstCaps* type) override { return Ref<GstCaps>(gst_caps_ref(type)); }
  GstFlowReturn Receive(Ref<GstBuffer> picture) override;
  bool ReceiveEvent(Ref<GstEvent> event) override;
  Ref<GstBuffer> Transform(Ref<GstBuffer> picture) override { return picture; }
  // As seen from the segment's start on, until `end`.
  GstFlowReturn LetIn(GstBuffer* picture, GstClockTime end);
  // Whether GoOnTo has released the picture that waited.
  bool BeginAnew();

  bool is_open_ = false;    // something has been let in since the segment began
  Ref<GstBuffer> earlier_;  // the last picture that ended before
  std::atomic<bool> keeps_last_ = true;

  std::mutex mutex_;  // for the rest
  GstClockTime waiting_begin_ = GST_CLOCK_TIME_NONE;
  GstClockTime waiting_end_ = GST_CLOCK_TIME_NONE;
  std::optional<GstClockTime> next_start_;
};

}  // namespace mediaweave
