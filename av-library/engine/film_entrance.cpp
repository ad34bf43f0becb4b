#include "av-library/engine/film_entrance.h"

#include <algorithm>

namespace mediaweave {
namespace {

// Longer than any codec changes the order of pictures, unless these are few a second.
constexpr GstClockTime kLeadIn = GST_SECOND / 2;

std::string_view KindOf(const GstCaps* type) {
  return gst_structure_get_name(gst_caps_get_structure(type, 0));
}

// An AVI file tells when pictures are decoded, not when they are shown, which is not the same with
// these. Decoders reckon it by themselves.
bool AreReorderedInAviFiles(const GstCaps* pictures) {
  const std::string_view kind = KindOf(pictures);
  return kind == "video/mpeg" || kind == "video/x-divx" || kind == "video/x-h264";
}

GstClockTime PositionInFilm(GstPad* pad, GstClockTime stamp) {
  const Ref<GstEvent> event(gst_pad_get_sticky_event(pad, GST_EVENT_SEGMENT, 0));
  const GstSegment* segment = nullptr;
  gst_event_parse_segment(event.get(), &segment);
  return PositionInSource(*segment, stamp);
}

}  // namespace

bool StandAlone(const GstCaps* pictures) {
  const std::string_view kind = KindOf(pictures);
  return kind == "video/x-raw" || kind.starts_with("image/") || kind == "video/x-dv" ||
         kind == "video/x-huffyuv" || kind == "video/x-prores";
}

void FilmEntrance::WatchDecoders(GstElement* splitter) {
  g_signal_connect(splitter, "element-added", G_CALLBACK(OnFilter), this);
}

void FilmEntrance::OnFilter(GstBin*, GstElement* filter, FilmEntrance* entrance) {
  GstElementFactory* factory = gst_element_get_factory(filter);
  if (!factory) return;
  if (GST_OBJECT_NAME(factory) == std::string_view("avidemux")) entrance->is_avi_ = true;
  if (gst_element_factory_list_is_type(
          factory, GST_ELEMENT_FACTORY_TYPE_DECODER | GST_ELEMENT_FACTORY_TYPE_MEDIA_VIDEO)) {
    entrance->Watch(filter, "sink");
  }
}

void FilmEntrance::Watch(GstElement* filter, const char* pad) {
  AddProbe(filter, pad, GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_EVENT_FLUSH,
           [this](GstPad* entrance, GstPadProbeInfo* info) {
             if (GST_IS_BUFFER(info->data)) return OnPicture(entrance, info);
             if (GST_EVENT_TYPE(info->data) == GST_EVENT_FLUSH_STOP) has_begun_ = false;
             return GST_PAD_PROBE_OK;
           });
}

GstPadProbeReturn FilmEntrance::OnPicture(GstPad* pad, GstPadProbeInfo* info) {
  const Ref<GstCaps> type(gst_pad_get_current_caps(pad));
  const bool is_first = !has_begun_;
  if (is_first) {
    const GstBuffer* const picture = gst_pad_probe_info_get_buffer(info);
    const GstClockTime duration = GST_BUFFER_DURATION_IS_VALID(picture) ? picture->duration : 0;
    least_lead_ = StandAlone(type.get()) ? 0 : std::max(4 * duration, kLeadIn);
    if (film_begin_ == GST_CLOCK_TIME_NONE) film_begin_ = PositionInFilm(pad, picture->pts);
    if (!MayEnter(pad, picture)) return GST_PAD_PROBE_DROP;
    has_begun_ = true;
  }
  if (is_avi_ && AreReorderedInAviFiles(type.get())) {
    GstBuffer* const picture = gst_buffer_make_writable(gst_pad_probe_info_get_buffer(info));
    picture->pts = is_first ? picture->dts : GST_CLOCK_TIME_NONE;
    info->data = picture;
  }
  return GST_PAD_PROBE_OK;
}

bool FilmEntrance::MayEnter(GstPad* pad, const GstBuffer* picture) const {
  const GstClockTime latest = latest_;
  if (latest == GST_CLOCK_TIME_NONE) return true;
  const GstClockTime time = PositionInFilm(pad, GST_BUFFER_DTS_OR_PTS(picture));
  // Decoders leave out what ends before `from_`. Where the next pictures are missing, it is the one
  // that is asked for, and takes an earlier seek.
  const GstClockTime duration = GST_BUFFER_DURATION_IS_VALID(picture) ? picture->duration : 0;
  if (least_lead_ == 0 && duration > 0 && time + duration <= from_) return false;
  // Without an index, all pictures count as key frames, and parsers correct that only from the
  // second one on.
  const bool is_key_frame =
      least_lead_ == 0 || (!GST_BUFFER_FLAG_IS_SET(picture, GST_BUFFER_FLAG_DELTA_UNIT) &&
                           !(is_avi_ && !is_indexed_ && GST_BUFFER_IS_DISCONT(picture)));
  if (is_key_frame && time <= latest) return true;
  if (time > start_) {
    // None will come in time.
    (GST_PAD_IS_SRC(pad) ? gst_pad_push_event : gst_pad_send_event)(pad, gst_event_new_eos());
  }
  return false;
}

void FilmEntrance::LeaveOutLeadIn(GstElement* filter) {
  AddProbe(filter, "sink", GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM,
           [this](GstPad*, GstPadProbeInfo* info) {
             GstEvent* const event = gst_pad_probe_info_get_event(info);
             if (GST_EVENT_TYPE(event) != GST_EVENT_SEGMENT) return GST_PAD_PROBE_OK;
             GstSegment segment;
             gst_event_copy_segment(event, &segment);
             if (segment.format != GST_FORMAT_TIME || segment.time >= start_) {
               return GST_PAD_PROBE_OK;
             }
             BeginAt(start_, segment);
             gst_event_unref(event);
             info->data = gst_event_new_segment(&segment);
             return GST_PAD_PROBE_OK;
           });
}

void FilmEntrance::Reset() {
  start_ = 0;
  latest_ = GST_CLOCK_TIME_NONE;
  has_begun_ = false;
}

Result FilmEntrance::Seek(GstElement* sink, GstClockTime start, GstClockTime stop,
                          const std::function<Result()>& await_picture) {
  start_ = start;
  const GstClockTime begin = film_begin_ == GST_CLOCK_TIME_NONE ? 0 : film_begin_.load();
  const GstClockTime least_lead = least_lead_;
  for (GstClockTime lead = least_lead;; lead = std::max(4 * lead, kLeadIn)) {
    // Of what lies before the first picture, not all demultiplexers tell the right time.
    const bool from_begin = start <= begin + lead;
    const GstClockTime from = from_begin ? std::min(start, begin) : start - lead;
    from_ = from;
    latest_ = from_begin ? GST_CLOCK_TIME_NONE : start - least_lead;
    if (!gst_element_seek(sink, 1.0, GST_FORMAT_TIME,
                          GstSeekFlags(GST_SEEK_FLAG_FLUSH | GST_SEEK_FLAG_ACCURATE),
                          GST_SEEK_TYPE_SET, from, GST_SEEK_TYPE_SET, stop)) {
      return kFail;
    }
    const Result result = await_picture();
    // Decoders leave out what ends before `from`, where the film's last picture may lie.
    const bool is_over = has_begun_ && is_cut_off_;
    if (result != kNotFound || is_over || from_begin) return result;
  }
}

}  // namespace mediaweave
