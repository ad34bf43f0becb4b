/*
 * Passes over pictures that end before the segment starts, and can move that start forward while a
 * picture waits downstream. Receive and ReceiveEvent run LetIn on the streaming thread, where it
 * may block. GoOnTo, called from another thread, notes the new start and flushes; LetIn then
 * returns, BeginAnew sends the new segment, and the same picture is judged again. `mutex_` guards
 * what both threads touch and is not held while a picture is passed on.
 */
#include "av-library/filters/picture_gate.h"

#include <algorithm>
#include <utility>

namespace mediaweave {
namespace {

// What a window that shows few pictures a second leaves out. Farther on, a key frame may be nearer.
constexpr GstClockTime kSoon = GST_SECOND / 4;

}  // namespace

void PictureGate::DescribeClass(GstElementClass* element_class) {
  DescribeElement(element_class, "Picture Gate", "Filter/Video", "ANY", "ANY");
}

PictureGate::PictureGate(GstElement* element) : TransformFilter(element) {
  // Else decoders would have to copy each picture.
  GST_PAD_SET_PROXY_ALLOCATION(input_);
}

bool PictureGate::GoOnTo(GstClockTime start) {
  const std::lock_guard lock(mutex_);
  // With a picture waiting from 1.00 to 1.04 s, starts from 1.00 up to but not including 1.29 s
  // are near.
  const bool is_near = GST_CLOCK_TIME_IS_VALID(waiting_begin_) && start >= waiting_begin_ &&
                       start < waiting_end_ + kSoon;
  if (!is_near) return false;
  next_start_ = start;
  // Sent under the lock, so BeginAnew can't send its flush stop before it.
  gst_pad_push_event(output_, gst_event_new_flush_start());  // releases the picture
  return true;
}

bool PictureGate::BeginAnew() {
  {
    const std::lock_guard lock(mutex_);
    // From here on GoOnTo refuses, until LetIn notes the next picture.
    waiting_begin_ = GST_CLOCK_TIME_NONE;
    if (!next_start_) return false;
    BeginAt(*std::exchange(next_start_, std::nullopt), segment_);
  }
  is_open_ = false;
  gst_pad_push_event(output_, gst_event_new_flush_stop(TRUE));
  // Has to follow the flush stop, as a flush discards the segment downstream.
  gst_pad_push_event(output_, gst_event_new_segment(&segment_));
  return true;
}

GstFlowReturn PictureGate::LetIn(GstBuffer* picture, GstClockTime end) {
  is_open_ = true;
  Ref<GstBuffer> seen(gst_buffer_copy(picture));  // shares the pixels
  if (GST_BUFFER_PTS_IS_VALID(picture)) {
    // Both, as renderers go by either.
    seen->pts = seen->dts = std::max(picture->pts, segment_.start);
    // A picture from 0.96 to 1.02 s in a segment from 1.00 s is seen from 1.00 s for 0.02 s.
    seen->duration = end > seen->pts ? end - seen->pts : GST_CLOCK_TIME_NONE;
    const std::lock_guard lock(mutex_);
    // Noted before the picture is passed on, since GoOnTo needs it while that call blocks.
    waiting_begin_ = PositionInSource(segment_, seen->pts);
    waiting_end_ = waiting_begin_ + std::max(end, seen->pts) - seen->pts;
  }
  return TransformFilter::Receive(std::move(seen));
}

GstFlowReturn PictureGate::Receive(Ref<GstBuffer> picture) {
  if (!GST_BUFFER_PTS_IS_VALID(picture.get())) {
    picture.reset(gst_buffer_make_writable(picture.release()));
    picture->pts = picture->dts;
  }
  const GstClockTime begin = picture->pts;
  const GstClockTime end =
      begin + (GST_BUFFER_DURATION_IS_VALID(picture.get()) ? picture->duration : 0);
  for (;;) {
    if (!is_open_ && end <= segment_.start) {
      earlier_ = std::move(picture);
      return GST_FLOW_OK;
    }
    // With a start of 1.00 s, an earlier picture that ended by then and a next one from 1.04 s,
    // the earlier one fills 1.00 to 1.04 s. The loop then comes round for the next one.
    const bool is_missing = !is_open_ && earlier_ && begin > segment_.start;
    const GstFlowReturn result =
        is_missing ? LetIn(earlier_.get(), begin) : LetIn(picture.get(), end);
    if (!BeginAnew() && !is_missing) return result;
  }
}

bool PictureGate::ReceiveEvent(Ref<GstEvent> event) {
  if (GST_EVENT_TYPE(event.get()) == GST_EVENT_SEGMENT) {
    is_open_ = false;
    earlier_.reset();
  }
  if (GST_EVENT_TYPE(event.get()) == GST_EVENT_EOS && !is_open_ && earlier_ && keeps_last_) {
    // Comes before the end of stream is passed on, as no picture may follow that. After a GoOnTo
    // the same picture is shown again from the new start.
    do {
      LetIn(earlier_.get(), segment_.start);
    } while (BeginAnew());
  }
  return TransformFilter::ReceiveEvent(std::move(event));
}

}  // namespace mediaweave
