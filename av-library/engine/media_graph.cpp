/*
 * Runs one pipeline for a capture device or a film file, and copies what enters its two tees to a
 * recording. A device is linked at once, a file's streams only when decodebin announces them from
 * its own threads. Probes on the tees keep the position and note that a picture has come, errors
 * become a failure code, and the waiting loop polls both state and code. Showing, seeking and
 * running share a flag that demands a seek before the film plays on. A mutex guards the writer and
 * the file's link state.
 */
#include "av-library/engine/media_graph.h"

#include <gst/app/gstappsrc.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "av-library/common/graph_helpers.h"
#include "av-library/common/texts.h"
#include "av-library/files/avi_header.h"
#include "av-library/filters/mjpeg_filters.h"
#include "av-library/filters/picture_layout.h"

namespace mediaweave {
namespace {

constexpr GstClockTime kPrerollLimit = 20 * GST_SECOND;
// For devices. Running out of it is no failure there, as Run shows.
constexpr GstClockTime kFirstPictureLimit = 3 * GST_SECOND;
constexpr std::chrono::milliseconds kLoudspeakerLimit{500};
// A loudspeaker needs a file's sound a little before its time. A microphone's comes after it.
constexpr GstClockTimeDiff kFileSoundAhead = 100 * GST_MSECOND;
constexpr GstClockTimeDiff kLiveSoundDelay = 200 * GST_MSECOND;
// Three times what an 8K camera films. Greater pictures would only take the memory and the time
// that a running capture needs.
constexpr int64_t kMostPixels = 100'000'000;

// The product is taken in 64 bits, since 50000 x 50000 is already past a 32-bit int. 7680 x 4320
// gives 33,177,600 and passes, 12000 x 9000 gives 108,000,000 and is refused.
bool IsTooLarge(const GstCaps* type) {
  const PictureSize size = SizeOf(type);
  return int64_t{size.width} * size.height > kMostPixels;
}

// The renderer would take a damaged frame's empty sample for an error. A gap keeps the picture.
void PassOverDamagedFrames(GstElement* decoder) {
  AddProbe(decoder, "src", GST_PAD_PROBE_TYPE_BUFFER, [](GstPad* pad, GstPadProbeInfo* info) {
    const GstBuffer* frame = gst_pad_probe_info_get_buffer(info);
    if (gst_buffer_get_size(const_cast<GstBuffer*>(frame)) > 0) return GST_PAD_PROBE_OK;
    // A gap needs a time. An empty frame without one is dropped with nothing in its place.
    if (GST_BUFFER_PTS_IS_VALID(frame)) {
      gst_pad_push_event(pad, gst_event_new_gap(frame->pts, frame->duration));
    }
    return GST_PAD_PROBE_DROP;
  });
}

// decodebin swallows an error that a demultiplexer reports in its very first moment, and then waits
// for streams that never come.
bool DemultiplexerGaveUp(GstElement* splitter) {
  GstIterator* filters = gst_bin_iterate_elements(GST_BIN(splitter));
  // The search stops at the first element for which this yields 0: one with a sink pad whose own
  // task is paused, and with no source pad yet. A demultiplexer that pulls its file runs such a
  // task, and pauses it when it gives up.
  const auto unless_given_up = [](const void* value, const void*) {
    GstElement* filter = GST_ELEMENT(g_value_get_object(static_cast<const GValue*>(value)));
    const Ref<GstPad> input = PadOf(filter, "sink");
    return int(!input || filter->numsrcpads > 0 ||
               gst_pad_get_task_state(input.get()) != GST_TASK_PAUSED);
  };
  GValue filter = G_VALUE_INIT;
  const bool found = gst_iterator_find_custom(filters, unless_given_up, &filter, nullptr);
  g_value_unset(&filter);
  gst_iterator_free(filters);
  return found;
}

// A file may be a playlist of web addresses, whatever its name: it would be fetched merely because
// somebody has opened a project. Exposed instead, it holds no video.
int PlugUnlessItUsesTheNetwork(GstElement*, GstPad*, GstCaps*, GstElementFactory* factory) {
  constexpr int kTry = 0, kExpose = 1;  // decodebin publishes no names for them
  const std::string_view kind =
      gst_element_factory_get_metadata(factory, GST_ELEMENT_METADATA_KLASS);
  // The class is a path such as "Codec/Demuxer/Adaptive", so a part of it is looked for, not the
  // whole.
  const bool uses_network = kind.find("Adaptive") != kind.npos || kind.find("Network") != kind.npos;
  return uses_network ? kExpose : kTry;
}

}  // namespace

MediaGraph::MediaGraph(EngineLog& log, uintptr_t owner_window, bool is_live)
    : log_(log),
      is_live_(is_live),
      pipeline_(Hold(gst_pipeline_new(nullptr))),
      renderer_(owner_window, is_live) {
  gst_object_set_name(GST_OBJECT(Pipeline()),
                      Format("FilterGraph %08x pid %08x",
                             unsigned(reinterpret_cast<uintptr_t>(Pipeline())), unsigned(getpid()))
                          .c_str());
  // Not a sound card's clock: the pictures must keep step with the rest of the machine.
  gst_pipeline_use_clock(GST_PIPELINE(Pipeline()), Ref<GstClock>(gst_system_clock_obtain()).get());
  HandleMessages(Pipeline(), [this](GstMessage* message) { OnMessage(message); });
}

// READY ends the streaming, whose probes and handlers use this object, before the renderer is
// closed. Elements must be in NULL before their last reference goes. The bus handler is taken off
// last, as it refers to this object and somebody else may still hold the bus.
MediaGraph::~MediaGraph() {
  gst_element_set_state(Pipeline(), GST_STATE_READY);
  renderer_.Close();
  gst_element_set_state(Pipeline(), GST_STATE_NULL);
  gst_bus_set_sync_handler(Ref<GstBus>(gst_element_get_bus(Pipeline())).get(), nullptr, nullptr,
                           nullptr);
  // It was opened before it joined, and the pipeline may never have been.
  DiscardFilter(device_.get());
}

// Only the error that turns the code from kOk is logged and posted. Halt sets it back, so a later
// run can report again. The end of a stream is posted too, but leaves the code alone.
void MediaGraph::OnMessage(GstMessage* message) {
  if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) {
    // Most failures are reported again by each filter that they stop.
    if (failure_.exchange(kFail) != kOk) return;
    log_.Log(
        Format("Error : %s : %s", GST_MESSAGE_SRC_NAME(message), ErrorTextOf(message).c_str()));
  } else if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_EOS) {
    return;
  }
  log_.Post({AVMessageId::kGraphEvent, "", ""});
}

// With an empty `source` the chain begins at the converter, whose input stays open until
// OnFileStream links the film's video to it.
Result MediaGraph::ConnectPictures(std::vector<GstElement*> source) {
  picture_converter_ = MakeElement("videoconvert");
  const auto format = MakeCapsFilter(kPictureCaps);
  video_tee_ = MakeElement("tee", "Video Tee");
  if (!renderer_.Filter()) {
    log_.Log(Format("Could not add default video renderer to graph!  hr=0x%x", unsigned(kFail)));
    if (!is_live_) log_.PostFailure("Could not add video renderer filter to graph.", kFail);
    return kFail;
  }
  source.insert(source.end(),
                {picture_converter_.get(), format.get(), VideoTee(), renderer_.Filter()});
  if (const Result result = AddChain(Pipeline(), source); Failed(result)) return result;
  Tap(VideoTee(), kPictures);
  // The display's wishes end here: a resize must not make a camera start over, and the frames must
  // not lie in the display's memory.
  AddProbe(VideoTee(), "sink", GST_PAD_PROBE_TYPE_EVENT_UPSTREAM,
           [](GstPad*, GstPadProbeInfo* info) {
             return GST_EVENT_TYPE(info->data) == GST_EVENT_RECONFIGURE ? GST_PAD_PROBE_DROP
                                                                        : GST_PAD_PROBE_OK;
           });
  AddProbe(VideoTee(), "sink", GST_PAD_PROBE_TYPE_QUERY_DOWNSTREAM,
           [](GstPad*, GstPadProbeInfo* info) {
             // HANDLED answers the query with success but without a pool or allocator, so the
             // filters above use memory of their own. DROP would tell them that the query had
             // failed.
             return GST_QUERY_TYPE(info->data) == GST_QUERY_ALLOCATION ? GST_PAD_PROBE_HANDLED
                                                                       : GST_PAD_PROBE_OK;
           });
  return kOk;
}

Result MediaGraph::ConnectDevice(GstElement* device, const CaptureFormat& format) {
  device_ = Hold(device);
  const auto chosen = MakeCapsFilter(format.Caps());
  // A camera drops what isn't fetched in time, so a hiccup of the callback is absorbed here.
  const auto queue = MakeElement("queue");
  // The queue's usual limit of 10 MB is reached by the third raw frame of 1920 x 1080 at 2 bytes a
  // pixel, about 4.1 MB each. Its limits on count and time remain.
  if (queue) g_object_set(queue.get(), "max-size-bytes", 0, nullptr);
  // The queue stands before the decoder, so decoding runs on the queue's thread and the device's
  // thread only hands frames over.
  std::vector<GstElement*> source = {device, chosen.get(), queue.get()};
  Ref<GstElement> decoder;
  if (format.IsJpeg()) {
    decoder = Element<DSMJPEGDecoderFilter>::Create("Decoder");
    Element<DSMJPEGDecoderFilter>::Of(decoder.get()).DisableLog();
    PassOverDamagedFrames(decoder.get());
    source.push_back(decoder.get());
  }
  return ConnectPictures(source);
}

// Builds all that doesn't depend on the file's content. The streams are linked by the signal
// handlers once the pipeline leaves READY, so these are connected here, before the first Preroll.
Result MediaGraph::ConnectFile(const std::string& path, std::vector<Ref<GstElement>> decoders) {
  const auto file = MakeElement("filesrc", "Source Filter");
  // Its queue stands between demultiplexer and decoder, so no frame is decoded ahead of its time.
  splitter_ = MakeElement("decodebin", "Splitter");
  if (const Result result = AddChain(Pipeline(), {file.get(), splitter_.get()}); Failed(result)) {
    return result;
  }
  g_object_set(file.get(), "location", path.c_str(), nullptr);
  gate_ = Element<PictureGate>::Create("Picture Gate");
  if (const Result result = AddChain(Pipeline(), {gate_.get()}); Failed(result)) return result;
  entrance_.LeaveOutLeadIn(gate_.get());
  for (Ref<GstElement>& decoder : decoders) {
    // A decoder without both pads, or one that the pipeline refuses, is reported and passed over.
    // The film may still open with another one or with those of decodebin.
    if (!PadOf(decoder.get(), "sink") || !PadOf(decoder.get(), "src") ||
        Failed(AddChain(Pipeline(), {decoder.get()}))) {
      const bool is_own =
          G_OBJECT_TYPE_NAME(decoder.get()) == std::string_view(DSMJPEGDecoderFilter::kTypeName);
      log_.PostFailure(is_own ? "Error adding MJPEG Decoder to graph."
                              : "Couldn't add user specified decompression filter.",
                       kFail);
      continue;
    }
    PassOverDamagedFrames(decoder.get());
    decoders_.push_back(std::move(decoder));
  }
  const auto layout = Element<PictureLayout>::Create("Picture Layout");
  if (const Result result = AddChain(Pipeline(), {layout.get()}); Failed(result)) return result;
  // It comes last because DecoderFor takes the first that fits, and the caller's decoders go
  // before it.
  decoders_.push_back(Hold(layout.get()));
  // False makes decodebin hand the stream out as it is. That is wanted when one of our decoders
  // takes it, and also for pictures that are too large: OnFileStream turns them away before
  // anything has decoded them.
  const auto needs_decoding = +[](GstElement*, GstPad*, GstCaps* type, MediaGraph* graph) {
    return gboolean(!IsTooLarge(type) && graph->DecoderFor(type) == nullptr);
  };
  const auto on_stream =
      +[](GstElement*, GstPad* stream, MediaGraph* graph) { graph->OnFileStream(stream); };
  const auto on_all_streams = +[](GstElement* element, MediaGraph* graph) {
    // The lock ends with this statement, before the error is raised. The error then sets the
    // failure code, so a Preroll doesn't wait out its 20 seconds for a picture that can't come.
    if (std::lock_guard lock(graph->mutex_); graph->file_has_pictures_) return;
    GST_ELEMENT_ERROR(element, STREAM, WRONG_TYPE, ("The file holds no video."), (nullptr));
  };
  g_signal_connect(splitter_.get(), "autoplug-continue", G_CALLBACK(needs_decoding), this);
  g_signal_connect(splitter_.get(), "autoplug-select", G_CALLBACK(PlugUnlessItUsesTheNetwork),
                   nullptr);
  entrance_.SetIndexed(HasAviIndex(path));
  entrance_.WatchDecoders(splitter_.get());
  g_signal_connect(splitter_.get(), "pad-added", G_CALLBACK(on_stream), this);
  g_signal_connect(splitter_.get(), "no-more-pads", G_CALLBACK(on_all_streams), this);
  return ConnectPictures({});
}

// Compares pad templates, so it works before anything is linked. It runs on streaming threads
// without a lock, which holds as long as the list isn't changed after ConnectFile. Null leaves the
// stream to decodebin.
GstElement* MediaGraph::DecoderFor(const GstCaps* type) const {
  for (const Ref<GstElement>& decoder : decoders_) {
    const Ref<GstCaps> input(gst_pad_get_pad_template_caps(PadOf(decoder.get(), "sink").get()));
    const Ref<GstCaps> output(gst_pad_get_pad_template_caps(PadOf(decoder.get(), "src").get()));
    // An input that takes anything would match every stream, sound too, so it doesn't count as a
    // decoder. The output must be able to carry raw video.
    if (!gst_caps_is_any(input.get()) && gst_caps_can_intersect(type, input.get()) &&
        gst_caps_can_intersect(output.get(),
                               Ref<GstCaps>(gst_caps_from_string("video/x-raw")).get())) {
      return decoder.get();
    }
  }
  return nullptr;
}

// The first video and the first sound are used.
void MediaGraph::OnFileStream(GstPad* stream) {
  Ref<GstCaps> type(gst_pad_get_current_caps(stream));
  // Before the format is settled, the pad can only tell what it might carry.
  if (!type) type.reset(gst_pad_query_caps(stream, nullptr));
  // Empty caps have no first structure to look at.
  if (gst_caps_get_size(type.get()) == 0) return;
  if (gst_structure_has_name(gst_caps_get_structure(type.get(), 0), "audio/x-raw")) {
    // Noted even when AddSound hasn't been called, so that a caller can ask after a first Preroll.
    // A second sound stream isn't used because its link to the taken input fails.
    file_has_sound_ = true;
    if (sound_converter_) gst_pad_link(stream, PadOf(sound_converter_.get(), "sink").get());
    return;
  }
  // Nothing is linked for it. Unless another video stream fits, the file ends up reported as one
  // without video.
  if (IsTooLarge(type.get())) {
    log_.Log("The video's pictures are too large.");
    return;
  }
  GstElement* decoder = DecoderFor(type.get());
  std::lock_guard lock(mutex_);
  if (!decoder || file_has_pictures_) return;
  // What is passed over needn't be decoded where that helps no later picture.
  auto [first, second] = std::pair(gate_.get(), decoder);
  // Swapped, the way is decoder, then gate: skipped pictures are still decoded, since later ones
  // are built from them.
  if (!StandAlone(type.get())) std::swap(first, second);
  entrance_.Watch(splitter_.get(), GST_PAD_NAME(stream));
  // Stays false unless the whole way is linked, so a later video stream can still be tried.
  file_has_pictures_ = gst_pad_link(stream, PadOf(first, "sink").get()) == GST_PAD_LINK_OK &&
                       gst_element_link_many(first, second, picture_converter_.get(), nullptr);
}

Result MediaGraph::AddSound(std::unique_ptr<Microphone> microphone) {
  auto converter = MakeElement("audioconvert");
  const auto resampler = MakeElement("audioresample");
  auto format = MakeCapsFilter("audio/x-raw, format=S16LE, layout=interleaved, channels=[1,2]");
  auto tee = MakeElement("tee", "Audio Tee");
  std::vector<GstElement*> chain = {converter.get(), resampler.get(), format.get(), tee.get()};
  // Without a microphone the converter's input stays open, and OnFileStream links the file's sound
  // to it.
  if (microphone) chain.insert(chain.begin(), microphone->Output());
  if (const Result result = AddChain(Pipeline(), chain); Failed(result)) {
    for (GstElement* filter : chain) DiscardFilter(filter);
    return result;
  }
  // Otherwise the tee would answer "not linked" while no sink hangs on it, and that stops the
  // source.
  g_object_set(tee.get(), "allow-not-linked", TRUE, nullptr);
  // The members are set only now that the chain stands. Elsewhere null means that there is no
  // sound.
  sound_converter_ = std::move(converter);
  sound_format_ = std::move(format);
  audio_tee_ = std::move(tee);
  microphone_ = std::move(microphone);
  Tap(AudioTee(), kSound);
  if (!is_live_) entrance_.LeaveOutLeadIn(sound_converter_.get());

  // Holds a file's sound to its time, whatever becomes of the loudspeaker.
  sound_timer_ = MakeElement("fakesink");
  if (const Result result = AddSoundSink(sound_timer_.get()); Failed(result)) {
    log_.Log("Unable to render audio tee.  Error : " + GetErrorText(result));
    // A missing timer costs the listening, not the sound: the tee stands and a recording still
    // gets it. With no loudspeaker object, RunSoundDevices stops after the microphone.
    return kOk;
  }
  // Sound that is due at 5.0 s is handed over at 4.9 s. OnSoundDue still passes on 5.0 s as its
  // time, which leaves the loudspeaker 100 ms to get ready.
  if (!is_live_) g_object_set(sound_timer_.get(), "ts-offset", -kFileSoundAhead, nullptr);
  g_object_set(sound_timer_.get(), "signal-handoffs", TRUE, nullptr);
  g_signal_connect(sound_timer_.get(), "handoff",
                   G_CALLBACK(+[](GstElement*, GstBuffer* sound, GstPad* pad, MediaGraph* graph) {
                     graph->OnSoundDue(sound, pad);
                   }),
                   this);
  loudspeaker_ = std::make_unique<Loudspeaker>(log_);
  return kOk;
}

// Turns a sample's time stamp into a time of the clock: running time plus base time. A running
// time of 5 s on a base of 1000 s gives 1005 s for a file, and 1005.2 s for a microphone with its
// delay.
void MediaGraph::OnSoundDue(GstBuffer* sound, GstPad* pad) {
  const Ref<GstEvent> segment_event(gst_pad_get_sticky_event(pad, GST_EVENT_SEGMENT, 0));
  const Ref<GstCaps> type(gst_pad_get_current_caps(pad));
  if (!segment_event || !type || !GST_BUFFER_PTS_IS_VALID(sound)) return;
  const GstSegment* segment = nullptr;
  gst_event_parse_segment(segment_event.get(), &segment);
  const GstClockTime time = gst_segment_to_running_time(segment, GST_FORMAT_TIME, sound->pts);
  // A sample outside the segment has no running time, and isn't played.
  if (!GST_CLOCK_TIME_IS_VALID(time)) return;
  const GstClockTimeDiff delay = is_live_ ? kLiveSoundDelay : 0;
  loudspeaker_->Play(sound, type.get(),
                     GstClockTimeDiff(time + gst_element_get_base_time(Pipeline())) + delay);
}

void MediaGraph::RunSoundDevices(bool on) {
  // Muting doesn't touch the microphone, so a recording has its sound even when nothing is heard.
  if (microphone_) microphone_->Device().Run(on);
  if (!loudspeaker_) return;
  // A file that is read as fast as it can be has no sound to listen to.
  const bool is_heard = on && !muted_ && (is_live_ || uses_clock_);
  loudspeaker_->Device().Run(is_heard);
  // Nothing of a file's sound should be missed.
  if (is_heard && !is_live_) loudspeaker_->Device().WaitForStart(kLoudspeakerLimit);
}

// The first call decides, and later ones return the same. A microphone that has no format yet
// counts as 44100 Hz stereo. One with 48000 Hz and 4 channels settles on 48000 Hz and 2. The caps
// filter then holds whatever comes later to that.
std::optional<GstAudioInfo> MediaGraph::SettleSoundFormat() {
  if (!microphone_ || settled_format_) return settled_format_;
  GstAudioInfo delivered;
  gst_audio_info_set_format(&delivered, GST_AUDIO_FORMAT_S16LE, 44100, 2, nullptr);
  const Ref<GstCaps> type(gst_app_src_get_caps(GST_APP_SRC(microphone_->Output())));
  if (type) gst_audio_info_from_caps(&delivered, type.get());
  gst_audio_info_set_format(&settled_format_.emplace(), GST_AUDIO_FORMAT_S16LE, delivered.rate,
                            std::min(delivered.channels, 2), nullptr);
  g_object_set(sound_format_.get(), "caps",
               Ref<GstCaps>(gst_audio_info_to_caps(&*settled_format_)).get(), nullptr);
  return settled_format_;
}

// The main pipeline is searched first, so its filters win over those of the sound devices with the
// same name.
Ref<GstElement> MediaGraph::FindFilter(const std::string& name) const {
  Ref<GstElement> filter = FindFilterByName(Pipeline(), name);
  if (!filter && microphone_) {
    filter = FindFilterByName(microphone_->Device().Pipeline().get(), name);
  }
  if (!filter && loudspeaker_) {
    filter = FindFilterByName(loudspeaker_->Device().Pipeline().get(), name);
  }
  return filter;
}

// After a failure the sink has been discarded here and must not be used again. A null sink is a
// failure too.
Result MediaGraph::AddSoundSink(GstElement* sink) {
  const auto queue = MakeElement("queue");
  if (!queue || !sink) return kFail;
  if (is_live_) {
    // A full queue drops its oldest sound, as waiting would hold up the microphone's stream.
    gst_util_set_object_arg(G_OBJECT(queue.get()), "leaky", "downstream");
  } else {
    // What waits here has passed the tee, and would make a recording's sound outlast its picture.
    g_object_set(queue.get(), "max-size-buffers", 1, nullptr);
  }
  // Only the picture decides when a seek is done.
  g_object_set(sink, "async", FALSE, nullptr);
  const Result result = AddChain(Pipeline(), {AudioTee(), queue.get(), sink});
  if (Failed(result)) {
    DiscardFilter(queue.get());
    DiscardFilter(sink);
  } else {
    // PassSoundOver needs each of them later.
    sound_sinks_.push_back(Hold(sink));
  }
  return result;
}

void MediaGraph::UseClock(bool use) {
  uses_clock_ = use;
  // Reaches only sinks that exist by now, so the sound timer is left out if this is called before
  // AddSound.
  for (GstElement* sink : {renderer_.Sink(), sound_timer_.get()}) {
    if (sink) g_object_set(sink, "sync", gboolean{use}, nullptr);
  }
}

void MediaGraph::Tap(GstElement* tee, Stream stream) {
  AddProbe(tee, "sink",
           GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM |
               GST_PAD_PROBE_TYPE_EVENT_FLUSH,
           [this, stream](GstPad* pad, GstPadProbeInfo* info) {
             OnTapped(stream, pad, info);
             return GST_PAD_PROBE_OK;
           });
}

// Runs on streaming threads. The writer is copied under the lock and used after it, so Record can
// replace it at any moment while the copy keeps the old one alive for the sample in hand.
void MediaGraph::OnTapped(Stream stream, GstPad* pad, GstPadProbeInfo* info) {
  const auto event = GST_IS_EVENT(info->data) ? GST_EVENT_TYPE(info->data) : GST_EVENT_UNKNOWN;
  std::unique_lock lock(mutex_);
  // The flush marks the seek's arrival. What came before it belongs to the old place in the film,
  // and isn't written.
  if (event == GST_EVENT_FLUSH_STOP) awaits_seek_[stream] = false;
  const std::shared_ptr<AviWriter> writer = awaits_seek_[stream] ? nullptr : writer_;
  const int64_t origin = origin_;
  lock.unlock();

  if (stream == kPictures && event == GST_EVENT_FLUSH_STOP) has_picture_ = false;
  // A damaged frame arrives as a gap. It counts as a picture, so a seek that lands on one isn't
  // taken for a miss.
  if (stream == kPictures && event == GST_EVENT_GAP) {
    GstClockTime time = GST_CLOCK_TIME_NONE;
    gst_event_parse_gap(gst_pad_probe_info_get_event(info), &time, nullptr);
    if (GST_CLOCK_TIME_IS_VALID(time)) position_ = time;
    has_picture_ = true;
  }
  // A device that has failed may come back.
  const bool has_ended = event == GST_EVENT_EOS && (stream == kSound || has_picture_);
  if (writer && has_ended && !is_live_)
    stream == kSound ? writer->EndSound() : writer->EndPictures(true);
  if (!GST_IS_BUFFER(info->data)) return;

  GstBuffer* sample = gst_pad_probe_info_get_buffer(info);
  const Ref<GstEvent> segment_event(gst_pad_get_sticky_event(pad, GST_EVENT_SEGMENT, 0));
  const Ref<GstCaps> type(gst_pad_get_current_caps(pad));
  if (stream == kPictures) has_picture_ = true;
  if (!segment_event || !type || !GST_BUFFER_PTS_IS_VALID(sample)) return;
  const GstSegment* segment = nullptr;
  gst_event_parse_segment(segment_event.get(), &segment);
  const GstClockTime position = PositionInSource(*segment, sample->pts);
  if (stream == kPictures) position_ = position;
  // This also catches GST_CLOCK_TIME_NONE, the greatest 64-bit value, and keeps the cast and the
  // subtraction below in range.
  if (!writer || position > G_MAXINT64 / 2) return;
  if (stream == kPictures) {
    // With an origin of 10 s, a picture at 12.5 s is written at 2.5 s. One from before the origin
    // gets a negative time.
    writer->AddPicture(sample, type.get(), int64_t(position) - origin);
  } else {
    writer->AddSound(sample, type.get(), int64_t(position) - origin);
  }
}

void MediaGraph::Record(std::shared_ptr<AviWriter> writer, int64_t origin) {
  std::lock_guard lock(mutex_);
  // The swap leaves the former writer in the parameter, which outlives the lock, so its destructor
  // doesn't run under the mutex.
  writer_.swap(writer);
  origin_ = origin;
  // A device is recorded from its next sample on. A file's samples are held back until the flush
  // of the seek that Run makes.
  awaits_seek_[kPictures] = awaits_seek_[kSound] = !is_live_;
  // Taking the writer away leaves the flag as it is, since skipped sound may still need the seek.
  if (writer_) must_seek_ = !is_live_;
}

Result MediaGraph::Halt() {
  RunSoundDevices(false);
  const bool halted =
      gst_element_set_state(Pipeline(), GST_STATE_READY) != GST_STATE_CHANGE_FAILURE;
  // A device that was unplugged may be back when it is opened anew.
  if (HasFailed() && device_) gst_element_set_state(device_.get(), GST_STATE_NULL);
  // Undoes whatever OnFileStream has linked, in either order of gate and decoder, as the next
  // start links anew. Unlinking what isn't linked does nothing. For a device the list is empty.
  for (const Ref<GstElement>& decoder : decoders_) {
    gst_element_unlink(gate_.get(), decoder.get());
    gst_element_unlink(decoder.get(), gate_.get());
    gst_element_unlink(decoder.get(), picture_converter_.get());
  }
  if (gate_) gst_element_unlink(gate_.get(), picture_converter_.get());
  // Cleared after the state change, so errors raised while stopping go too.
  failure_ = kOk;
  has_picture_ = false;
  entrance_.Reset();
  start_ = 0;
  stop_ = GST_CLOCK_TIME_NONE;
  must_seek_ = false;
  std::lock_guard lock(mutex_);
  file_has_pictures_ = false;
  // A refused READY matters only while the pipeline still aims at PLAYING.
  return halted || !IsRunning() ? kOk : kFail;
}

// Waits in slices of 50 ms, up to 400 of them in 20 s, because a failure that is noted by
// OnMessage doesn't wake a wait for the state. With a limit of 0 the state isn't asked for, and
// the answer is the failure or kTimeout.
Result MediaGraph::AwaitState(GstClockTime limit) {
  constexpr GstClockTime kSlice = 50 * GST_MSECOND;
  for (GstClockTime waited = 0; waited < limit && !HasFailed(); waited += kSlice) {
    const GstStateChangeReturn change = gst_element_get_state(Pipeline(), nullptr, nullptr, kSlice);
    if (change == GST_STATE_CHANGE_FAILURE) failure_ = kFail;
    // A live pipeline answers NO_PREROLL when paused, which ends the wait like success.
    if (change != GST_STATE_CHANGE_ASYNC) return failure_;
    if (splitter_ && DemultiplexerGaveUp(splitter_.get())) failure_ = kFail;
  }
  return HasFailed() ? failure_.load() : kTimeout;
}

Result MediaGraph::Pause() {
  RunSoundDevices(false);
  return gst_element_set_state(Pipeline(), GST_STATE_PAUSED) == GST_STATE_CHANGE_FAILURE ? kFail
                                                                                         : kOk;
}

Result MediaGraph::Preroll() {
  // The result can be passed over, as AwaitState sees a refused change and notes it as the
  // failure.
  Pause();
  return AwaitState(kPrerollLimit);
}

void MediaGraph::SetCutOff(bool is_cut_off) {
  entrance_.SetCutOff(is_cut_off);
  // Needs the gate, which ConnectFile makes, so this is not for a device.
  Element<PictureGate>::Of(gate_.get()).KeepLast(!is_cut_off);
}

Result MediaGraph::Show(GstClockTime start, GstClockTime stop) {
  if (const Result result = Preroll(); Failed(result)) return result;
  const bool same_stop = std::exchange(stop_, stop) == stop;
  start_ = start;
  // The stop is part of a seek, so a new one always needs another. After Show(1 s, 10 s),
  // Show(1.04 s, 10 s) may simply go on if the gate agrees, while Show(1.04 s, 8 s) seeks without
  // asking it.
  if (!same_stop || !Element<PictureGate>::Of(gate_.get()).GoOnTo(start)) return Seek();
  PassSoundOver();
  return AwaitPicture();
}

Result MediaGraph::Seek() {
  must_seek_ = false;
  // Through one sink only: each would make the file seek once more.
  return entrance_.Seek(renderer_.Sink(), start_, stop_, [this] { return AwaitPicture(); });
}

// Sound that waited for its time would soon hold up the pictures that come from the same file.
void MediaGraph::PassSoundOver() {
  if (must_seek_) return;
  // The sound skipped here is lost to the sinks, so Run must seek back to the shown picture before
  // it plays. Without sound sinks nothing is lost, and it can run straight on.
  must_seek_ = !sound_sinks_.empty();
  for (const Ref<GstElement>& sink : sound_sinks_) {
    // GST_CLOCK_TIME_NONE is the greatest count there is: a paused sink then lets buffer after
    // buffer go, where it would hold the first and block.
    gst_element_send_event(
        sink.get(), gst_event_new_step(GST_FORMAT_BUFFERS, GST_CLOCK_TIME_NONE, 1, TRUE, FALSE));
  }
}

Result MediaGraph::AwaitPicture() {
  const Result result = AwaitState(kPrerollLimit);
  // The pipeline also settles when the stream ends without a picture, so reaching the state isn't
  // proof of one.
  return Failed(result) || has_picture_ ? result : kNotFound;
}

Result MediaGraph::Run(bool waits) {
  if (must_seek_) {
    // Without a writer the seek only fetches the sound again, and its picture was already shown.
    // For a recording the same picture counts as new.
    is_repeating_ = writer_ == nullptr;
    const Result result = Seek();
    is_repeating_ = false;
    if (Failed(result)) return result;
  }
  RunSoundDevices(true);
  if (gst_element_set_state(Pipeline(), GST_STATE_PLAYING) == GST_STATE_CHANGE_FAILURE) {
    failure_ = kFail;
  }
  const Result result = AwaitState(!waits ? 0 : is_live_ ? kFirstPictureLimit : kPrerollLimit);
  // A device that is slow with its first picture isn't an error; HasPicture tells whether one
  // came.
  return is_live_ && result == kTimeout ? kOk : result;
}

// Asks for the state that is aimed at, so it is already true while the change is under way.
bool MediaGraph::IsRunning() const { return GST_STATE_TARGET(Pipeline()) == GST_STATE_PLAYING; }

bool MediaGraph::IsHalted() const { return GST_STATE_TARGET(Pipeline()) <= GST_STATE_READY; }

int64_t MediaGraph::RunningTime() const {
  const GstClockTime time = gst_element_get_current_running_time(Pipeline());
  // There is no running time before the pipeline has a clock, and callers get 0 then.
  return GST_CLOCK_TIME_IS_VALID(time) ? time : 0;
}

int64_t MediaGraph::StartTime() const {
  return static_cast<int64_t>(gst_element_get_base_time(Pipeline()));
}

}  // namespace mediaweave
