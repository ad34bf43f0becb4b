/*
 * Works out a video's frame rate and length and converts between frame numbers and times. Read
 * prefers the AVI header and falls back on the stream's caps and duration. The conversions divide
 * by rate or scale, so both must be positive.
 */
#include "av-library/engine/file_timing.h"

#include <algorithm>

#include "av-library/files/avi_header.h"

namespace mediaweave {

FileTiming FileTiming::Read(const std::string& path, GstElement* tee) {
  FileTiming timing;
  const auto fits = [](uint32_t number) { return number > 0 && number <= G_MAXINT32; };
  const auto header = ReadVideoStreamHeader(path);
  const Ref<GstPad> input = PadOf(tee, "sink");
  if (header && fits(header->rate) && fits(header->scale)) {
    timing.rate = header->rate;
    timing.scale = header->scale;
    timing.is_cut_off = !IsWholeAviFile(path);
    if (fits(header->length)) {
      timing.frame_count = header->length;
      timing.last_frame = timing.frame_count - 1;
      timing.is_counted = true;
      return timing;
    }
  } else {
    if (const Ref<GstCaps> type{gst_pad_get_current_caps(input.get())}) {
      gst_structure_get_fraction(gst_caps_get_structure(type.get(), 0), "framerate", &timing.rate,
                                 &timing.scale);
    }
    // Caps state 0/1 for a variable rate, with which MiddleOf below could not reckon.
    if (timing.rate <= 0) timing = {.rate = 2997, .scale = 100};
    timing.rounding = std::min<GstClockTime>(GST_MSECOND, timing.MiddleOf(0) / 2);
  }
  gint64 duration = 0;
  if (gst_pad_peer_query_duration(input.get(), GST_FORMAT_TIME, &duration) && duration > 0) {
    // 10 s at 25 frames a second give 250, so last_frame becomes 249.
    timing.frame_count = std::max(timing.FrameAt(duration) - 1, 0);
  } else {
    timing.frame_count = 99999;
  }
  timing.last_frame = timing.frame_count;
  return timing;
}

GstClockTime FileTiming::StartOf(int64_t frame) const {
  return gst_util_uint64_scale_ceil(frame, scale * GST_SECOND, rate) + (frame > 0 ? rounding : 0);
}

GstClockTime FileTiming::MiddleOf(int64_t frame) const {
  return gst_util_uint64_scale(2 * frame + 1, scale * GST_SECOND / 2, rate);
}

int32_t FileTiming::FrameAt(GstClockTime time) const {
  // Rounds to the nearest start: at 25 frames a second, 59 ms is frame 1 and 60 ms is already
  // frame 2.
  return std::min<guint64>(gst_util_uint64_scale_round(time, rate, scale * GST_SECOND), G_MAXINT32);
}

}  // namespace mediaweave
